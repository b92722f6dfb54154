#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "client/framework/Service.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::Rtc::Protocol {

/// Voices around the own player: everybody in the room speaks, and hears those whom the client subscribes.
/// Players are known by their network ids. Does nothing before Init(). Main thread only.
class INearRoomRtcService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() {
        return {"NearRoomService", "NearRoom"};
    }

    /// A text from the room's servers, whatever it says.
    virtual engine::SharedEvent<const std::string&>& OnNearRoomMessage() = 0;
    virtual engine::SharedEvent<>& OnNearRoomLoginSuccess() = 0;

    /// Once the frame service has started.
    virtual void Init() = 0;
    /// Before the frame service stops; harmless without Init().
    virtual void Uninit() = 0;
    virtual bool Inited() const = 0;

    /// The library's own answer, or -1 before Init(). The login comes as an event. `certPath` isn't used.
    virtual int32_t Start(const std::string& certPath, const std::string& rtcToken,
                          const std::string& roomName, uint64_t roleID, bool isEnable) = 0;
    virtual void Stop() = 0;

    /// From where the listener looks: degrees, 90 ahead and 0 to the right; the elevation; metres. RtcManager
    /// knows the two volumes.
    virtual void SubscribeStreamWithPosition(uint64_t userID, float horiAngle, float vertAngle,
                                             float distance, int32_t nearVolume, int32_t mixerVolume) = 0;
    virtual void UpdateSubscribeStreamWithPosition(uint64_t userID, float horiAngle, float vertAngle,
                                                   float distance, int32_t nearVolume,
                                                   int32_t mixerVolume) = 0;
    virtual void UnsubscribeStream(uint64_t userID) = 0;
    /// In percent.
    virtual void SetUserPlaybackVolume(uint64_t roleID, int32_t volume) = 0;

    /// The own head's, in whole metres.
    virtual void PublishStreamPosition(uint64_t roleID, int32_t posX, int32_t posY, int32_t posZ) = 0;
    virtual void MuteMicrophone(bool isMute) = 0;
    virtual void MuteSpeaker(bool isMute) = 0;
    /// One of AudioRecordManager's frames.
    virtual void SendExternalAudioSample(std::span<const uint8_t> data) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc::Protocol
