#include "client/scene/registry/ApiService.h"

#include <limits>

#include "client/backend/HttpProtocol.h"
#include "client/framework/LoggerUtils.h"
#include "client/scene/description/Reading.h"
#include "client/scene/registry/Retry.h"
#include "client/scene/registry/SCHttpManager.h"
#include "engine/base/JsonMapping.h"
#include "engine/net/Url.h"
#include "engine/scene/AwaitableCallback.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

using APPFramework::Utility::LoggerUtils;
using engine::JsonData;

namespace {

/// Reads the list of components from the `data` of a response. Throws a JsonError if there is no list.
std::vector<HttpComponentInfo> ReadComponentList(const JsonData& data) {
    std::vector<HttpComponentInfo> components;
    for (const JsonData& entry : data.At("list").Elements()) {
        // Skip damaged entries and keep the others.
        engine::CatchAndLog("Component registry",
                            [&] { components.push_back(engine::FromJson<HttpComponentInfo>(entry)); });
    }
    return components;
}

/// Parses a response of the component registry and passes the result to `onComplete`.
void HandleQueryComponentInfo(const std::string& text, const ApiService::OnComplete& onComplete) {
    HttpResp<JsonData> response;
    HttpComponentData components;
    engine::CatchAndLog("Component registry", [&] {
        ReadJson(JsonData::Parse(text), response);
        const bool hasSucceeded = response.error_code == HttpResp<JsonData>::Success && response.data;
        if (hasSucceeded) components.list = ReadComponentList(*response.data);
    });

    if (!components.list) {
        LoggerUtils::LogError("[SC][ApiService][HandleQueryComponentInfo] error message:" +
                              response.error_code);
        onComplete(false, {});
        return;
    }
    onComplete(true, components);
}

}  // namespace

const HttpComponentInfo* HttpComponentData::Find(const std::string& id) const {
    if (!list) return nullptr;
    const auto found = std::ranges::find(*list, id, &HttpComponentInfo::id);
    return found == list->end() ? nullptr : &*found;
}

void ApiService::QueryComponentInfo(const std::vector<std::string>& ids, OnComplete onComplete) {
    if (ids.empty()) return onComplete(false, {});

    std::string list;
    for (const std::string& id : ids) {
        if (!list.empty()) list += ",";
        list += engine::EscapeValue(id);
    }

    const auto onResponse = [onComplete](bool success, const std::string& text) {
        if (!success) {
            LoggerUtils::LogError("[SC][ApiService][QueryComponentInfo] error");
            onComplete(false, {});
            return;
        }
        LoggerUtils::Log("[SC][ApiService][QueryComponentInfo] resp message:" + text);
        HandleQueryComponentInfo(text, onComplete);
    };
    const std::string url = RestApi::Protocol::HttpProtocol::COMPONENT_URL() + "?ids=" + list;
    VR::Vask::SCHttpManager::Instance().Http(url, "GET", /*param=*/"", onResponse);
}

engine::Task<HttpComponentInfo> ApiService::FetchConfiguration(HttpComponentInfo info) {
    HttpComponentConfigInfo& config = info.config_info;
    try {
        engine::Task<std::string> download = DownloadWithRetry(config.config_url);
        const std::string text = co_await std::move(download);
        JsonData json = JsonData::Parse(text);
        // Parse() needs an id and a version. Those of the registry count, even if the file contains others.
        json["id"] = info.id;
        json["version"] = config.version;

        const auto model = std::make_shared<SCGeneralComponentModel>();
        const bool isGeneral = ReadLowerCase(json, "type") == "general";
        if (isGeneral && model->Parse(json)) config.configModel = model;
    } catch (const std::exception& error) {
        engine::LogError("[SC][ApiService] Can't read the configuration of {0}: {1}", info.id, error.what());
    }
    co_return info;
}

engine::Task<std::optional<HttpComponentInfo>> ApiService::FindComponent(std::string id) {
    // QueryComponentInfo() always answers, so no time limit is needed, and there is always a `result`.
    constexpr double NoTimeLimit = std::numeric_limits<double>::infinity();
    const engine::AwaitableCallback<bool, HttpComponentData> onComplete;
    QueryComponentInfo({id}, onComplete);
    const auto result = co_await onComplete.WithTimeout(NoTimeLimit);
    const auto& [success, data] = *result;
    const bool isKnown = success && data.list && !data.list->empty();
    if (!isKnown) co_return std::nullopt;

    engine::Task<HttpComponentInfo> fetch = FetchConfiguration(data.list->front());
    const HttpComponentInfo found = co_await std::move(fetch);
    if (!found.config_info.configModel) co_return std::nullopt;
    co_return found;
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
