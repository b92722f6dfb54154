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

/// A worn thing with the names of its models.
struct AvatarEquipItem {
    /// A part's number.
    int32_t equipType = 0;
    /// The first is for women, the second for men; the others are only carried on.
    std::string EquipModel1, EquipModel2, EquipModel3, EquipModel4, EquipModel5, EquipModel6;
    std::vector<std::string> modelMaterial;
    uint64_t StaticID = 0, nID = 0;
};

/// Which models a garment has, and on which part it's worn.
struct ClothingPropsModelsConfig {
    uint64_t staticID = 0;
    /// For women.
    std::string resModel1;
    /// For men.
    std::string resModel2;
    int32_t equipType = 0;

    // Both throw for a static id that is no number. The second one reads what the servers send.
    static std::shared_ptr<ClothingPropsModelsConfig> ParseJson(const engine::JsonData& json);
    static std::shared_ptr<ClothingPropsModelsConfig> ParseJson2(const engine::JsonData& json);
};

/// The same with the models themselves.
struct QuickClothingPropsModelsConfig {
    uint64_t staticID = 0;
    /// For women, and for men.
    QuickModelInfo info1, info2;
    int32_t equipType = 0;
};

/// A worn thing with its model.
struct NAvatarEquipItem {
    int32_t equipType = 0;
    uint64_t StaticID = 0;
    QuickModelInfo info;
};

/// What somebody wears, by part, and what lies under it.
template <typename Item>
struct OutfitOf {
    int32_t basePartID = 0;
    uint64_t staticID = 0;
    engine::OrderedMap<int32_t, Item> itemDict, baseDict;
};
using EquipNetData = OutfitOf<AvatarEquipItem>;
using NewEquipNetData = OutfitOf<NAvatarEquipItem>;

/// A thing that is about to be put on.
struct EquipToLoadData {
    AvatarPartType cType{};
    std::string equipment;
    engine::Vector3 pos, rot, scale;
    std::string boneName;
    std::vector<std::string> materialPath;
    /// Once it's made.
    engine::Ref<engine::SceneObject> obj;
};

struct AvatarEquipmentData {
    std::map<std::string, int32_t> parts;
};

struct AvatarFaceData {
    int32_t staticid = -1;
    LOM::Ivra::WebFaceData pinchFaceData;
};

/// Another shape that a player took on.
struct AvatarTransformation {
    /// What the player looks like whose shape has no number.
    static constexpr uint64_t AnyShape = 100000;

    uint64_t avatar_id = AnyShape;
    std::string ex_params;

    /// From "2001 params"; a single word holds only parameters.
    explicit AvatarTransformation(const std::string& text);
};

struct PlayerAllGearsItem {
    int64_t part = 0, id = 0, status = 0, modelItemID = 0;
};

/// All that a player wears, as the servers keep it.
struct PlayerAllGears {
    using Worn = engine::OrderedMap<int32_t, AvatarEquipItem>;

    std::vector<PlayerAllGearsItem> items;

    /// Empty for a text without things. Throws a JsonError for one that isn't JSON.
    static PlayerAllGears Parse(const std::string& json);
    static std::string GetPlayerAllGears(const Worn& equipedItemDict, bool isMale);
    /// The things' own ids as texts.
    static std::vector<std::string> GetPlayerAllGearsNID(const Worn& equipedItemDict);
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
