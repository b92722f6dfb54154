#pragma once

#include "client/ui/keyboard/KeyboardEventListeners.h"
#include "client/ui/keyboard/keys/SimpleKey.h"

namespace Telvo::VR::IME::Keyboard {

/// The key that switches between Chinese and English. Its label shows the current language.
class IMSwitch : public SimpleKey, public IIMSwitchListener {
public:
    static constexpr const char* CH_LABEL = "中/En";
    static constexpr const char* EN_LABEL = "En/中";
    /// By how much the colour of a disabled key fades: 0.3 leaves 70 % of it.
    static constexpr float DISABLE_STATE_ALPHA = 0.3f;

    void DisableKey() { SetUsable(false); }
    void EnableKey() { SetUsable(true); }

    engine::ui::KeyCode GetKeyCode() const override { return engine::ui::KeyCode::F1; }
    void OnPointerEnter(engine::ui::PointerData& data) override;
    void OnIMSwitch(SupportedInputMethod method) override;
    void OnCreated() override;
    void OnStarted() override { OnIMSwitch(CurrentMethod()); }

    BOOST_DESCRIBE_CLASS(IMSwitch, (SimpleKey), (), (), ())

protected:
    engine::Colour RestColour() const override;

private:
    void SetUsable(bool usable);

    bool m_usable = true;
};

}  // namespace Telvo::VR::IME::Keyboard
