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

/// Seconds for which the signature of a new stream is valid.
constexpr int TokenValid = 1800;
constexpr std::chrono::seconds DownloadTimeout{10};
constexpr size_t DownloadsAtOnce = 8, MaxAddresses = 1000;
/// Limit for the size of all configuration texts together, in bytes. Servers usually send far less.
constexpr size_t MaxBytes = 8 << 20;

std::string TextOf(const Protocol::IPEndPoint& endPoint) {
    return endPoint.Address + ":" + engine::ToText(endPoint.Port);
}

}  // namespace

CloudControllerManager::CloudControllerManager() : deviceInfo(std::make_unique<DeviceInfo>()) {}
CloudControllerManager::~CloudControllerManager() = default;

// --- The stream to the server

void CloudControllerManager::Init(const IPEndPoint& ipEndPoint, const std::string& ak, const std::string& sk,
                                  const std::string& channel, const std::string& clientVersion,
                                  const std::string& devicedId, const std::string& osVersion,
                                  const std::string& platform, const std::string& stage,
                                  const std::string& clientHotFixVersion) {
    this->ak = ak;
    this->sk = sk;
    curIpEndPoint = ipEndPoint;
    deviceInfo->set_device_id(devicedId);
    deviceInfo->set_client_version(clientVersion);
    deviceInfo->set_os_version(osVersion);
    deviceInfo->set_platform(platform);
    deviceInfo->set_channel(channel);
    deviceInfo->set_stage(stage);
    deviceInfo->set_client_hotfix_version(clientHotFixVersion);
    OpenStream();
    if (!m_steps.Running()) {
        m_steps = APPFramework::Utility::App::Instance()->StartTask(UpdateEachFrame(weak_from_this()));
    }
}

void CloudControllerManager::OpenStream() {
    LogInfo("================== [Grpc] CreateAndConfigChannel");
    taskUrls.Clear();
    taskContent.Clear();
    m_bytes = 0;
    isInitialized = false;
    responseTimer = 0;
    channelState = CloudStream::State::Idle;

    TaskRequest announcement;
    *announcement.mutable_device_info() = *deviceInfo;
    announcement.mutable_meta_info();  // sends meta_info, although it's empty
    CloudStream::Handlers handlers{
        .onResponse = [this](const TaskResponse& response) { OnResponse(response); },
        .onAnnounced = [this](CloudStream::State state, bool told) { OnAnnounced(state, told); },
        .onEnded = [this](CloudStream::State state, const std::string& error) { OnEnded(state, error); }};

    // Destroy the old stream only after creating the new one. If there were no stream in between, gRPC would
    // stop its threads, and this thread would have to wait for them.
    const auto old = std::move(m_stream);
    try {
        m_stream = std::make_unique<CloudStream>(MakeTarget(), announcement, std::move(handlers));
        m_phase = Phase::Started;
        LogAnnouncement();
    } catch (const std::exception& error) {
        m_phase = Phase::Stopped;
        LogError("================== [Grpc] ReInitializeRPCAsync exception: {0}", error.what());
    }
}

CloudStream::Target CloudControllerManager::MakeTarget() const {
    const Deployment deployment = Deployment::Read();
    const std::string& host = deployment.cloudControlHost;
    return {curIpEndPoint, host,
            RestApi::NetUtils::Sign(ak, sk, TokenValid, "POST\n/connect\n\nhost:" + host),
            deployment.cloudControlSecure};
}

void CloudControllerManager::LogAnnouncement() const {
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

void CloudControllerManager::OnAnnounced(CloudStream::State state, bool told) {
    if (!told) LogError("================== [Grpc] WriteAsync exception: the stream has ended");
    ChangeState(state);
    if (told) LogInfo("================== [Grpc] SendWriteAsync finish");
}

void CloudControllerManager::OnEnded(CloudStream::State state, const std::string& error) {
    if (error.empty() && m_phase == Phase::Started) {
        m_phase = Phase::Complete;
    } else {
        LogError("================== [Grpc] ResponseStream exception: {0}", error);
        m_phase = Phase::Stopped;
        // Report a failed connection as it is. Otherwise report a shutdown: the connection may still be open,
        // but it's useless without the stream.
        const bool failed = state == CloudStream::State::TransientFailure;
        ChangeState(failed ? state : CloudStream::State::Shutdown);
    }
    LogInfo("================== [Grpc] Grpc disconnected");
}

void CloudControllerManager::ChangeState(CloudStream::State state) {
    if (state == channelState) return;
    channelState = state;
    LogError("================== [Grpc] SendConnectStatus changed: {0}", engine::EnumName(state));
    if (state == CloudStream::State::Ready) {
        engine::MessageBus::Get().Post("Connected");
    } else if (state == CloudStream::State::TransientFailure || state == CloudStream::State::Shutdown) {
        LogError("[GRPC] AllOneShotCallbacksError {0}", m_waiting.Count());
        const Registry waiting = std::exchange(m_waiting, {});
        for (const auto& [name, callbacks] : waiting) Call(callbacks, "", Disconnected);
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
    if (newIpEndPoint == curIpEndPoint) return;
    LogInfo("OnSwitchEnviroment oldIp == {0} newIp == {1}", TextOf(curIpEndPoint), TextOf(newIpEndPoint));
    curIpEndPoint = newIpEndPoint;
    Reconnect();
}

void CloudControllerManager::Dispose() {
    m_steps.Stop();
    m_loading.Clear();
    for (Texts* texts : {&taskUrls, &taskContent}) texts->Clear();
    for (Registry* registry : {&m_subscribers, &m_waiting}) registry->Clear();
    m_stream.reset();
    m_phase = Phase::Stopped;
}

// --- Texts from the server

void CloudControllerManager::OnResponse(const TaskResponse& response) {
    responseTimer = 0;
    LogInfo("in OnRpcResponce ..............");
    if (!response.has_task_info()) return LogError("Vask Rpc Responce: TaskInfo is null");
    LogInfo("response.TaskInfo != null");
    const TaskInfo& task = response.task_info();
    const std::string &name = task.config_name(), &status = task.task_status();
    constexpr std::string_view format =
        "response.TaskInfo.TaskType == {0} Status == {1} ConfigName == {2}{3}{4}";
    const bool issued = status == STATUS_ISSUEDING;
    if (task.task_type() == 0 || task.task_type() == 2) {
        LogInfo(format, task.task_type(), status, name, " url == ", task.url());
        if (issued && taskUrls.Count() < MaxAddresses) taskUrls.Set(name, task.url());
    } else if (task.task_type() == 1) {
        LogInfo(format, task.task_type(), status, name, "", "");
        if (!StoreText(name, task.content())) return;
        if (issued) DeliverText(name, task.content());
    } else {
        return;
    }
    if (status == STATUS_PAUSE) DeliverText(name, "");
}

bool CloudControllerManager::StoreText(const std::string& name, const std::string& text) {
    constexpr size_t Entry = 200;
    const std::string* old = taskContent.Find(name);
    const size_t bytes = m_bytes + text.size() + (old ? 0 : name.size() + Entry) - (old ? old->size() : 0);
    if (bytes > MaxBytes) {
        LogError("Cloud control has sent too much data, so the configuration {0} is ignored", name);
        return false;
    }
    m_bytes = bytes;
    taskContent.Set(name, text);
    return true;
}

void CloudControllerManager::DeliverText(const std::string& name, const std::string& text) {
    if (const Callbacks* callbacks = m_subscribers.Find(name)) QueueDelivery(name, *callbacks, text);
    if (Callbacks* callbacks = m_waiting.Find(name)) {
        QueueDelivery(name, std::move(*callbacks), text);
        m_waiting.Remove(name);
    }
}

void CloudControllerManager::QueueDelivery(const std::string& name, Callbacks callbacks,
                                           const std::string& text) {
    const auto due = std::find_if(m_due.begin(), m_due.end(), [&](const Delivery& delivery) {
        return delivery.name == name && delivery.callbacks == callbacks;
    });
    if (due == m_due.end())
        m_due.push_back({name, std::move(callbacks), text});
    else
        due->text = text;
}

void CloudControllerManager::Call(const Callbacks& callbacks, const std::string& text,
                                  Protocol::GRPCChannelStatusMsg status) {
    for (const Callback& callback : callbacks) {
        engine::CatchAndLog("Cloud configuration", [&] { callback(text, status); });
    }
}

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
    UpdateDownloads();
    // Empty m_due before running the callbacks: they may ask for more texts, or even reconnect.
    for (const Delivery& due : std::exchange(m_due, {})) Call(due.callbacks, due.text, Connected);
    if (responseTimer < RESPONSE_TIMEOUT)
        responseTimer += seconds;
    else if (!isInitialized)
        OnInitialDataComplete();
}

void CloudControllerManager::OnInitialDataComplete() {
    LogInfo("Task data initialized");
    // Set this before running the callbacks. They may ask for other missing texts, and get an answer only if
    // this is true. They may also open a new stream, which sets this to false again.
    isInitialized = true;
    const auto tellWithoutText = [this](const Registry& registry, const char* kind) {
        for (const auto& [name, callbacks] : registry) {
            if (taskContent.Has(name)) continue;
            LogError("{0}: initial data doesn't contain configName {1}, invoke empty callback", kind, name);
            Call(callbacks, "", Connected);
        }
    };
    Registry waiting;
    for (const auto& [name, callbacks] : m_waiting) {
        if (!taskContent.Has(name)) waiting.Set(name, callbacks);
    }
    for (const auto& [name, callbacks] : waiting) m_waiting.Remove(name);
    tellWithoutText(Registry(m_subscribers), "_registryCallback");
    tellWithoutText(waiting, "_oneshotCallback");
}

void CloudControllerManager::UpdateDownloads() {
    while (!taskUrls.Empty() && m_loading.Count() < DownloadsAtOnce) {
        const auto [name, url] = *taskUrls.begin();
        taskUrls.Remove(name);
        // Never request a plain path: that would read a file on this device.
        const bool isAddress = engine::Url::Parse(url).has_value();
        // If an older download of the same name is still running, this replaces and aborts it.
        m_loading.Set(name, isAddress ? engine::HttpRequest::Send(
                                            {.url = url, .timeout = DownloadTimeout, .secureOnly = true})
                                      : nullptr);
    }
    for (auto i = m_loading.begin(); i != m_loading.end();) {
        const auto [name, request] = *i++;
        if (request && request->KeepWaiting()) continue;
        m_loading.Remove(name);
        std::string text;
        if (request && request->Answer().Succeeded()) {
            text = engine::RepairUtf8(request->Answer().body);
            LogInfo("GetTaskInfo item key == {0} text == {1}", name, text);
            if (!StoreText(name, text)) text.clear();
        } else {
            LogError("The configuration {0} can't be downloaded: {1}", name,
                     request ? request->Answer().error : "its URL isn't absolute");
        }
        DeliverText(name, text);
    }
}

// --- Subscriptions and requests

void CloudControllerManager::Subscribe(const std::string& configName, Callback callBack) {
    m_subscribers[configName].push_back(callBack);
    if (const std::string* text = taskContent.Find(configName)) {
        callBack(std::string(*text), Connected);
    } else if (isInitialized) {
        LogError("Subscribe: initial data doesn't contain configName {0}, invoke empty callback ",
                 configName);
        callBack("", Connected);
    }
}

void CloudControllerManager::UnSubscribe(const std::string& configName, const Callback& callBack) {
    Callbacks* callbacks = m_subscribers.Find(configName);
    if (!callbacks) return;
    const auto last = std::find(callbacks->rbegin(), callbacks->rend(), callBack);
    if (last != callbacks->rend()) callbacks->erase(std::next(last).base());
}

void CloudControllerManager::GetCloudControl(const std::string& configName, Callback callBack) {
    if (const std::string* text = taskContent.Find(configName))
        return callBack(std::string(*text), Connected);
    m_waiting[configName].push_back(callBack);
    if (!isInitialized) return;
    LogError("GetCloudControl: initial data doesn't contain configName {0}, invoke empty callback",
             configName);
    callBack("", Connected);
}

bool CloudControllerManager::CheckHasConfig(const std::string& configName) {
    LogInfo("in CheckHasConfig keys == ");
    for (const auto& [name, text] : taskContent) LogInfo("key == {0} value == {1}", name, text);
    return taskContent.Has(configName);
}

bool CloudControllerManager::CheckHasTaskURL(const std::string& configName) {
    return taskUrls.Has(configName) || m_loading.Has(configName);
}

}  // namespace Telvo::Zuzi::QEL::CloudController
