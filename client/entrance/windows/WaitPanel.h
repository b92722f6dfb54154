#pragma once

#include "client/framework/Singleton.h"
#include "engine/audio/AudioSource.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Vask::Internal::UI {

/// A panel for the time from the client's start until the first space opens. The client doesn't open it by
/// itself. This class only has the panel's parts, without any behaviour: the code that opens the panel sets
/// the texts and handles the buttons.
class WaitPanel : public VR::Singleton2<WaitPanel> {
public:
    engine::Ref<engine::ui::Button> continueBtn, noticeBtn, muteBtn, logOutBtn;
    engine::Ref<engine::ui::Label> version;
    engine::Ref<engine::AudioSource> audioSource;
    engine::Ref<engine::SceneObject> musicUnmute, musicMute;

    void Delpanel() { Owner().Destroy(); }

    /// Registers this panel as the singleton's instance.
    void OnCreated() override { Instance(); }

    BOOST_DESCRIBE_CLASS(WaitPanel, (VR::Singleton2<WaitPanel>),
                         (continueBtn, noticeBtn, muteBtn, logOutBtn, version, audioSource, musicUnmute,
                          musicMute),
                         (), ())
};

}  // namespace Telvo::Vask::Internal::UI
