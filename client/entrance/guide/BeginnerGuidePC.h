#pragma once

#include <set>
#include <vector>

#include "client/core/BaseXRBehaviour.h"
#include "client/player/control/PlayerJoystickController.h"
#include "client/voice/AudioTTS.h"
#include "engine/base/Event.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// The desktop's guide: a greeting, then looking round with the mouse, walking with the keys, and the
/// assistant. Keys and mouse buttons light up once they were used.
///
/// Each part comes with what it teaches: until then the player can't do it. The buttons at the screen's top
/// right take no clicks meanwhile.
class BeginnerGuidePC : public MetaCore::BaseXRBehaviour {
public:
    enum class partActivated : int32_t { VOICETIP, MOVE, LOOK, ZOOM, NOLLO };

    /// Once, however the user ends it.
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
        /// Counts once the page is done; seen after a moment.
        engine::Ref<engine::ui::Button> next;
        ObjectRef progressBar;
    };
    /// Something on the screen that lights up.
    struct Light {
        ObjectRef on, off;
        bool IsOn() const { return on->Active(); }
        void TurnOn() const;
    };

    void FindParts();
    void BindButtons();
    void TakeOverPlayer();
    void SwitchUITopRightButtons(bool on);
    void InstanceProgressBar(PageName page);
    void ShowProgress(float part);

    void showContentExclusive(PageName page);
    void Speak(const char* prompt);
    void GoOnByKey();
    void Allow(Operation operation, bool allowed);
    void Complete(partActivated part, engine::ui::Button& next);

    void _listenMouse();
    void _listenWASD();
    void _listenU();

    static void WakeUpNollo();
    /// By the assistant's button or key.
    void CallNollo();
    void onNolloAwake();
    void HidePanel();

    Page m_pages[4];
    PageName m_page = VoiceTip;
    /// W, A, S and D.
    Light m_keys[4];
    Light m_assistantKey, m_rightButton, m_wheel;
    ObjectRef mouseScrollBtnGuide;
    engine::Ref<engine::ui::Button> _nolloBtn, nextBtn_Zoom;

    /// The scale of the progress bars' fill.
    engine::Vector3 rect{0, 1, 1};
    std::set<partActivated> guideCompletedPartSet;
    bool m_ended = false;
    engine::Ref<MetaCore::AudioTTS> audioTTS;
    engine::Ref<MetaCore::PlayerJoystickController> playerJoystickController;
    /// Those that took clicks before.
    std::vector<engine::Ref<engine::ui::Image>> statusBarTopRightImage;
};

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
