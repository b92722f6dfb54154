#pragma once

#include <functional>

#include "client/core/BaseXRBehaviour.h"
#include "client/player/control/PlayerJoystickController.h"
#include "client/voice/AudioTTS.h"
#include "engine/base/Event.h"
#include "engine/scene/Tween.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// The phone's guide: greets, then has the user walk forward and sideways, look round and up or down, and
/// call the assistant.
///
/// The template holds the greeting, which stands there until the first lesson begins. Meanwhile the player
/// walks by the guide's own joystick; the main UI is hidden until the assistant's turn.
class BeginnerGuideMobile : public MetaCore::BaseXRBehaviour {
public:
    /// The user has learnt all, or closed it.
    engine::Event<> onComplete;
    /// Percent of the progress for each step.
    float offset = 20;

    void OnCreated() override;
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(BeginnerGuideMobile, (MetaCore::BaseXRBehaviour), (onComplete, offset), (), ())

private:
    /// Places in ExtralDatas.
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
    /// What the user did last; the lesson is the next thing.
    enum State { Nothing, WalkedForward, WalkedSideways, Turned, Tilted, Closed };

    engine::SceneObject& Find(Part part) const;
    void TakeOverJoystick();
    void GiveBackJoystick();
    void ShowGuidePart();
    void ShowLesson();
    void ShowAssistant();

    /// Of the player's camera.
    engine::Transform& View() const;
    void NoteMoves();
    void SetBaseline();
    bool HasDoneNext() const;
    void Fill(float amount, std::function<void()> then);

    void OnNolloAwake();
    void OnClickCloseGuideBtn();
    void End();

    int state = Nothing;
    /// The progress moves; nothing counts meanwhile.
    bool isCheck = false;
    bool m_ends = false;
    /// Metres to the right and forward, as the user saw it, since the last step.
    engine::Vector2 m_way;
    engine::Vector3 m_place, initialRot;
    /// The view's tilt, and how far it has gone up and down since the last step. One way alone may be too
    /// short: it ends at the sky and at the ground.
    float m_tilt = 0, m_tilted = 0;
    /// The delayed first lesson.
    engine::TweenHandle ie;
    engine::TweenHandle m_fill;
    engine::Ref<MetaCore::PlayerJoystickController> playerJoystickController;
    engine::Ref<MetaCore::AbstractJoystick> moveJoystick, m_formerJoystick;
    bool m_ownsController = false;
};

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
