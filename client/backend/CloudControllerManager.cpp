#include "client/backend/CloudControllerManager.h"

#include <algorithm>

#include "client/backend/Deployment.h"
#include "client/backend/NetUtils.h"
#include "client/framework/App.h"
#include "client/protocol/ConnectService.pb.h"
#include "engine/base/Log.h"
#include "engine/net/HttpRequest.h"
#include "engine/net/Url.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::CloudController {

using com::telvo::vask::proto::lib::DeviceInfo;
using com::telvo::vask::proto::lib::TaskInfo;
using com::telvo::vask::proto::lib::TaskRequest;
using com::telvo::vask::proto::lib::TaskResponse;
using engine::LogError;
using engine::LogInfo;
using enum Protocol::GRPCChannelStatusMsg;

namespace {

/// How long the signature of a new stream is valid.
constexpr int TokenValidSeconds = 1800;
constexpr std::chrono::seconds DownloadTimeout{10};
/// `DownloadsAtOnce`: maximum number of running downloads. `MaxAddresses`: maximum number of addresses that
/// wait for their download. Further ones are ignored.
constexpr size_t DownloadsAtOnce = 8, MaxAddresses = 1000;
/// Limit for the size of all configuration texts together, in bytes. Servers usually send far less.
constexpr size_t MaxTextBytes = 8 << 20;

std::string TextOf(const Protocol::IPEndPoint& endPoint) {
    return endPoint.Address + ":" + engine::ToText(endPoint.Port);
}

}  // namespace

CloudControllerManager::CloudControllerManager() : deviceInfo(std::make_unique<DeviceInfo>()) {}
CloudControllerManager::~CloudControllerManager() = default;

// --- The stream to the server

void CloudControllerManager::Init(const IPEndPoint& ipEndPoint, const std::string& accessKey,
                                  const std::string& secretKey, const std::string& channel,
                                  const std::string& clientVersion, const std::string& deviceId,
                                  const std::string& osVersion, const std::string& platform,
                                  const std::string& stage, const std::string& clientHotFixVersion) {
    m_accessKey = accessKey;
    m_secretKey = secretKey;
    m_endPoint = ipEndPoint;
    deviceInfo->set_device_id(deviceId);
    deviceInfo->set_client_version(clientVersion);
    deviceInfo->set_os_version(osVersion);
    deviceInfo->set_platform(platform);
    deviceInfo->set_channel(channel);
    deviceInfo->set_stage(stage);
    deviceInfo->set_client_hotfix_version(clientHotFixVersion);

    OpenStream();

    // An earlier Init() may have started the updates already.
    if (!m_updates.Running()) {
        m_updates = APPFramework::Utility::App::Instance()->StartTask(UpdateEachFrame(weak_from_this()));
    }
}

/// Opens a new stream to the server in place of the current one. After a failure, the phase is Stopped.
void CloudControllerManager::OpenStream() {
    LogInfo("================== [Grpc] CreateAndConfigChannel");

    // The server sends all its data again in the new stream.
    m_pendingUrls.Clear();
    m_texts.Clear();
    m_textBytes = 0;
    m_hasInitialData = false;
    m_secondsSinceResponse = 0;
    channelState = CloudStream::State::Idle;

    TaskRequest announcement;
    *announcement.mutable_device_info() = *deviceInfo;
    announcement.mutable_meta_info();  // sends meta_info, although it's empty
    CloudStream::Handlers handlers{
        .onResponse = [this](const TaskResponse& response) { OnResponse(response); },
        .onAnnounced = [this](CloudStream::State state, bool isSent) { OnAnnounced(state, isSent); },
        .onEnded = [this](CloudStream::State state, const std::string& error) { OnEnded(state, error); }};

    // Destroy the old stream only after creating the new one. If there were no stream in between, gRPC would
    // stop its threads, and this thread would have to wait for them.
    const auto oldStream = std::move(m_stream);
    try {
        m_stream = std::make_unique<CloudStream>(MakeTarget(), announcement, std::move(handlers));
        m_phase = Phase::Started;
        LogStreamStart();
    } catch (const std::exception& error) {
        m_phase = Phase::Stopped;
        LogError("================== [Grpc] ReInitializeRPCAsync exception: {0}", error.what());
    }
}

/// Returns what a stream needs to connect: the server's IP address (`endPoint`), its name (`host`), and a
/// signature (`token`), which covers the name.
CloudStream::Target CloudControllerManager::MakeTarget() const {
    const Deployment deployment = Deployment::Read();
    const std::string& host = deployment.cloudControlHost;
    // Method, path, an empty query and the host, as in TelvoAuthenticationCanonicalRequest().
    const std::string canonicalRequest = "POST\n/connect\n\nhost:" + host;
    return {.endPoint = m_endPoint,
            .host = host,
            .token = RestApi::NetUtils::Sign(m_accessKey, m_secretKey, TokenValidSeconds, canonicalRequest),
            .secure = deployment.cloudControlSecure};
}

/// Logs that the new stream begins, and the data about this device that its first message contains.
void CloudControllerManager::LogStreamStart() const {
    LogInfo("================== [Grpc] InitReceiveRpcCallback............ isGrpcServiceStarted == {0}",
            m_phase == Phase::Started);
    LogInfo("================== [Grpc] SendWriteAsync");
    LogInfo("InitCloudController pararm == ");
    // Don't log the whole id, because it's enough for signing in to the device's anonymous account.
    const std::string shownId = deviceInfo->device_id().substr(0, 4) + "...";
    LogInfo(
        "channel == {0} devicedId == {1} osVersion == {2} platform == {3} stage == {4} ClientVersion == {5} "
        "clientHotFixVersion == {6}",
        deviceInfo->channel(), shownId, deviceInfo->os_version(), deviceInfo->platform(), deviceInfo->stage(),
        deviceInfo->client_version(), deviceInfo->client_hotfix_version());
}

void CloudControllerManager::OnAnnounced(CloudStream::State state, bool isSent) {
    if (!isSent) LogError("================== [Grpc] WriteAsync exception: the stream has ended");
    ChangeState(state);
    if (isSent) LogInfo("================== [Grpc] SendWriteAsync finish");
}

/// Called when the stream has ended. `error` is empty if the server has closed it after sending everything.
void CloudControllerManager::OnEnded(CloudStream::State state, const std::string& error) {
    // The stream may also end without an error after Disconnect(). Only a stream that the server has closed
    // by itself is complete.
    const bool isComplete = error.empty() && m_phase == Phase::Started;
    if (isComplete) {
        // Update() goes on in this phase, so callbacks still get the texts that have arrived.
        m_phase = Phase::Complete;
    } else {
        LogError("================== [Grpc] ResponseStream exception: {0}", error);
        m_phase = Phase::Stopped;
        // Report a failed connection as it is. Otherwise report a shutdown: the connection may still be open,
        // but it's useless without the stream.
        const bool hasConnectionFailed = state == CloudStream::State::TransientFailure;
        ChangeState(hasConnectionFailed ? state : CloudStream::State::Shutdown);
    }
    LogInfo("================== [Grpc] Grpc disconnected");
}

/// Announces a change of the connection on the message bus. If the connection is broken, callbacks that wait
/// for a single text get an empty one. Subscribers get their texts after a reconnect.
void CloudControllerManager::ChangeState(CloudStream::State state) {
    if (state == channelState) return;
    channelState = state;
    LogError("================== [Grpc] SendConnectStatus changed: {0}", engine::EnumName(state));

    const bool isBroken =
        state == CloudStream::State::TransientFailure || state == CloudStream::State::Shutdown;
    if (state == CloudStream::State::Ready) {
        engine::MessageBus::Get().Post("Connected");
    } else if (isBroken) {
        LogError("[GRPC] AllOneShotCallbacksError {0}", m_waitingCallbacks.Count());
        // Empty m_waitingCallbacks before running the callbacks: they may request the same texts again.
        const Registry waiting = std::exchange(m_waitingCallbacks, {});
        for (const auto& [name, callbacks] : waiting) RunCallbacks(callbacks, "", Disconnected);
        engine::MessageBus::Get().Post("Disconnected");
    }
}

void CloudControllerManager::Reconnect() {
    LogInfo("================== [Grpc] Reconnect");
    LogInfo("================== [Grpc] ReInitializeRPCAsync");
    OpenStream();
}

void CloudControllerManager::Disconnect() {
    LogInfo("================== [Grpc] Disconnect");
    m_phase = Phase::Stopped;
    if (m_stream) m_stream->Cancel();
}

void CloudControllerManager::SwitchEnviroment(const IPEndPoint& newIpEndPoint) {
    if (newIpEndPoint == m_endPoint) return;
    LogInfo("OnSwitchEnviroment oldIp == {0} newIp == {1}", TextOf(m_endPoint), TextOf(newIpEndPoint));
    m_endPoint = newIpEndPoint;
    Reconnect();
}

void CloudControllerManager::Dispose() {
    m_updates.Stop();
    m_downloads.Clear();
    m_pendingUrls.Clear();
    m_texts.Clear();
    m_subscribers.Clear();
    m_waitingCallbacks.Clear();
    m_stream.reset();
    m_phase = Phase::Stopped;
}

// --- Texts from the server

void CloudControllerManager::OnResponse(const TaskResponse& response) {
    m_secondsSinceResponse = 0;
    LogInfo("in OnRpcResponce ..............");
    if (!response.has_task_info()) {
        LogError("Vask Rpc Responce: TaskInfo is null");
        return;
    }
    LogInfo("response.TaskInfo != null");

    // The server sends either the text itself (type 1), or an address from which to download it (0 and 2).
    const TaskInfo& task = response.task_info();
    const bool hasText = task.task_type() == 1;
    const bool hasAddress = task.task_type() == 0 || task.task_type() == 2;
    if (hasText)
        OnText(task);
    else if (hasAddress)
        OnAddress(task);
}

/// Stores a configuration text. If the server has issued the configuration, callbacks get the text. If it has
/// paused it, they get an empty text, but callbacks that are added later still get the stored one.
void CloudControllerManager::OnText(const TaskInfo& task) {
    const std::string& name = task.config_name();
    LogInfo("response.TaskInfo.TaskType == {0} Status == {1} ConfigName == {2}", task.task_type(),
            task.task_status(), name);
    // Callbacks don't get a text for which there is no room.
    const bool isStored = StoreText(name, task.content());
    if (!isStored) return;

    if (task.task_status() == STATUS_ISSUEDING)
        DeliverText(name, task.content());
    else if (task.task_status() == STATUS_PAUSE)
        DeliverText(name, "");
}

/// Handles a configuration of which the server has sent only the address. If the server has issued it, stores
/// the address for the download. If it has paused it, callbacks get an empty text.
void CloudControllerManager::OnAddress(const TaskInfo& task) {
    const std::string& name = task.config_name();
    LogInfo("response.TaskInfo.TaskType == {0} Status == {1} ConfigName == {2} url == {3}", task.task_type(),
            task.task_status(), name, task.url());
    if (task.task_status() == STATUS_ISSUEDING) {
        // Update() downloads the text and delivers it. If too many addresses are waiting, ignore this one.
        if (m_pendingUrls.Count() < MaxAddresses) m_pendingUrls.Set(name, task.url());
    } else if (task.task_status() == STATUS_PAUSE) {
        DeliverText(name, "");
    }
}

/// Stores a text, or returns false if all texts together would take too much memory.
bool CloudControllerManager::StoreText(const std::string& name, const std::string& text) {
    // Estimated memory that a new entry needs in addition to its two texts.
    constexpr size_t OverheadBytes = 200;
    const std::string* replaced = m_texts.Find(name);
    const size_t otherBytes =
        replaced ? m_textBytes - replaced->size() : m_textBytes + name.size() + OverheadBytes;
    const size_t bytes = otherBytes + text.size();
    if (bytes > MaxTextBytes) {
        LogError("Cloud control has sent too much data, so the configuration {0} is ignored", name);
        return false;
    }
    m_textBytes = bytes;
    m_texts.Set(name, text);
    return true;
}

/// Queues the text for all callbacks that wait for it. RunDeliveries() then passes it to them.
void CloudControllerManager::DeliverText(const std::string& name, const std::string& text) {
    // Subscribers also get all later texts. Callbacks in `m_waitingCallbacks` get only this one.
    if (const Callbacks* callbacks = m_subscribers.Find(name)) QueueDelivery(name, *callbacks, text);
    if (Callbacks* callbacks = m_waitingCallbacks.Find(name)) {
        QueueDelivery(name, std::move(*callbacks), text);
        m_waitingCallbacks.Remove(name);
    }
}

/// Makes the next RunDeliveries() pass the text to the callbacks. If another text of that name arrives before
/// that, they get only the later one.
void CloudControllerManager::QueueDelivery(const std::string& name, Callbacks callbacks,
                                           const std::string& text) {
    // Compare the callbacks, too: subscribers and single requests for a name have separate deliveries.
    const auto isReplaced = [&](const Delivery& delivery) {
        return delivery.name == name && delivery.callbacks == callbacks;
    };
    const auto replaced = std::find_if(m_deliveries.begin(), m_deliveries.end(), isReplaced);
    if (replaced == m_deliveries.end())
        m_deliveries.push_back({name, std::move(callbacks), text});
    else
        replaced->text = text;
}

void CloudControllerManager::RunDeliveries() {
    // Empty m_deliveries before running the callbacks: they may ask for more texts, or even reconnect.
    const std::vector<Delivery> deliveries = std::exchange(m_deliveries, {});
    for (const Delivery& delivery : deliveries) RunCallbacks(delivery.callbacks, delivery.text, Connected);
}

void CloudControllerManager::RunCallbacks(const Callbacks& callbacks, const std::string& text,
                                          Protocol::GRPCChannelStatusMsg status) {
    for (const Callback& callback : callbacks) {
        // If one callback throws, the others still get the text.
        engine::CatchAndLog("Cloud configuration", [&] { callback(text, status); });
    }
}

/// Calls Update() in every frame. Ends when the manager is destroyed.
engine::Task<> CloudControllerManager::UpdateEachFrame(std::weak_ptr<CloudControllerManager> manager) {
    for (;;) {
        co_await engine::NextFrame();
        const auto self = manager.lock();
        if (!self) break;
        self->Update(engine::FrameTime());
    }
}

void CloudControllerManager::Update(float seconds) {
    if (m_phase == Phase::Stopped) return;

    StartDownloads();
    DeliverDownloads();
    RunDeliveries();

    // Once the server has sent nothing for a while, its initial data counts as complete.
    if (m_secondsSinceResponse < RESPONSE_TIMEOUT)
        m_secondsSinceResponse += seconds;
    else if (!m_hasInitialData)
        OnInitialDataComplete();
}

/// Passes an empty text to all callbacks whose text wasn't in the server's initial data.
void CloudControllerManager::OnInitialDataComplete() {
    LogInfo("Task data initialized");
    // Set this before running the callbacks. They may ask for other missing texts, and get an answer only if
    // this is true. They may also open a new stream, which sets this to false again.
    m_hasInitialData = true;

    // Requests whose text is missing end here. Remove them before running any callback, since a callback may
    // make new requests.
    Registry unanswered;
    for (const auto& [name, callbacks] : m_waitingCallbacks) {
        if (!m_texts.Has(name)) unanswered.Set(name, callbacks);
    }
    for (const auto& [name, callbacks] : unanswered) m_waitingCallbacks.Remove(name);

    // Subscribers whose text has arrived are skipped. Pass a copy, since a callback may change the list.
    CallWithoutText(Registry(m_subscribers), "_registryCallback");
    CallWithoutText(unanswered, "_oneshotCallback");
}

/// Passes an empty text to those callbacks in `registry` whose text hasn't arrived. `nameInLog`: the
/// registry's name in the log.
void CloudControllerManager::CallWithoutText(const Registry& registry, const char* nameInLog) const {
    for (const auto& [name, callbacks] : registry) {
        if (m_texts.Has(name)) continue;
        LogError("{0}: initial data doesn't contain configName {1}, invoke empty callback", nameInLog, name);
        RunCallbacks(callbacks, "", Connected);
    }
}

/// Starts downloading the texts for which the server has sent only an address. Downloads run in parallel, so
/// a slow one doesn't delay the others.
void CloudControllerManager::StartDownloads() {
    while (!m_pendingUrls.Empty() && m_downloads.Count() < DownloadsAtOnce) {
        const auto [name, url] = *m_pendingUrls.begin();
        m_pendingUrls.Remove(name);

        // Never request a plain path: that would read a file on this device. `request` then stays null, and
        // DeliverDownloads() delivers an empty text.
        std::shared_ptr<engine::HttpRequest> request;
        const bool isAddress = engine::Url::Parse(url).has_value();
        if (isAddress) {
            request = engine::HttpRequest::Send({.url = url, .timeout = DownloadTimeout, .secureOnly = true});
        }
        // If an older download of the same name is still running, this replaces and aborts it.
        m_downloads.Set(name, request);
    }
}

/// Delivers the texts whose downloads have ended. If a download has failed, delivers an empty text.
void CloudControllerManager::DeliverDownloads() {
    for (auto i = m_downloads.begin(); i != m_downloads.end();) {
        // Copy the entry and go on to the next one, since this one may be removed below.
        const auto [name, request] = *i;
        ++i;

        // `request` is null if the address was invalid. StoreDownload() logs that.
        const bool isRunning = request && request->KeepWaiting();
        if (isRunning) continue;
        m_downloads.Remove(name);
        DeliverText(name, StoreDownload(name, request.get()));
    }
}

/// Stores and returns the downloaded text. If there is none, logs an error and returns an empty text.
/// `request` is null if the address was invalid.
std::string CloudControllerManager::StoreDownload(const std::string& name,
                                                  const engine::HttpRequest* request) {
    const bool hasText = request && request->Answer().Succeeded();
    if (!hasText) {
        LogError("The configuration {0} can't be downloaded: {1}", name,
                 request ? request->Answer().error : "its URL isn't absolute");
        return {};
    }

    std::string text = engine::RepairUtf8(request->Answer().body);
    LogInfo("GetTaskInfo item key == {0} text == {1}", name, text);
    // Callbacks don't get a text for which there is no room.
    const bool isStored = StoreText(name, text);
    if (!isStored) text.clear();
    return text;
}

// --- Subscriptions and requests

void CloudControllerManager::Subscribe(const std::string& configName, Callback callBack) {
    m_subscribers[configName].push_back(callBack);
    if (const std::string* text = m_texts.Find(configName)) {
        // Pass a copy of the text: the callback may reconnect, which clears m_texts.
        callBack(std::string(*text), Connected);
    } else if (m_hasInitialData) {
        LogError("Subscribe: initial data doesn't contain configName {0}, invoke empty callback ",
                 configName);
        callBack("", Connected);
    }
}

void CloudControllerManager::UnSubscribe(const std::string& configName, const Callback& callBack) {
    Callbacks* callbacks = m_subscribers.Find(configName);
    if (!callbacks) return;

    // If `callBack` is subscribed several times, remove only its last subscription.
    const auto last = std::find(callbacks->rbegin(), callbacks->rend(), callBack);
    if (last == callbacks->rend()) return;
    const auto lastAsForwardIterator = std::next(last).base();
    callbacks->erase(lastAsForwardIterator);
}

void CloudControllerManager::GetCloudControl(const std::string& configName, Callback callBack) {
    if (const std::string* text = m_texts.Find(configName)) {
        // Pass a copy of the text: the callback may reconnect, which clears m_texts.
        callBack(std::string(*text), Connected);
        return;
    }

    // Keep the callback even if it gets an empty text now: the real text may arrive later.
    m_waitingCallbacks[configName].push_back(callBack);
    if (!m_hasInitialData) return;
    LogError("GetCloudControl: initial data doesn't contain configName {0}, invoke empty callback",
             configName);
    callBack("", Connected);
}

bool CloudControllerManager::CheckHasConfig(const std::string& configName) {
    LogInfo("in CheckHasConfig keys == ");
    for (const auto& [name, text] : m_texts) LogInfo("key == {0} value == {1}", name, text);
    return m_texts.Has(configName);
}

bool CloudControllerManager::CheckHasTaskURL(const std::string& configName) {
    return m_pendingUrls.Has(configName) || m_downloads.Has(configName);
}

}  // namespace Telvo::Zuzi::QEL::CloudController
