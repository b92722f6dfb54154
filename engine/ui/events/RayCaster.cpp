#include "engine/ui/events/RayCaster.h"

#include "engine/render/Camera.h"
#include "engine/render/SheetStack.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasDrawing.h"
#include "engine/ui/ScreenSpace.h"

namespace engine::ui {

namespace {

std::vector<RayCaster*>& EnabledCasters() {
    static std::vector<RayCaster*> casters;
    return casters;
}

}  // namespace

Camera* PointerData::PressCamera() const { return pressHit.camera.Get(); }

const std::vector<RayCaster*>& RayCaster::All() { return EnabledCasters(); }

void RayCaster::OnJoin() { EnabledCasters().push_back(this); }
void RayCaster::OnLeave() { std::erase(EnabledCasters(), this); }

Camera* GraphicRayCaster::EventCamera() const {
    const auto canvas = GetComponent<Canvas>();
    return canvas ? canvas->EventCamera() : nullptr;
}

int GraphicRayCaster::Priority() const {
    const auto canvas = GetComponent<Canvas>();
    if (!canvas) return 0;
    return canvas->Mode() == CanvasMode::ScreenOverlay ? 2 : canvas->Sheets().inFront ? 1 : 0;
}

namespace {

/// A raycast through a canvas and all canvases nested in it, from top to bottom.
struct CanvasRaycast {
    const GraphicRayCaster& caster;
    const PointerData& pointer;
    std::vector<RaycastResult>& results;
    const Canvas& surface;
    Camera* eye;
    Ray ray;
    int depth = 0;

    static int CountRenderers(const Canvas& canvas) {
        int count = 0;
        for (const std::unique_ptr<CanvasChunk>& chunk : canvas.Drawing().Chunks())
            count += chunk->nestedCanvas ? CountRenderers(*chunk->nestedCanvas)
                                         : static_cast<int>(chunk->renderers.size());
        return count;
    }
    void Test(const Canvas& canvas) {
        // A pointer can't hit what its camera doesn't show.
        const bool shown = !eye || (eye->cullingMask >> canvas.Owner().Layer() & 1);
        const std::optional<Vector2> point =
            shown ? PointOnPlane(canvas.Rectangle().WorldMatrix(), ray, !eye) : std::nullopt;
        const auto& chunks = canvas.Drawing().Chunks();
        for (size_t i = chunks.size(); i-- > 0;) {
            const CanvasChunk& chunk = *chunks[i];
            if (chunk.nestedCanvas) Test(*chunk.nestedCanvas);
            if (!point || (!chunk.stale && !chunk.hitBounds.Contains(*point))) {
                depth -= static_cast<int>(chunk.renderers.size());
                continue;
            }
            for (size_t k = chunk.renderers.size(); k-- > 0;) {
                --depth;
                Test(*chunk.renderers[k], canvas, *point);
            }
        }
    }
    void Test(CanvasRenderer& graphic, const Canvas& canvas, Vector2 onCanvas) {
        const RectangleTransform& rectangle = graphic.Rectangle();
        const std::optional<Vector2> point = PointOnPlane(rectangle.WorldMatrix(), ray, !eye);
        if (!point || !rectangle.Rect().Contains(*point) || !graphic.HitTest(*point)) return;
        if (!canvas.Drawing().ClipOf(graphic).Contains(onCanvas) || !CanvasDrawing::BlocksPointers(graphic))
            return;
        RaycastResult result;
        result.object = &graphic.Owner();
        result.caster = const_cast<GraphicRayCaster*>(&caster);
        result.camera = eye;
        result.index = static_cast<int>(results.size());
        result.depth = depth;
        result.sortingOrder = surface.SortingOrder();
        result.screenPosition = pointer.position;
        if (eye) {
            const Vector3 hit = rectangle.WorldMatrix().TransformPoint({point->x, point->y, 0});
            const Vector3 forward = rectangle.Forward();
            const Vector3 way = hit - eye->Transform().Position();
            if (Dot(forward, way) <= 0) return;
            result.distance = way.Length() - eye->nearPlane;
            result.worldPosition = hit;
            result.worldNormal = -forward;
        }
        results.push_back(result);
    }
};

}  // namespace

void GraphicRayCaster::Cast(const PointerData& pointer, std::vector<RaycastResult>& results) {
    if (const auto canvas = GetComponent<Canvas>()) CastFrom(canvas->EventCamera(), pointer, results);
}

void GraphicRayCaster::CastFrom(Camera* eye, const PointerData& pointer,
                                std::vector<RaycastResult>& results) {
    const Canvas* canvas = Canvas::FindOn(Owner());
    if (!canvas || canvas->DrawnBy()) return;
    if (!eye && canvas->Mode() != CanvasMode::ScreenOverlay) return;
    const Ray ray = eye ? eye->ScreenPointToRay(pointer.position)
                        : Ray{{pointer.position.x, pointer.position.y, -1}, Vector3::Forward()};
    CanvasDrawing::InvalidateMoved();
    CanvasRaycast{*this, pointer, results, *canvas, eye, ray, CanvasRaycast::CountRenderers(*canvas)}.Test(
        *canvas);
}

}  // namespace engine::ui
