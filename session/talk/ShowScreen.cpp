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

std::byte Part(int value) { return std::byte(std::clamp(value, 0, 255)); }

}  // namespace

void ShowScreen::OnCreated() {
    const auto material = engine::Asset<engine::Material>::Make(engine::Shader::Find("Unlit"), "Show");
    m_screen = Owner().AddComponent<engine::MeshRenderer>();
    // Until there is a picture, one sees what hangs behind.
    m_screen->SetEnabled(false);
    m_screen->SetMesh(engine::shapes::Square());
    m_screen->SetSharedMaterial(material);
    m_screen->SetCastsShadows(false);
    StartTask(Follow());
}

void ShowScreen::OnDestroyed() { Leave(); }

engine::Task<> ShowScreen::Follow() {
    // A room that neither answers nor shows anything for so long is asked for anew.
    constexpr double Interval = 1, Patience = 5;
    while (true) {
        const auto ears = Rtc::Ears::Find();
        const bool near = ears && engine::Distance(ears->place, Transform().Position()) < watchDistance;
        if (!near || (m_lastSign && RealTime() - *m_lastSign > Patience)) Leave();
        if (near) m_lastSign ? Listen(false) : Join();
        co_await engine::Seconds(Interval);
    }
}

void ShowScreen::ListenToRoom() {
    Room()->OnLiveRoomLoginSuccess() += {this, [this] { Listen(true); }};
    Room()->OnVideoArrival() += {
        this, [this](void* brightness, void* colour, int32_t width, int32_t height, uint64_t, void* frame) {
            Show(static_cast<const uint8_t*>(brightness), static_cast<const uint8_t*>(colour), width, height);
            Room()->ReleaseVideoFrame(frame);
        }};
}

void ShowScreen::Join() {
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

void ShowScreen::Leave() {
    m_lastSign.reset();
    if (m_screen) m_screen->SetEnabled(false);
    if (std::exchange(m_performer, 0) != 0) Room()->Stop();
}

void ShowScreen::Listen(bool first) {
    const auto ears = Rtc::Ears::Find();
    if (m_performer == 0 || !ears) return;
    const auto from = ears->Towards(Transform().Position());
    const auto tell = first ? &ILiveRoomRtcService::SubscribeStreamWithPosition
                            : &ILiveRoomRtcService::UpdateSubscribeStreamWithPosition;
    // It is music, not a voice. Two is the usual volume, and only whole numbers count: a quieter show comes
    // from farther away. Up to Close it is equally loud.
    constexpr float Close = 2.5f;
    const float music = Volumes::Music();
    const int32_t volume = music > 0 ? 2 : 0;
    (*Room().*tell)(m_performer, from.horiAngle, from.vertAngle,
                    std::max(from.distance, Close) / std::max(music, 0.01f), volume, volume);
}

void ShowScreen::Show(const uint8_t* brightness, const uint8_t* colour, int32_t width, int32_t height) {
    m_lastSign = RealTime();
    m_pixels.resize(static_cast<size_t>(width) * static_cast<size_t>(height) * 4);
    std::byte* pixel = m_pixels.data();
    // The picture's first row is a texture's last.
    for (int32_t y = height - 1; y >= 0; --y) {
        const uint8_t* row = brightness + static_cast<ptrdiff_t>(y) * width;
        const uint8_t* hues = colour + static_cast<ptrdiff_t>(y / 2) * width;
        for (int32_t x = 0; x < width; ++x, pixel += 4) {
            const int light = 256 * row[x], blue = hues[x & ~1] - 128, red = hues[x | 1] - 128;
            pixel[0] = Part((light + 359 * red + 128) >> 8);
            pixel[1] = Part((light - 88 * blue - 183 * red + 128) >> 8);
            pixel[2] = Part((light + 454 * blue + 128) >> 8);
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
