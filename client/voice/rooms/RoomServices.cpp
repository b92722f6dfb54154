#include "client/voice/rooms/RoomServices.h"

#include "client/world/native/Border.h"
#include "client/world/native/DataParser.h"

namespace Telvo::Zuzi::QEL::Rtc {

using Frame::Common::HostHandles;
using Frame::Common::LogExceptions;

void Core::RtcLibrary::Init() {
    // Count the room after Init(), not before: if Init() throws, the room doesn't use the library.
    if (_refCount == 0) Adapter::RtcAdapter::Init();
    ++_refCount;
}

void Core::RtcLibrary::Uninit() {
    if (_refCount > 0 && --_refCount == 0) Adapter::RtcAdapter::Uninit();
}

namespace {

// Callbacks for the native library. They raise the events of the rooms. The template parameter `Event` or
// `Message` is the member function of `Room` that returns the event to raise.

constexpr int32_t LoginSucceeded = 100;

template <typename Room, auto Event>
void OnEvent(const char* where, int32_t eventType, void* host) {
    LogExceptions(where, [&] {
        const auto room = HostHandles::Resolve<Room>(host);
        if (room && eventType == LoginSucceeded) ((*room).*Event)().RaiseOrThrow();
    });
}

template <typename Room, auto Message>
void OnMessage(const char* where, void* message, int32_t len, void* host) {
    const Frame::Common::ScopedIntPtr buffer(message);
    LogExceptions(where, [&] {
        const auto room = HostHandles::Resolve<Room>(host);
        std::string text;
        if (room && World::Core::Utils::DataParser::Parse(message, len, text))
            ((*room).*Message)().RaiseOrThrow(text);
    });
}

void NearRoomEventCallback(int32_t eventType, uint64_t, void* host) {
    OnEvent<NearRoomRtcService, &NearRoomRtcService::OnNearRoomLoginSuccess>("NearRoom.NearRoomEventCallback",
                                                                             eventType, host);
}
void NearRoomMessageCallback(void* message, int32_t len, void* host) {
    OnMessage<NearRoomRtcService, &NearRoomRtcService::OnNearRoomMessage>("NearRoom.NearRoomMessageCallback",
                                                                          message, len, host);
}
void PhoneRoomMessageCallback(void* message, int32_t len, void* host) {
    OnMessage<PhoneRoomRtcService, &PhoneRoomRtcService::OnPhoneRoomMessage>(
        "PhoneRoom.PhoneRoomMessageCallback", message, len, host);
}
void LiveRoomEventCallback(int32_t eventType, uint64_t, void* host) {
    OnEvent<LiveRoomRtcService, &LiveRoomRtcService::OnLiveRoomLoginSuccess>("LiveRoom.LiveRoomEventCallback",
                                                                             eventType, host);
}

/// Passes a video frame on to the listeners. If there are no listeners, releases the frame at once, because
/// the library has only a few frames.
void LiveRoomVideoArrivalCallback(void* yData, void* uvData, int32_t width, int32_t height, uint64_t userID,
                                  void* frameObj, void* host) {
    constexpr auto Where = "LiveRoom.LiveRoomVideoArrivalCallback";
    bool taken = false;
    LogExceptions(Where, [&] {
        const auto room = HostHandles::Resolve<LiveRoomRtcService>(host);
        if (!room) return;
        // If there are listeners, one of them releases the frame. Look for them in a copy of the list,
        // because they may unsubscribe during the call. If a listener throws, assume that it still releases
        // the frame.
        const auto listeners = room->OnVideoArrival().Snapshot();
        taken = true;
        listeners.RaiseOrThrow(yData, uvData, width, height, userID, frameObj);
        taken = !listeners.Empty();
    });
    if (!taken) LogExceptions(Where, [&] { Core::Adapter::LiveRoomAdapter::ReleaseVideoFrame(frameObj); });
}

}  // namespace

int32_t NearRoomRtcService::Start(const std::string& /*certPath*/, const std::string& rtcToken,
                                  const std::string& roomName, uint64_t roleID, bool isEnable) {
    SetCallback(Adapter::SetEventCallback, &NearRoomEventCallback);
    SetCallback(Adapter::SetMessageCallback, &NearRoomMessageCallback);
    return Enter(rtcToken, roomName, roleID, isEnable);
}

int32_t PhoneRoomRtcService::Start(const std::string& /*certPath*/, const std::string& rtcToken,
                                   const std::string& roomName, uint64_t roleID, bool isEnable) {
    SetCallback(Adapter::SetMessageCallback, &PhoneRoomMessageCallback);
    return Enter(rtcToken, roomName, roleID, isEnable);
}

int32_t LiveRoomRtcService::Start(const std::string& /*certPath*/, const std::string& rtcToken,
                                  const std::string& roomName, uint64_t roleID, bool isNormalMode) {
    SetEventCallBack(&LiveRoomEventCallback);
    return Enter(rtcToken, roomName, roleID, isNormalMode);
}

void LiveRoomRtcService::SubscribeStreamWithPosition(uint64_t userID, float horiAngle, float vertAngle,
                                                     float distance, int32_t nearVolume,
                                                     int32_t mixerVolume) {
    SetVideoArrivalCallback(&LiveRoomVideoArrivalCallback, userID);
    SpatialRoom::SubscribeStreamWithPosition(userID, horiAngle, vertAngle, distance, nearVolume, mixerVolume);
}

}  // namespace Telvo::Zuzi::QEL::Rtc
