#pragma once

#include <cstdint>
#include <string>

#include "client/framework/Service.h"

namespace Telvo::Zuzi::QEL::Rtc::Protocol {

/// Sounds that stand in a space, as the listener's place lets them be heard. Does nothing before Init(). Main
/// thread only.
class IBgRoomRtcService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"BgRoomService", "BgRoom"}; }

    /// Once the frame service has started.
    virtual void Init() = 0;
    /// Before the frame service stops; harmless without Init().
    virtual void Uninit() = 0;
    virtual bool Inited() const = 0;

    /// Before Start(), both as the voice token brought them.
    virtual void SetConvertArgs(int32_t spaceLevel, int32_t cellLevel) = 0;
    /// The listener's place in the world, and the Euler angles of the look in degrees.
    virtual void UpdateBgSound(float postionX, float postionY, float postionZ, float cameraAngleX,
                               float cameraAngleY, float cameraAngleZ) = 0;
    /// The library's own answer, or -1 before Init(). `certPath` isn't used.
    virtual int32_t Start(const std::string& certPath, const std::string& rtcToken,
                          const std::string& roomName, uint64_t roleID) = 0;
    virtual void EnableBgm(bool isEnable) = 0;
    virtual void Stop() = 0;
    virtual void MuteSpeaker(bool isMute) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc::Protocol
