#include "engine/ui/events/RayCaster.h"

#include "engine/render/Camera.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasDrawing.h"
#include "engine/ui/ScreenSpace.h"

namespace engine::ui {

namespace {

std::vector<RayCaster*>& EnabledOnes() {
    static std::vector<RayCaster*> casters;
    return casters;
}

}  // namespace

Camera* PointerData::PressCamera() const { return press.caster ? press.caster->EventCamera() : nullptr; }

const std::vector<RayCaster*>& RayCaster::All() { return EnabledOnes(); }

void RayCaster::OnEnabled() { EnabledOnes().push_back(this); }
void RayCaster::OnDisabled() { std::erase(EnabledOnes(), this); }

Camera* GraphicRayCaster::EventCamera() const {
    const auto* canvas = GetComponent<Canvas>();
    return canvas ? canvas->EventCamera() : nullptr;
}

int GraphicRayCaster::Priority() const {
    const auto* canvas = GetComponent<Canvas>();
    return canvas && canvas->Mode() == CanvasMode::ScreenOverlay ? 1 : 0;
}

void GraphicRayCaster::Cast(const PointerData& pointer, std::vector<RaycastResult>& results) {
    auto* canvas = GetComponent<Canvas>();
    if (!canvas || !canvas->ActiveAndEnabled() || canvas->GetCanvas() != canvas) return;
    const Camera* eye = canvas->EventCamera();
    if (!eye && canvas->Mode() != CanvasMode::ScreenOverlay) return;
    const Ray ray = eye ? eye->ScreenPointToRay(pointer.position)
                        : Ray{{pointer.position.x, pointer.position.y, -1}, Vector3::Forward()};
    CanvasDrawing& drawing = canvas->Drawing();
    const auto& entries = drawing.Entries();
    const std::optional<Vector2> onCanvas = PointOnPlane(canvas->Rectangle().WorldMatrix(), ray, !eye);
    if (!onCanvas) return;
    for (size_t i = entries.size(); i-- > 0;) {
        const CanvasRenderer& graphic = *entries[i].renderer;
        const RectangleTransform& rectangle = graphic.Rectangle();
        const std::optional<Vector2> point = PointOnPlane(rectangle.WorldMatrix(), ray, !eye);
        if (!point || !rectangle.Rect().Contains(*point) || !graphic.TakesPointer(*point)) continue;
        if (!drawing.ClipOf(entries[i]).Contains(*onCanvas) || !drawing.BlocksPointers(entries[i])) continue;

        RaycastResult result;
        result.object = &graphic.Owner();
        result.caster = this;
        result.index = static_cast<int>(results.size());
        result.depth = static_cast<int>(i);
        result.sortingOrder = canvas->SortingOrder();
        result.screenPosition = pointer.position;
        if (eye) {
            const Vector3 hit = rectangle.WorldMatrix().Point({point->x, point->y, 0});
            const Vector3 forward = rectangle.Forward();
            const Vector3 way = hit - eye->Transform().Position();
            if (Dot(forward, way) <= 0) continue;
            result.distance = way.Length() - eye->nearPlane;
            result.worldPosition = hit;
            result.worldNormal = -forward;
        }
        results.push_back(result);
    }
}

}  // namespace engine::ui
