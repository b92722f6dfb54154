#pragma once

#include <cstdint>
#include <string>

#include "client/framework/Service.h"

namespace Telvo::Zuzi::QEL::Rtc::Protocol {

/// The audio channel, called a room, for a space's background sounds. Each sound has a position in the space,
/// so what the user hears depends on where the user is. All functions but Init() do nothing before Init().
/// Main thread only.
class IBgRoomRtcService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"BgRoomService", "BgRoom"}; }

    /// Call this after the native core (IFrameService) has started.
    virtual void Init() = 0;
    /// Call this before the native core (IFrameService) stops. Does nothing if Init() hasn't been called.
    virtual void Uninit() = 0;
    virtual bool Inited() const = 0;

    /// Passes on two numbers with which the native library may convert positions. The server sends them
    /// together with the room's token. Call this before Start().
    virtual void SetConvertArgs(int32_t spaceLevel, int32_t cellLevel) = 0;
    /// Sets the listener's position in the world, and the camera's Euler angles in degrees.
    virtual void UpdateBgSound(float postionX, float postionY, float postionZ, float cameraAngleX,
                               float cameraAngleY, float cameraAngleZ) = 0;
    /// Joins the room. Returns the native library's result, or -1 before Init(). `certPath` isn't used.
    virtual int32_t Start(const std::string& certPath, const std::string& rtcToken,
                          const std::string& roomName, uint64_t roleID) = 0;
    virtual void EnableBgm(bool isEnable) = 0;
    virtual void Stop() = 0;
    virtual void MuteSpeaker(bool isMute) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc::Protocol
