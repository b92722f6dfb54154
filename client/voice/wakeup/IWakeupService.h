#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "client/framework/Service.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::Wakeup::Protocol {

/// Listens for the wake word, the phrase that activates the assistant.
///
///     wakeup->Init(metaLogic->VoiceAppId());
///     wakeup->EnableExternalAudioRecord(true);
///     wakeup->Start("");
///     microphone->Subscribe(RecordDataType::RecordTypeWakeup,
///                           [wakeup](auto frame) { wakeup->WritePcm(frame); });
///     microphone->StartRecord(RecordSourceType::RecordTypeWakeup);
///
/// Errors are logged or reported by OnWakeupError(). Only Init() can throw: a JavaError if the device has the
/// recogniser's SDK, but no Android activity. Call all functions on the main thread. The events are raised on
/// the recogniser's own thread. Listeners can be added and removed on any thread.
class IWakeupService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"WakeupService", "Wakeup"}; }

    virtual engine::SharedEvent<>& OnWakeupStart() = 0;
    virtual engine::SharedEvent<const std::string& /*wakeupWord*/>& OnWakeupSuccess() = 0;
    virtual engine::SharedEvent<int32_t /*errorCode*/, const std::string& /*errorMsg*/>& OnWakeupError() = 0;
    virtual engine::SharedEvent<>& OnWakeupStop() = 0;

    virtual void Init(const std::string& wakeupAppId) = 0;
    virtual void Start(const std::string& wakeupWordPath) = 0;
    virtual void Stop() = 0;
    /// If `enable` is true, the recogniser gets its sound from WritePcm() instead of a microphone of its own.
    virtual void EnableExternalAudioRecord(bool enable) = 0;
    /// Passes sound to the recogniser: 16 kHz, one channel, 16-bit little-endian samples.
    virtual void WritePcm(std::span<const uint8_t> data) = 0;
    /// Passes `data` to the recogniser if `len` is positive. `len` has no other effect: `data` is always
    /// passed as a whole.
    virtual void WritePcm(std::span<const uint8_t> data, int32_t len) = 0;
    /// Shuts the recogniser down. No events are raised until the next Init().
    virtual void Release() = 0;
};

}  // namespace Telvo::Zuzi::QEL::Wakeup::Protocol
