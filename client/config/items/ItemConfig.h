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

/// The kinds of items. Each has a class of its own below, but for those that need none.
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

/// Where a configuration came from.
enum class PropConfigSrc : int32_t {
    /// None, or a request that failed.
    PropConfigSrc_Default = -1,
    /// The table, or what was fetched before.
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

/// What is known of an item, whoever owns one.
///
/// An item object may carry further layers with more of the same keys. Later layers win, and what they leave
/// out stays, but for the time limit and the component: those count as absent then.
class BackpackItemsDetailsConfig {
public:
    virtual ~BackpackItemsDetailsConfig() = default;

    /// Reads what only this kind of item has, from one layer.
    virtual void SetScaleData(const std::string& /*staticId*/, const engine::JsonData& /*layer*/) {}
    /// Reads the item object with all its layers.
    virtual void SetData(const std::string& staticId, const engine::JsonData& item);
    void setBasicAttributeFromJson(const std::string& staticId, const engine::JsonData& layer);

    /// An empty item of a kind, by the number under "ItemType".
    static std::shared_ptr<BackpackItemsDetailsConfig> Make(int32_t itemType);
    /// The same with its data.
    static std::shared_ptr<BackpackItemsDetailsConfig> Read(const std::string& staticId,
                                                            const engine::JsonData& item,
                                                            PropConfigSrc source);

    std::string StaticID;
    int32_t ItemType = static_cast<int32_t>(PropType::PropType_Item);
    int32_t StackNum = 0;
    bool CanUse = false;
    std::string ItemName;
    int32_t MaxNum = 0;
    /// The address under `IconUrl` when there is one, else a name in the atlas of icons.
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
// What stands in a layer under the member's own name.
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

/// A thing for building scenes.
class PropSCConfig final : public BackpackItemsDetailsConfig {
public:
    void SetScaleData(const std::string& staticId, const engine::JsonData& layer) override;

    SCPropSubType SubType = SCPropSubType::SCPropType_Ground;
};

/// Something to wear.
class PropEquipmentConfig final : public BackpackItemsDetailsConfig {
public:
    void SetScaleData(const std::string& staticId, const engine::JsonData& layer) override;

    int32_t EquipType = 0;
    bool WholeEquipJudge = false;
    std::string MutexField;
    std::vector<std::string> Gender;
    std::string GenderDesc;
    int32_t AvatarId = 0;
    // Catalog keys; the first is for women, the second for men.
    std::string EquipModel1, EquipModel2, EquipModel3, EquipModel4, EquipModel5, EquipModel6;

    /// Where it may be worn; empty for everywhere.
    std::vector<std::string> spaceIDs;
    // Where to get it, or to get leave to wear it.
    engine::Vector3 targetPosition;
    std::string targetSpaceID = "0";
    std::string itemConditionDesc;

    /// Three numbers from `startIndex` on; zero when there are too few.
    static engine::Vector3 String2Vector3(const std::string& text, const std::string& separator,
                                          size_t startIndex);
    /// The lowest float for the empty text, 0 for what is no number.
    static float GetFloat(const std::string& text);

private:
    void ReadConditions(const engine::JsonData& layer);
};
BOOST_DESCRIBE_STRUCT(PropEquipmentConfig, (),
                      (EquipType, MutexField, GenderDesc, AvatarId, EquipModel1, EquipModel2, EquipModel3,
                       EquipModel4, EquipModel5, EquipModel6))

/// A picture that a user had made.
class PropAmbraImage final : public BackpackItemsDetailsConfig {
public:
    /// Of the entry in a backpack; the empty text when it has no picture.
    static std::string GetImageUrl(const PackItemZData& item);
};

// Kinds without data of their own.
class PropMaterialConfig final : public BackpackItemsDetailsConfig {};
class PropTicketConfig final : public BackpackItemsDetailsConfig {};
class PropScoreConfig final : public BackpackItemsDetailsConfig {};
class PropAvatarConfig final : public BackpackItemsDetailsConfig {};

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
