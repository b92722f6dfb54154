#include "client/ui/keyboard/keys/KeySets.h"

namespace Telvo::VR::IME::Keyboard {
namespace {

void SetShown(const engine::Ref<engine::SceneObject>& keys, bool shown) {
    if (keys) keys->SetActive(shown);
}

}  // namespace

void NumSwitch::OnCreated() {
    SimpleKey::OnCreated();
    if (!_toggle) _toggle = GetComponent<engine::ui::Toggle>();
    SetNumbersShown(_toggle->IsOn());
    _toggle->onValueChanged += {this, &NumSwitch::SetNumbersShown};
}

/// Shows the numbers and symbols if `numbers` is true, otherwise the letters.
void NumSwitch::SetNumbersShown(bool numbers) {
    const SupportedInputMethod method = CurrentMethod();
    SetShown(_qwertyKeyboard, !numbers);
    SetShown(_numKeys, numbers);

    // Below the numbers are the symbols of the current language. NONE: the keyboard doesn't exist yet.
    if (method != SupportedInputMethod::NONE) {
        SetShown(_ChSymbols, numbers && method == SupportedInputMethod::PINYIN);
        SetShown(_EnSymbols, numbers && method == SupportedInputMethod::ENGLISH);
    }

    // The label tells which keys the next click shows.
    const char* lettersLabel = method == SupportedInputMethod::ENGLISH ? ABC_LABLE : PY_LABLE;
    if (_text) _text->SetText(numbers ? lettersLabel : NUM_LABEL);
}

void SymbolSwitch::OnCreated() {
    SimpleKey::OnCreated();
    if (!_toggle) _toggle = GetComponent<engine::ui::Toggle>();
    _toggle->onValueChanged += {this, &SymbolSwitch::SetExtraSymbolsShown};
}

void SymbolSwitch::OnEnabled() {
    SimpleKey::OnEnabled();
    // Whenever the symbols appear, begin with the default ones.
    SetShown(_defaultSymbols, true);
    SetShown(_extraSymbols, false);
    // If the toggle was on, this calls SetExtraSymbolsShown(false), which also shows the numbers again.
    _toggle->SetIsOn(false);
}

/// Shows the extra symbols if `extra` is true, otherwise the numbers and the default symbols.
void SymbolSwitch::SetExtraSymbolsShown(bool extra) {
    SetShown(_numKeys, !extra);
    SetShown(_defaultSymbols, !extra);
    SetShown(_extraSymbols, extra);
    // The label tells which keys the next click shows.
    if (_text) _text->SetText(extra ? NUM_LABEL : SYM_LABEL);
}

void KeyboardViewManager::OnCreated() {
    KeyboardEventListeners::IMSwitchListeners += {this, &IIMSwitchListener::OnIMSwitch};
}

/// Shows the letters when the user changes the language, because the visible symbols are those of the
/// previous one.
void KeyboardViewManager::OnIMSwitch(SupportedInputMethod) {
    if (IsQwertyMode()) return;
    SetShown(_enSymbols, false);
    SetShown(_chSymbols, false);
    SetShown(_numKeys, false);
    SetShown(_qwertyKeys, true);
    // The key that shows the numbers is a toggle. Turn it off, which also updates its label.
    if (_numSwitch) _numSwitch->SetIsOn(false);
}

}  // namespace Telvo::VR::IME::Keyboard
