#include "session/talk/ShowScreen.h"

#include <algorithm>

#include "client/core/session/NetworkManager.h"
#include "client/facade/GlobalData.h"
#include "client/framework/ServiceManager.h"
#include "client/voice/Ears.h"
#include "client/voice/rooms/ILiveRoomRtcService.h"
#include "engine/render/Shapes.h"
#include "engine/scene/Application.h"
#include "session/talk/Volumes.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using MetaCore::NetworkErrorCode;
using MetaCore::NetworkManager;
using Rtc::Protocol::ILiveRoomRtcService;
using Telvo::APPFramework::ServiceManager;
using Telvo::VR::Vask::GlobalData;

namespace {

std::shared_ptr<ILiveRoomRtcService> Room() { return ServiceManager::Get<ILiveRoomRtcService>(); }

double RealTime() { return engine::Application::Get().clock.RealTime(); }

std::byte ToByte(int value) { return std::byte(std::clamp(value, 0, 255)); }

/// Converts a pixel of a video frame from YCbCr, with 8 bits per channel, to RGBA.
void WritePixel(std::byte* pixel, uint8_t brightness, uint8_t blueness, uint8_t redness) {
    // Grey pixels have this blueness and redness.
    constexpr int Grey = 128;
    const int blue = blueness - Grey, red = redness - Grey;
    // All factors are multiplied by 256: 359 stands for 1.402. The shift divides the sums by 256, and adding
    // `Half` before it rounds them.
    constexpr int Half = 128;
    const int light = 256 * brightness;
    pixel[0] = ToByte((light + 359 * red + Half) >> 8);
    pixel[1] = ToByte((light - 88 * blue - 183 * red + Half) >> 8);
    pixel[2] = ToByte((light + 454 * blue + Half) >> 8);
    pixel[3] = std::byte{255};
}

}  // namespace

void ShowScreen::OnCreated() {
    const auto material = engine::Asset<engine::Material>::Make(engine::Shader::Find("Unlit"), "Show");
    m_screen = Owner().AddComponent<engine::MeshRenderer>();
    // Hide the screen until the first video frame arrives, so that users see what hangs behind it.
    m_screen->SetEnabled(false);
    m_screen->SetMesh(engine::shapes::Square());
    m_screen->SetSharedMaterial(material);
    m_screen->SetCastsShadows(false);
    StartTask(JoinWhenNear());
}

void ShowScreen::OnDestroyed() { LeaveRoom(); }

/// Joins the live room when the user comes near, and leaves it when they go away. Runs until the screen is
/// destroyed.
engine::Task<> ShowScreen::JoinWhenNear() {
    constexpr double Interval = 1, ResponseTimeout = 5;
    while (true) {
        const auto ears = Rtc::Ears::Find();
        const bool isNear = ears && engine::Distance(ears->place, Transform().Position()) < watchDistance;
        // If the live room neither answers nor sends a video frame for some time, leave it, and join it again
        // below.
        const bool isUnresponsive = m_lastRoomActivity && RealTime() - *m_lastRoomActivity > ResponseTimeout;
        if (!isNear || isUnresponsive) LeaveRoom();

        if (isNear) {
            const bool hasRequestedRoom = m_lastRoomActivity.has_value();
            if (hasRequestedRoom)
                UpdateSound(/*mustSubscribe=*/false);
            else
                JoinRoom();
        }
        co_await engine::Seconds(Interval);
    }
}

/// Subscribes to the live room's events. Must only be called once.
void ShowScreen::ListenToRoom() {
    const auto onRoomJoined = [this] { UpdateSound(/*mustSubscribe=*/true); };
    Room()->OnLiveRoomLoginSuccess() += {this, onRoomJoined};

    const auto onVideoFrame = [this](void* brightness, void* colour, int32_t width, int32_t height,
                                     uint64_t /*userId*/, void* frame) {
        ShowFrame(static_cast<const uint8_t*>(brightness), static_cast<const uint8_t*>(colour), width,
                  height);
        Room()->ReleaseVideoFrame(frame);
    };
    Room()->OnVideoArrival() += {this, onVideoFrame};
}

/// Asks the server for the live room, and joins it when the response arrives.
void ShowScreen::JoinRoom() {
    const auto& me = GlobalData::Instance().Me;
    if (!me) return;
    m_lastRoomActivity = RealTime();
    if (!m_hasSubscribed) {
        m_hasSubscribed = true;
        ListenToRoom();
    }

    // The response is JSON with the performer's id and the key to the room.
    const auto onResponse = [this](NetworkErrorCode code, const MetaCore::Text& answer) {
        const auto& own = GlobalData::Instance().Me;
        if (code != NetworkErrorCode::Success || !answer || !own) return;
        // The user may have gone away meanwhile, or be in the room already because of an earlier response.
        const bool isStillWanted = m_lastRoomActivity && !IsInRoom();
        if (!isStillWanted) return;

        m_lastRoomActivity = RealTime();
        const auto room = engine::JsonData::Parse(*answer);
        m_performerId = room.At("userId").AsUnsigned();
        Room()->Start(/*certPath=*/"", room.GetValue("chatToken", ""), room.GetValue("roomName", ""),
                      own->NetworkId, /*isNormalMode=*/true);
    };
    // The server answers this command no matter to which object it's sent, so send it to the user's own
    // player.
    NetworkManager::Instance()->SendInteractionRequest(me->NetworkId, "#watch", /*type=*/0,
                                                       {this, onResponse});
}

/// Hides the screen, and leaves the live room if the screen has joined it.
void ShowScreen::LeaveRoom() {
    // Without this time, JoinWhenNear() requests the room again when the user is near.
    m_lastRoomActivity.reset();
    if (m_screen) m_screen->SetEnabled(false);

    const bool wasInRoom = IsInRoom();
    m_performerId = 0;
    if (wasInRoom) Room()->Stop();
}

/// Sets from where and how loud the show is heard. `mustSubscribe`: whether the screen has just joined the
/// live room, and still has to subscribe to the show's sound and video.
void ShowScreen::UpdateSound(bool mustSubscribe) {
    const auto ears = Rtc::Ears::Find();
    if (!IsInRoom() || !ears) return;
    const auto direction = ears->Towards(Transform().Position());

    // Apply the user's music volume, because this is music. The live room only takes whole numbers as
    // volumes. So make the sound quieter by passing a greater distance. Below the distance `Close`, the
    // volume doesn't change.
    constexpr int32_t NormalVolume = 2, Silence = 0;
    constexpr float Close = 2.5f;
    // Avoids a division by zero.
    constexpr float SmallestMusicVolume = 0.01f;
    const float musicVolume = Volumes::Music();
    const int32_t volume = musicVolume > 0 ? NormalVolume : Silence;
    const float distance = std::max(direction.distance, Close) / std::max(musicVolume, SmallestMusicVolume);

    if (mustSubscribe)
        Room()->SubscribeStreamWithPosition(m_performerId, direction.horiAngle, direction.vertAngle, distance,
                                            volume, volume);
    else
        Room()->UpdateSubscribeStreamWithPosition(m_performerId, direction.horiAngle, direction.vertAngle,
                                                  distance, volume, volume);
}

/// Shows a video frame. `brightness` has one byte for each pixel; `colour` has two for each 2 x 2 pixels.
void ShowScreen::ShowFrame(const uint8_t* brightness, const uint8_t* colour, int32_t width, int32_t height) {
    m_lastRoomActivity = RealTime();
    constexpr size_t BytesPerPixel = 4;
    m_pixels.resize(static_cast<size_t>(width) * static_cast<size_t>(height) * BytesPerPixel);
    std::byte* pixel = m_pixels.data();
    // Video frames begin with the top row, textures with the bottom row.
    for (int32_t y = height - 1; y >= 0; --y) {
        const uint8_t* brightnessRow = brightness + static_cast<ptrdiff_t>(y) * width;
        // Each square of four pixels shares two bytes of colour: first blue, then red.
        const uint8_t* colourRow = colour + static_cast<ptrdiff_t>(y / 2) * width;
        for (int32_t x = 0; x < width; ++x, pixel += BytesPerPixel) {
            const int32_t blueIndex = x & ~1, redIndex = blueIndex + 1;
            WritePixel(pixel, brightnessRow[x], colourRow[blueIndex], colourRow[redIndex]);
        }
    }

    // The performer's video may have changed its size.
    const bool fitsTexture = m_picture && m_picture->Width() == width && m_picture->Height() == height;
    if (!fitsTexture) {
        m_picture = engine::Asset<engine::Texture>::Make(width, height);
        m_picture->wrap = engine::TextureWrap::Clamp;
        m_screen->SharedMaterial()->SetMainTexture(m_picture);
    }
    m_picture->SetBytes(m_pixels);
    m_screen->SetEnabled(true);
}

}  // namespace Hotfix
