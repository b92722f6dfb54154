#pragma once

#include <string>

namespace Telvo::VR::IME {

/// Interface through which a text field's editing logic and its caret use the field's component.
class IInputFieldController {
public:
    virtual ~IInputFieldController() = default;
    /// Makes the field draw its caret and selection again in this frame.
    virtual void MarkGeometryAsDirty() = 0;
    virtual void OnEndInput(const std::string& text) = 0;
    /// Shows `text`, the part of the whole text that fits into the field.
    virtual void UpdateDisplayText(const std::string& text) = 0;
    /// Calculates the layout of the whole text.
    virtual void PopulateText(const std::string& text) = 0;
};

}  // namespace Telvo::VR::IME
