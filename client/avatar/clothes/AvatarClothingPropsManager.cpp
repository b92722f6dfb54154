#include "client/avatar/clothes/AvatarClothingPropsManager.h"

#include <algorithm>
#include <filesystem>

#include "client/backend/HttpProtocol.h"
#include "client/backend/IRestApiManager.h"
#include "client/config/Rows.h"
#include "client/config/StrictReaders.h"
#include "client/config/TableText.h"
#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::Avatar::Protocol {

namespace {

/// Seconds between two attempts to load a table.
constexpr double RetryInterval = 10;
/// Timeout in seconds for the list of items, since a server may accept a request and never respond. Must be
/// long enough to receive the whole list over a slow connection.
constexpr int Timeout = 120;

}  // namespace

using APPFramework::Utility::App;
using APPFramework::Utility::LoggerUtils;
using Config::Define::Avatar::AvatarPartType;
using Config::Define::Avatar::ModelBonesOffsetData;
using Config::Define::Avatar::ModelBonesOffsetDataSave;
using engine::JsonData;

void AvatarClothingPropsManager::Init() {
    LoggerUtils::Log("===AvatarClothingPropsManager Init");
    App::Instance()->StartTask(Polling());
    LoadSaveInfos();
}

void AvatarClothingPropsManager::LoadSaveInfos() { App::Instance()->StartTask(LoadModels()); }

// --- The list of items

std::string AvatarClothingPropsManager::GetEquipmentConfig(const std::string& dateTime,
                                                           const std::string& testStatus,
                                                           const std::string& dataStatus) {
    return RestApi::Protocol::HttpProtocol::ITEM_LIST_URL() + "?date_time=" + dateTime +
           "&test_status=" + testStatus + "&data_status=" + dataStatus;
}

engine::Task<> AvatarClothingPropsManager::Polling() {
    bool loaded = false;
    const auto received = [this, &loaded](int64_t, const engine::HttpHeaders&, const std::string& text) {
        ParseItems(text);
        loaded = true;
    };
    const auto failed = [](int64_t, const std::string& error) {
        LoggerUtils::LogError("装备信息拉取失败  " + error);
    };
    while (true) {
        try {
            // The date "0" requests all items, not only those that changed recently.
            co_await RestApi::Protocol::RestApiManager::_http(GetEquipmentConfig("0", ""), "GET", "", {},
                                                              received, failed, Timeout, true);
        } catch (const std::exception& error) {
            failed(0, error.what());
        }
        if (loaded) co_return;
        co_await engine::Seconds(RetryInterval);
    }
}

void AvatarClothingPropsManager::ParseItems(const std::string& reply) {
    const JsonData answer = JsonData::Parse(reply);
    if (const JsonData* items = answer.GetValue("data")) {
        for (const JsonData& json : items->Elements()) {
            try {
                const auto item = ClothingPropsModelsConfig::ParseJson2(json);
                staticIDInfoDict.Set(item->staticID, *item);
            } catch (const engine::JsonError& error) {
                LoggerUtils::LogError("Ignoring an invalid item of clothing: " + std::string(error.what()));
            }
        }
    }
    LoggerUtils::Log("===AvatarClothingPropsManager 装备总数量更新2:" +
                     engine::ToText(staticIDInfoDict.Count()));
    // If the models haven't been loaded yet, ParseModels() calls JoinItemsWithModels() later.
    if (!quicModelDict.Empty()) JoinItemsWithModels();
}

// --- The table of models

engine::Task<> AvatarClothingPropsManager::LoadModels() {
    while (true) {
        try {
            const std::string table = co_await Config::LoadText("ModelInfo.json");
            ParseModels(table);
            co_return;
        } catch (const std::exception& error) {
            saveModelDict.Clear();
            LoggerUtils::LogError("Can't load the clothing models, trying again: " +
                                  std::string(error.what()));
        }
        co_await engine::Seconds(RetryInterval);
    }
}

void AvatarClothingPropsManager::ParseModels(const std::string& table) {
    saveModelDict.Clear();
    const JsonData models = table.empty() ? JsonData::Array() : JsonData::Parse(table);
    Config::ForEachRow<ModelInfoSave>(models, [this](const JsonData& json) {
        try {
            AddModel(json);
        } catch (const engine::JsonError& error) {
            LoggerUtils::LogError("Ignoring an invalid clothing model: " + std::string(error.what()));
        }
    });
    JoinItemsWithModels();
    LoggerUtils::Log(
        engine::Format("===AvatarClothingPropsManager####装扮:saveModelDict: {0}, quickstaticIDInfoDict: "
                       "{1}, quicModelDict: {2}",
                       saveModelDict.Count(), quickstaticIDInfoDict.Count(), quicModelDict.Count()));
}

void AvatarClothingPropsManager::AddModel(const JsonData& json) {
    const auto model = std::make_shared<ModelInfoSave>(ModelInfoSave::Parse(json));
    if (model->addressablePath.empty())
        model->addressablePath = std::filesystem::path(model->assetsPath).stem().string();
    model->saveAssetsPath.clear();

    QuickModelInfo quick;
    quick.id = model->id;
    quick.addressablePath = engine::ReplaceAll(model->addressablePath, "High", "Low");
    quick.boneName = model->boneName;
    for (const ModelEquipmentPartsSave& part : model->partsList) {
        if (part.isChoose) quick.partsList.push_back(AvatarPartType{Config::ParseNumber<int32_t>(part.id)});
    }
    for (const ModelBonesOffsetDataSave& offset : model->boneOffsetDatas)
        quick.boneOffsetDatas.push_back(ModelBonesOffsetData::Parse(offset));

    LoggerUtils::Log("ms.id: " + model->id);
    quicModelDict.Set(model->id, std::move(quick));
    saveModelDict.Set(model->id, model);
}

void AvatarClothingPropsManager::JoinItemsWithModels() {
    const auto find = [this](const std::string& id) {
        const QuickModelInfo* model =
            id.empty() ? nullptr : quicModelDict.Find(std::string(engine::Trim(id)));
        return model ? *model : QuickModelInfo();
    };
    for (const auto& [staticId, item] : staticIDInfoDict) {
        QuickClothingPropsModelsConfig quick{staticId, find(item.resModel1), find(item.resModel2)};
        if (quick.info1.id.empty() && quick.info2.id.empty())
            LoggerUtils::Log("Wrong Cfg Data in ClothPropsModels");
        quickstaticIDInfoDict.Set(staticId, std::move(quick));
    }
}

// --- Models

std::shared_ptr<const ModelInfoSave> AvatarClothingPropsManager::FindSaveInfo(
    const std::string& identifier) const {
    const auto* found = saveModelDict.Find(identifier);
    return found ? *found : nullptr;
}

std::vector<std::shared_ptr<const ModelInfoSave>> AvatarClothingPropsManager::FindSaveInfos(
    const std::vector<std::string>& identifier) const {
    std::vector<std::shared_ptr<const ModelInfoSave>> models;
    for (const std::string& id : identifier) {
        if (auto model = FindSaveInfo(id)) models.push_back(std::move(model));
    }
    return models;
}

std::shared_ptr<const ModelInfoSave> AvatarClothingPropsManager::FindModelInfoSaveByPartID(
    const AvatarEquipItem& item, const std::string& id, AvatarGender gender) const {
    for (auto& model : FindSaveInfos(engine::Split(GetEquipModelResId(item, gender), ";"))) {
        if (std::ranges::find(model->partsList, id, &ModelEquipmentPartsSave::id) != model->partsList.end())
            return model;
    }
    return nullptr;
}

std::vector<ModelEquipmentPartsSave> AvatarClothingPropsManager::GetMoXingZhanWei(const AvatarEquipItem& item,
                                                                                  AvatarGender gender) const {
    std::vector<ModelEquipmentPartsSave> parts;
    for (const auto& model : FindSaveInfos(engine::Split(GetEquipModelResId(item, gender), ";")))
        std::ranges::copy_if(model->partsList, std::back_inserter(parts), &ModelEquipmentPartsSave::isChoose);
    return parts;
}

namespace {

std::vector<std::string> PartIdsByPriority(const std::vector<ModelEquipmentPartsSave>& parts,
                                           bool lowPriority) {
    std::vector<std::string> ids;
    for (const ModelEquipmentPartsSave& part : parts) {
        if (part.lowPriority == lowPriority) ids.push_back(part.id);
    }
    return ids;
}

}  // namespace

std::vector<std::string> AvatarClothingPropsManager::GetMoXingZhanWeiHeightIDs(const AvatarEquipItem& item,
                                                                               AvatarGender gender) const {
    return PartIdsByPriority(GetMoXingZhanWei(item, gender), false);
}

std::vector<std::string> AvatarClothingPropsManager::GetMoXingZhanWeiLowIDs(const AvatarEquipItem& item,
                                                                            AvatarGender gender) const {
    return PartIdsByPriority(GetMoXingZhanWei(item, gender), true);
}

// --- Items

const std::string& AvatarClothingPropsManager::GetEquipModelResId(const AvatarEquipItem& item,
                                                                  AvatarGender gender) {
    return gender == AvatarGender::Female ? item.EquipModel1 : item.EquipModel2;
}

AvatarEquipItem& AvatarClothingPropsManager::SetEquipModelResId(AvatarEquipItem& item,
                                                                const std::string& resIds,
                                                                AvatarGender gender) {
    (gender == AvatarGender::Female ? item.EquipModel1 : item.EquipModel2) = resIds;
    return item;
}

AvatarEquipItem AvatarClothingPropsManager::CreateAvatarItemByStaticID(uint64_t staticID) const {
    AvatarEquipItem item;
    item.StaticID = staticID;
    if (const ClothingPropsModelsConfig* models = staticIDInfoDict.Find(staticID)) {
        item.EquipModel1 = models->resModel1;
        item.EquipModel2 = models->resModel2;
        item.equipType = models->equipType;
    }
    return item;
}

AvatarEquipItem AvatarClothingPropsManager::Config2AvatarEquipItem(
    uint64_t nID, uint64_t staticID, int32_t equipType, const std::string& model1, const std::string& model2,
    const std::string& model3, const std::string& model4, const std::string& model5,
    const std::string& model6) {
    return {equipType, model1, model2, model3, model4, model5, model6, {}, staticID, nID};
}

std::vector<std::string> AvatarClothingPropsManager::GetInitPartId(
    int32_t id, const std::map<int32_t, std::vector<EquipInitItem>>* allEquipData) {
    std::vector<std::string> values;
    if (!allEquipData) return values;
    const auto found = allEquipData->find(id);
    if (found == allEquipData->end()) return values;
    for (const EquipInitItem& item : found->second) values.push_back(item.value);
    return values;
}

}  // namespace Telvo::Zuzi::QEL::Avatar::Protocol
