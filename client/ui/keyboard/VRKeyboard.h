#pragma once

#include <optional>

#include "client/ui/keyboard/VRKeyboardImpl.h"
#include "engine/base/Event.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::VR::IME::Keyboard {

class IMSwitch;

/// The on-screen keyboard for headsets. Users press its keys with the lasers of their controllers. There is
/// only one keyboard. A text field shows it when the field is activated, and UIManager places it below the
/// UI.
///
/// Typing Chinese needs the input method's engine. Until the engine has started, or if it fails to start, the
/// keyboard types English, and the key that switches the language is disabled.
class VRKeyboard : public engine::Component, public IKeyboard, public IKeyboardController {
public:
    using OnEndInputEvent = engine::Event<std::string>;

    static inline engine::Ref<VRKeyboard> Instance;

    /// `OnHide` is raised in every frame in which the keyboard has no text field, even if it's already
    /// hidden.
    engine::Event<> OnShow, OnHide;
    /// Raised with the text of the field when the user has finished the input.
    OnEndInputEvent OnEndInput;

    IVrInputField* CurrentInputField() const { return GetInputField(); }
    void SetCurrentInputField(IVrInputField* field) { SetInputField(field); }
    bool IsKeyboardVisible() const override;
    /// Returns whether there are pinyin letters that the user hasn't turned into words yet.
    bool IsComposing() const { return Impl && Impl->IsComposing(); }

    bool IsActive() const override { return IsKeyboardVisible(); }
    void SetActive(bool active) override { Impl->SetActive(active); }
    bool IsDone() const override { return Impl->IsDone(); }
    bool WasCanceled() const override { return Impl->WasCanceled(); }
    void FinishInput(FinishAction action) override { Impl->FinishInput(action); }
    void ProcessKeyDown(engine::ui::KeyCode code, char32_t c, uint32_t modifiers) override {
        Impl->ProcessKeyDown(code, c, modifiers);
    }
    void SetInputField(IVrInputField* inputField) override { Impl->SetInputField(inputField); }
    IVrInputField* GetInputField() const override { return Impl->GetInputField(); }
    bool IsCapsLock() const override { return Impl->IsCapsLock(); }
    void ClearInput() override { Impl->ClearInput(); }
    SupportedInputMethod GetCurrentInputMethod() const override { return Impl->GetCurrentInputMethod(); }
    void InputSequence(const std::string& input) override { Impl->InputSequence(input); }

    void OnKeyboardShow() override;
    void OnKeyboardHide() override;
    void OnEndEdit(const std::string& text) override { OnEndInput.Raise(text); }

    void OnCreated() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(VRKeyboard, (engine::Component), (OnShow, OnHide, OnEndInput), (),
                         (_imType, _keyboardCanvas, _candidatePager, _ImSwitchKey))

private:
    void UpdateInputMethod();

    SupportedInputMethod _imType = SupportedInputMethod::PINYIN;
    /// Contains all keys. Active while the keyboard is visible.
    engine::Ref<engine::SceneObject> _keyboardCanvas;
    engine::Ref<ICandidatePager> _candidatePager;
    engine::Ref<IMSwitch> _ImSwitchKey;
    /// Null only if there already was another keyboard when this one was created.
    std::unique_ptr<VRKeyboardImpl> Impl;
    /// Whether the input method's engine was ready in the last frame. Empty before the first frame.
    std::optional<bool> m_wasEngineReady;
};

}  // namespace Telvo::VR::IME::Keyboard
