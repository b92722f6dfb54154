#include "client/voice/rooms/RoomServices.h"

#include "client/world/native/Border.h"
#include "client/world/native/DataParser.h"

namespace Telvo::Zuzi::QEL::Rtc {

using Frame::Common::HostHandles;
using Frame::Common::LogExceptions;
using World::Core::Utils::DataParser;

void Core::RtcLibrary::Init() {
    // Count the room after Init(), not before: if Init() throws, the room doesn't use the library.
    if (_refCount == 0) Adapter::RtcAdapter::Init();
    ++_refCount;
}

void Core::RtcLibrary::Uninit() {
    if (_refCount == 0) return;
    --_refCount;
    if (_refCount == 0) Adapter::RtcAdapter::Uninit();
}

namespace {

// Callbacks for the native library. They raise the events of the rooms. `host` is the handle of the room that
// has registered the callback. If that room isn't in use any more, Resolve() returns null.

/// The library's event for a successful login. All other events are ignored.
constexpr int32_t LoginSucceeded = 100;

void NearRoomEventCallback(int32_t eventType, uint64_t, void* host) {
    LogExceptions("NearRoom.NearRoomEventCallback", [&] {
        const auto room = HostHandles::Resolve<NearRoomRtcService>(host);
        if (room && eventType == LoginSucceeded) room->OnNearRoomLoginSuccess().RaiseOrThrow();
    });
}

void NearRoomMessageCallback(void* message, int32_t len, void* host) {
    // Frees the message at the end, even if the room isn't in use any more.
    const Frame::Common::ScopedIntPtr buffer(message);
    LogExceptions("NearRoom.NearRoomMessageCallback", [&] {
        const auto room = HostHandles::Resolve<NearRoomRtcService>(host);
        std::string text;
        if (room && DataParser::Parse(message, len, text)) room->OnNearRoomMessage().RaiseOrThrow(text);
    });
}

void PhoneRoomMessageCallback(void* message, int32_t len, void* host) {
    // Frees the message at the end, even if the room isn't in use any more.
    const Frame::Common::ScopedIntPtr buffer(message);
    LogExceptions("PhoneRoom.PhoneRoomMessageCallback", [&] {
        const auto room = HostHandles::Resolve<PhoneRoomRtcService>(host);
        std::string text;
        if (room && DataParser::Parse(message, len, text)) room->OnPhoneRoomMessage().RaiseOrThrow(text);
    });
}

void LiveRoomEventCallback(int32_t eventType, uint64_t, void* host) {
    LogExceptions("LiveRoom.LiveRoomEventCallback", [&] {
        const auto room = HostHandles::Resolve<LiveRoomRtcService>(host);
        if (room && eventType == LoginSucceeded) room->OnLiveRoomLoginSuccess().RaiseOrThrow();
    });
}

/// Passes a video frame on to the listeners. If there are no listeners, releases the frame at once, because
/// the library has only a few frames.
void LiveRoomVideoArrivalCallback(void* yData, void* uvData, int32_t width, int32_t height, uint64_t userID,
                                  void* frameObj, void* host) {
    constexpr auto Where = "LiveRoom.LiveRoomVideoArrivalCallback";
    bool hasListener = false;
    LogExceptions(Where, [&] {
        const auto room = HostHandles::Resolve<LiveRoomRtcService>(host);
        if (!room) return;
        // If there are listeners, one of them releases the frame. Look for them in a copy of the list,
        // because they may unsubscribe during the call.
        const auto listeners = room->OnVideoArrival().Snapshot();
        // If a listener throws, this value remains: assume that the listener still releases the frame.
        hasListener = true;
        listeners.RaiseOrThrow(yData, uvData, width, height, userID, frameObj);
        // The call has removed listeners that don't exist any more, so the list may be empty now.
        hasListener = !listeners.Empty();
    });
    if (!hasListener)
        LogExceptions(Where, [&] { Core::Adapter::LiveRoomAdapter::ReleaseVideoFrame(frameObj); });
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
