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

/// The one implementation: keeps the texts that one stream has brought, and tells who waits for them. Made
/// with std::make_shared.
///
/// A response goes through OnResponse() into the tables; callbacks wait there for the next frame's Step(), so
/// that each hears only the last of several texts. A stream counts as complete once it was silent for two
/// seconds: then whoever still waits gets an empty text.
class CloudControllerManager : public Protocol::ICloudControllerManager,
                               public std::enable_shared_from_this<CloudControllerManager> {
    using IPEndPoint = Protocol::IPEndPoint;

public:
    static constexpr const char* STATUS_ISSUEDING = "status_issueding";
    static constexpr const char* STATUS_PAUSE = "status_pause";
    /// In seconds.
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
        /// The server has said all and hung up; what it said is still worked on.
        Complete
    };
    /// Callbacks that hear this text in the next frame.
    struct Delivery {
        std::string name;
        Callbacks callbacks;
        std::string text;
    };

    // The stream
    void Open();
    CloudStream::Target MakeTarget() const;
    void LogAnnouncement() const;
    void OnAnnounced(CloudStream::State state, bool told);
    void OnResponse(const com::telvo::vask::proto::lib::TaskResponse& response);
    void OnEnded(CloudStream::State state, const std::string& error);
    void ChangeState(CloudStream::State state);

    // What it brings
    /// Fetches the texts that come by address, each by itself: one that never answers holds up no other.
    void Download();
    /// False for one that is too much.
    bool Keep(const std::string& name, const std::string& text);
    void Deliver(const std::string& name, const std::string& text);
    void Schedule(const std::string& name, Callbacks callbacks, const std::string& text);
    static void Call(const Callbacks& callbacks, const std::string& text,
                     Protocol::GRPCChannelStatusMsg status);
    void Step(float seconds);
    void EndInitialData();
    static engine::Task<> StepEachFrame(std::weak_ptr<CloudControllerManager> manager);

    std::string ak, sk;
    IPEndPoint curIpEndPoint;
    const std::unique_ptr<com::telvo::vask::proto::lib::DeviceInfo> deviceInfo;

    std::unique_ptr<CloudStream> m_stream;
    CloudStream::State channelState = CloudStream::State::Idle;
    Phase m_phase = Phase::Stopped;
    /// The stream was silent for long enough.
    bool isInitialized = false;
    float responseTimer = 0;

    Texts taskContent, taskUrls;
    /// None for an address that can't be asked.
    engine::OrderedMap<std::string, std::shared_ptr<engine::HttpRequest>> m_loading;
    /// Of all that is in taskContent.
    size_t m_bytes = 0;
    Registry m_subscribers, m_waiting;
    std::vector<Delivery> m_due;
    engine::TaskHandle m_steps;
};

}  // namespace Telvo::Zuzi::QEL::CloudController
