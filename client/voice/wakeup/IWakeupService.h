#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "client/framework/Service.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::Wakeup::Protocol {

/// Listens for the phrase that wakes the assistant.
///
///     wakeup->Init(metaLogic->VoiceAppId());
///     wakeup->EnableExternalAudioRecord(true);
///     wakeup->Start("");
///     microphone->Subscribe(RecordDataType::RecordTypeWakeup,
///                           [wakeup](auto frame) { wakeup->WritePcm(frame); });
///     microphone->StartRecord(RecordSourceType::RecordTypeWakeup);
///
/// Failures are logged or come as an event, and nothing throws but an Init() without any Java. Used on the
/// main thread; the events come on the recogniser's own, and their lists may be edited from any.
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
    /// Whether the sound comes from WritePcm() instead of a microphone of its own.
    virtual void EnableExternalAudioRecord(bool enable) = 0;
    /// 16 kHz, one channel, 16 bits, little-endian.
    virtual void WritePcm(std::span<const uint8_t> data) = 0;
    /// All of the data, unless `len` is 0 or less.
    virtual void WritePcm(std::span<const uint8_t> data, int32_t len) = 0;
    /// No event comes afterwards, until the next Init().
    virtual void Release() = 0;
};

}  // namespace Telvo::Zuzi::QEL::Wakeup::Protocol
