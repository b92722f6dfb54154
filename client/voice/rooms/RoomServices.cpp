#include "client/voice/rooms/RoomServices.h"

#include "client/world/native/Border.h"
#include "client/world/native/DataParser.h"

namespace Telvo::Zuzi::QEL::Rtc {

using Frame::Common::HostHandles;
using Frame::Common::LogExceptions;
using World::Core::Utils::DataParser;

/// Starts the native library for the first room that needs it.
void Core::RtcLibrary::Init() {
    // Count the room after Init(), not before: if Init() throws, the room doesn't use the library.
    if (_refCount == 0) Adapter::RtcAdapter::Init();
    ++_refCount;
}

/// Stops the native library when no room needs it any more.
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

/// Raises the room's event when the login has succeeded.
void NearRoomEventCallback(int32_t eventType, uint64_t, void* host) {
    LogExceptions("NearRoom.NearRoomEventCallback", [&] {
        const auto room = HostHandles::Resolve<NearRoomRtcService>(host);
        if (room && eventType == LoginSucceeded) room->OnNearRoomLoginSuccess().RaiseOrThrow();
    });
}

/// Raises the room's event with a text message from its servers. `host`: the room's handle.
void NearRoomMessageCallback(void* message, int32_t len, void* host) {
    // Frees the message at the end, even if the room isn't in use any more.
    const Frame::Common::ScopedIntPtr buffer(message);
    LogExceptions("NearRoom.NearRoomMessageCallback", [&] {
        const auto room = HostHandles::Resolve<NearRoomRtcService>(host);
        std::string text;
        if (room && DataParser::Parse(message, len, text)) room->OnNearRoomMessage().RaiseOrThrow(text);
    });
}

/// Raises the room's event with a text message from its servers. `host`: the room's handle.
void PhoneRoomMessageCallback(void* message, int32_t len, void* host) {
    // Frees the message at the end, even if the room isn't in use any more.
    const Frame::Common::ScopedIntPtr buffer(message);
    LogExceptions("PhoneRoom.PhoneRoomMessageCallback", [&] {
        const auto room = HostHandles::Resolve<PhoneRoomRtcService>(host);
        std::string text;
        if (room && DataParser::Parse(message, len, text)) room->OnPhoneRoomMessage().RaiseOrThrow(text);
    });
}

/// Raises the room's event when the login has succeeded.
void LiveRoomEventCallback(int32_t eventType, uint64_t, void* host) {
    LogExceptions("LiveRoom.LiveRoomEventCallback", [&] {
        const auto room = HostHandles::Resolve<LiveRoomRtcService>(host);
        if (room && eventType == LoginSucceeded) room->OnLiveRoomLoginSuccess().RaiseOrThrow();
    });
}

/// Passes a video frame on to the listeners, one of which releases it. If there are no listeners, releases
/// the frame here, because the library has only a few frames.
void LiveRoomVideoArrivalCallback(void* yData, void* uvData, int32_t width, int32_t height, uint64_t userID,
                                  void* frameObj, void* host) {
    constexpr auto Where = "LiveRoom.LiveRoomVideoArrivalCallback";
    bool isReleasedByListener = false;
    LogExceptions(Where, [&] {
        const auto room = HostHandles::Resolve<LiveRoomRtcService>(host);
        if (!room) return;
        // Use a copy of the list: a listener that unsubscribes during the call still releases the frame.
        const auto listeners = room->OnVideoArrival().Snapshot();
        // If a listener throws, this value remains. Assume that the frame is released nevertheless.
        isReleasedByListener = true;
        listeners.RaiseOrThrow(yData, uvData, width, height, userID, frameObj);
        // The call has removed listeners that don't exist any more. If none is left, nobody got the frame.
        isReleasedByListener = !listeners.Empty();
    });
    if (!isReleasedByListener)
        LogExceptions(Where, [&] { Core::Adapter::LiveRoomAdapter::ReleaseVideoFrame(frameObj); });
}

}  // namespace

/// Joins the room. The callbacks raise its events from then on. If `isEnable` is false, the microphone is
/// muted.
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

/// Subscribes to a user's sound and video. The library wants to know the callback for each user's video
/// before that. INearRoomRtcService explains the position and the volumes.
void LiveRoomRtcService::SubscribeStreamWithPosition(uint64_t userID, float horiAngle, float vertAngle,
                                                     float distance, int32_t nearVolume,
                                                     int32_t mixerVolume) {
    SetVideoArrivalCallback(&LiveRoomVideoArrivalCallback, userID);
    SpatialRoom::SubscribeStreamWithPosition(userID, horiAngle, vertAngle, distance, nearVolume, mixerVolume);
}

}  // namespace Telvo::Zuzi::QEL::Rtc
