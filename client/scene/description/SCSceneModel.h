#pragma once

#include "client/scene/description/SCPropertyModel.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Where a component's object comes from.
class SCAssetModel final : public SCModel {
public:
    enum class AssetType { None = 0, AssetBundle = 0, Addressable = 1 };

    SCAssetModel() = default;
    SCAssetModel(AssetType type, std::string key, std::string path)
        : Type(type), Key(std::move(key)), Path(std::move(path)) {}

    AssetType Type = AssetType::None;
    /// The template's key in the component's catalog, and that catalog's address, still with "{uri}" and
    /// "{platform}".
    std::string Key, Path;
    /// The catalog on this device; found when the component is brought up to date.
    std::string RealPath;

    bool Parse(const engine::JsonData& json) override;
    std::shared_ptr<SCModel> Clone() const override {
        return std::make_shared<SCAssetModel>(Type, Key, Path);
    }
    engine::JsonData Serialize() const override;
};

/// What kind of item a component stands for; -1 for none.
struct SCExtraInfo {
    int32_t ItemType = -1, SubType = -1;
};

class SCComponentModel : public SCModel {
public:
    enum class ComponentType { None = 0, General = 0 };

    SCComponentModel() = default;
    SCComponentModel(ComponentType type, std::string componentID) : ID(std::move(componentID)), Type(type) {}

    /// In the registry, and of this one here.
    std::string ID, ObjectID;
    ComponentType Type = ComponentType::General;
    /// Copies share it.
    std::shared_ptr<SCExtraInfo> ExtraInfo = std::make_shared<SCExtraInfo>();
    SCProperties Properties;
    std::string Version;
    /// As the registry says: a disabled one is neither built nor saved, one that is offline isn't built.
    bool IsOffline = false, IsDisable = false;
    /// A newer version of it may still come: whoever builds it waits for that.
    bool IsUpdating = false;

    bool Parse(const engine::JsonData& json) override;
    std::shared_ptr<SCModel> Clone() const override;
    engine::JsonData Serialize() const override;

protected:
    /// Everything but the object's id and what the copies share.
    void CopyTo(SCComponentModel& copy) const;
};

class SCGeneralComponentModel final : public SCComponentModel {
public:
    SCGeneralComponentModel() = default;
    SCGeneralComponentModel(std::string componentID, std::shared_ptr<SCAssetModel> assetModel,
                            std::shared_ptr<SCExtraInfo> extra)
        : SCComponentModel(ComponentType::General, std::move(componentID)),
          AssetModel(std::move(assetModel)) {
        if (extra) ExtraInfo = std::move(extra);
    }

    /// None can't be built.
    std::shared_ptr<SCAssetModel> AssetModel;

    bool Parse(const engine::JsonData& json) override;
    /// Without an object's id, and with extra facts of its own.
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

/// A whole description.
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
