#pragma once

#include <cstdint>
#include <string>

#include "client/framework/Service.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::Rtc::Protocol {

/// The channel, called a room, for a live show with sound and video. Each client receives only the streams of
/// the users to whom it has subscribed. All functions but Init() do nothing before Init(). Main thread only.
///
///     const auto show = [room](void* y, void* uv, int32_t width, int32_t height, uint64_t, void* frame) {
///         Show(y, uv, width, height);
///         room->ReleaseVideoFrame(frame);
///     };
///     room->OnVideoArrival() += show;
class ILiveRoomRtcService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() {
        return {"LiveRoomService", "LiveRoom"};
    }

    using VideoEvent = engine::SharedEvent<void* /*yData*/, void* /*uvData*/, int32_t /*width*/,
                                           int32_t /*height*/, uint64_t /*userID*/, void* /*frameObj*/>;

    virtual engine::SharedEvent<>& OnLiveRoomLoginSuccess() = 0;
    /// Raised for each video frame. `yData` has one byte of brightness for each pixel. `uvData` has two bytes
    /// for every 2 x 2 pixels: blue, then red. Both buffers are valid until ReleaseVideoFrame() is called,
    /// which one of the listeners must do.
    virtual VideoEvent& OnVideoArrival() = 0;

    /// Call this after the native core (IFrameService) has started.
    virtual void Init() = 0;
    /// Call this before the native core (IFrameService) stops. Does nothing if Init() hasn't been called.
    virtual void Uninit() = 0;
    virtual bool Inited() const = 0;

    /// Joins the room. Returns the native library's result, or -1 before Init(). OnLiveRoomLoginSuccess() is
    /// raised after the login. `certPath` isn't used.
    virtual int32_t Start(const std::string& certPath, const std::string& rtcToken,
                          const std::string& roomName, uint64_t roleID, bool isNormalMode) = 0;
    virtual void ReleaseVideoFrame(void* frameObj) = 0;
    virtual void Stop() = 0;

    /// Subscribes to a user's stream. INearRoomRtcService explains the position and the volumes.
    virtual void SubscribeStreamWithPosition(uint64_t userID, float horiAngle, float vertAngle,
                                             float distance, int32_t nearVolume, int32_t mixerVolume) = 0;
    virtual void UpdateSubscribeStreamWithPosition(uint64_t userID, float horiAngle, float vertAngle,
                                                   float distance, int32_t nearVolume,
                                                   int32_t mixerVolume) = 0;
    virtual void UnsubscribeStream(uint64_t userID) = 0;
    virtual void MuteSpeaker(bool isMute) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc::Protocol
