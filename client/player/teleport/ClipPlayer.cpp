#include "client/player/teleport/ClipPlayer.h"

#include "engine/scene/Application.h"

namespace Telvo::APPFramework::InputSDK {

void ClipPlayer::SetClip(const std::string& name) {
    const bool isChosenAlready = m_clip && m_clip->name == name;
    if (isChosenAlready) return;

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
    m_startTime = engine::Now();
}

void ClipPlayer::OnFrame() {
    if (!m_playing) return;
    const double time = engine::Now() - m_startTime;
    // Show only this clip, without a blend from the previous one.
    m_pose.Apply(Owner(), time, /*previousTime=*/0, /*blendProgress=*/1);
    const bool isOver = !m_clip->loops && time >= m_clip->length;
    if (isOver) Stop();
}

}  // namespace Telvo::APPFramework::InputSDK
