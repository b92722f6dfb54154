#pragma once

#include <string>
#include <vector>

#include "engine/media/VideoPlayer.h"
#include "engine/render/Renderer.h"
#include "engine/render/animation/Animator.h"

inline namespace OwnSymbols {

/// The assistant's robot: gestures of its body, each with a film on its face that lasts as long. The part of
/// its model that is named "Face" shows the film.
///
/// It plays one gesture at a time and idles between them; what is asked for meanwhile is left out.
class nollo_jiqiren_controller : public engine::Component {
public:
    /// The one created last.
    inline static engine::Ref<nollo_jiqiren_controller> Instance;

    /// The face's films: idle, greeting, pointing.
    std::vector<std::string> videoClips;
    /// Seconds that a turn takes.
    float RotateTime = 1;
    engine::Ref<engine::VideoPlayer> video;
    engine::Ref<engine::Animator> animator;
    bool isWaitAnimator = false;

    // It idles, greets, and points the way that it then looks.

    void Daiji();
    void Dazhaohu();
    void Zhishifangxiang();

    void Play(const std::string& stateName, int32_t clipIndex, float angle);
    /// To so many degrees around, in the own space of its parent.
    void Rotate(float eulerAngles);

    void OnCreated() override { Instance = this; }
    void OnStarted() override;
    /// Whatever it was doing when it was switched off.
    void OnEnabled() override { Daiji(); }
    void OnFrame() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(nollo_jiqiren_controller, (engine::Component),
                         (videoClips, RotateTime, Daiji, Dazhaohu, Zhishifangxiang), (), ())

private:
    engine::Task<> PlayFace();
    engine::Task<> Turn(float to);
    void Gesture(const char* state, int32_t clip, float angle, bool loops);

    engine::Ref<engine::Renderer> m_face;
    engine::TaskHandle m_turn, m_gesture;
    /// Where the turn ends.
    float m_heading = 0;
};

}  // namespace OwnSymbols
