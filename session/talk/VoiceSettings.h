#pragma once

#include "engine/ui/widgets/Slider.h"
#include "engine/ui/widgets/Toggle.h"

namespace Hotfix {

/// The window with sliders for the volumes of music, other sounds and voices, and for the range of voices.
class VoiceSettings : public engine::Component {
public:
    engine::Ref<engine::ui::Slider> music, effects;
    /// `volume`: the volume of voices. `range`: the distance up to which they are heard.
    engine::Ref<engine::ui::Slider> volume, range;
    /// Whether the assistant appears when the user says her name.
    engine::Ref<engine::ui::Toggle> name;

    static void Open();
    void Close();

    void OnEnabled() override;

    BOOST_DESCRIBE_CLASS(VoiceSettings, (engine::Component), (music, effects, volume, range, name, Close), (),
                         ())

private:
    // Each of these functions shows the current settings, and applies the user's changes from now on.
    void ConnectSpaceSounds();
    void ConnectVoices();
    void ConnectWakeWord();
};

}  // namespace Hotfix
