#pragma once

#include <cstdint>
#include <string>

#include "client/framework/Service.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::Rtc::Protocol {

/// A live show with sound and pictures: its users' streams are subscribed like the voices of the near room.
/// Does nothing before Init(). Main thread only.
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
    /// One frame: width x height bytes of brightness, and blue and red in turn for every two by two pixels.
    /// Both stay valid until a listener gives the frame back, which one of them has to do.
    virtual VideoEvent& OnVideoArrival() = 0;

    /// Once the frame service has started.
    virtual void Init() = 0;
    /// Before the frame service stops; harmless without Init().
    virtual void Uninit() = 0;
    virtual bool Inited() const = 0;

    /// The library's own answer, or -1 before Init(). The login comes as an event. `certPath` isn't used.
    virtual int32_t Start(const std::string& certPath, const std::string& rtcToken,
                          const std::string& roomName, uint64_t roleID, bool isNormalMode) = 0;
    virtual void ReleaseVideoFrame(void* frameObj) = 0;
    virtual void Stop() = 0;

    /// Places and volumes as in INearRoomRtcService.
    virtual void SubscribeStreamWithPosition(uint64_t userID, float horiAngle, float vertAngle,
                                             float distance, int32_t nearVolume, int32_t mixerVolume) = 0;
    virtual void UpdateSubscribeStreamWithPosition(uint64_t userID, float horiAngle, float vertAngle,
                                                   float distance, int32_t nearVolume,
                                                   int32_t mixerVolume) = 0;
    virtual void UnsubscribeStream(uint64_t userID) = 0;
    virtual void MuteSpeaker(bool isMute) = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc::Protocol
