#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "client/framework/Service.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::Rtc::Protocol {

/// The voice room for the players around the local player. Everybody in the room can speak. Each client hears
/// only the players to whose voices it has subscribed. Players are identified by their network ids. All
/// functions but Init() do nothing before Init(). Main thread only.
class INearRoomRtcService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() {
        return {"NearRoomService", "NearRoom"};
    }

    /// Raised for each text message from the room's servers.
    virtual engine::SharedEvent<const std::string&>& OnNearRoomMessage() = 0;
    virtual engine::SharedEvent<>& OnNearRoomLoginSuccess() = 0;

    /// Call this after the native core (IFrameService) has started.
    virtual void Init() = 0;
    /// Call this before the native core (IFrameService) stops. Does nothing if Init() hasn't been called.
    virtual void Uninit() = 0;
    virtual bool Inited() const = 0;

    /// Joins the room. Returns the native library's result, or -1 before Init(). OnNearRoomLoginSuccess() is
    /// raised after the login. If `isEnable` is false, mutes the microphone; if it's true, leaves it as it
    /// was. `certPath` isn't used.
    virtual int32_t Start(const std::string& certPath, const std::string& rtcToken,
                          const std::string& roomName, uint64_t roleID, bool isEnable) = 0;
    virtual void Stop() = 0;

    /// Subscribes to a player's voice. The position is relative to the listener, as in Ears::Direction: two
    /// angles in degrees and a distance in metres. RtcManager explains the volumes.
    virtual void SubscribeStreamWithPosition(uint64_t userID, float horiAngle, float vertAngle,
                                             float distance, int32_t nearVolume, int32_t mixerVolume) = 0;
    virtual void UpdateSubscribeStreamWithPosition(uint64_t userID, float horiAngle, float vertAngle,
                                                   float distance, int32_t nearVolume,
                                                   int32_t mixerVolume) = 0;
    virtual void UnsubscribeStream(uint64_t userID) = 0;
    /// Sets a player's volume in percent.
    virtual void SetUserPlaybackVolume(uint64_t roleID, int32_t volume) = 0;

    /// Sends the position of the local player's head to the room, in whole metres.
    virtual void PublishStreamPosition(uint64_t roleID, int32_t posX, int32_t posY, int32_t posZ) = 0;
    virtual void MuteMicrophone(bool isMute) = 0;
    virtual void MuteSpeaker(bool isMute) = 0;
    /// Sends one frame of sound from AudioRecordManager to the room.
    virtual void SendExternalAudioSample(std::span<const uint8_t> data) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc::Protocol
