#include "client/player/teleport/ClipPlayer.h"

#include "engine/scene/Application.h"

namespace Telvo::APPFramework::InputSDK {

void ClipPlayer::SetClip(const std::string& name) {
    if (m_clip && m_clip->name == name) return;
    Stop();
    m_clip = nullptr;
    for (const auto& clip : clips) {
        if (clip && clip->name == name) m_clip = clip;
    }
    if (m_clip) m_pose.Begin(m_clip);
}

void ClipPlayer::Play() {
    if (m_playing || !m_clip) return;
    m_playing = true;
    m_since = engine::Now();
}

void ClipPlayer::OnFrame() {
    if (!m_playing) return;
    const double time = engine::Now() - m_since;
    m_pose.Apply(Owner(), time, 0, 1);
    if (!m_clip->loops && time >= m_clip->length) Stop();
}

}  // namespace Telvo::APPFramework::InputSDK
