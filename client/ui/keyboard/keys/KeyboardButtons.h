#pragma once

#include "client/ui/keyboard/VRKeyboard.h"
#include "client/ui/keyboard/keys/SimpleKey.h"
#include "engine/ui/widgets/Selectable.h"

// Parts of the keyboard that don't send keys.

namespace Telvo::VR::IME::Keyboard {

/// Highlights a label while a pointer is over it.
class TextHoverEffect : public engine::Component,
                        public engine::ui::EnterHandler,
                        public engine::ui::ExitHandler {
public:
    void OnPointerEnter(engine::ui::PointerData&) override { ShowColour(_highlightedColor); }
    void OnPointerExit(engine::ui::PointerData&) override { ShowColour(_normalColor); }
    void OnDisabled() override { ShowColour(_normalColor); }

    BOOST_DESCRIBE_CLASS(TextHoverEffect, (engine::Component), (), (),
                         (_text, _highlightedColor, _normalColor))

private:
    void ShowColour(engine::Colour colour) {
        if (_text) _text->SetColour(colour);
    }

    engine::Ref<engine::ui::TextGraphic> _text;
    engine::ui::ThemeColour _highlightedColor{HighlightedColor}, _normalColor{NormalColor};
};

/// Clears the keyboard's text field when `_button` is clicked.
class ClearAll : public engine::Component {
public:
    void OnCreated() override {
        if (_button) _button->onClick += {this, &ClearAll::Clear};
    }

    BOOST_DESCRIBE_CLASS(ClearAll, (engine::Component), (), (), (_button))

private:
    void Clear() {
        if (VRKeyboard::Instance) VRKeyboard::Instance->ClearInput();
    }

    engine::Ref<engine::ui::Button> _button;
};

}  // namespace Telvo::VR::IME::Keyboard
