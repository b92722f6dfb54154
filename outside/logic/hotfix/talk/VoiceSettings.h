#pragma once

#include "engine/ui/widgets/Slider.h"

namespace Hotfix {

/// The window with the sliders for how loud voices are, and how far they carry.
class VoiceSettings : public engine::Component {
public:
    engine::Ref<engine::ui::Slider> volume, range;

    static void Open();
    void Close();

    void OnEnabled() override;

    BOOST_DESCRIBE_CLASS(VoiceSettings, (engine::Component), (volume, range, Close), (), ())
};

}  // namespace Hotfix
