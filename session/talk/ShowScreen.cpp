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

/// Converts a pixel of a video frame from YCbCr, with 8 bits per channel, to RGBA. The factors are multiplied
/// by 256, and so is the result until the shift; adding 128 rounds it.
void WritePixel(std::byte* pixel, uint8_t brightness, uint8_t blueness, uint8_t redness) {
    const int light = 256 * brightness, blue = blueness - 128, red = redness - 128;
    pixel[0] = ToByte((light + 359 * red + 128) >> 8);
    pixel[1] = ToByte((light - 88 * blue - 183 * red + 128) >> 8);
    pixel[2] = ToByte((light + 454 * blue + 128) >> 8);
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

engine::Task<> ShowScreen::JoinWhenNear() {
    constexpr double Interval = 1, ResponseTimeout = 5;
    while (true) {
        const auto ears = Rtc::Ears::Find();
        const bool isNear = ears && engine::Distance(ears->place, Transform().Position()) < watchDistance;
        // If the live room neither answers nor sends a video frame for some time, leave it and request it
        // again.
        const bool isUnresponsive = m_lastActivity && RealTime() - *m_lastActivity > ResponseTimeout;
        if (!isNear || isUnresponsive) LeaveRoom();

        if (isNear) {
            const bool hasRequestedRoom = m_lastActivity.has_value();
            if (hasRequestedRoom)
                UpdateSound(/*isFirst=*/false);
            else
                JoinRoom();
        }
        co_await engine::Seconds(Interval);
    }
}

void ShowScreen::ListenToRoom() {
    Room()->OnLiveRoomLoginSuccess() += {this, [this] { UpdateSound(/*isFirst=*/true); }};

    const auto onVideoFrame = [this](void* brightness, void* colour, int32_t width, int32_t height, uint64_t,
                                     void* frame) {
        ShowFrame(static_cast<const uint8_t*>(brightness), static_cast<const uint8_t*>(colour), width,
                  height);
        Room()->ReleaseVideoFrame(frame);
    };
    Room()->OnVideoArrival() += {this, onVideoFrame};
}

void ShowScreen::JoinRoom() {
    const auto& me = GlobalData::Instance().Me;
    if (!me) return;
    m_lastActivity = RealTime();
    if (!m_hasSubscribed) {
        m_hasSubscribed = true;
        ListenToRoom();
    }

    // Ask the server for the live room. The response is JSON with the performer's id and the key to the room.
    const auto onResponse = [this](NetworkErrorCode code, const MetaCore::Text& answer) {
        const auto& own = GlobalData::Instance().Me;
        if (code != NetworkErrorCode::Success || !answer || !own) return;
        // The user may have gone away meanwhile, or an earlier response may have led to the room already.
        const bool isStillWanted = m_lastActivity && m_performer == 0;
        if (!isStillWanted) return;

        m_lastActivity = RealTime();
        const auto room = engine::JsonData::Parse(*answer);
        m_performer = room.At("userId").AsUnsigned();
        Room()->Start(/*certPath=*/"", room.GetValue("chatToken", ""), room.GetValue("roomName", ""),
                      own->NetworkId, /*isNormalMode=*/true);
    };
    NetworkManager::Instance()->SendInteractionRequest(me->NetworkId, "#watch", /*type=*/0,
                                                       {this, onResponse});
}

void ShowScreen::LeaveRoom() {
    m_lastActivity.reset();
    if (m_screen) m_screen->SetEnabled(false);

    const bool isInRoom = m_performer != 0;
    m_performer = 0;
    if (isInRoom) Room()->Stop();
}

void ShowScreen::UpdateSound(bool isFirst) {
    const auto ears = Rtc::Ears::Find();
    if (m_performer == 0 || !ears) return;
    const auto direction = ears->Towards(Transform().Position());

    // Apply the user's music volume, because this is music. The live room only takes whole numbers as
    // volumes, and 2 is the normal one. So make the sound quieter by passing a greater distance. Below the
    // distance `Close`, the volume doesn't change.
    constexpr float Close = 2.5f;
    const float music = Volumes::Music();
    const int32_t volume = music > 0 ? 2 : 0;
    const float distance = std::max(direction.distance, Close) / std::max(music, 0.01f);

    if (isFirst)
        Room()->SubscribeStreamWithPosition(m_performer, direction.horiAngle, direction.vertAngle, distance,
                                            volume, volume);
    else
        Room()->UpdateSubscribeStreamWithPosition(m_performer, direction.horiAngle, direction.vertAngle,
                                                  distance, volume, volume);
}

void ShowScreen::ShowFrame(const uint8_t* brightness, const uint8_t* colour, int32_t width, int32_t height) {
    m_lastActivity = RealTime();
    m_pixels.resize(static_cast<size_t>(width) * static_cast<size_t>(height) * 4);
    std::byte* pixel = m_pixels.data();
    // Video frames begin with the top row, textures with the bottom row.
    for (int32_t y = height - 1; y >= 0; --y) {
        const uint8_t* brightnessRow = brightness + static_cast<ptrdiff_t>(y) * width;
        // Each square of four pixels shares two bytes of colour: first blue, then red.
        const uint8_t* colourRow = colour + static_cast<ptrdiff_t>(y / 2) * width;
        for (int32_t x = 0; x < width; ++x, pixel += 4)
            WritePixel(pixel, brightnessRow[x], colourRow[x & ~1], colourRow[x | 1]);
    }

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
