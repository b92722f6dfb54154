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

// How the outfit screens sort clothes. A code says what a kind is: details from 20 to 10000 hold things to
// wear, 10001 stands for everything together.

/// Topics of the outfit screens.
BOOST_DEFINE_ENUM_CLASS(ClothingPropsMsg, CLOTHINGPROPS_RED_REFRESH, ClOTHINGPROPS_REFRESH)

/// A kind of clothes within a category.
class ClothingPropsDetailConfig {
public:
    int32_t code = 0;
    std::string name, iconUrl;
    int32_t order = 0;
    /// How the screen looks at the avatar.
    int32_t camera = 0;
    int32_t index = 0;
    /// Of the own backpack; session modules fill it.
    std::vector<std::shared_ptr<PackItemZData>> propEquipmentConfigList;

    /// Of all kinds that were ever read.
    static inline std::unordered_map<int32_t, std::string> codeNameDict;
    /// The empty text for an unknown code.
    static std::string GetCode2Name(int32_t code);

    int32_t GetDataCount() const;
    bool HasNew() const;
};
BOOST_DESCRIBE_STRUCT(ClothingPropsDetailConfig, (), (code, name, iconUrl, order, camera))

class ClothingPropsConfig {
public:
    std::string name;
    int32_t code = 0;
    std::string iconUrl;
    int32_t order = 0;
    int32_t index = 0;
    /// By order.
    std::vector<std::shared_ptr<ClothingPropsDetailConfig>> detailList;

    void Parse(const engine::JsonData& category);
    int32_t GetDataCount() const;
    bool HasNew() const;
};
BOOST_DESCRIBE_STRUCT(ClothingPropsConfig, (), (name, code, iconUrl, order))

/// The categories. A list of category objects, each with its kinds under "details".
class ClothingPropsConfigZData final : public Protocol::ZData {
public:
    /// By order.
    std::vector<std::shared_ptr<ClothingPropsConfig>> configs;

    void ParseJson(const std::string& jsonStr) override;
};

/// Which models a garment has. A list of lists of model objects.
class ClothingPropsModelsZData final : public Protocol::ZData {
public:
    /// By static id.
    std::map<uint64_t, std::shared_ptr<Avatar::ClothingPropsModelsConfig>> modelsDict;

    void ParseJson(const std::string& jsonStr) override;
};

// Plain records for session modules.
struct AvatarPartItem {
    std::string name, iconUrl;
};
struct AvatarPart {
    std::string partName;
    std::vector<std::shared_ptr<AvatarPartItem>> items;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
