#include "client/ui/keyboard/input/InputMethod.h"

#include "client/ui/keyboard/input/InputMethodImpl.h"
#include "engine/base/Log.h"

namespace Telvo::VR::IME {

InputMethod::InputMethod() = default;
InputMethod::~InputMethod() = default;

void InputMethod::OnCreated() {
    if (_instance) {
        DisableAsDuplicate();
        return;
    }
    // This starts the pinyin engine, and then calls InitSuccess(), which sets `_instance`, or InitFail().
    Impl = std::make_unique<InputMethodImpl>(*this);
}

/// Called when the pinyin engine has started.
void InputMethod::InitSuccess() {
    // Another InputMethod may have been created at the same time, and its pinyin engine may have started
    // first.
    if (_instance)
        DisableAsDuplicate();
    else
        _instance = this;
}

/// Disables this component, because another InputMethod is in use.
void InputMethod::DisableAsDuplicate() {
    engine::LogError(
        "More than one InputMethod instance was found in your scene. Ensure that there is only one "
        "InputMethod.");
    SetEnabled(false);
}

void InputMethod::OnDestroyed() {
    // The pinyin engine has only one session, which belongs to `_instance`. Other components must not end it.
    if (_instance != this) return;
    Impl->ShutDown();
    _instance = nullptr;
}

InputMethodImpl* InputMethod::ActiveLogic() {
    if (_instance) return _instance->Impl.get();
    engine::LogError("InputMethod has not been initialized successfully.");
    return nullptr;
}

bool InputMethod::HandleInput(const std::string& input) {
    InputMethodImpl* logic = ActiveLogic();
    return logic && logic->HandleInput(input);
}

bool InputMethod::HandleSelection(const std::string& compositionString, int32_t pageNumber,
                                  int32_t indexInPage) {
    InputMethodImpl* logic = ActiveLogic();
    return logic && logic->HandleSelection(compositionString, pageNumber, indexInPage);
}

std::shared_ptr<const CandidateInfo> InputMethod::GetCandidate() {
    InputMethodImpl* logic = ActiveLogic();
    return logic ? logic->GetCandidate() : CandidateInfo::NONE;
}

std::string InputMethod::GetPinyinSep(int32_t page, int32_t index) {
    const InputMethodImpl* logic = ActiveLogic();
    return logic ? logic->GetPinyinSep(page, index) : "";
}

}  // namespace Telvo::VR::IME
