#pragma once

#include <boost/describe/enum.hpp>
#include "client/ui/keyboard/editing/IVrInputField.h"

namespace Telvo::VR::IME {

enum class SupportedInputMethod { ENGLISH = 0, PINYIN = 1, NONE = 2 };
BOOST_DESCRIBE_ENUM(SupportedInputMethod, ENGLISH, PINYIN, NONE)

enum class FinishAction { Done = 0, Search = 1 };
BOOST_DESCRIBE_ENUM(FinishAction, Done, Search)

/// The headset's keyboard, as its keys and the text fields reach it.
class IKeyboard {
public:
    virtual ~IKeyboard() = default;
    virtual bool IsActive() const = 0;
    virtual void SetActive(bool active) = 0;
    virtual bool IsDone() const = 0;
    virtual bool WasCanceled() const = 0;
    virtual void FinishInput(FinishAction action) = 0;
    virtual void ProcessKeyDown(engine::ui::KeyCode code, char32_t c, uint32_t modifiers) = 0;
    /// Where keys go from now on. The field that had them is deactivated.
    virtual void SetInputField(IVrInputField* inputField) = 0;
    /// None when there is none, or it was destroyed.
    virtual IVrInputField* GetInputField() const = 0;
    virtual bool IsCapsLock() const = 0;
    virtual void ClearInput() = 0;
    virtual SupportedInputMethod GetCurrentInputMethod() const = 0;
    /// Types a UTF-8 text.
    virtual void InputSequence(const std::string& input) = 0;
};

}  // namespace Telvo::VR::IME
