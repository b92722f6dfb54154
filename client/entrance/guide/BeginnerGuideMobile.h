#pragma once

#include <functional>

#include "client/core/BaseXRBehaviour.h"
#include "client/player/control/PlayerJoystickController.h"
#include "client/voice/AudioTTS.h"
#include "engine/base/Event.h"
#include "engine/scene/Tween.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// The guide for new users on phones. After a greeting, the user has to walk forward and sideways, turn the
/// view around and up or down, and call the assistant.
///
/// The guide's template file contains the greeting, which stays visible until the first lesson begins. The
/// main UI is hidden until the last lesson, so the guide has a joystick of its own.
class BeginnerGuideMobile : public MetaCore::BaseXRBehaviour {
public:
    /// Raised when the user has completed or closed the guide.
    engine::Event<> onComplete;
    /// Percent by which the progress bar grows with each completed lesson.
    float offset = 20;

    void OnCreated() override;
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(BeginnerGuideMobile, (MetaCore::BaseXRBehaviour), (onComplete, offset), (), ())

private:
    /// Indices of the guide's parts in ExtralDatas, a list of objects from the guide's template file.
    enum Part {
        GuidePart,
        NolloButton,
        Title,
        Content,
        Hand,
        Progress,
        Bubble,
        Mask,
        HandAtLook,
        Voice,
        NolloPanel,
        CloseButton,
        Background = 14
    };
    /// The steps of the guide. `m_state` is the last one that the user has done; the current lesson teaches
    /// the next one.
    enum State { Nothing, WalkedForward, WalkedSideways, Turned, Tilted, Closed };

    engine::SceneObject& Find(Part part) const;
    void UseGuideJoystick();
    void RestoreJoystick();
    void ShowGuidePart();
    void ShowLesson();
    void ShowAssistant();

    engine::Transform& CameraTransform() const;
    void TrackMoves();
    void ResetMoves();
    bool IsLessonDone() const;
    void AnimateProgress(float amount, std::function<void()> then);

    void OnNolloAwake();
    void OnClickCloseGuideBtn();
    void ShowTipAndEnd();
    void End();

    int m_state = Nothing;
    /// Whether the progress bar is moving. Until it stops, no lesson can be completed.
    bool m_isBarMoving = false;
    /// Whether the user has pressed the assistant's button or closed the guide.
    bool m_ended = false;
    /// How far the user has walked in the current lesson, in metres: x to the right, y forward, as seen by
    /// the camera.
    engine::Vector2 m_walked;
    /// The player's position in the last frame.
    engine::Vector3 m_lastPosition;
    /// The camera's angles at the beginning of the current lesson, in degrees.
    engine::Vector3 m_initialAngles;
    /// `m_lastTilt`: the view's vertical angle in the last frame, in degrees. `m_tilted`: how far this angle
    /// has changed in the current lesson, with movements up and down added together. A single movement may be
    /// too short for the lesson, because the view stops at the sky and at the ground.
    float m_lastTilt = 0, m_tilted = 0;
    /// The delayed call that shows the first lesson after the greeting.
    engine::TweenHandle m_firstLessonDelay;
    /// The movement of the progress bar.
    engine::TweenHandle m_progressAnimation;
    engine::Ref<MetaCore::PlayerJoystickController> m_controller;
    /// `moveJoystick`: the guide's joystick. `m_formerJoystick`: the one that the player used before.
    engine::Ref<MetaCore::AbstractJoystick> moveJoystick, m_formerJoystick;
    /// Whether the guide has added `m_controller`, and has to remove it at the end.
    bool m_ownsController = false;
};

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
