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

/// Appends the parameters to a URL, percent-encoded.
std::string AddQuery(const std::string& url, const engine::OrderedMap<std::string, std::string>& query) {
    // A form's body has the same encoding as a query.
    engine::HttpCall form;
    form.SetForm(query);
    return url + "?" + form.body;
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
    if (!known) {
        DownloadConfig(staticId, callback);
        return;
    }
    // Pass a copy of the pointer: the callback may change `Items`.
    if (callback) callback(PropConfigSrc::PropConfigSrc_Local, Item(*known));
}

void BackpackTypeConfig::GetItemsConfig(const std::string& staticId, const std::string& businessId,
                                        const Callback& callback) {
    const Item* known = ItemsByBusinessId.Find(businessId);
    if (!known) {
        DownloadConfig(staticId, businessId, callback);
        return;
    }
    // Pass a copy of the pointer: the callback may change `ItemsByBusinessId`.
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

/// Requests an item, and passes it to `callback` when it has arrived. If a request to the same URL is running
/// already, waits for its response instead.
void BackpackTypeConfig::Download(const std::string& url, const ItemIds& ids, const Callback& callback) {
    std::vector<Callback>& waiting = m_waiting[url];
    waiting.push_back(callback);
    const bool isAlreadyRequested = waiting.size() > 1;
    if (isAlreadyRequested) return;

    const auto self = shared_from_this();
    const auto onResponse = [self, url, ids](int64_t, const engine::HttpHeaders&, const std::string& text) {
        self->HandleResponse(url, ids, text);
    };
    const auto onFailed = [self, url](int64_t, const std::string& error) {
        constexpr auto NoSource = PropConfigSrc::PropConfigSrc_Default;
        self->RunCallbacks(url, NoSource, /*item=*/nullptr);
        LoggerUtils::LogError("Config Requet Error:道具读取配置异常:" + url + ",详情:" + error,
                              "BackpackConfig");
    };
    constexpr int NoTimeout = 0;
    constexpr bool WithAccount = true;
    APPFramework::Utility::App::Instance()->StartTask(RestApiManager::_http(
        url, "GET", /*param=*/"", /*reqHeaders=*/{}, onResponse, onFailed, NoTimeout, WithAccount));
}

/// Passes the item in the response, or null, to all callbacks that wait for it. Then adds it to the table. A
/// callback that asks for the same item requests it again, since the table doesn't have it yet.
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

/// Returns the item in a response. Returns null if the response has an error or isn't about the requested
/// item.
BackpackTypeConfig::Item BackpackTypeConfig::ParseResponse(const ItemIds& ids, const std::string& text) {
    const JsonData response = JsonData::Parse(text);
    const JsonData* data = ResponseData(response);
    if (!data) return nullptr;

    // Id 0 means that there is no item. Any other id is right if the item was requested by its component id,
    // since its static id wasn't known then.
    const std::string id = data->GetValue("id", "0");
    const bool isFound = ids.staticId.empty() ? id != "0" : id == ids.staticId;
    if (!isFound) {
        LogMissingItem(ids);
        return nullptr;
    }
    return BackpackItemsDetailsConfig::Read(id, *data, PropConfigSrc::PropConfigSrc_Remote);
}

void BackpackTypeConfig::LogMissingItem(const ItemIds& ids) {
    if (ids.businessId.empty()) {
        LoggerUtils::LogError(engine::Format("道具配置更新失败: {0} 不存在", ids.staticId));
    } else {
        LoggerUtils::LogError(engine::Format("道具配置更新失败: staticId:{0} 不存在, businessId:{1}",
                                             ids.staticId, ids.businessId));
    }
}

void BackpackTypeConfig::RunCallbacks(const std::string& url, PropConfigSrc source, const Item& item) {
    // Take the callbacks out of m_waiting before running them: they may request the same item again.
    const auto waiting = m_waiting.extract(url);
    if (waiting.empty()) return;
    for (const Callback& callback : waiting.mapped()) engine::CallHook(callback, source, item);
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
