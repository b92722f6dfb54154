#pragma once

#include "engine/ui/CanvasMesh.h"

namespace Telvo::VR::IME {

class IInputFieldController;

/// The place in a text where the next character goes, and the end of the selection that stays put while the
/// caret moves. Both count code points and are equal while nothing is selected.
class ICaret {
public:
    virtual ~ICaret() = default;
    virtual IInputFieldController* InputFieldController() const = 0;
    virtual void SetInputFieldController(IInputFieldController* field) = 0;
    virtual void ActivateCaret() = 0;
    virtual void DeactivateCaret() = 0;
    /// Adds a rectangle to what `shapes` holds already, and shows all of it.
    virtual void Draw(const engine::Rectangle& place, engine::Colour colour,
                      engine::ui::VertexBuilder& shapes) = 0;
    virtual int GetIndex() const = 0;
    virtual int GetSelectionIndex() const = 0;
    /// Takes it off the screen.
    virtual void DestroyCaret() = 0;
    virtual bool IsVisible() const = 0;
    /// Without `withSelection` the selection's other end comes along.
    virtual void MoveTo(int index, bool withSelection) = 0;
};

}  // namespace Telvo::VR::IME
