#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/base/Describe.h"
#include "engine/base/JsonData.h"
#include "engine/base/Vector.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

class PackItemZData;

/// The types of items. BackpackItemsDetailsConfig::Make() chooses the class for each of them.
enum class PropType : int32_t {
    Default = 0,
    PropType_Item = 1,
    PropType_Material = 2,
    PropType_NFT = 3,
    PropType_Ticket = 4,
    PropType_Equipment = 5,
    PropType_Score = 6,
    PropType_Avatar = 7,
    PropType_Furniture = 8,
    PropType_AmbraImage = 9,
    PropType_SCObject = 10,
    PropTypeMax = 11
};

/// Where an item's data comes from.
enum class PropConfigSrc : int32_t {
    /// There is no data yet, or the request for it has failed.
    PropConfigSrc_Default = -1,
    /// The data was in the table, or an earlier request has fetched it.
    PropConfigSrc_Local = 0,
    PropConfigSrc_Remote = 1
};

enum class SCPropSubType : int32_t {
    Default = 0,
    SCPropType_Ground = 1,
    SCPropType_PictureFrame = 2,
    SCPropType_Cabinet = 3,
    SCPropType_Decorate = 4
};
enum class TimeLimiType : int32_t { Type_0 = 0, Type_1 = 1, Type_2 = 2, Type_3 = 3 };
enum class ItemQuality : int32_t {
    ItemQuality_0 = 0,
    ItemQuality_1 = 1,
    ItemQuality_2 = 2,
    ItemQuality_3 = 3
};
enum class FurnitureTypeEnum : int32_t { SittingRoom = 1, BedRoom = 2, kitchen = 3, Other = 4 };

/// The data that all items of the same kind share, such as name, icon and price.
///
/// An item's JSON object may contain further objects with the same keys, under "attributes" and
/// "client_Attributes". SetData() reads all these layers, and values of later layers replace earlier ones. If
/// a layer lacks a key, the member keeps its value, except that `TimeLimitParam` and `Component_ID` are
/// reset. Derived classes reset some of their own members, too.
class BackpackItemsDetailsConfig {
public:
    virtual ~BackpackItemsDetailsConfig() = default;

    /// Reads the members of the derived class. `layer`: the item's JSON object, or a further object in it;
    /// see SetData().
    virtual void SetScaleData(const std::string& /*staticId*/, const engine::JsonData& /*layer*/) {}
    /// Reads the item's JSON object, then the objects under "attributes" and "client_Attributes" in it.
    virtual void SetData(const std::string& staticId, const engine::JsonData& item);
    /// Reads the members that all classes of items have. `layer`: see SetScaleData().
    void setBasicAttributeFromJson(const std::string& staticId, const engine::JsonData& layer);

    /// Creates an empty item of the class for `itemType`, a PropType (the number under "ItemType"). Unknown
    /// types get the base class.
    static std::shared_ptr<BackpackItemsDetailsConfig> Make(int32_t itemType);
    /// Creates an item and reads its data from the JSON object `item`.
    static std::shared_ptr<BackpackItemsDetailsConfig> Read(const std::string& staticId,
                                                            const engine::JsonData& item,
                                                            PropConfigSrc source);

    std::string StaticID;
    int32_t ItemType = static_cast<int32_t>(PropType::PropType_Item);
    int32_t StackNum = 0;
    bool CanUse = false;
    std::string ItemName;
    int32_t MaxNum = 0;
    /// The item's large icon: `IconUrl` if that isn't empty, else the name of a sprite in the icon atlas.
    std::string ItemIconBig;
    std::string ItemIconSmall;
    std::string UseScript, Desc, UseCFunction, Bundle;
    bool isLink = false;
    TimeLimiType TimeLimitType{};
    int64_t TimeLimitParam = 0;
    ItemQuality itemQuality{};
    bool Trade = false, Sell = false;
    std::string Price, DropModel, AloneModel;
    std::string BackPackSound, UseSound, UseEffect, DropSound;
    int32_t AccessID = 0;
    std::string IconUrl;
    PropConfigSrc CfgSrc = PropConfigSrc::PropConfigSrc_Default;
    std::string ItemCondition, ItemConditionNavi, ItemConditionDesc;
    std::string ModuleConnection, ItemUrl, ItemModelID, Prefab, ModelDesc, EquipTypeConnection;
    std::string Component_ID;
};
// Members that are read from the JSON key with the same name.
BOOST_DESCRIBE_STRUCT(BackpackItemsDetailsConfig, (),
                      (ItemType, StackNum, ItemName, MaxNum, ItemIconBig, UseScript, Desc, UseCFunction,
                       Bundle, isLink, TimeLimitType, itemQuality, Price, DropModel, AloneModel,
                       BackPackSound, UseSound, UseEffect, DropSound, AccessID, ItemCondition,
                       ItemConditionDesc, ModuleConnection, ItemUrl, ItemModelID, Prefab, ModelDesc,
                       EquipTypeConnection))

class PropItemConfig final : public BackpackItemsDetailsConfig {
public:
    void SetScaleData(const std::string& staticId, const engine::JsonData& layer) override;

    int32_t SubType = -1;
};

class PropFurnitureConfig final : public BackpackItemsDetailsConfig {
public:
    void SetScaleData(const std::string& staticId, const engine::JsonData& layer) override;

    int32_t SubType = 1;
    int32_t itemModelID = 0;
};

/// An item for building scenes.
class PropSCConfig final : public BackpackItemsDetailsConfig {
public:
    void SetScaleData(const std::string& staticId, const engine::JsonData& layer) override;

    SCPropSubType SubType = SCPropSubType::SCPropType_Ground;
};

/// An item that avatars can wear.
class PropEquipmentConfig final : public BackpackItemsDetailsConfig {
public:
    void SetScaleData(const std::string& staticId, const engine::JsonData& layer) override;

    int32_t EquipType = 0;
    bool WholeEquipJudge = false;
    std::string MutexField;
    std::vector<std::string> Gender;
    std::string GenderDesc;
    int32_t AvatarId = 0;
    // Ids of the item's models: `EquipModel1` for women, `EquipModel2` for men. The client doesn't use the
    // others.
    std::string EquipModel1, EquipModel2, EquipModel3, EquipModel4, EquipModel5, EquipModel6;

    /// Ids of the spaces where the item may be worn. If empty, the item may be worn everywhere. An id can
    /// appear twice, since each layer of the item's JSON object adds its ids.
    std::vector<std::string> spaceIDs;
    // Where players can get the item, or the permission to wear it.
    engine::Vector3 targetPosition;
    std::string targetSpaceID = "0";
    std::string itemConditionDesc;

    /// Splits `text` at `separator` and returns three of its numbers, beginning with index `startIndex`.
    /// Returns a zero vector if there are too few.
    static engine::Vector3 String2Vector3(const std::string& text, const std::string& separator,
                                          size_t startIndex);
    /// Parses a number. Returns the lowest float if `text` is empty, and 0 if it isn't a number.
    static float GetFloat(const std::string& text);

private:
    void ReadConditions(const engine::JsonData& layer);
};
BOOST_DESCRIBE_STRUCT(PropEquipmentConfig, (),
                      (EquipType, MutexField, GenderDesc, AvatarId, EquipModel1, EquipModel2, EquipModel3,
                       EquipModel4, EquipModel5, EquipModel6))

/// An item that is a picture, made for its owner.
class PropAmbraImage final : public BackpackItemsDetailsConfig {
public:
    /// Returns the URL of a backpack item's picture, or an empty string if it has none.
    static std::string GetImageUrl(const PackItemZData& item);
};

// Types of items that have no additional data.
class PropMaterialConfig final : public BackpackItemsDetailsConfig {};
class PropTicketConfig final : public BackpackItemsDetailsConfig {};
class PropScoreConfig final : public BackpackItemsDetailsConfig {};
class PropAvatarConfig final : public BackpackItemsDetailsConfig {};

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
