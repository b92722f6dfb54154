#pragma once

#include "engine/ui/widgets/Slider.h"
#include "engine/ui/widgets/Toggle.h"

namespace Hotfix {

/// The window with the sliders for how loud the music, other sounds and voices are, and how far voices
/// carry.
class VoiceSettings : public engine::Component {
public:
    engine::Ref<engine::ui::Slider> music, effects;
    /// Of voices.
    engine::Ref<engine::ui::Slider> volume, range;
    /// Whether the assistant comes when she is called.
    engine::Ref<engine::ui::Toggle> name;

    static void Open();
    void Close();

    void OnEnabled() override;

    BOOST_DESCRIBE_CLASS(VoiceSettings, (engine::Component), (music, effects, volume, range, name, Close), (),
                         ())
};

}  // namespace Hotfix
