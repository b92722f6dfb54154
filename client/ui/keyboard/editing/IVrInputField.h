#pragma once

#include <string>

#include "engine/ui/events/KeyEvent.h"

namespace Telvo::VR::IME {

/// Interface through which the headset's keyboard uses a text field.
class IVrInputField {
public:
    virtual ~IVrInputField() = default;
    virtual std::string TextValue() const = 0;
    /// Sets the text and selects all of it, so that the next typed character replaces it.
    virtual void SetTextValue(const std::string& value) = 0;
    /// The next two functions do the same as TextValue() and SetTextValue().
    virtual std::string text() const = 0;
    virtual void SetText(const std::string& value) = 0;
    /// Handles a pressed key. Ignores it if the field isn't active.
    virtual void ProcessEvent(const engine::ui::KeyEvent& event) = 0;
    virtual void ActivateInputField() = 0;
    virtual void DeactivateInputField() = 0;
    virtual void FinishInput() = 0;
    /// Calculates the layout of the text, and shows the part that fits into the field.
    virtual void UpdateText() = 0;
    /// Returns whether the field is active, so that it handles pressed keys.
    virtual bool IsInteractive() const = 0;
};

}  // namespace Telvo::VR::IME
