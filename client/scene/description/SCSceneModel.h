#pragma once

#include "client/scene/description/SCPropertyModel.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// The asset from which a component's object is made.
class SCAssetModel final : public SCModel {
public:
    enum class AssetType { None = 0, AssetBundle = 0, Addressable = 1 };

    SCAssetModel() = default;
    SCAssetModel(AssetType type, std::string key, std::string path)
        : Type(type), Key(std::move(key)), Path(std::move(path)) {}

    AssetType Type = AssetType::None;
    /// `Key`: the asset's key in the component's catalog, which lists the component's files. `Path`: the
    /// catalog's address, with the placeholders "{uri}" and "{platform}".
    std::string Key, Path;
    /// Local path of the component's catalog file. It's not read from the description, but set when the
    /// component is updated.
    std::string RealPath;

    bool Parse(const engine::JsonData& json) override;
    std::shared_ptr<SCModel> Clone() const override {
        return std::make_shared<SCAssetModel>(Type, Key, Path);
    }
    engine::JsonData Serialize() const override;
};

/// Type and subtype of the item that a component represents. Both are -1 if it doesn't represent an item.
struct SCExtraInfo {
    int32_t ItemType = -1, SubType = -1;
};

class SCComponentModel : public SCModel {
public:
    enum class ComponentType { None = 0, General = 0 };

    SCComponentModel() = default;
    SCComponentModel(ComponentType type, std::string componentID) : ID(std::move(componentID)), Type(type) {}

    /// `ID`: the component's id in the server's registry. Several components of a scene may have the same
    /// `ID`. `ObjectID`: id of this single component.
    std::string ID, ObjectID;
    ComponentType Type = ComponentType::General;
    /// Type and subtype of the item that the component represents. A copy from Clone() shares this object,
    /// except in SCGeneralComponentModel.
    std::shared_ptr<SCExtraInfo> ExtraInfo = std::make_shared<SCExtraInfo>();
    SCProperties Properties;
    std::string Version;
    /// `IsOffline`: whether the component is saved, but not created in the scene. `IsDisable`: whether it's
    /// neither saved nor created. Both depend on the component's state in the server's registry. `IsOffline`
    /// is also true for components beyond the maximum number per scene.
    bool IsOffline = false, IsDisable = false;
    /// Whether a newer version of the component may still arrive. The component is created in the scene only
    /// when this is false.
    bool IsUpdating = false;

    bool Parse(const engine::JsonData& json) override;
    std::shared_ptr<SCModel> Clone() const override;
    engine::JsonData Serialize() const override;

protected:
    /// Copies everything except `ObjectID` (the id of a single component), `ExtraInfo` (it depends on the
    /// kind of copy) and `IsUpdating` (a running update only clears it in the original).
    void CopyTo(SCComponentModel& copy) const;
};

class SCGeneralComponentModel final : public SCComponentModel {
public:
    SCGeneralComponentModel() = default;
    /// `extra`: the item that the component represents, or null if it represents none.
    SCGeneralComponentModel(std::string componentID, std::shared_ptr<SCAssetModel> assetModel,
                            std::shared_ptr<SCExtraInfo> extra)
        : SCComponentModel(ComponentType::General, std::move(componentID)),
          AssetModel(std::move(assetModel)) {
        if (extra) ExtraInfo = std::move(extra);
    }

    /// The component's asset. Null if the description contains none: the component can't be created in the
    /// scene then.
    std::shared_ptr<SCAssetModel> AssetModel;

    bool Parse(const engine::JsonData& json) override;
    /// Returns a copy with an empty `ObjectID`, and with a new `ExtraInfo` that has the default values. The
    /// caller sets both if it needs them.
    std::shared_ptr<SCModel> Clone() const override;
    engine::JsonData Serialize() const override;
};

class SCSpaceModel final : public SCModel {
public:
    std::string ID;
    std::shared_ptr<SCAssetModel> AssetModel;
    SCProperties Properties;

    bool Parse(const engine::JsonData& json) override;
    std::shared_ptr<SCModel> Clone() const override;
    engine::JsonData Serialize() const override;
};

/// A complete scene description: the space and its components.
class SCSceneModel final : public SCModel {
public:
    std::string Version = "1.0.1";
    std::shared_ptr<SCSpaceModel> SpaceModel = std::make_shared<SCSpaceModel>();
    std::vector<std::shared_ptr<SCComponentModel>> ComponentModels;

    bool Parse(const engine::JsonData& json) override;
    std::shared_ptr<SCModel> Clone() const override;
    engine::JsonData Serialize() const override;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
