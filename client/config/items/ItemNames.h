#pragma once

#include <memory>
#include <string>

#include "client/config/Rows.h"
#include "client/config/ZData.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

struct ItemTypeDetail : Protocol::ZData {
    std::string ItemTypeName;
};
struct FurnitureTypeDetail : Protocol::ZData {
    std::string FurnitureTypeName;
};
struct FurnitureSCTypeDetail : Protocol::ZData {
    std::string FurnitureSCTypeName;
};

/// A table of names by id. ParseJson() reads a JSON object like {"1": {"name": "..."}}. GetValue(id) returns
/// the `Detail` with the name, whose member `Name` points to.
template <typename Table, typename Detail, std::string Detail::*Name>
class NameTable : public Protocol::ZData {
public:
    void ParseJson(const std::string& jsonStr) override {
        const auto addName = [this](const std::string& id, const engine::JsonData& json) {
            const auto row = std::make_shared<Detail>();
            (*row).*Name = json.GetValue("name", "");
            SetValue(id, row);
        };
        ForEachEntry<Table>(engine::JsonData::Parse(jsonStr), addName);
    }
};

class ItemType final : public NameTable<ItemType, ItemTypeDetail, &ItemTypeDetail::ItemTypeName> {};
class FurnitureType final
    : public NameTable<FurnitureType, FurnitureTypeDetail, &FurnitureTypeDetail::FurnitureTypeName> {};
class FurnitureSCType final
    : public NameTable<FurnitureSCType, FurnitureSCTypeDetail, &FurnitureSCTypeDetail::FurnitureSCTypeName> {
};

struct PropLocalModelConfig {
    std::string Prefab, ModelDesc;
};
BOOST_DESCRIBE_STRUCT(PropLocalModelConfig, (), (Prefab, ModelDesc))

/// Models of items that are shipped with the client. ParseJson() reads a JSON object with item ids as keys.
class PropLocalModelZData final : public Protocol::ZData {
public:
    engine::OrderedMap<std::string, std::shared_ptr<PropLocalModelConfig>> PropLocalModelDict;

    void ParseJson(const std::string& jsonStr) override {
        const auto addModel = [this](const std::string& id, const engine::JsonData& json) {
            const auto model = std::make_shared<PropLocalModelConfig>();
            ReadRow(json, *model);
            PropLocalModelDict.Set(id, model);
        };
        ForEachEntry<PropLocalModelZData>(engine::JsonData::Parse(jsonStr), addModel);
    }
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
