#include "client/scene/SCLauncher.h"

#include "client/backend/HttpProtocol.h"
#include "client/backend/HttpStatus.h"
#include "client/backend/IRestApiManager.h"
#include "client/core/session/NetworkManager.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/ServiceManager.h"
#include "client/scene/registry/ApiService.h"
#include "client/scene/registry/Paths.h"
#include "client/scene/registry/Retry.h"
#include "engine/base/JsonMapping.h"
#include "engine/net/HttpRequest.h"
#include "engine/net/Url.h"

using Telvo::APPFramework::ServiceManager;
using Telvo::APPFramework::Utility::LoggerUtils;
using Telvo::Zuzi::QEL::MetaCore::NetworkManager;
using Telvo::Zuzi::QEL::RestApi::Protocol::HttpProtocol;
using Telvo::Zuzi::QEL::RestApi::Protocol::IsPermanentError;
using Telvo::Zuzi::QEL::RestApi::Protocol::RestApiManager;
namespace Message = Telvo::Zuzi::QEL::MetaCore::Message;

namespace {

struct HttpSceneQueryRespModel {
    /// Address of the space's description; empty if the space has none. It's `std::nullopt` only if the
    /// response is damaged.
    std::optional<std::string> config_url;
};
BOOST_DESCRIBE_STRUCT(HttpSceneQueryRespModel, (), (config_url))

using SceneQueryAnswer = Telvo::Zuzi::QEL::SCSceneLoader::HttpResp<HttpSceneQueryRespModel>;

struct Reply {
    /// The response, or `std::nullopt` if the request has failed.
    std::optional<std::string> text;
    /// Whether the server has refused the request, so that another try would fail too.
    bool refused = false;
};

engine::Task<Reply> SendRequest(std::string step, std::string url, std::string method, std::string param) {
    // Time limit in seconds, since a server may accept a request and never answer it.
    constexpr int Limit = Telvo::Zuzi::QEL::SCSceneLoader::FileTimeout.count();
    const std::string place = "[SC][SCLauncher][" + step + "] ";
    Reply reply;
    const auto answered = [&](int64_t, const engine::HttpHeaders&, const std::string& text) {
        LoggerUtils::Log(place + "resp message:" + text);
        reply.text = text;
    };
    const auto failed = [&](int64_t status, const std::string& error) {
        LoggerUtils::LogError(place + "error message:" + error);
        reply.refused = IsPermanentError(status);
    };
    co_await RestApiManager::_http(url, method, param, {}, answered, failed, Limit, true);
    co_return reply;
}

/// Sends the request once and stores the response in `reply`. Returns whether another try may help.
engine::Task<bool> TrySendRequest(std::string url, std::string method, std::string param, Reply* reply) {
    engine::Task<Reply> question = SendRequest("Http", url, method, param);
    *reply = co_await std::move(question);
    co_return !reply->text && !reply->refused;
}

engine::Task<> SendWithRetry(std::string url, std::string method, std::string param,
                             Telvo::VR::Vask::SCHttpManager::OnComplete onComplete) {
    Reply reply;
    engine::Task<> questions =
        Telvo::Zuzi::QEL::SCSceneLoader::Retry([&] { return TrySendRequest(url, method, param, &reply); });
    co_await std::move(questions);
    onComplete(reply.text.has_value(), reply.text.value_or(""));
}

}  // namespace

void SCLauncher::OnCreated() {
    engine::MessageBus::Get().Subscribe(Message::Type::CoreEvent, {this, &SCLauncher::OnCoreEvent}, true);
}

void SCLauncher::OnDestroyed() {
    if (scSceneManagerService) scSceneManagerService->UnLoadScene();
}

void SCLauncher::OnCoreEvent(const std::shared_ptr<Message::CoreEvent>& event) {
    if (event->type != Message::CoreEventType::EnterSpace) return;
    LoggerUtils::Log("[SCLauncher][OnCoreEvent][EnterSpace]");
    m_entry.Stop();
    m_entry = StartTask(QuerySceneConfig());
}

engine::Task<> SCLauncher::QuerySceneConfig() {
    LoggerUtils::Log("[SC][SCLauncher][QuerySceneConfig] WaitUntil CurSpaceCopyId has value.");
    co_await engine::Until([] { return NetworkManager::Instance()->CurSpaceCopyId != 0; });
    const std::string url =
        HttpProtocol::SCENE_URL() + "?copy_id=" + engine::ToText(NetworkManager::Instance()->CurSpaceCopyId);
    LoggerUtils::Log("[SC][SCLauncher][QuerySceneConfig] url:" + url);
    // Seconds between two attempts. Keep trying while the server can't be reached: nothing else loads the
    // components of this space.
    constexpr double Pause = 10;
    while (true) {
        engine::Task<bool> attempt = TryToLoad(url);
        const bool ended = co_await std::move(attempt);
        if (ended) co_return;
        co_await engine::Seconds(Pause);
    }
}

engine::Task<bool> SCLauncher::TryToLoad(std::string url) {
    engine::Task<Reply> question = SendRequest("QuerySceneConfig", url, "GET", "");
    const Reply reply = co_await std::move(question);
    if (!reply.text) co_return reply.refused;
    engine::Task<bool> rest = HandleQuerySceneConfig(*reply.text);
    co_return co_await std::move(rest);
}

engine::Task<bool> SCLauncher::HandleQuerySceneConfig(std::string reply) {
    constexpr const char* NoDescription = "sce0001";
    const auto answer = engine::FromJson<SceneQueryAnswer>(engine::JsonData::Parse(reply));
    if (answer.error_code != answer.Success && answer.error_code != NoDescription) {
        LoggerUtils::LogError("[SC][SCLauncher][HandleQuerySceneConfig] error message:" + answer.error_code);
        co_return true;
    }
    std::string config = "{}";
    if (answer.error_code == answer.Success) {
        if (!answer.data || !answer.data->config_url)
            throw engine::JsonError("The response has no address of a scene description");
        if (const std::string url = *answer.data->config_url; !url.empty()) {
            const auto address = engine::Url::Parse(url);
            if (!address || !address->IsSecure())
                throw engine::JsonError("The address of the scene description isn't secure");
            const auto request = engine::HttpRequest::Send(
                {.url = url, .timeout = Telvo::Zuzi::QEL::SCSceneLoader::FileTimeout, .secureOnly = true});
            co_await request;
            if (!request->Answer().Succeeded()) {
                LoggerUtils::LogError("[SC][SCLauncher] Can't download the scene description: " +
                                      request->Answer().error);
                co_return IsPermanentError(request->Answer().status);
            }
            config = request->Answer().body;
        }
    }
    Load(config);
    co_return true;
}

void SCLauncher::Load(const std::string& config) {
    if (scSceneManagerService) {
        scSceneManagerService->UnLoadScene();
    } else {
        scSceneManagerService = ServiceManager::Get<Service>();
        scSceneManagerService->SceneLoadStartEvent += {this, &SCLauncher::OnSceneLoadStart};
        scSceneManagerService->SceneLoadProgressEvent += {this, &SCLauncher::OnSceneLoadProgress};
        scSceneManagerService->SceneLoadCompleteEvent += {this, &SCLauncher::OnSceneLoadComplete};
    }
    scSceneManagerService->SetHttpDelegate(&SCHttpProxy::Http);
    scSceneManagerService->LoadScene(config);
}

void SCLauncher::OnSceneLoadStart() { LoggerUtils::Log("[SC][SCLauncher]SceneLoadStartEvent"); }

void SCLauncher::OnSceneLoadProgress(float progress) {
    LoggerUtils::Log(engine::Format("[SC][SCLauncher]SceneLoadProgressEvent:progress({0})", progress));
}

void SCLauncher::OnSceneLoadComplete(int32_t errorCode, const std::string&) {
    LoggerUtils::Log("[SC][SCLauncher]SceneLoadCompleteEvent:" + engine::ToText(errorCode));
    engine::MessageBus& bus = engine::MessageBus::Get();
    if (errorCode != 0) return bus.Post(sceneLoadCompleteWithErrorMessage);
    if (scSceneManagerService->HasComponentUpdate()) {
        LoggerUtils::Log("[SC][SCLauncher]SceneLoadCompleteEvent: ComponentHasUpdate");
        bus.Post(uploadSceneConfigMessage);
    }
    bus.Post(sceneLoadCompleteMessage);
}

void SCHttpProxy::Http(const std::string& url, const std::string& method, const std::string& param,
                       const Telvo::VR::Vask::SCHttpManager::OnComplete& onComplete) {
    Instance()->StartTask(SendWithRetry(url, method, param, onComplete));
}
