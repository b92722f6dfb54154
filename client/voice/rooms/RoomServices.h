#pragma once

#include "client/voice/rooms/IBgRoomRtcService.h"
#include "client/voice/rooms/ILiveRoomRtcService.h"
#include "client/voice/rooms/INearRoomRtcService.h"
#include "client/voice/rooms/IPhoneRoomRtcService.h"
#include "client/voice/rooms/RtcAdapters.h"
#include "client/world/native/HostHandles.h"
#include "engine/device/Java.h"

namespace Telvo::Zuzi::QEL::Rtc {

namespace Core {

/// Starts the native library for voice rooms when the first room needs it, and stops it after the last one.
class RtcLibrary {
public:
    static void Init();
    static void Uninit();

private:
    /// How many rooms use the library.
    inline static int32_t _refCount = 0;
};

}  // namespace Core

/// Base class of all rooms, the channels for sound and video. It starts the native library, registers the
/// handle by which the library's callbacks find the room, and joins and leaves the room. Callers decide which
/// room to join and whom to hear there.
template <typename Room, typename Interface, typename RoomAdapter>
class RoomService : public Interface {
public:
    void Init() override {
        if (m_inited) return;
        Core::RtcLibrary::Init();
        m_inited = true;
        // The library's callbacks look for an object of type `Room`, not of this base class.
        m_handle.Alloc(static_cast<Room*>(this));
    }
    void Uninit() override {
        if (!m_inited) return;
        m_inited = false;
        // From now on, callbacks that the library still calls don't find this room.
        m_handle.Free();
        Core::RtcLibrary::Uninit();
    }
    bool Inited() const override { return m_inited; }
    void Stop() override { Call(RoomAdapter::Stop); }
    void MuteSpeaker(bool isMute) override { Call(RoomAdapter::MuteSpeaker, isMute); }

protected:
    using Adapter = RoomAdapter;

    /// Calls a function of the native library. Does nothing before Init().
    template <typename Function, typename... Args>
    void Call(Function& function, Args... args) const {
        if (m_inited) function(args...);
    }
    /// Registers `callback` with the library's function `set`. The library passes this room's handle to the
    /// callback. `user` is empty, or the id of the user whom the callback is for.
    template <typename Function, typename Callback, typename... User>
    void SetCallback(Function& set, Callback callback, User... user) const {
        Call(set, callback, user..., m_handle.Host());
    }
    /// Joins the room. `flag`: the last argument of the room's Start() if it's a flag, such as `isEnable`.
    /// Returns the native library's result, or -1 before Init().
    template <typename... Flag>
    int32_t Enter(const std::string& rtcToken, const std::string& roomName, uint64_t roleID,
                  Flag... flag) const {
        if (!m_inited) return -1;
        engine::JavaObject context =
            engine::java::CurrentActivity().template Call<engine::JavaObject>("getApplicationContext");
        return RoomAdapter::Start(&context, rtcToken.c_str(), roomName.c_str(), roleID, flag...);
    }

private:
    bool m_inited = false;
    Frame::Common::HandleWrapper m_handle;
};

/// Base class of rooms in which the user can speak. The servers of these rooms also send text messages.
template <typename Room, typename Interface, typename RoomAdapter>
class TalkingRoom : public RoomService<Room, Interface, RoomAdapter> {
public:
    void MuteMicrophone(bool isMute) override { this->Call(RoomAdapter::MuteMicrophone, isMute); }
    void SendExternalAudioSample(std::span<const uint8_t> data) override {
        if (data.empty()) return;
        this->Call(RoomAdapter::SendExternalAudioSample, data.data(), static_cast<int32_t>(data.size()));
    }
};

/// Base class of rooms whose streams have a position, so that the user hears where they come from.
template <typename Base>
class SpatialRoom : public Base {
public:
    void SubscribeStreamWithPosition(uint64_t userID, float horiAngle, float vertAngle, float distance,
                                     int32_t nearVolume, int32_t mixerVolume) override {
        this->Call(Base::Adapter::SubscribeStreamWithPosition, userID, horiAngle, vertAngle, distance,
                   nearVolume, mixerVolume);
    }
    void UpdateSubscribeStreamWithPosition(uint64_t userID, float horiAngle, float vertAngle, float distance,
                                           int32_t nearVolume, int32_t mixerVolume) override {
        this->Call(Base::Adapter::UpdateSubscribeStreamWithPosition, userID, horiAngle, vertAngle, distance,
                   nearVolume, mixerVolume);
    }
    void UnsubscribeStream(uint64_t userID) override { this->Call(Base::Adapter::UnsubscribeStream, userID); }
};

class NearRoomRtcService
    : public SpatialRoom<
          TalkingRoom<NearRoomRtcService, Protocol::INearRoomRtcService, Core::Adapter::NearRoomAdapter>> {
public:
    engine::SharedEvent<const std::string&>& OnNearRoomMessage() override { return m_message; }
    engine::SharedEvent<>& OnNearRoomLoginSuccess() override { return m_loginSuccess; }

    int32_t Start(const std::string& certPath, const std::string& rtcToken, const std::string& roomName,
                  uint64_t roleID, bool isEnable) override;
    void SetUserPlaybackVolume(uint64_t roleID, int32_t volume) override {
        Call(Adapter::SetUserPlaybackVolume, roleID, volume);
    }
    void PublishStreamPosition(uint64_t roleID, int32_t posX, int32_t posY, int32_t posZ) override {
        Call(Adapter::PublishStreamPosition, roleID, posX, posY, posZ);
    }

private:
    engine::SharedEvent<const std::string&> m_message;
    engine::SharedEvent<> m_loginSuccess;
};

class PhoneRoomRtcService : public TalkingRoom<PhoneRoomRtcService, Protocol::IPhoneRoomRtcService,
                                               Core::Adapter::PhoneRoomAdapter> {
public:
    engine::SharedEvent<const std::string&>& OnPhoneRoomMessage() override { return m_message; }

    int32_t Start(const std::string& certPath, const std::string& rtcToken, const std::string& roomName,
                  uint64_t roleID, bool isEnable) override;

private:
    engine::SharedEvent<const std::string&> m_message;
};

class BgRoomRtcService
    : public RoomService<BgRoomRtcService, Protocol::IBgRoomRtcService, Core::Adapter::BGRoomAdapter> {
public:
    void SetConvertArgs(int32_t spaceLevel, int32_t cellLevel) override {
        Call(Adapter::SetConvertArgs, spaceLevel, cellLevel);
    }
    void UpdateBgSound(float postionX, float postionY, float postionZ, float cameraAngleX, float cameraAngleY,
                       float cameraAngleZ) override {
        Call(Adapter::UpdateBgSound, postionX, postionY, postionZ, cameraAngleX, cameraAngleY, cameraAngleZ);
    }
    int32_t Start(const std::string& /*certPath*/, const std::string& rtcToken, const std::string& roomName,
                  uint64_t roleID) override {
        return Enter(rtcToken, roomName, roleID);
    }
    void EnableBgm(bool isEnable) override { Call(Adapter::EnableBgm, isEnable); }
};

class LiveRoomRtcService
    : public SpatialRoom<
          RoomService<LiveRoomRtcService, Protocol::ILiveRoomRtcService, Core::Adapter::LiveRoomAdapter>> {
public:
    engine::SharedEvent<>& OnLiveRoomLoginSuccess() override { return m_loginSuccess; }
    VideoEvent& OnVideoArrival() override { return m_videoArrival; }

    int32_t Start(const std::string& certPath, const std::string& rtcToken, const std::string& roomName,
                  uint64_t roleID, bool isNormalMode) override;
    void ReleaseVideoFrame(void* frameObj) override { Call(Adapter::ReleaseVideoFrame, frameObj); }
    void SubscribeStreamWithPosition(uint64_t userID, float horiAngle, float vertAngle, float distance,
                                     int32_t nearVolume, int32_t mixerVolume) override;

    void SetEventCallBack(rtc_event_cb callback) { SetCallback(Adapter::SetEventCallback, callback); }
    void SetVideoArrivalCallback(rtc_video_cb callback, uint64_t userID) {
        SetCallback(Adapter::SetVideoArrivalCallback, callback, userID);
    }

private:
    engine::SharedEvent<> m_loginSuccess;
    VideoEvent m_videoArrival;
};

}  // namespace Telvo::Zuzi::QEL::Rtc
