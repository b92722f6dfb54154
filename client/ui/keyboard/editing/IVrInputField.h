#pragma once

#include <string>

#include "engine/ui/events/KeyEvent.h"

namespace Telvo::VR::IME {

/// A text field as the headset's keyboard sees it.
class IVrInputField {
public:
    virtual ~IVrInputField() = default;
    virtual std::string TextValue() const = 0;
    /// Selects the whole text, so that the next character replaces it.
    virtual void SetTextValue(const std::string& value) = 0;
    /// The same as TextValue().
    virtual std::string text() const = 0;
    virtual void SetText(const std::string& value) = 0;
    /// A key that went down. Dropped while the field takes no input.
    virtual void ProcessEvent(const engine::ui::KeyEvent& event) = 0;
    virtual void ActivateInputField() = 0;
    virtual void DeactivateInputField() = 0;
    virtual void FinishInput() = 0;
    /// Lays the text out and shows the part of it that fits.
    virtual void UpdateText() = 0;
    virtual bool IsInteractive() const = 0;
};

}  // namespace Telvo::VR::IME
