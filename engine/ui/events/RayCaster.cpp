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
    if (canvas->Mode() == CanvasMode::ScreenOverlay) return 2;
    const bool isDrawnOverWorld = canvas->Sheets().inFront;
    return isDrawnOverWorld ? 1 : 0;
}

namespace {

/// A raycast through a canvas and all canvases nested in it, from top to bottom.
struct CanvasRaycast {
    GraphicRayCaster& caster;
    const PointerData& pointer;
    std::vector<RaycastResult>& results;
    const Canvas& outermost;
    /// The camera that `ray` comes from; null for an overlay.
    Camera* eye;
    Ray ray;
    /// Position in the drawing order of the widget that was tested last. It counts down, and starts with the
    /// number of all widgets.
    int depth = 0;

    static int CountRenderers(const Canvas& canvas) {
        int count = 0;
        for (const std::unique_ptr<CanvasChunk>& chunk : canvas.Drawing().Chunks()) {
            if (chunk->nestedCanvas)
                count += CountRenderers(*chunk->nestedCanvas);
            else
                count += static_cast<int>(chunk->renderers.size());
        }
        return count;
    }

    void TestCanvas(const Canvas& canvas) {
        // A pointer can't hit what its camera doesn't show.
        const bool isShown = !eye || (eye->cullingMask >> canvas.Owner().Layer() & 1);
        std::optional<Vector2> point;
        if (isShown) point = PointOnPlane(canvas.Rectangle().WorldMatrix(), ray, /*bothWays=*/!eye);

        // The last chunk is drawn on top, and so is the last renderer of a chunk.
        const auto& chunks = canvas.Drawing().Chunks();
        for (size_t i = chunks.size(); i-- > 0;) {
            const CanvasChunk& chunk = *chunks[i];
            if (chunk.nestedCanvas) TestCanvas(*chunk.nestedCanvas);

            // The bounds of a stale chunk may be wrong, so test all its renderers.
            const bool canHitChunk = point && (chunk.stale || chunk.hitBounds.Contains(*point));
            if (!canHitChunk) {
                depth -= static_cast<int>(chunk.renderers.size());
                continue;
            }
            for (size_t k = chunk.renderers.size(); k-- > 0;) {
                --depth;
                TestWidget(*chunk.renderers[k], canvas, *point);
            }
        }
    }

    /// Adds the widget to the results if the pointer hits it. `onCanvas` is the point where the ray hits the
    /// canvas.
    void TestWidget(CanvasRenderer& graphic, const Canvas& canvas, Vector2 onCanvas) {
        const RectangleTransform& rectangle = graphic.Rectangle();
        const std::optional<Vector2> point = PointOnPlane(rectangle.WorldMatrix(), ray, /*bothWays=*/!eye);
        if (!point || !rectangle.Rect().Contains(*point) || !graphic.HitTest(*point)) return;

        const bool isClippedAway = !canvas.Drawing().ClipOf(graphic).Contains(onCanvas);
        if (isClippedAway || !CanvasDrawing::BlocksPointers(graphic)) return;

        RaycastResult result;
        result.object = &graphic.Owner();
        result.caster = &caster;
        result.camera = eye;
        result.index = static_cast<int>(results.size());
        result.depth = depth;
        result.sortingOrder = outermost.SortingOrder();
        result.screenPosition = pointer.position;
        if (eye) {
            const Vector3 hit = rectangle.WorldMatrix().TransformPoint({point->x, point->y, 0});
            const Vector3 forward = rectangle.Forward();
            const Vector3 fromEye = hit - eye->Transform().Position();
            const bool isSeenFromBehind = Dot(forward, fromEye) <= 0;
            if (isSeenFromBehind) return;

            result.distance = fromEye.Length() - eye->nearPlane;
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
    if (!canvas) return;

    // The ray caster of the outermost canvas also tests the nested ones.
    const bool isNested = canvas->DrawnBy();
    if (isNested) return;

    const bool isOverlay = canvas->Mode() == CanvasMode::ScreenOverlay;
    if (!eye && !isOverlay) return;

    // The position of an overlay in the world is its position on the screen, so the ray needs no camera.
    const Ray ray = eye ? eye->ScreenPointToRay(pointer.position)
                        : Ray{{pointer.position.x, pointer.position.y, -1}, Vector3::Forward()};

    // Find the widgets that have moved, because the bounds of their chunks are no longer right.
    CanvasDrawing::InvalidateMoved();

    const int widgetCount = CanvasRaycast::CountRenderers(*canvas);
    CanvasRaycast raycast{*this, pointer, results, *canvas, eye, ray, widgetCount};
    raycast.TestCanvas(*canvas);
}

}  // namespace engine::ui
