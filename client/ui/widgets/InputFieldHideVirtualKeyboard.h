#pragma once

#include "engine/ui/widgets/InputField.h"

namespace Telvo::Zuzi::QEL::UI::Protocol {

/// A text field that never lets the system's on-screen keyboard cover the screen. Its text comes from
/// hardware keys or from code.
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
    /// Hides the system's keyboard if it's open for this field, which only gets text from hardware keys and
    /// from code. `occasion` is for the log.
    void HideKeyboard(const char* occasion) {
        engine::ui::SystemKeyboard* keyboard = Keyboard();
        if (!keyboard) return;
        keyboard->Hide();
        engine::LogInfo("The system's keyboard is hidden: {0}", occasion);
    }
};

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
