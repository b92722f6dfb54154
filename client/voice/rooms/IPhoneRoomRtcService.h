#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "client/framework/Service.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::Rtc::Protocol {

/// The voice room of a call between two users. Their voices have no direction or distance. No event tells
/// when the login to the room has succeeded. All functions but Init() do nothing before Init(). Main thread
/// only.
class IPhoneRoomRtcService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() {
        return {"PhoneRoomService", "PhoneRoom"};
    }

    /// Raised for each text message from the room's servers.
    virtual engine::SharedEvent<const std::string&>& OnPhoneRoomMessage() = 0;

    /// Call this after the native core (IFrameService) has started.
    virtual void Init() = 0;
    /// Call this before the native core (IFrameService) stops. Does nothing if Init() hasn't been called.
    virtual void Uninit() = 0;
    virtual bool Inited() const = 0;

    /// Joins the room. Returns the native library's result, or -1 before Init(). `certPath` isn't used.
    virtual int32_t Start(const std::string& certPath, const std::string& rtcToken,
                          const std::string& roomName, uint64_t roleID, bool isEnable) = 0;
    virtual void Stop() = 0;
    virtual void MuteMicrophone(bool isMute) = 0;
    virtual void MuteSpeaker(bool isMute) = 0;
    /// Sends one frame of sound from AudioRecordManager to the room.
    virtual void SendExternalAudioSample(std::span<const uint8_t> data) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc::Protocol
