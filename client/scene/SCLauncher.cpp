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

/// The error with which the server may respond if a space has no description. Otherwise it responds with an
/// empty address.
constexpr const char* NoDescription = "sce0001";

/// Returns the address of the space's description, or an empty text if the space has none. Throws a JsonError
/// if the response contains no address, or one that isn't secure.
std::string GetDescriptionUrl(const SceneQueryAnswer& answer) {
    if (answer.error_code == NoDescription) return "";
    if (!answer.data || !answer.data->config_url)
        throw engine::JsonError("The response has no address of a scene description");
    const std::string& url = *answer.data->config_url;
    if (url.empty()) return "";

    const auto address = engine::Url::Parse(url);
    if (!address || !address->IsSecure())
        throw engine::JsonError("The address of the scene description isn't secure");
    return url;
}

struct Reply {
    /// The response, or `std::nullopt` if the request has failed.
    std::optional<std::string> text;
    /// Whether the server has refused the request, so that another try would fail too.
    bool refused = false;
};

/// Sends a request to the back end and returns when it has succeeded or failed. `logName`: the name of the
/// operation in the log lines.
engine::Task<Reply> SendRequest(std::string logName, std::string url, std::string method, std::string param) {
    // Time limit in seconds, since a server may accept a request and never answer it.
    constexpr int TimeLimit = Telvo::Zuzi::QEL::SCSceneLoader::FileTimeout.count();
    constexpr bool SendsAccountAndToken = true;
    const std::string logPrefix = "[SC][SCLauncher][" + logName + "] ";
    Reply reply;
    const auto onSuccess = [&](int64_t, const engine::HttpHeaders&, const std::string& text) {
        LoggerUtils::Log(logPrefix + "resp message:" + text);
        reply.text = text;
    };
    const auto onFailure = [&](int64_t status, const std::string& error) {
        LoggerUtils::LogError(logPrefix + "error message:" + error);
        reply.refused = IsPermanentError(status);
    };
    co_await RestApiManager::_http(url, method, param, /*reqHeaders=*/{}, onSuccess, onFailure, TimeLimit,
                                   SendsAccountAndToken);
    co_return reply;
}

/// Sends the request once and stores the response in `reply`. Returns whether another try may help.
engine::Task<bool> TrySendRequest(std::string url, std::string method, std::string param, Reply* reply) {
    engine::Task<Reply> request = SendRequest("Http", url, method, param);
    *reply = co_await std::move(request);
    const bool canRetry = !reply->text && !reply->refused;
    co_return canRetry;
}

/// Sends the request, if necessary several times, and calls `onComplete` once at the end.
engine::Task<> SendWithRetry(std::string url, std::string method, std::string param,
                             Telvo::VR::Vask::SCHttpManager::OnComplete onComplete) {
    Reply reply;
    engine::Task<> requests =
        Telvo::Zuzi::QEL::SCSceneLoader::Retry([&] { return TrySendRequest(url, method, param, &reply); });
    co_await std::move(requests);
    const bool hasSucceeded = reply.text.has_value();
    onComplete(hasSucceeded, reply.text.value_or(""));
}

}  // namespace

void SCLauncher::OnCreated() {
    engine::MessageBus::Get().Subscribe(Message::Type::CoreEvent, {this, &SCLauncher::OnCoreEvent},
                                        engine::Immediately);
}

void SCLauncher::OnDestroyed() {
    if (scSceneManagerService) scSceneManagerService->UnLoadScene();
}

void SCLauncher::OnCoreEvent(const std::shared_ptr<Message::CoreEvent>& event) {
    if (event->type != Message::CoreEventType::EnterSpace) return;
    LoggerUtils::Log("[SCLauncher][OnCoreEvent][EnterSpace]");
    // The requests from an earlier entry may still be running.
    m_query.Stop();
    m_query = StartTask(QuerySceneConfig());
}

/// Loads the description of the space that the user has entered. Ends when that has succeeded, or when
/// further attempts would fail, too.
engine::Task<> SCLauncher::QuerySceneConfig() {
    LoggerUtils::Log("[SC][SCLauncher][QuerySceneConfig] WaitUntil CurSpaceCopyId has value.");
    co_await engine::Until([] { return NetworkManager::Instance()->CurSpaceCopyId != 0; });
    const std::string url =
        HttpProtocol::SCENE_URL() + "?copy_id=" + engine::ToText(NetworkManager::Instance()->CurSpaceCopyId);
    LoggerUtils::Log("[SC][SCLauncher][QuerySceneConfig] url:" + url);

    // Keep trying while the server can't be reached: nothing else loads the components of this space.
    constexpr double SecondsBetweenAttempts = 10;
    while (true) {
        engine::Task<bool> attempt = TryToLoad(url);
        const bool isFinished = co_await std::move(attempt);
        if (isFinished) co_return;
        co_await engine::Seconds(SecondsBetweenAttempts);
    }
}

/// Fetches the description of the space and loads it. Returns false if QuerySceneConfig() should try again.
engine::Task<bool> SCLauncher::TryToLoad(std::string url) {
    engine::Task<Reply> request = SendRequest("QuerySceneConfig", url, "GET", /*param=*/"");
    const Reply reply = co_await std::move(request);
    if (!reply.text) {
        // If the server has refused the request, it would refuse another one too.
        const bool isFinished = reply.refused;
        co_return isFinished;
    }
    engine::Task<bool> loading = HandleQuerySceneConfig(*reply.text);
    const bool isFinished = co_await std::move(loading);
    co_return isFinished;
}

/// Downloads the description whose address is in the server's reply, and loads it. Returns false if
/// QuerySceneConfig() should try again.
engine::Task<bool> SCLauncher::HandleQuerySceneConfig(std::string reply) {
    constexpr bool IsFinished = true;
    const auto answer = engine::FromJson<SceneQueryAnswer>(engine::JsonData::Parse(reply));
    const bool hasFailed =
        answer.error_code != SceneQueryAnswer::Success && answer.error_code != NoDescription;
    if (hasFailed) {
        // An error code is the server's decision, not a lost connection. So don't ask again.
        LoggerUtils::LogError("[SC][SCLauncher][HandleQuerySceneConfig] error message:" + answer.error_code);
        co_return IsFinished;
    }

    const std::string url = GetDescriptionUrl(answer);
    if (url.empty()) {
        // A space without a description gets an empty scene.
        Load("{}");
        co_return IsFinished;
    }

    const auto request = engine::HttpRequest::Send(
        {.url = url, .timeout = Telvo::Zuzi::QEL::SCSceneLoader::FileTimeout, .secureOnly = true});
    co_await request;
    if (!request->Answer().Succeeded()) {
        LoggerUtils::LogError("[SC][SCLauncher] Can't download the scene description: " +
                              request->Answer().error);
        // If the server has refused the request, it would refuse another one too.
        const bool isRefused = IsPermanentError(request->Answer().status);
        co_return isRefused;
    }
    Load(request->Answer().body);
    co_return IsFinished;
}

/// Builds the scene from the description `config`, in place of the scene from an earlier entry.
void SCLauncher::Load(const std::string& config) {
    if (scSceneManagerService) {
        scSceneManagerService->UnLoadScene();
    } else {
        scSceneManagerService = ServiceManager::Get<Service>();
        scSceneManagerService->SceneLoadStartEvent += {this, &SCLauncher::OnSceneLoadStart};
        scSceneManagerService->SceneLoadProgressEvent += {this, &SCLauncher::OnSceneLoadProgress};
        scSceneManagerService->SceneLoadCompleteEvent += {this, &SCLauncher::OnSceneLoadComplete};
    }

    // UnLoadScene() removes the delegate, so set it before each load.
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
    if (errorCode != 0) {
        bus.Post(sceneLoadCompleteWithErrorMessage);
        return;
    }
    if (scSceneManagerService->HasComponentUpdate()) {
        // Updates have changed the scene's description. Whoever receives this message should save it.
        LoggerUtils::Log("[SC][SCLauncher]SceneLoadCompleteEvent: ComponentHasUpdate");
        bus.Post(uploadSceneConfigMessage);
    }
    bus.Post(sceneLoadCompleteMessage);
}

void SCHttpProxy::Http(const std::string& url, const std::string& method, const std::string& param,
                       const Telvo::VR::Vask::SCHttpManager::OnComplete& onComplete) {
    Instance()->StartTask(SendWithRetry(url, method, param, onComplete));
}
