#pragma once

#include <boost/describe/enum.hpp>
#include "client/ui/keyboard/editing/IVrInputField.h"

namespace Telvo::VR::IME {

enum class SupportedInputMethod { ENGLISH = 0, PINYIN = 1, NONE = 2 };
BOOST_DESCRIBE_ENUM(SupportedInputMethod, ENGLISH, PINYIN, NONE)

enum class FinishAction { Done = 0, Search = 1 };
BOOST_DESCRIBE_ENUM(FinishAction, Done, Search)

/// Interface through which keys and text fields use the headset's keyboard.
class IKeyboard {
public:
    virtual ~IKeyboard() = default;
    virtual bool IsActive() const = 0;
    virtual void SetActive(bool active) = 0;
    virtual bool IsDone() const = 0;
    virtual bool WasCanceled() const = 0;
    virtual void FinishInput(FinishAction action) = 0;
    virtual void ProcessKeyDown(engine::ui::KeyCode code, char32_t c, uint32_t modifiers) = 0;
    /// Sends all further keys to this field. Deactivates the field that received them before.
    virtual void SetInputField(IVrInputField* inputField) = 0;
    /// Returns the field that receives the keys. Null if there is none or it has been destroyed.
    virtual IVrInputField* GetInputField() const = 0;
    virtual bool IsCapsLock() const = 0;
    virtual void ClearInput() = 0;
    virtual SupportedInputMethod GetCurrentInputMethod() const = 0;
    /// Types a UTF-8 text.
    virtual void InputSequence(const std::string& input) = 0;
};

}  // namespace Telvo::VR::IME
