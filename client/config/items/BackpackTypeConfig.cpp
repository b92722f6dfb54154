#include "client/config/items/BackpackTypeConfig.h"

#include "client/backend/HttpProtocol.h"
#include "client/backend/IRestApiManager.h"
#include "client/config/Rows.h"
#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

using APPFramework::Utility::LoggerUtils;
using engine::JsonData;
using RestApi::Protocol::HttpProtocol;
using RestApi::Protocol::RestApiManager;

namespace {

std::string AddQuery(const std::string& url, const engine::OrderedMap<std::string, std::string>& query) {
    engine::HttpCall call;
    call.SetForm(query);
    return url + "?" + call.body;
}

}  // namespace

void BackpackTypeConfig::ParseJson(const std::string& jsonStr) {
    ForEachEntry<BackpackTypeConfig>(
        JsonData::Parse(jsonStr), [this](const std::string& staticId, const JsonData& item) {
            Items.Set(staticId,
                      BackpackItemsDetailsConfig::Read(staticId, item, PropConfigSrc::PropConfigSrc_Local));
        });
}

// --- Requests

void BackpackTypeConfig::GetItemsConfig(const std::string& staticId, const Callback& callback) {
    const Item* known = Items.Find(staticId);
    if (!known) return DownloadConfig(staticId, callback);
    if (callback) callback(PropConfigSrc::PropConfigSrc_Local, Item(*known));
}

void BackpackTypeConfig::GetItemsConfig(const std::string& staticId, const std::string& businessId,
                                        const Callback& callback) {
    const Item* known = ItemsByBusinessId.Find(businessId);
    if (!known) return DownloadConfig(staticId, businessId, callback);
    if (callback) callback(PropConfigSrc::PropConfigSrc_Local, Item(*known));
}

void BackpackTypeConfig::DownloadConfig(const std::string& staticId, const Callback& callback) {
    Download(GET_BACKPACK_ITME_DETAILS(staticId), {staticId, ""}, callback);
}

void BackpackTypeConfig::DownloadConfig(const std::string& staticId, const std::string& businessId,
                                        const Callback& callback) {
    Download(GET_BACKPACK_ITME_DETAILS(staticId, businessId), {staticId, businessId}, callback);
}

void BackpackTypeConfig::DownloadConfigItemBySCID(const std::string& componentId, const Callback& callback) {
    Download(GET_BACKPACK_ITME_DETAILS_BY_SCID(componentId), {}, callback);
}

std::string BackpackTypeConfig::GET_BACKPACK_ITME_DETAILS(const std::string& staticId) {
    return AddQuery(HttpProtocol::ITEM_URL(), {{"id", staticId}});
}

std::string BackpackTypeConfig::GET_BACKPACK_ITME_DETAILS(const std::string& staticId,
                                                          const std::string& businessId) {
    return AddQuery(HttpProtocol::ITEM_URL(), {{"id", staticId}, {"business_id", businessId}});
}

std::string BackpackTypeConfig::GET_BACKPACK_ITME_DETAILS_BY_SCID(const std::string& componentId) {
    return AddQuery(HttpProtocol::ITEM_BY_COMPONENT_URL(), {{"id", componentId}});
}

// --- Responses

void BackpackTypeConfig::Download(const std::string& url, const ItemIds& ids, const Callback& callback) {
    std::vector<Callback>& waiting = m_waiting[url];
    waiting.push_back(callback);
    if (waiting.size() > 1) return;
    const auto self = shared_from_this();
    const auto taken = [self, url, ids](int64_t, const engine::HttpHeaders&, const std::string& text) {
        self->HandleResponse(url, ids, text);
    };
    const auto failed = [self, url](int64_t, const std::string& error) {
        self->RunCallbacks(url, PropConfigSrc::PropConfigSrc_Default, nullptr);
        LoggerUtils::LogError("Config Requet Error:道具读取配置异常:" + url + ",详情:" + error,
                              "BackpackConfig");
    };
    APPFramework::Utility::App::Instance()->StartTask(
        RestApiManager::_http(url, "GET", "", {}, taken, failed, 0, true));
}

void BackpackTypeConfig::HandleResponse(const std::string& url, const ItemIds& ids, const std::string& text) {
    Item item;
    try {
        item = ParseResponse(ids, text);
    } catch (const std::exception& error) {
        LoggerUtils::LogError("BackpackConfig Get Config Error, message:" + std::string(error.what()));
    }
    RunCallbacks(url, PropConfigSrc::PropConfigSrc_Remote, item);
    if (!item) return;
    if (ids.businessId.empty())
        Items.Set(item->StaticID, item);
    else
        ItemsByBusinessId.Set(ids.businessId, item);
}

BackpackTypeConfig::Item BackpackTypeConfig::ParseResponse(const ItemIds& ids, const std::string& text) {
    const JsonData answer = JsonData::Parse(text);
    const JsonData* data = answer.GetValue("code", -1) == 0 ? answer.GetValue("data") : nullptr;
    if (!data) return nullptr;
    const std::string id = data->GetValue("id", "0");
    if (ids.staticId.empty() ? id == "0" : id != ids.staticId) {
        LoggerUtils::LogError(ids.businessId.empty()
                                  ? engine::Format("道具配置更新失败: {0} 不存在", ids.staticId)
                                  : engine::Format("道具配置更新失败: staticId:{0} 不存在, businessId:{1}",
                                                   ids.staticId, ids.businessId));
        return nullptr;
    }
    return BackpackItemsDetailsConfig::Read(id, *data, PropConfigSrc::PropConfigSrc_Remote);
}

void BackpackTypeConfig::RunCallbacks(const std::string& url, PropConfigSrc source, const Item& item) {
    const auto waiting = m_waiting.extract(url);
    if (waiting.empty()) return;
    for (const Callback& callback : waiting.mapped()) engine::CallHook(callback, source, item);
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
