#include "client/config/items/ClothingProps.h"

#include <algorithm>

#include "client/config/Rows.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

using engine::JsonData;

namespace {

/// Codes of the kinds of clothes, see ClothingProps.h. `FirstClothesCode` to `LastClothesCode` are kinds of
/// things to wear. `EverythingCode` stands for all kinds together.
constexpr int32_t FirstClothesCode = 20, LastClothesCode = 10000, EverythingCode = 10001;

bool HasNewItem(const ClothingPropsDetailConfig& kind) {
    return std::ranges::any_of(kind.propEquipmentConfigList, [](const auto& item) { return item->nNew; });
}

template <typename Row>
void SortByOrder(std::vector<std::shared_ptr<Row>>& rows) {
    std::ranges::stable_sort(rows, {}, &Row::order);
}

}  // namespace

std::string ClothingPropsDetailConfig::GetCode2Name(int32_t code) {
    const auto found = codeNameDict.find(code);
    return found == codeNameDict.end() ? "" : found->second;
}

int32_t ClothingPropsDetailConfig::GetDataCount() const {
    return code < EverythingCode ? static_cast<int32_t>(propEquipmentConfigList.size()) : 0;
}

bool ClothingPropsDetailConfig::HasNew() const {
    const bool isClothes = code >= FirstClothesCode && code <= LastClothesCode;
    return isClothes && HasNewItem(*this);
}

/// Reads a category, such as shoes, and the kinds of clothes in it.
void ClothingPropsConfig::Parse(const JsonData& category) {
    ReadRow(category, *this);
    const JsonData* kinds = category.GetValue("details");
    if (!kinds) return;
    ForEachRow<ClothingPropsConfig>(*kinds, [this](const JsonData& json) {
        const auto kind = std::make_shared<ClothingPropsDetailConfig>();
        ReadRow(json, *kind);
        ClothingPropsDetailConfig::codeNameDict[kind->code] = kind->name;
        // The kind "everything" has no items of its own. Only its name is needed.
        if (kind->code != EverythingCode) detailList.push_back(kind);
    });
    SortByOrder(detailList);
}

int32_t ClothingPropsConfig::GetDataCount() const {
    int32_t count = 0;
    for (const auto& kind : detailList) {
        // Kinds with lower codes aren't things to wear.
        if (kind->code >= FirstClothesCode) count += kind->GetDataCount();
    }
    return count;
}

bool ClothingPropsConfig::HasNew() const {
    // No need to check `FirstClothesCode`: the shipped table has no kinds below it.
    return std::ranges::any_of(
        detailList, [](const auto& kind) { return kind->code <= LastClothesCode && HasNewItem(*kind); });
}

/// Adds the categories in the text to `configs`.
void ClothingPropsConfigZData::ParseJson(const std::string& jsonStr) {
    ForEachRow<ClothingPropsConfigZData>(JsonData::Parse(jsonStr), [this](const JsonData& json) {
        configs.push_back(std::make_shared<ClothingPropsConfig>());
        configs.back()->Parse(json);
    });
    SortByOrder(configs);
}

/// Adds the garments of all lists in the text to `modelsDict`.
void ClothingPropsModelsZData::ParseJson(const std::string& jsonStr) {
    const JsonData lists = JsonData::Parse(jsonStr);
    for (const JsonData& list : ElementsOf(lists)) {
        ForEachRow<ClothingPropsModelsZData>(list, [this](const JsonData& json) {
            const auto models = Avatar::ClothingPropsModelsConfig::ParseJson(json);
            modelsDict[models->staticID] = models;
        });
    }
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
