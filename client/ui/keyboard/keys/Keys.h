#pragma once

#include "client/ui/keyboard/KeyboardEventListeners.h"
#include "client/ui/keyboard/keys/SimpleKey.h"

// Keys that only send input. The keys that change the language, or which keys are visible, are in IMSwitch.h
// and KeySets.h.

namespace Telvo::VR::IME::Keyboard {

/// A letter key. Types the letter on its label.
class AlphaKey : public SimpleKey, public ICapsLockListener {
public:
    char32_t GetChar() const override { return FirstLetter(); }
    void OnCapsLock(bool on) override;
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(AlphaKey, (SimpleKey), (), (), ())
};

/// A key that types the first character of its label. If there is no label, it types the character that the
/// template has set.
class SymbolKey : public SimpleKey {
public:
    char32_t GetChar() const override {
        const char32_t letter = FirstLetter();
        return letter ? letter : SimpleKey::GetChar();
    }

    BOOST_DESCRIBE_CLASS(SymbolKey, (SimpleKey), (), (), ())
};

class NumericKey : public SymbolKey {
public:
    uint32_t GetModifiers() const override { return engine::ui::NumericKey; }

    BOOST_DESCRIBE_CLASS(NumericKey, (SymbolKey), (), (), ())
};

class BackSpace : public SimpleKey {
public:
    engine::ui::KeyCode GetKeyCode() const override { return engine::ui::KeyCode::Backspace; }

    BOOST_DESCRIBE_CLASS(BackSpace, (SimpleKey), (), (), ())
};

/// The caps lock key. Highlighted while caps lock is on.
class CapsLock : public SimpleKey, public ICapsLockListener {
public:
    engine::ui::KeyCode GetKeyCode() const override { return engine::ui::KeyCode::CapsLock; }
    void OnCapsLock(bool on) override;
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(CapsLock, (SimpleKey), (), (), ())

protected:
    engine::Colour RestColour() const override { return m_on ? _highlightedColor : _normalColor; }

private:
    bool m_on = false;
};

/// A key for a Chinese punctuation mark. Hidden while the user types English.
class ChSeperator : public SimpleKey, public IIMSwitchListener {
public:
    void OnIMSwitch(SupportedInputMethod method) override;
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(ChSeperator, (SimpleKey), (), (), ())
};

/// The key for a new line. While the user is composing a Chinese word, it sends the typed letters to the text
/// field as they are, instead of a new line.
class ReturnKey : public SimpleKey {
public:
    engine::ui::KeyCode GetKeyCode() const override;
    char32_t GetChar() const override { return U'\n'; }

    BOOST_DESCRIBE_CLASS(ReturnKey, (SimpleKey), (), (), ())
};

/// A key for a shortcut such as copy or paste. Sends a letter together with the modifier key for shortcuts.
class EditKey : public SimpleKey {
public:
    /// Converts the template's letter to its key code, which has the same number.
    engine::ui::KeyCode GetKeyCode() const override { return engine::ui::KeyCode(SimpleKey::GetChar()); }
    char32_t GetChar() const override { return 0; }
    uint32_t GetModifiers() const override { return engine::ui::ShortcutKey; }

    BOOST_DESCRIBE_CLASS(EditKey, (SimpleKey), (), (), ())
};

/// The key that ends the input.
class Done : public SimpleKey {
public:
    BOOST_DESCRIBE_CLASS(Done, (SimpleKey), (), (), (_action))

protected:
    void Click() override { Keyboard->FinishInput(_action); }

private:
    FinishAction _action = FinishAction::Done;
};

/// A key that types the whole text of its label, such as ":-)".
class SmileFace : public SimpleKey {
public:
    BOOST_DESCRIBE_CLASS(SmileFace, (SimpleKey), (), (), ())

protected:
    void Click() override {
        if (_text) Keyboard->InputSequence(_text->Text());
    }
};

}  // namespace Telvo::VR::IME::Keyboard
