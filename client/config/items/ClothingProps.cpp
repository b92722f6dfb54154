#include "client/config/items/ClothingProps.h"

#include <algorithm>

#include "client/config/Rows.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

using engine::JsonData;

namespace {

/// Codes of the kinds of clothes, see ClothingProps.h. `FirstClothes` to `LastClothes` are kinds of things to
/// wear. `Everything` stands for all kinds together.
constexpr int32_t FirstClothes = 20, LastClothes = 10000, Everything = 10001;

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
    return code < Everything ? static_cast<int32_t>(propEquipmentConfigList.size()) : 0;
}

bool ClothingPropsDetailConfig::HasNew() const {
    const bool isClothes = code >= FirstClothes && code <= LastClothes;
    return isClothes && HasNewItem(*this);
}

void ClothingPropsConfig::Parse(const JsonData& category) {
    ReadRow(category, *this);
    const JsonData* details = category.GetValue("details");
    if (!details) return;
    ForEachRow<ClothingPropsConfig>(*details, [this](const JsonData& json) {
        const auto detail = std::make_shared<ClothingPropsDetailConfig>();
        ReadRow(json, *detail);
        ClothingPropsDetailConfig::codeNameDict[detail->code] = detail->name;
        // `Everything` stands for all kinds together, so only its name is needed.
        if (detail->code != Everything) detailList.push_back(detail);
    });
    SortByOrder(detailList);
}

int32_t ClothingPropsConfig::GetDataCount() const {
    int32_t count = 0;
    for (const auto& detail : detailList) {
        if (detail->code >= FirstClothes) count += detail->GetDataCount();
    }
    return count;
}

bool ClothingPropsConfig::HasNew() const {
    return std::ranges::any_of(
        detailList, [](const auto& detail) { return detail->code <= LastClothes && HasNewItem(*detail); });
}

void ClothingPropsConfigZData::ParseJson(const std::string& jsonStr) {
    ForEachRow<ClothingPropsConfigZData>(JsonData::Parse(jsonStr), [this](const JsonData& json) {
        configs.push_back(std::make_shared<ClothingPropsConfig>());
        configs.back()->Parse(json);
    });
    SortByOrder(configs);
}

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
