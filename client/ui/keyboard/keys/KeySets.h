#pragma once

#include "client/ui/keyboard/KeyboardEventListeners.h"
#include "client/ui/keyboard/keys/SimpleKey.h"
#include "engine/ui/widgets/Toggle.h"

// Components that decide which keys are visible: either the letters, or the numbers with symbols below them.
// Each language has two sets of symbols, default and extra ones.

namespace Telvo::VR::IME::Keyboard {

/// The key that switches between letters and numbers.
class NumSwitch : public SimpleKey {
public:
    static constexpr const char* NUM_LABEL = "123";
    static constexpr const char* PY_LABLE = "拼音";
    static constexpr const char* ABC_LABLE = "ABC";

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(NumSwitch, (SimpleKey), (), (),
                         (_toggle, _numKeys, _qwertyKeyboard, _EnSymbols, _ChSymbols))

private:
    void SetNumbersShown(bool numbers);

    engine::Ref<engine::ui::Toggle> _toggle;
    engine::Ref<engine::SceneObject> _numKeys, _qwertyKeyboard, _EnSymbols, _ChSymbols;
};

/// The key that switches between the default and the extra symbols of a language.
class SymbolSwitch : public SimpleKey {
public:
    static constexpr const char* NUM_LABEL = "123";
    static constexpr const char* SYM_LABEL = "#+=";

    void OnCreated() override;
    void OnEnabled() override;

    BOOST_DESCRIBE_CLASS(SymbolSwitch, (SimpleKey), (), (),
                         (_toggle, _numKeys, _defaultSymbols, _extraSymbols))

private:
    void SetExtraSymbolsShown(bool extra);

    engine::Ref<engine::ui::Toggle> _toggle;
    /// While `_extraSymbols` is visible, `_numKeys` and `_defaultSymbols` are hidden.
    engine::Ref<engine::SceneObject> _numKeys, _defaultSymbols, _extraSymbols;
};

/// Switches the keyboard back to the letters when the user changes the language.
class KeyboardViewManager : public engine::Component, public IIMSwitchListener {
public:
    bool IsQwertyMode() const { return _qwertyKeys && _qwertyKeys->Active(); }

    void OnIMSwitch(SupportedInputMethod method) override;
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(KeyboardViewManager, (engine::Component), (), (),
                         (_numKeys, _enSymbols, _chSymbols, _qwertyKeys, _numSwitch))

private:
    engine::Ref<engine::SceneObject> _numKeys, _enSymbols, _chSymbols, _qwertyKeys;
    engine::Ref<engine::ui::Toggle> _numSwitch;
};

}  // namespace Telvo::VR::IME::Keyboard
