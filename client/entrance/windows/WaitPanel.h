#pragma once

#include "client/framework/Singleton.h"
#include "engine/audio/AudioSource.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Vask::Internal::UI {

/// Covers the time between the start and the first space. Its parts belong to whoever fills it.
class WaitPanel : public VR::Singleton2<WaitPanel> {
public:
    engine::Ref<engine::ui::Button> continueBtn, noticeBtn, muteBtn, logOutBtn;
    engine::Ref<engine::ui::Label> version;
    engine::Ref<engine::AudioSource> audioSource;
    engine::Ref<engine::SceneObject> musicUnmute, musicMute;

    void Delpanel() { Owner().Destroy(); }

    /// From here on it is the one.
    void OnCreated() override { Instance(); }

    BOOST_DESCRIBE_CLASS(WaitPanel, (VR::Singleton2<WaitPanel>),
                         (continueBtn, noticeBtn, muteBtn, logOutBtn, version, audioSource, musicUnmute,
                          musicMute),
                         (), ())
};

}  // namespace Telvo::Vask::Internal::UI
