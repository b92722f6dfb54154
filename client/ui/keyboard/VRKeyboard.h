#pragma once

#include <optional>

#include "client/ui/keyboard/VRKeyboardImpl.h"
#include "engine/base/Event.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::VR::IME::Keyboard {

class IMSwitch;

/// The headset's keyboard, which is typed on with the lasers. There is one; a text field shows it when it is
/// activated, and UIManager puts it below the UI.
///
/// Chinese words need the input method's engine. Until that has started, and for good when it fails, the
/// keyboard types English and its language key is grey.
class VRKeyboard : public engine::Component, public IKeyboard, public IKeyboardController {
public:
    using OnEndInputEvent = engine::Event<std::string>;

    static inline engine::Ref<VRKeyboard> Instance;

    /// OnHide is raised in every frame without a field, also while it is hidden.
    engine::Event<> OnShow, OnHide;
    /// With the field's text, when the user has finished.
    OnEndInputEvent OnEndInput;

    IVrInputField* CurrentInputField() const { return GetInputField(); }
    void SetCurrentInputField(IVrInputField* field) { SetInputField(field); }
    bool IsKeyboardVisible() const override;
    /// Letters wait for a word to be chosen.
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
    void FollowEngine();

    SupportedInputMethod _imType = SupportedInputMethod::PINYIN;
    /// Holds all keys; the keyboard can be seen while it is active.
    engine::Ref<engine::SceneObject> _keyboardCanvas;
    engine::Ref<ICandidatePager> _candidatePager;
    engine::Ref<IMSwitch> _ImSwitchKey;
    /// None only in a keyboard that found another one there.
    std::unique_ptr<VRKeyboardImpl> Impl;
    /// As the keyboard last saw it.
    std::optional<bool> m_engineReady;
};

}  // namespace Telvo::VR::IME::Keyboard
