#include "client/scene/registry/ApiService.h"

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

const HttpComponentInfo* HttpComponentData::Find(const std::string& id) const {
    if (!list) return nullptr;
    const auto found = std::ranges::find(*list, id, &HttpComponentInfo::id);
    return found == list->end() ? nullptr : &*found;
}

void ApiService::QueryComponentInfo(const std::vector<std::string>& ids, OnComplete onComplete) {
    if (ids.empty()) return onComplete(false, {});
    std::string list;
    for (const std::string& id : ids) list += (list.empty() ? "" : ",") + engine::EscapeValue(id);
    const auto answered = [onComplete](bool success, const std::string& text) {
        if (!success) {
            LoggerUtils::LogError("[SC][ApiService][QueryComponentInfo] error");
            return onComplete(false, {});
        }
        LoggerUtils::Log("[SC][ApiService][QueryComponentInfo] resp message:" + text);
        HttpResp<JsonData> answer;
        HttpComponentData known;
        engine::CatchAndLog("Component registry", [&] {
            ReadJson(JsonData::Parse(text), answer);
            if (answer.error_code != answer.Success || !answer.data) return;
            const auto& entries = answer.data->At("list").Elements();
            known.list.emplace();
            // Skip damaged entries and keep the others.
            for (const JsonData& entry : entries) {
                engine::CatchAndLog("Component registry", [&] {
                    known.list->push_back(engine::FromJson<HttpComponentInfo>(entry));
                });
            }
        });
        if (known.list) return onComplete(true, known);
        LoggerUtils::LogError("[SC][ApiService][HandleQueryComponentInfo] error message:" +
                              answer.error_code);
        onComplete(false, {});
    };
    VR::Vask::SCHttpManager::Instance().Http(
        RestApi::Protocol::HttpProtocol::COMPONENT_URL() + "?ids=" + list, "GET", "", answered);
}

engine::Task<HttpComponentInfo> ApiService::FetchConfiguration(HttpComponentInfo info) {
    HttpComponentConfigInfo& config = info.config_info;
    try {
        engine::Task<std::string> file = DownloadWithRetry(config.config_url);
        JsonData json = JsonData::Parse(co_await std::move(file));
        json["id"] = info.id;
        json["version"] = config.version;
        const auto model = std::make_shared<SCGeneralComponentModel>();
        if (ReadLowerCase(json, "type") == "general" && model->Parse(json)) config.configModel = model;
    } catch (const std::exception& error) {
        engine::LogError("[SC][ApiService] Can't read the configuration of {0}: {1}", info.id, error.what());
    }
    co_return info;
}

engine::Task<std::optional<HttpComponentInfo>> ApiService::FindComponent(std::string id) {
    // No time limit is needed here, since QueryComponentInfo() always answers.
    constexpr double Never = 1e9;
    const engine::AwaitableCallback<bool, HttpComponentData> response;
    QueryComponentInfo({id}, response);
    const auto got = co_await response.WithTimeout(Never);
    const auto& [success, data] = *got;
    if (!success || !data.list || data.list->empty()) co_return std::nullopt;
    engine::Task<HttpComponentInfo> fetch = FetchConfiguration(data.list->front());
    const HttpComponentInfo found = co_await std::move(fetch);
    if (!found.config_info.configModel) co_return std::nullopt;
    co_return found;
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
