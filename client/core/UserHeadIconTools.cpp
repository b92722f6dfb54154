#include "client/core/UserHeadIconTools.h"

#include "client/backend/HttpProtocol.h"
#include "client/backend/IRestApiManager.h"
#include "client/framework/App.h"
#include "engine/base/JsonData.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using APPFramework::Utility::App;
using RestApi::Protocol::HttpProtocol;
using RestApi::Protocol::RestApiManager;

namespace {

/// Time after which cached icon data is requested again.
constexpr std::chrono::minutes Lifetime(1);

std::chrono::milliseconds UtcTime() {
    return std::chrono::milliseconds(engine::Application::Get().clock.UtcMilliseconds());
}

/// Returns the head icon data in a response, or std::nullopt if there is none.
std::optional<std::string> ReadAvatar(const std::string& answer) {
    try {
        const engine::JsonData json = engine::JsonData::Parse(answer);
        if (json.Has("data") && json.At("data").Has("avatar")) return json.At("data").At("avatar").AsText();
    } catch (const engine::JsonError& error) {
        engine::LogError("Can't parse the response with a head icon: {0}", error.what());
    }
    return std::nullopt;
}

}  // namespace

void UserHeadIconTools::RequestIconData(const std::string& url, Answered onAnswer) {
    const auto onRefused = [onAnswer](const std::string& detail) {
        engine::LogError("@Utils GetAvartarHeadRes Error, detail:{0}", detail);
        onAnswer("");
    };
    const auto onResponse = [=](int64_t status, const engine::HttpHeaders&, const std::string& text) {
        if (status == 200) {
            engine::LogInfo("GetAvartarHeadRes message:{0}", text);
            onAnswer(ReadAvatar(text));
        } else {
            onRefused(text);
        }
    };
    const auto onFailure = [=](int64_t status, const std::string& error) {
        const bool hasResponse = status != 0;
        if (hasResponse) {
            onRefused(error);
        } else {
            // Without a response, it's unknown whether the user has an icon. Don't call `onAnswer`, or
            // GetAvartarHeadRes() would cache that there is none.
            engine::LogError("Can't request a head icon: {0}", error);
        }
    };
    constexpr int NoTimeout = 0;
    constexpr bool WithAccount = true;
    App::Instance()->StartTask(RestApiManager::_http(url, "GET", /*param=*/"", /*reqHeaders=*/{}, onResponse,
                                                     onFailure, NoTimeout, WithAccount));
}

/// Returns the user's cached icon data. Returns null if there is none, if it has expired, or if a request for
/// newer data is running.
const std::string* UserHeadIconTools::FindCached(const std::string& userId) {
    const auto found = s_cache.find(userId);
    if (found == s_cache.end()) return nullptr;

    const CacheItem& item = found->second;
    // While a request is running, the entry has no data, or only expired data.
    const bool isRequestRunning = item.LatestRequest != nullptr;
    if (isRequestRunning) return nullptr;

    const auto age = UtcTime() - item.Timestamp;
    // If the age is negative, the device's clock has been set back. The entry then counts as expired.
    const bool isValid = age.count() >= 0 && age < Lifetime;
    return isValid ? &item.Data : nullptr;
}

void UserHeadIconTools::GetAvartarHeadRes(const std::string& userId, Callback callback) {
    if (const std::string* cached = FindCached(userId)) {
        // Pass a copy, because the callback may change the cache.
        engine::CallHook(callback, std::string(*cached));
        return;
    }

    const std::string url =
        engine::Format("{0}?user_id={1}&use_default=True", HttpProtocol::GET_AVATAR_HEADS(), userId);
    engine::LogInfo("GetAvartarHeadRes url:{0}", url);

    // Mark this request as the user's latest one, by a new pointer. The number behind it has no meaning.
    CacheItem& item = s_cache[userId];
    item.LatestRequest = std::make_shared<int>();
    const std::weak_ptr<int> request = item.LatestRequest;
    const auto onAnswer = [=](const std::optional<std::string>& iconData) {
        // `request` expires as soon as a later request starts or the cached data changes.
        const bool isLatest = !request.expired();
        // If there is no icon data, cache that too, so that the server isn't asked again at once.
        if (isLatest) UpdateAvartarHeadRes(userId, iconData.value_or(""));
        if (iconData && callback) callback(*iconData);
    };
    RequestIconData(url, onAnswer);
}

void UserHeadIconTools::UpdateAvartarHeadRes(const std::string& userId, const std::string& data) {
    // Without LatestRequest, the response to a request that is still running won't replace `data`.
    s_cache[userId] = {.Data = data, .Timestamp = UtcTime(), .LatestRequest = nullptr};
}

void UserHeadIconTools::DeleteAvartarHeadRes(const std::string& userId) { s_cache.erase(userId); }

}  // namespace Telvo::Zuzi::QEL::MetaCore
