#include "engine/ui/CanvasPart.h"

#include <stdexcept>

#include "engine/scene/Lifecycle.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasDrawing.h"
#include "engine/ui/widgets/Selectable.h"

namespace engine::ui {

RectangleTransform& CanvasPart::FindRectangle() const {
    RectangleTransform* rectangle = RectangleTransform::Of(Owner());
    if (!rectangle) {
        throw std::logic_error(Type().Name() + " needs a rectangle, but \"" + Owner().Name() +
                               "\" has a plain transform");
    }
    return *rectangle;
}

void CanvasPart::OnJoin() {
    m_rectangle = &FindRectangle();
    m_rectangle->Join(*this);
}

void CanvasPart::OnLeave() {
    if (m_rectangle) m_rectangle->Leave(*this);
}

void CanvasGroup::SetAlpha(float value) {
    if (alpha == value) return;
    alpha = value;
    CanvasDrawing::MarkBelow(Owner());
    Lifecycle::TellBranch(Owner(), &HierarchyListener::OnGroupChanged);
}

void CanvasGroup::SetInteractable(bool value) {
    if (interactable == value) return;
    interactable = value;
    for (Selectable* control : Owner().GetComponentsBelow<Selectable>()) control->RefreshState();
    Lifecycle::TellBranch(Owner(), &HierarchyListener::OnGroupChanged);
}

void Clip::OnResized() { CanvasDrawing::MarkBelow(Owner()); }

}  // namespace engine::ui
