#pragma once

#include <string>
#include <vector>

#include "engine/media/VideoPlayer.h"
#include "engine/render/Renderer.h"
#include "engine/render/animation/Animator.h"

inline namespace OwnSymbols {

/// The little robot that accompanies the assistant, a character who answers questions. The robot can play
/// gestures. During a gesture, its face shows a film of the same length. The face is the part of the model
/// that is named "Face".
///
/// Between two gestures, the robot idles. Calls for another gesture are ignored while one is playing.
class nollo_jiqiren_controller : public engine::Component {
public:
    /// The instance that was created last.
    inline static engine::Ref<nollo_jiqiren_controller> Instance;

    /// Films for the robot's face, in this order: idle, greeting, pointing.
    std::vector<std::string> videoClips;
    /// Seconds that the robot takes to turn to a new angle.
    float RotateTime = 1;
    engine::Ref<engine::VideoPlayer> video;
    engine::Ref<engine::Animator> animator;
    /// Whether an animation is playing to its end. Calls for another one are ignored meanwhile.
    bool isWaitAnimator = false;

    // The next three functions play the gestures: idling, greeting, and pointing ahead.

    void Daiji();
    void Dazhaohu();
    void Zhishifangxiang();

    /// Plays an animation and, on the robot's face, the film `clipIndex`. Also turns the robot to `angle`.
    /// Does nothing while an earlier gesture is playing, which `isWaitAnimator` tells.
    void Play(const std::string& stateName, int32_t clipIndex, float angle);
    /// Starts to turn the robot to this angle, in degrees around the vertical axis, relative to its parent.
    void Rotate(float eulerAngles);

    void OnCreated() override { Instance = this; }
    void OnStarted() override;
    /// Lets the robot idle, whatever it was doing when it was disabled.
    void OnEnabled() override { Daiji(); }
    void OnFrame() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(nollo_jiqiren_controller, (engine::Component),
                         (videoClips, RotateTime, Daiji, Dazhaohu, Zhishifangxiang), (), ())

private:
    engine::Task<> AwaitGestureEnd();
    engine::Task<> TurnTo(float to);
    void PlayGesture(const char* animation, int32_t film, float angle, bool loops);

    engine::Ref<engine::Renderer> m_face;
    engine::TaskHandle m_turn, m_gesture;
    /// Angle at which the current turn ends, in degrees.
    float m_targetAngle = 0;
};

}  // namespace OwnSymbols
