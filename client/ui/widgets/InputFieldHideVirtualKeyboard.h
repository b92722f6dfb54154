#pragma once

#include "engine/ui/widgets/InputField.h"

namespace Telvo::Zuzi::QEL::UI::Protocol {

/// Takes text from keys, the headset's keyboard and code, and never lets the system's keyboard cover the
/// screen.
class InputFieldHideVirtualKeyboard : public engine::ui::InputField {
public:
    void OnPointerClick(engine::ui::PointerData& data) override {
        InputField::OnPointerClick(data);
        HideKeyboard("click");
    }
    void OnPointerDown(engine::ui::PointerData& data) override {
        InputField::OnPointerDown(data);
        HideKeyboard("press");
    }
    void OnAfterFrame() override { HideKeyboard("frame"); }

    BOOST_DESCRIBE_CLASS(InputFieldHideVirtualKeyboard, (engine::ui::InputField), (), (), ())

private:
    void HideKeyboard(const char* occasion) {
        engine::ui::SystemKeyboard* keyboard = Keyboard();
        if (!keyboard) return;
        keyboard->Hide();
        engine::LogInfo("The system's keyboard is hidden: {0}", occasion);
    }
};

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
