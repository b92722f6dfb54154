#pragma once

#include "client/ui/keyboard/editing/IKeyboard.h"
#include "engine/ui/events/Handlers.h"
#include "engine/ui/widgets/Label.h"

namespace Telvo::VR::IME::Keyboard {

/// Default colours of a key: while a pointer is over it, and otherwise.
constexpr engine::Colour HighlightedColor{48 / 255.f, 254 / 255.f, 242 / 255.f, 1};
constexpr engine::Colour NormalColor{182 / 255.f, 220 / 255.f, 241 / 255.f, 1};

/// The input that a key sends: a key code, a character and modifiers.
class IKey {
public:
    virtual ~IKey() = default;
    virtual engine::ui::KeyCode GetKeyCode() const = 0;
    /// Returns the character that the key types; 0 if it types none.
    virtual char32_t GetChar() const = 0;
    virtual uint32_t GetModifiers() const = 0;
};

/// A key of the headset's keyboard. It's highlighted while a pointer is over it. A click sends its key code,
/// character and modifiers to the keyboard.
///
/// A button or toggle on the same object can show that the key is pressed. While that control is disabled or
/// not interactable, the key ignores clicks.
class SimpleKey : public engine::Component,
                  public IKey,
                  public engine::ui::EnterHandler,
                  public engine::ui::ExitHandler,
                  public engine::ui::ClickHandler {
public:
    /// The keyboard that all keys send their input to.
    static inline engine::Ref<IKeyboard> Keyboard;

    engine::ui::KeyCode GetKeyCode() const override { return _keyCode; }
    char32_t GetChar() const override;
    uint32_t GetModifiers() const override;

    void OnPointerEnter(engine::ui::PointerData& data) override;
    void OnPointerExit(engine::ui::PointerData& data) override;
    void OnPointerClick(engine::ui::PointerData& data) override;

    // A subclass that overrides one of the next two functions has to call the base version.
    void OnCreated() override;
    void OnEnabled() override { ShowColour(RestColour()); }

    BOOST_DESCRIBE_CLASS(SimpleKey, (engine::Component), (), (),
                         (_keyCode, _char, _text, _icon, _highlightedColor, _normalColor))

protected:
    virtual void Click();
    /// Returns the key's colour while no pointer is over it.
    virtual engine::Colour RestColour() const { return _normalColor; }
    void ShowColour(engine::Colour colour);
    /// Returns the first character of the label; 0 if there is none.
    char32_t FirstLetter() const;
    static SupportedInputMethod CurrentMethod();

    engine::ui::KeyCode _keyCode = engine::ui::KeyCode::None;
    /// The character that the key types. Empty if it types none.
    std::string _char;
    engine::Ref<engine::ui::TextGraphic> _text;
    engine::Ref<engine::ui::Graphic> _icon;
    engine::ui::ThemeColour _highlightedColor{HighlightedColor}, _normalColor{NormalColor};
};

}  // namespace Telvo::VR::IME::Keyboard
