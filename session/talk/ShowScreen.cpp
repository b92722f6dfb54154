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
    // If the live room neither answers nor sends a video frame for `Patience` seconds, leave it and request
    // it again.
    constexpr double Interval = 1, Patience = 5;
    while (true) {
        const auto ears = Rtc::Ears::Find();
        const bool near = ears && engine::Distance(ears->place, Transform().Position()) < watchDistance;
        if (!near || (m_lastSign && RealTime() - *m_lastSign > Patience)) LeaveRoom();
        if (near) m_lastSign ? UpdateSound(false) : JoinRoom();
        co_await engine::Seconds(Interval);
    }
}

void ShowScreen::ListenToRoom() {
    Room()->OnLiveRoomLoginSuccess() += {this, [this] { UpdateSound(true); }};
    Room()->OnVideoArrival() +=
        {this, [this](void* brightness, void* colour, int32_t width, int32_t height, uint64_t, void* frame) {
             ShowFrame(static_cast<const uint8_t*>(brightness), static_cast<const uint8_t*>(colour), width,
                       height);
             Room()->ReleaseVideoFrame(frame);
         }};
}

void ShowScreen::JoinRoom() {
    const auto& me = GlobalData::Instance().Me;
    if (!me) return;
    m_lastSign = RealTime();
    if (!std::exchange(m_listens, true)) ListenToRoom();
    constexpr int32_t Object = 0;
    NetworkManager::Instance()->SendInteractionRequest(
        me->NetworkId, "#watch", Object,
        {this, [this](NetworkErrorCode code, const MetaCore::Text& answer) {
             const auto& own = GlobalData::Instance().Me;
             if (code != NetworkErrorCode::Success || !answer || !own || !m_lastSign || m_performer != 0)
                 return;
             m_lastSign = RealTime();
             const auto way = engine::JsonData::Parse(*answer);
             m_performer = way.At("userId").AsUnsigned();
             Room()->Start("", way.GetValue("chatToken", ""), way.GetValue("roomName", ""), own->NetworkId,
                           true);
         }});
}

void ShowScreen::LeaveRoom() {
    m_lastSign.reset();
    if (m_screen) m_screen->SetEnabled(false);
    if (std::exchange(m_performer, 0) != 0) Room()->Stop();
}

void ShowScreen::UpdateSound(bool first) {
    const auto ears = Rtc::Ears::Find();
    if (m_performer == 0 || !ears) return;
    const auto from = ears->Towards(Transform().Position());
    const auto tell = first ? &ILiveRoomRtcService::SubscribeStreamWithPosition
                            : &ILiveRoomRtcService::UpdateSubscribeStreamWithPosition;
    // Apply the user's music volume, because this is music. The live room only takes whole numbers as
    // volumes, and 2 is the normal one. So make the sound quieter by passing a greater distance. Below the
    // distance `Close`, the volume doesn't change.
    constexpr float Close = 2.5f;
    const float music = Volumes::Music();
    const int32_t volume = music > 0 ? 2 : 0;
    (*Room().*tell)(m_performer, from.horiAngle, from.vertAngle,
                    std::max(from.distance, Close) / std::max(music, 0.01f), volume, volume);
}

void ShowScreen::ShowFrame(const uint8_t* brightness, const uint8_t* colour, int32_t width, int32_t height) {
    m_lastSign = RealTime();
    m_pixels.resize(static_cast<size_t>(width) * static_cast<size_t>(height) * 4);
    std::byte* pixel = m_pixels.data();
    // Video frames begin with the top row, textures with the bottom row.
    for (int32_t y = height - 1; y >= 0; --y) {
        const uint8_t* row = brightness + static_cast<ptrdiff_t>(y) * width;
        const uint8_t* hues = colour + static_cast<ptrdiff_t>(y / 2) * width;
        for (int32_t x = 0; x < width; ++x, pixel += 4) {
            const int light = 256 * row[x], blue = hues[x & ~1] - 128, red = hues[x | 1] - 128;
            pixel[0] = ToByte((light + 359 * red + 128) >> 8);
            pixel[1] = ToByte((light - 88 * blue - 183 * red + 128) >> 8);
            pixel[2] = ToByte((light + 454 * blue + 128) >> 8);
            pixel[3] = std::byte{255};
        }
    }
    if (!m_picture || m_picture->Width() != width || m_picture->Height() != height) {
        m_picture = engine::Asset<engine::Texture>::Make(width, height);
        m_picture->wrap = engine::TextureWrap::Clamp;
        m_screen->SharedMaterial()->SetMainTexture(m_picture);
    }
    m_picture->SetBytes(m_pixels);
    m_screen->SetEnabled(true);
}

}  // namespace Hotfix
