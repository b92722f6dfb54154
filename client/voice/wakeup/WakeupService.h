#pragma once

#include <memory>

#include "client/voice/wakeup/IWakeupService.h"
#include "engine/device/Java.h"

namespace Telvo::Zuzi::QEL::Wakeup {

struct WakeupEvents {
    engine::SharedEvent<> OnWakeupStart;
    engine::SharedEvent<const std::string&> OnWakeupSuccess;
    engine::SharedEvent<int32_t, const std::string&> OnWakeupError;
    engine::SharedEvent<> OnWakeupStop;
};

/// The SDK's listener finds the events through this link. Release() destroys the link, not the events. If the
/// SDK still calls the listener afterwards, no event is raised.
struct EventLink {
    std::shared_ptr<WakeupEvents> events;
};

/// Base class of the recognisers for the wake word. IWakeupService explains the functions.
class IWakeup {
public:
    virtual ~IWakeup() = default;

    const std::shared_ptr<WakeupEvents> events = std::make_shared<WakeupEvents>();

    virtual void Init(const std::string& wakeupAppId) = 0;
    virtual void Start(const std::string& wakeupWordPath) = 0;
    virtual void Stop() = 0;
    virtual void EnableExternalAudioRecord(bool enable) = 0;
    virtual void WritePcm(std::span<const uint8_t> data, int32_t len) = 0;
    virtual void Release() = 0;
};

/// Recogniser that uses the device's Java SDK for wake words.
class WakeupAndroid : public IWakeup {
public:
    ~WakeupAndroid() override { Release(); }

    static bool IsAvailable();

    void Init(const std::string& wakeupAppId) override;
    void Start(const std::string& wakeupWordPath) override { CallSdk("start", "start", wakeupWordPath); }
    void Stop() override { CallSdk("stop", "stop"); }
    void EnableExternalAudioRecord(bool enable) override {
        CallSdk("setUseExternalAudioRecord", "setUseExternalAudioRecord", enable);
    }
    void WritePcm(std::span<const uint8_t> data, int32_t len) override;
    void Release() override;

private:
    static engine::JavaObject MakeListener(std::weak_ptr<EventLink> link);
    /// Calls a method of the SDK's recogniser. Does nothing before Init(). Logs exceptions, with `logName` as
    /// the name of the operation.
    template <typename... Args>
    void CallSdk(const char* logName, const char* method, const Args&... arguments) const;

    engine::JavaObject _wakeupObject;
    std::shared_ptr<EventLink> _handle;
};

/// A recogniser that never recognises anything. Used on devices without an SDK for wake words.
class WakeupDummy : public IWakeup {
public:
    void Init(const std::string&) override {}
    void Start(const std::string&) override { events->OnWakeupStart.Raise(); }
    void Stop() override { events->OnWakeupStop.Raise(); }
    void EnableExternalAudioRecord(bool) override {}
    void WritePcm(std::span<const uint8_t>, int32_t) override {}
    void Release() override {}
};

class WakeupService : public Protocol::IWakeupService {
public:
    WakeupService();

    engine::SharedEvent<>& OnWakeupStart() override { return _wakeup->events->OnWakeupStart; }
    engine::SharedEvent<const std::string&>& OnWakeupSuccess() override {
        return _wakeup->events->OnWakeupSuccess;
    }
    engine::SharedEvent<int32_t, const std::string&>& OnWakeupError() override {
        return _wakeup->events->OnWakeupError;
    }
    engine::SharedEvent<>& OnWakeupStop() override { return _wakeup->events->OnWakeupStop; }

    void Init(const std::string& wakeupAppId) override { _wakeup->Init(wakeupAppId); }
    void Start(const std::string& wakeupWordPath) override { _wakeup->Start(wakeupWordPath); }
    void Stop() override { _wakeup->Stop(); }
    void EnableExternalAudioRecord(bool enable) override { _wakeup->EnableExternalAudioRecord(enable); }
    void WritePcm(std::span<const uint8_t> data) override {
        _wakeup->WritePcm(data, static_cast<int32_t>(data.size()));
    }
    void WritePcm(std::span<const uint8_t> data, int32_t len) override { _wakeup->WritePcm(data, len); }
    void Release() override { _wakeup->Release(); }

private:
    const std::unique_ptr<IWakeup> _wakeup;
};

}  // namespace Telvo::Zuzi::QEL::Wakeup
