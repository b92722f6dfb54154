#pragma once

#include "client/ui/keyboard/KeyboardEventListeners.h"
#include "client/ui/keyboard/keys/SimpleKey.h"

// The keys that only say what they send. Those that change other keys have files of their own.

namespace Telvo::VR::IME::Keyboard {

/// A letter, as its label shows it.
class AlphaKey : public SimpleKey, public ICapsLockListener {
public:
    char32_t GetChar() const override { return FirstLetter(); }
    void OnCapsLock(bool on) override;
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(AlphaKey, (SimpleKey), (), (), ())
};

/// The label's first character, or its own where there is no label.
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

/// Lights up while capitals are typed.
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

/// A mark that only Chinese texts need: hidden while English is typed.
class ChSeperator : public SimpleKey, public IIMSwitchListener {
public:
    void OnIMSwitch(SupportedInputMethod method) override;
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(ChSeperator, (SimpleKey), (), (), ())
};

/// Begins a new line. While letters wait for a word, it types them instead.
class ReturnKey : public SimpleKey {
public:
    engine::ui::KeyCode GetKeyCode() const override;
    char32_t GetChar() const override { return U'\n'; }

    BOOST_DESCRIBE_CLASS(ReturnKey, (SimpleKey), (), (), ())
};

/// A letter held together with the key for shortcuts: copies, pastes and the like.
class EditKey : public SimpleKey {
public:
    engine::ui::KeyCode GetKeyCode() const override { return engine::ui::KeyCode(SimpleKey::GetChar()); }
    char32_t GetChar() const override { return 0; }
    uint32_t GetModifiers() const override { return engine::ui::ShortcutKey; }

    BOOST_DESCRIBE_CLASS(EditKey, (SimpleKey), (), (), ())
};

/// Ends the input.
class Done : public SimpleKey {
public:
    BOOST_DESCRIBE_CLASS(Done, (SimpleKey), (), (), (_action))

protected:
    void Click() override { Keyboard->FinishInput(_action); }

private:
    FinishAction _action = FinishAction::Done;
};

/// Types its whole label.
class SmileFace : public SimpleKey {
public:
    BOOST_DESCRIBE_CLASS(SmileFace, (SimpleKey), (), (), ())

protected:
    void Click() override {
        if (_text) Keyboard->InputSequence(_text->Text());
    }
};

}  // namespace Telvo::VR::IME::Keyboard
