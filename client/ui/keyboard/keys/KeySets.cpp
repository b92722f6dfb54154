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
    Show(_toggle->IsOn());
    _toggle->onValueChanged += {this, &NumSwitch::Show};
}

void NumSwitch::Show(bool numbers) {
    const SupportedInputMethod method = CurrentMethod();
    SetShown(_qwertyKeyboard, !numbers);
    SetShown(_numKeys, numbers);

    // Below the numbers are the symbols of the current language.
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
    _toggle->onValueChanged += {this, &SymbolSwitch::Show};
}

void SymbolSwitch::OnEnabled() {
    SimpleKey::OnEnabled();
    // Whenever the symbols appear, begin with the usual ones.
    SetShown(_defaultSymbols, true);
    SetShown(_extraSymbols, false);
    _toggle->SetIsOn(false);
}

void SymbolSwitch::Show(bool extra) {
    SetShown(_numKeys, !extra);
    SetShown(_defaultSymbols, !extra);
    SetShown(_extraSymbols, extra);
    if (_text) _text->SetText(extra ? NUM_LABEL : SYM_LABEL);
}

void KeyboardViewManager::OnCreated() {
    KeyboardEventListeners::IMSwitchListeners += {this, &IIMSwitchListener::OnIMSwitch};
}

void KeyboardViewManager::OnIMSwitch(SupportedInputMethod) {
    if (IsQwertyMode()) return;
    SetShown(_enSymbols, false);
    SetShown(_chSymbols, false);
    SetShown(_numKeys, false);
    SetShown(_qwertyKeys, true);
    if (_numSwitch) _numSwitch->SetIsOn(false);
}

}  // namespace Telvo::VR::IME::Keyboard
