#pragma once

#include <set>
#include <vector>

#include "client/core/BaseXRBehaviour.h"
#include "client/player/control/PlayerJoystickController.h"
#include "client/voice/AudioTTS.h"
#include "engine/base/Event.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// The guide for new users on desktops: a greeting, then pages about looking around with the mouse, walking
/// with the keys, and the assistant. Each page has pictures of keys or mouse buttons, which light up once the
/// user has pressed them.
///
/// The player can't look around or walk before the page that teaches it. While the guide is open, the buttons
/// at the top right of the screen can't be clicked.
class BeginnerGuidePC : public MetaCore::BaseXRBehaviour {
public:
    enum class partActivated : int32_t { VOICETIP, MOVE, LOOK, ZOOM, NOLLO };

    /// Raised once, no matter how the user ends the guide.
    engine::Event<> onComplete;

    void OnCreated() override;
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(BeginnerGuidePC, (MetaCore::BaseXRBehaviour), (onComplete), (), ())

private:
    using Operation = MetaCore::PlayerJoystickController::Operation;
    using ObjectRef = engine::Ref<engine::SceneObject>;

    enum PageName { VoiceTip, Look, Move, Nollo };
    struct Page {
        ObjectRef part;
        /// The button that leads to the next page. It appears after a moment, and can be pressed once the
        /// user has done what the page teaches.
        engine::Ref<engine::ui::Button> next;
        ObjectRef progressBar;
    };
    /// A picture of a key or mouse button that can light up. `on` is its bright picture, `off` its dark one,
    /// which may be null.
    struct KeyPicture {
        ObjectRef on, off;
        bool IsOn() const { return on->Active(); }
        void Highlight() const;
    };

    void FindParts();
    void BindButtons();
    void BlockPlayerControls();
    void SwitchUITopRightButtons(bool clickable);
    void InstanceProgressBar(PageName page);
    void ShowProgress(float progress);

    void showContentExclusive(PageName page);
    void PlayPrompt(const char* prompt);
    void OnEnterKey();
    void Allow(Operation operation, bool allowed);
    void Complete(partActivated part, engine::ui::Button& next);

    void _listenMouse();
    void _listenWASD();
    void _listenU();

    static void WakeUpNollo();
    void CallAssistant();
    void EndWithAssistant();
    void onNolloAwake();
    void HidePanel();

    Page m_pages[4];
    PageName m_page = VoiceTip;
    /// The pictures of the keys W, A, S and D.
    KeyPicture m_keys[4];
    KeyPicture m_assistantKey, m_rightButton, m_wheel;
    /// The part of the page about looking around that teaches zooming. The template may hide it.
    ObjectRef m_zoomPart;
    engine::Ref<engine::ui::Button> m_assistantButton, m_zoomNext;

    /// Scale of the filled part of the progress bars. `x` is the progress, from 0 to 1.
    engine::Vector3 m_barScale{0, 1, 1};
    /// What the user has done so far.
    std::set<partActivated> m_completedParts;
    bool m_ended = false;
    engine::Ref<MetaCore::AudioTTS> m_voice;
    engine::Ref<MetaCore::PlayerJoystickController> m_controller;
    /// Images at the top right of the screen that the guide has made unclickable. OnDestroyed() makes them
    /// clickable again.
    std::vector<engine::Ref<engine::ui::Image>> m_blockedImages;
};

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
