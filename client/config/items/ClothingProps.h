#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/config/ZData.h"
#include "client/config/avatar/EquipmentRecords.h"
#include "client/config/items/PackItemZData.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

// The outfit screens sort clothes into categories, and each category into kinds. The code of a kind tells
// what it contains: 20 to 10000 things to wear, 10001 everything together. The shipped table has no other
// kinds.

/// Message bus topics of the outfit screens.
BOOST_DEFINE_ENUM_CLASS(ClothingPropsMsg, CLOTHINGPROPS_RED_REFRESH, ClOTHINGPROPS_REFRESH)

/// A kind of clothes within a category.
class ClothingPropsDetailConfig {
public:
    int32_t code = 0;
    std::string name, iconUrl;
    int32_t order = 0;
    /// Number of the camera view in which the outfit screen shows the avatar.
    int32_t camera = 0;
    int32_t index = 0;
    /// The items of this kind in the user's backpack. Downloaded modules fill the list.
    std::vector<std::shared_ptr<PackItemZData>> propEquipmentConfigList;

    /// Names of the kinds of clothes that any table has listed so far, by code.
    static inline std::unordered_map<int32_t, std::string> codeNameDict;
    /// Returns the name of the kind of clothes with that code, or an empty string if the code is unknown.
    static std::string GetCode2Name(int32_t code);

    /// Returns the number of items of this kind in the user's backpack. The kind "everything" has no items of
    /// its own.
    int32_t GetDataCount() const;
    bool HasNew() const;
};
BOOST_DESCRIBE_STRUCT(ClothingPropsDetailConfig, (), (code, name, iconUrl, order, camera))

/// A category of clothes, with its kinds.
class ClothingPropsConfig {
public:
    std::string name;
    int32_t code = 0;
    std::string iconUrl;
    int32_t order = 0;
    int32_t index = 0;
    /// Sorted by `order`.
    std::vector<std::shared_ptr<ClothingPropsDetailConfig>> detailList;

    void Parse(const engine::JsonData& category);
    /// Returns the number of items in the user's backpack that belong to this category.
    int32_t GetDataCount() const;
    bool HasNew() const;
};
BOOST_DESCRIBE_STRUCT(ClothingPropsConfig, (), (name, code, iconUrl, order))

/// The categories of clothes. ParseJson() reads a JSON array of categories, each with its kinds under
/// "details".
class ClothingPropsConfigZData final : public Protocol::ZData {
public:
    /// Sorted by `order`.
    std::vector<std::shared_ptr<ClothingPropsConfig>> configs;

    void ParseJson(const std::string& jsonStr) override;
};

/// The models of all garments. ParseJson() reads a JSON array of arrays of objects.
class ClothingPropsModelsZData final : public Protocol::ZData {
public:
    /// Models by the garment's static id.
    std::map<uint64_t, std::shared_ptr<Avatar::ClothingPropsModelsConfig>> modelsDict;

    void ParseJson(const std::string& jsonStr) override;
};

// Structs for downloaded modules. The client itself doesn't use them.
struct AvatarPartItem {
    std::string name, iconUrl;
};
struct AvatarPart {
    std::string partName;
    std::vector<std::shared_ptr<AvatarPartItem>> items;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
