#pragma once

#include "client/ui/keyboard/editing/IKeyboard.h"
#include "engine/ui/events/Handlers.h"
#include "engine/ui/widgets/Label.h"

namespace Telvo::VR::IME::Keyboard {

/// 8-bit channels.
constexpr engine::Colour HighlightedColor{48 / 255.f, 254 / 255.f, 242 / 255.f, 1};
constexpr engine::Colour NormalColor{182 / 255.f, 220 / 255.f, 241 / 255.f, 1};

/// What a key sends.
class IKey {
public:
    virtual ~IKey() = default;
    virtual engine::ui::KeyCode GetKeyCode() const = 0;
    /// 0 when it types nothing.
    virtual char32_t GetChar() const = 0;
    virtual uint32_t GetModifiers() const = 0;
};

/// A key of the headset's keyboard: lights up under a pointer, and a click sends its key.
///
/// A button or toggle beside it shows the press; while that may not act, the key doesn't either.
class SimpleKey : public engine::Component,
                  public IKey,
                  public engine::ui::EnterHandler,
                  public engine::ui::ExitHandler,
                  public engine::ui::ClickHandler {
public:
    /// The keyboard that all keys talk to.
    static inline engine::Ref<IKeyboard> Keyboard;

    engine::ui::KeyCode GetKeyCode() const override { return _keyCode; }
    char32_t GetChar() const override;
    uint32_t GetModifiers() const override;

    void OnPointerEnter(engine::ui::PointerData& data) override;
    void OnPointerExit(engine::ui::PointerData& data) override;
    void OnPointerClick(engine::ui::PointerData& data) override;

    // A subclass that overrides one of these calls it.
    void OnCreated() override;
    void OnEnabled() override { ShowColour(RestColour()); }

    BOOST_DESCRIBE_CLASS(SimpleKey, (engine::Component), (), (),
                         (_keyCode, _char, _text, _icon, _highlightedColor, _normalColor))

protected:
    virtual void Click();
    /// While no pointer is over it.
    virtual engine::Colour RestColour() const { return _normalColor; }
    void ShowColour(engine::Colour colour);
    /// Of the label; 0 without one.
    char32_t FirstLetter() const;
    static SupportedInputMethod CurrentMethod();

    engine::ui::KeyCode _keyCode = engine::ui::KeyCode::None;
    /// One character or none.
    std::string _char;
    engine::Ref<engine::ui::TextGraphic> _text;
    engine::Ref<engine::ui::Graphic> _icon;
    engine::ui::Paint _highlightedColor{HighlightedColor}, _normalColor{NormalColor};
};

}  // namespace Telvo::VR::IME::Keyboard
