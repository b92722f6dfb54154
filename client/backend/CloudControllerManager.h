#pragma once

#include <memory>
#include <vector>

#include "client/backend/CloudStream.h"
#include "engine/base/OrderedMap.h"
#include "engine/scene/Task.h"

namespace com::telvo::vask::proto::lib {
class DeviceInfo;
class TaskInfo;
}  // namespace com::telvo::vask::proto::lib

namespace engine {
class HttpRequest;
}

namespace Telvo::Zuzi::QEL::CloudController {

/// Implementation of ICloudControllerManager: stores the configuration texts that the server has sent, and
/// calls the callbacks that wait for them. Create it with std::make_shared.
///
/// OnResponse() stores the text of each response and queues its callbacks. Update() runs them in the next
/// frame. If several texts with the same name arrive within a frame, callbacks get only the last one. When
/// the stream has been silent for two seconds, the initial data counts as complete. Callbacks whose text is
/// missing then get an empty text.
class CloudControllerManager : public Protocol::ICloudControllerManager,
                               public std::enable_shared_from_this<CloudControllerManager> {
    using IPEndPoint = Protocol::IPEndPoint;

public:
    static constexpr const char* STATUS_ISSUEDING = "status_issueding";
    static constexpr const char* STATUS_PAUSE = "status_pause";
    /// Once the server has sent nothing for this many seconds, its initial data counts as complete.
    static constexpr float RESPONSE_TIMEOUT = 2;

    CloudControllerManager();
    ~CloudControllerManager() override;

    void Init(const IPEndPoint& ipEndPoint, const std::string& accessKey, const std::string& secretKey,
              const std::string& channel, const std::string& clientVersion, const std::string& deviceId,
              const std::string& osVersion, const std::string& platform, const std::string& stage,
              const std::string& clientHotFixVersion) override;
    void Dispose() override;

    void Subscribe(const std::string& configName, Callback callBack) override;
    void UnSubscribe(const std::string& configName, const Callback& callBack) override;
    void GetCloudControl(const std::string& configName, Callback callBack) override;
    bool CheckHasConfig(const std::string& configName) override;
    bool CheckHasTaskURL(const std::string& configName) override;

    void SwitchEnviroment(const IPEndPoint& newIpEndPoint) override;
    void Disconnect() override;
    void Reconnect() override;
    bool IsStarted() override { return m_phase == Phase::Started; }

private:
    using Texts = engine::OrderedMap<std::string, std::string>;
    using Callbacks = std::vector<Callback>;
    using Registry = engine::OrderedMap<std::string, Callbacks>;

    enum class Phase {
        Stopped,
        Started,
        /// The server has closed the stream after sending everything. Callbacks are still getting the texts.
        Complete
    };
    /// A configuration text, and the callbacks that get it in the next frame.
    struct Delivery {
        std::string name;
        Callbacks callbacks;
        std::string text;
    };

    // --- The stream to the server
    void OpenStream();
    CloudStream::Target MakeTarget() const;
    void LogStreamStart() const;
    void OnAnnounced(CloudStream::State state, bool isSent);
    void OnResponse(const com::telvo::vask::proto::lib::TaskResponse& response);
    void OnText(const com::telvo::vask::proto::lib::TaskInfo& task);
    void OnAddress(const com::telvo::vask::proto::lib::TaskInfo& task);
    void OnEnded(CloudStream::State state, const std::string& error);
    void ChangeState(CloudStream::State state);

    // --- Texts from the server
    void StartDownloads();
    void DeliverDownloads();
    std::string StoreDownload(const std::string& name, const engine::HttpRequest* request);
    bool StoreText(const std::string& name, const std::string& text);
    void DeliverText(const std::string& name, const std::string& text);
    void QueueDelivery(const std::string& name, Callbacks callbacks, const std::string& text);
    void RunDeliveries();
    static void RunCallbacks(const Callbacks& callbacks, const std::string& text,
                             Protocol::GRPCChannelStatusMsg status);
    void Update(float seconds);
    void OnInitialDataComplete();
    void CallWithoutText(const Registry& registry, const char* nameInLog) const;
    static engine::Task<> UpdateEachFrame(std::weak_ptr<CloudControllerManager> manager);

    /// The key pair that signs the request for a stream.
    std::string m_accessKey, m_secretKey;
    IPEndPoint m_endPoint;
    const std::unique_ptr<com::telvo::vask::proto::lib::DeviceInfo> deviceInfo;

    std::unique_ptr<CloudStream> m_stream;
    CloudStream::State channelState = CloudStream::State::Idle;
    Phase m_phase = Phase::Stopped;
    /// Whether the server has sent all its initial data. The client assumes this once the server has sent
    /// nothing for RESPONSE_TIMEOUT seconds.
    bool m_hasInitialData = false;
    /// Seconds since the last response, or since the stream was opened. Stops at about RESPONSE_TIMEOUT.
    float m_secondsSinceResponse = 0;

    /// `m_texts`: the texts that have arrived. `m_pendingUrls`: addresses of texts whose download hasn't
    /// begun.
    Texts m_texts, m_pendingUrls;
    /// Running downloads of configuration texts, by the name of the configuration. Null if the address that
    /// the server has sent is invalid.
    engine::OrderedMap<std::string, std::shared_ptr<engine::HttpRequest>> m_downloads;
    /// Size of m_texts in bytes, with names and an estimated overhead for each entry.
    size_t m_textBytes = 0;
    /// `m_subscribers`: callbacks from Subscribe(). `m_waitingCallbacks`: callbacks from GetCloudControl()
    /// that haven't got their text yet.
    Registry m_subscribers, m_waitingCallbacks;
    std::vector<Delivery> m_deliveries;
    /// Runs UpdateEachFrame().
    engine::TaskHandle m_updates;
};

}  // namespace Telvo::Zuzi::QEL::CloudController
