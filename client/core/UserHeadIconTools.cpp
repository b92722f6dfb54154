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
    const auto succeeded = [=](int64_t status, const engine::HttpHeaders&, const std::string& text) {
        if (status != 200) {
            engine::LogError("@Utils GetAvartarHeadRes Error, detail:{0}", text);
            return onAnswer("");
        }
        engine::LogInfo("GetAvartarHeadRes message:{0}", text);
        onAnswer(ReadAvatar(text));
    };
    const auto failed = [=](int64_t status, const std::string& error) {
        if (status == 0) return engine::LogError("Can't request a head icon: {0}", error);
        engine::LogError("@Utils GetAvartarHeadRes Error, detail:{0}", error);
        onAnswer("");
    };
    App::Instance()->StartTask(RestApiManager::_http(url, "GET", "", {}, succeeded, failed, 0, true));
}

void UserHeadIconTools::GetAvartarHeadRes(const std::string& userId, Callback callback) {
    if (const auto found = s_cache.find(userId); found != s_cache.end() && !found->second.LatestRequest) {
        const auto age = UtcTime() - found->second.Timestamp;
        // If the age is negative, the device's clock has been set back. The entry then counts as expired.
        if (age.count() >= 0 && age < Lifetime)
            return engine::CallHook(callback, std::string(found->second.Data));
    }
    const std::string url =
        engine::Format("{0}?user_id={1}&use_default={2}", HttpProtocol::GET_AVATAR_HEADS(), userId, true);
    engine::LogInfo("GetAvartarHeadRes url:{0}", url);
    CacheItem& item = s_cache[userId];
    item.LatestRequest = std::make_shared<int>();
    RequestIconData(
        url, [=, question = std::weak_ptr(item.LatestRequest)](const std::optional<std::string>& avatar) {
            if (!question.expired()) UpdateAvartarHeadRes(userId, avatar.value_or(""));
            if (avatar && callback) callback(*avatar);
        });
}

void UserHeadIconTools::UpdateAvartarHeadRes(const std::string& userId, const std::string& data) {
    s_cache[userId] = {data, UtcTime()};
}

void UserHeadIconTools::DeleteAvartarHeadRes(const std::string& userId) { s_cache.erase(userId); }

}  // namespace Telvo::Zuzi::QEL::MetaCore
