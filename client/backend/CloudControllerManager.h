#pragma once

#include <memory>
#include <vector>

#include "client/backend/CloudStream.h"
#include "engine/base/OrderedMap.h"
#include "engine/scene/Task.h"

namespace com::telvo::vask::proto::lib {
class DeviceInfo;
}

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

    void Init(const IPEndPoint& ipEndPoint, const std::string& ak, const std::string& sk,
              const std::string& channel, const std::string& clientVersion, const std::string& devicedId,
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
    void LogAnnouncement() const;
    void OnAnnounced(CloudStream::State state, bool told);
    void OnResponse(const com::telvo::vask::proto::lib::TaskResponse& response);
    void OnEnded(CloudStream::State state, const std::string& error);
    void ChangeState(CloudStream::State state);

    // --- Texts from the server
    /// Called in every frame: downloads the texts for which the server has sent only an address, and delivers
    /// those that have arrived. Downloads run in parallel, so a slow one doesn't delay the others.
    void UpdateDownloads();
    /// Stores a text, or returns false if all texts together would take too much memory.
    bool StoreText(const std::string& name, const std::string& text);
    void DeliverText(const std::string& name, const std::string& text);
    void QueueDelivery(const std::string& name, Callbacks callbacks, const std::string& text);
    static void Call(const Callbacks& callbacks, const std::string& text,
                     Protocol::GRPCChannelStatusMsg status);
    void Update(float seconds);
    void OnInitialDataComplete();
    static engine::Task<> UpdateEachFrame(std::weak_ptr<CloudControllerManager> manager);

    std::string ak, sk;
    IPEndPoint curIpEndPoint;
    const std::unique_ptr<com::telvo::vask::proto::lib::DeviceInfo> deviceInfo;

    std::unique_ptr<CloudStream> m_stream;
    CloudStream::State channelState = CloudStream::State::Idle;
    Phase m_phase = Phase::Stopped;
    /// Whether the server has sent all its initial data. The client assumes this once the server has sent
    /// nothing for RESPONSE_TIMEOUT seconds.
    bool isInitialized = false;
    float responseTimer = 0;

    Texts taskContent, taskUrls;
    /// Running downloads of configuration texts, by the name of the configuration. Null if the address that
    /// the server has sent is invalid.
    engine::OrderedMap<std::string, std::shared_ptr<engine::HttpRequest>> m_loading;
    /// Size of taskContent in bytes, with names and an estimated overhead for each entry.
    size_t m_bytes = 0;
    Registry m_subscribers, m_waiting;
    std::vector<Delivery> m_due;
    engine::TaskHandle m_steps;
};

}  // namespace Telvo::Zuzi::QEL::CloudController
