#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "client/framework/Service.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::Rtc::Protocol {

/// A call between two roles, who hear each other from everywhere alike. Says nothing of its login. Does
/// nothing before Init(). Main thread only.
class IPhoneRoomRtcService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() {
        return {"PhoneRoomService", "PhoneRoom"};
    }

    /// A text from the room's servers, whatever it says.
    virtual engine::SharedEvent<const std::string&>& OnPhoneRoomMessage() = 0;

    /// Once the frame service has started.
    virtual void Init() = 0;
    /// Before the frame service stops; harmless without Init().
    virtual void Uninit() = 0;
    virtual bool Inited() const = 0;

    /// The library's own answer, or -1 before Init(). `certPath` isn't used.
    virtual int32_t Start(const std::string& certPath, const std::string& rtcToken,
                          const std::string& roomName, uint64_t roleID, bool isEnable) = 0;
    virtual void Stop() = 0;
    virtual void MuteMicrophone(bool isMute) = 0;
    virtual void MuteSpeaker(bool isMute) = 0;
    /// One of AudioRecordManager's frames.
    virtual void SendExternalAudioSample(std::span<const uint8_t> data) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc::Protocol
