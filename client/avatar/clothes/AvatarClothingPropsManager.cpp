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

namespace {

void LogFailedRequest(const std::string& error) { LoggerUtils::LogError("装备信息拉取失败  " + error); }

}  // namespace

// Loads the list of items once. Repeats the request until it succeeds.
engine::Task<> AvatarClothingPropsManager::Polling() {
    bool isLoaded = false;
    const auto onResponse = [this, &isLoaded](int64_t, const engine::HttpHeaders&, const std::string& text) {
        ParseItems(text);
        isLoaded = true;
    };
    const auto onFailed = [](int64_t, const std::string& error) { LogFailedRequest(error); };
    constexpr bool SendsAccountAndToken = true;
    while (true) {
        try {
            const std::string url = GetEquipmentConfig(/*dateTime=*/"0", /*testStatus=*/"");
            co_await RestApi::Protocol::RestApiManager::_http(url, "GET", /*param=*/"", /*reqHeaders=*/{},
                                                              onResponse, onFailed, Timeout,
                                                              SendsAccountAndToken);
        } catch (const std::exception& error) {
            LogFailedRequest(error.what());
        }
        if (isLoaded) co_return;
        co_await engine::Seconds(RetryInterval);
    }
}

void AvatarClothingPropsManager::ParseItems(const std::string& reply) {
    const JsonData answer = JsonData::Parse(reply);
    if (const JsonData* items = answer.GetValue("data")) {
        for (const JsonData& json : items->Elements()) {
            try {
                // ParseJson2() reads the server's format, ParseJson() that of the shipped tables.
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

// Loads the table of models. Tries again until that succeeds.
engine::Task<> AvatarClothingPropsManager::LoadModels() {
    while (true) {
        try {
            const std::string table = co_await Config::LoadText("ModelInfo.json");
            ParseModels(table);
            co_return;
        } catch (const std::exception& error) {
            // Don't keep the models of an earlier table. Only their low-detail variants stay in use.
            saveModelDict.Clear();
            LoggerUtils::LogError("Can't load the clothing models, trying again: " +
                                  std::string(error.what()));
        }
        co_await engine::Seconds(RetryInterval);
    }
}

void AvatarClothingPropsManager::ParseModels(const std::string& table) {
    // Don't clear `quicModelDict`: items can still use low-detail models that the new table lacks.
    saveModelDict.Clear();
    // An empty file counts as an empty table.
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

namespace {

/// Returns the low-detail variant of a model. It lists only the avatar parts that the model covers
/// (`isChoose`).
QuickModelInfo LowDetailVariant(const ModelInfoSave& model) {
    QuickModelInfo variant;
    variant.id = model.id;
    variant.addressablePath = engine::ReplaceAll(model.addressablePath, "High", "Low");
    variant.boneName = model.boneName;
    for (const ModelEquipmentPartsSave& part : model.partsList) {
        if (part.isChoose) variant.partsList.push_back(AvatarPartType{Config::ParseNumber<int32_t>(part.id)});
    }
    for (const ModelBonesOffsetDataSave& offset : model.boneOffsetDatas)
        variant.boneOffsetDatas.push_back(ModelBonesOffsetData::Parse(offset));
    return variant;
}

}  // namespace

// Adds a model to `saveModelDict`, and its low-detail variant to `quicModelDict`.
void AvatarClothingPropsManager::AddModel(const JsonData& json) {
    const auto model = std::make_shared<ModelInfoSave>(ModelInfoSave::Parse(json));
    // Without an `addressablePath`, the model is loaded by its file's name.
    if (model->addressablePath.empty())
        model->addressablePath = std::filesystem::path(model->assetsPath).stem().string();
    // Only the authoring tools need this path.
    model->saveAssetsPath.clear();

    QuickModelInfo lowDetail = LowDetailVariant(*model);
    LoggerUtils::Log("ms.id: " + model->id);
    quicModelDict.Set(model->id, std::move(lowDetail));
    saveModelDict.Set(model->id, model);
}

// Fills `quickstaticIDInfoDict` from the items and their models. There, an item's models are found by the
// item's static id.
void AvatarClothingPropsManager::JoinItemsWithModels() {
    // Returns an empty model if there is none with that id.
    const auto findModel = [this](const std::string& id) {
        if (id.empty()) return QuickModelInfo();
        // In the list of items, a model's id may have spaces around it.
        const QuickModelInfo* model = quicModelDict.Find(std::string(engine::Trim(id)));
        return model ? *model : QuickModelInfo();
    };
    for (const auto& [staticId, item] : staticIDInfoDict) {
        // The first model is for women, the second for men.
        QuickClothingPropsModelsConfig models{
            .staticID = staticId, .info1 = findModel(item.resModel1), .info2 = findModel(item.resModel2)};
        const bool hasNoModel = models.info1.id.empty() && models.info2.id.empty();
        if (hasNoModel) LoggerUtils::Log("Wrong Cfg Data in ClothPropsModels");
        quickstaticIDInfoDict.Set(staticId, std::move(models));
    }
}

// --- Models

std::shared_ptr<const ModelInfoSave> AvatarClothingPropsManager::FindSaveInfo(
    const std::string& modelId) const {
    const auto* found = saveModelDict.Find(modelId);
    return found ? *found : nullptr;
}

std::vector<std::shared_ptr<const ModelInfoSave>> AvatarClothingPropsManager::FindSaveInfos(
    const std::vector<std::string>& modelIds) const {
    std::vector<std::shared_ptr<const ModelInfoSave>> models;
    for (const std::string& id : modelIds) {
        if (auto model = FindSaveInfo(id)) models.push_back(std::move(model));
    }
    return models;
}

std::shared_ptr<const ModelInfoSave> AvatarClothingPropsManager::FindModelInfoSaveByPartID(
    const AvatarEquipItem& item, const std::string& partId, AvatarGender gender) const {
    const std::vector<std::string> modelIds = engine::Split(GetEquipModelResId(item, gender), ";");
    for (const auto& model : FindSaveInfos(modelIds)) {
        for (const ModelEquipmentPartsSave& part : model->partsList) {
            if (part.id == partId) return model;
        }
    }
    return nullptr;
}

/// The name is Chinese for the space that a model takes.
std::vector<ModelEquipmentPartsSave> AvatarClothingPropsManager::GetMoXingZhanWei(const AvatarEquipItem& item,
                                                                                  AvatarGender gender) const {
    const std::vector<std::string> modelIds = engine::Split(GetEquipModelResId(item, gender), ";");
    std::vector<ModelEquipmentPartsSave> coveredParts;
    for (const auto& model : FindSaveInfos(modelIds)) {
        for (const ModelEquipmentPartsSave& part : model->partsList) {
            if (part.isChoose) coveredParts.push_back(part);
        }
    }
    return coveredParts;
}

namespace {

/// Returns the ids of the `parts` that have the given priority. Where two items cover the same part, the one
/// with the low priority gives way.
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
    return PartIdsByPriority(GetMoXingZhanWei(item, gender), /*lowPriority=*/false);
}

std::vector<std::string> AvatarClothingPropsManager::GetMoXingZhanWeiLowIDs(const AvatarEquipItem& item,
                                                                            AvatarGender gender) const {
    return PartIdsByPriority(GetMoXingZhanWei(item, gender), /*lowPriority=*/true);
}

// --- Items

const std::string& AvatarClothingPropsManager::GetEquipModelResId(const AvatarEquipItem& item,
                                                                  AvatarGender gender) {
    return gender == AvatarGender::Female ? item.EquipModel1 : item.EquipModel2;
}

AvatarEquipItem& AvatarClothingPropsManager::SetEquipModelResId(AvatarEquipItem& item,
                                                                const std::string& resIds,
                                                                AvatarGender gender) {
    if (gender == AvatarGender::Female)
        item.EquipModel1 = resIds;
    else
        item.EquipModel2 = resIds;
    return item;
}

AvatarEquipItem AvatarClothingPropsManager::CreateAvatarItemByStaticID(uint64_t staticID) const {
    AvatarEquipItem item;
    item.StaticID = staticID;
    // An unknown item has no models.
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
    return {.equipType = equipType,
            .EquipModel1 = model1,
            .EquipModel2 = model2,
            .EquipModel3 = model3,
            .EquipModel4 = model4,
            .EquipModel5 = model5,
            .EquipModel6 = model6,
            .modelMaterial = {},
            .StaticID = staticID,
            .nID = nID};
}

/// Despite its name, returns ids of items, not of avatar parts.
std::vector<std::string> AvatarClothingPropsManager::GetInitPartId(
    int32_t avatarId, const std::map<int32_t, std::vector<EquipInitItem>>* itemsByAvatar) {
    if (!itemsByAvatar) return {};
    const auto avatar = itemsByAvatar->find(avatarId);
    if (avatar == itemsByAvatar->end()) return {};

    std::vector<std::string> itemIds;
    for (const EquipInitItem& item : avatar->second) itemIds.push_back(item.value);
    return itemIds;
}

}  // namespace Telvo::Zuzi::QEL::Avatar::Protocol
