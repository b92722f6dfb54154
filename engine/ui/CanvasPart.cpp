#include "engine/ui/CanvasPart.h"

#include <stdexcept>

#include "engine/scene/Lifecycle.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasDrawing.h"
#include "engine/ui/widgets/Selectable.h"

namespace engine::ui {

/// Returns the rectangle of this object. Throws a logic_error if the object has a plain Transform.
RectangleTransform& CanvasPart::FindRectangle() const {
    RectangleTransform* rectangle = RectangleTransform::Of(Owner());
    if (!rectangle) {
        throw std::logic_error(Type().Name() + " needs a RectangleTransform, but \"" + Owner().Name() +
                               "\" has a plain Transform");
    }
    return *rectangle;
}

void CanvasPart::OnJoin() {
    m_rectangle = &FindRectangle();
    m_rectangle->AddPart(*this);
}

void CanvasPart::OnLeave() {
    if (m_rectangle) m_rectangle->RemovePart(*this);
}

void CanvasGroup::SetAlpha(float value) {
    if (alpha == value) return;
    alpha = value;
    // The colours in the meshes include the opacity.
    CanvasDrawing::InvalidateBelow(Owner());
    Lifecycle::NotifyBranch(Owner(), &HierarchyListener::OnGroupChanged);
}

void CanvasGroup::SetInteractable(bool value) {
    if (interactable == value) return;
    interactable = value;
    // Each control below may look disabled now, or enabled again.
    for (Selectable* control : Owner().GetComponentsBelow<Selectable>()) control->RefreshState();
    Lifecycle::NotifyBranch(Owner(), &HierarchyListener::OnGroupChanged);
}

void Clip::OnResized() { CanvasDrawing::InvalidateBelow(Owner()); }

}  // namespace engine::ui
