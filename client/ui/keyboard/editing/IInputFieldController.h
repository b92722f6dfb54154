#pragma once

#include <string>

namespace Telvo::VR::IME {

/// What the editing logic and the caret need of the component that they work for.
class IInputFieldController {
public:
    virtual ~IInputFieldController() = default;
    /// Caret and selection are drawn anew in this frame.
    virtual void MarkGeometryAsDirty() = 0;
    virtual void OnEndInput(const std::string& text) = 0;
    /// Shows the part of the text that fits.
    virtual void UpdateDisplayText(const std::string& text) = 0;
    /// Lays out the whole text.
    virtual void PopulateText(const std::string& text) = 0;
};

}  // namespace Telvo::VR::IME
