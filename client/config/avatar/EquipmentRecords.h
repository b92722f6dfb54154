#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "client/config/avatar/FigureRecords.h"
#include "client/config/avatar/ModelInfo.h"
#include "engine/base/JsonData.h"
#include "engine/base/OrderedMap.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// An item that an avatar wears, with the ids of its models.
struct AvatarEquipItem {
    /// Number of the part on which the item is worn.
    int32_t equipType = 0;
    /// Model ids, separated by ";": `EquipModel1` for women, `EquipModel2` for men. The client stores the
    /// other four, but doesn't use them.
    std::string EquipModel1, EquipModel2, EquipModel3, EquipModel4, EquipModel5, EquipModel6;
    std::vector<std::string> modelMaterial;
    uint64_t StaticID = 0, nID = 0;
};

/// The models of a garment, and the part on which it's worn.
struct ClothingPropsModelsConfig {
    uint64_t staticID = 0;
    /// Ids of the models for women, separated by ";".
    std::string resModel1;
    /// Ids of the models for men, separated by ";".
    std::string resModel2;
    int32_t equipType = 0;

    // ParseJson() reads a row of a table, ParseJson2() an item from the servers. Both throw a JsonError if
    // the static id isn't a number.
    static std::shared_ptr<ClothingPropsModelsConfig> ParseJson(const engine::JsonData& json);
    static std::shared_ptr<ClothingPropsModelsConfig> ParseJson2(const engine::JsonData& json);
};

/// A garment with its models. ClothingPropsModelsConfig has only the ids of the models.
struct QuickClothingPropsModelsConfig {
    uint64_t staticID = 0;
    /// `info1` is the model for women, `info2` for men.
    QuickModelInfo info1, info2;
    int32_t equipType = 0;
};

/// An item that an avatar wears, with its model.
struct NAvatarEquipItem {
    int32_t equipType = 0;
    uint64_t StaticID = 0;
    QuickModelInfo info;
};

/// What an avatar wears, by part number. `itemDict`: the worn items. `baseDict`: the base items that are worn
/// underneath.
template <typename Item>
struct OutfitOf {
    int32_t basePartID = 0;
    uint64_t staticID = 0;
    engine::OrderedMap<int32_t, Item> itemDict, baseDict;
};
using EquipNetData = OutfitOf<AvatarEquipItem>;
using NewEquipNetData = OutfitOf<NAvatarEquipItem>;

/// An item that an avatar is about to put on.
struct EquipToLoadData {
    AvatarPartType cType{};
    std::string equipment;
    engine::Vector3 pos, rot, scale;
    std::string boneName;
    std::vector<std::string> materialPath;
    /// The item's object. Null until it has been created.
    engine::Ref<engine::SceneObject> obj;
};

struct AvatarEquipmentData {
    std::map<std::string, int32_t> parts;
};

struct AvatarFaceData {
    int32_t staticid = -1;
    LOM::Ivra::WebFaceData pinchFaceData;
};

/// Another avatar into which a player has transformed.
struct AvatarTransformation {
    /// The value of `avatar_id` if the text contains no id.
    static constexpr uint64_t DefaultId = 100000;

    uint64_t avatar_id = DefaultId;
    std::string ex_params;

    /// Reads into which other avatar a player has transformed, from a text like "2001 params": the avatar's
    /// id, then parameters. A single word is read as parameters.
    explicit AvatarTransformation(const std::string& text);
};

struct PlayerAllGearsItem {
    int64_t part = 0, id = 0, status = 0, modelItemID = 0;
};

/// All items that a player wears, in the form in which the servers store them.
struct PlayerAllGears {
    using Worn = engine::OrderedMap<int32_t, AvatarEquipItem>;

    std::vector<PlayerAllGearsItem> items;

    /// Reads which items a player wears, from a text of the servers. The result is empty if the text lists no
    /// items. Throws a JsonError if the text isn't JSON.
    static PlayerAllGears Parse(const std::string& json);
    /// Returns the worn items as JSON, in the form that Parse() reads.
    static std::string GetPlayerAllGears(const Worn& equipedItemDict, bool isMale);
    /// Returns the `nID` of each item as text.
    static std::vector<std::string> GetPlayerAllGearsNID(const Worn& equipedItemDict);
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
