#pragma once

#include "engine/ui/CanvasMesh.h"

namespace Telvo::VR::IME {

class IInputFieldController;

/// The caret of a text field, and the selection. GetIndex() is the position of the caret, where the next
/// character is inserted. GetSelectionIndex() is the other end of the selection, which stays in place while
/// the user extends the selection. Both count code points, and they're equal if nothing is selected.
class ICaret {
public:
    virtual ~ICaret() = default;
    virtual IInputFieldController* InputFieldController() const = 0;
    virtual void SetInputFieldController(IInputFieldController* field) = 0;
    virtual void ActivateCaret() = 0;
    virtual void DeactivateCaret() = 0;
    /// Adds the caret, or the selected part of a line, to `shapes`. Then draws everything that `shapes`
    /// contains, in place of what was drawn before.
    virtual void Draw(const engine::Rectangle& place, engine::Colour colour,
                      engine::ui::VertexBuilder& shapes) = 0;
    virtual int GetIndex() const = 0;
    virtual int GetSelectionIndex() const = 0;
    /// Removes the caret from the screen.
    virtual void DestroyCaret() = 0;
    virtual bool IsVisible() const = 0;
    /// Moves the caret. If `withSelection` is true, the selection grows or shrinks with it. Otherwise,
    /// nothing is selected afterwards.
    virtual void MoveTo(int index, bool withSelection) = 0;
};

}  // namespace Telvo::VR::IME
