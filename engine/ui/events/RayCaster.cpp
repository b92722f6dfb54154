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

    /// Counts all widgets on a canvas and on those nested in it.
    static int CountWidgets(const Canvas& canvas) {
        int count = 0;
        for (const std::unique_ptr<CanvasChunk>& chunk : canvas.Drawing().Chunks()) {
            if (chunk->nestedCanvas)
                count += CountWidgets(*chunk->nestedCanvas);
            else
                count += static_cast<int>(chunk->renderers.size());
        }
        return count;
    }

    /// Adds the widgets of the canvas that the pointer hits, topmost first.
    void TestCanvas(const Canvas& canvas) {
        // A pointer can't hit what its camera doesn't show.
        const bool isShown = !eye || (eye->cullingMask >> canvas.Owner().Layer() & 1);
        // Where the ray hits the canvas. An overlay may also lie behind the start of the ray, because widgets
        // there can have any depth.
        std::optional<Vector2> point;
        if (isShown) point = PointOnPlane(canvas.Rectangle().WorldMatrix(), ray, /*allowBehind=*/!eye);

        // The last chunk is drawn on top, and so is the last renderer of a chunk.
        const auto& chunks = canvas.Drawing().Chunks();
        for (size_t i = chunks.size(); i-- > 0;) {
            const CanvasChunk& chunk = *chunks[i];
            if (chunk.nestedCanvas) {
                TestCanvas(*chunk.nestedCanvas);
                continue;
            }

            // The bounds of a stale chunk may be wrong, so test all its renderers.
            const bool canHitChunk = point && (chunk.stale || chunk.hitBounds.Contains(*point));
            if (!canHitChunk) {
                // `depth` is the widget's place in the drawing order, so widgets that aren't tested count,
                // too.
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
    /// canvas. It's needed for the clips, which are in the canvas's space.
    void TestWidget(CanvasRenderer& widget, const Canvas& canvas, Vector2 onCanvas) {
        const RectangleTransform& rectangle = widget.Rectangle();
        const std::optional<Vector2> onWidget =
            PointOnPlane(rectangle.WorldMatrix(), ray, /*allowBehind=*/!eye);
        if (!onWidget || !rectangle.Rect().Contains(*onWidget) || !widget.HitTest(*onWidget)) return;

        const bool isClippedAway = !canvas.Drawing().ClipOf(widget).Contains(onCanvas);
        if (isClippedAway || !CanvasDrawing::BlocksPointers(widget)) return;

        RaycastResult result;
        result.object = &widget.Owner();
        result.caster = &caster;
        result.camera = eye;
        result.index = static_cast<int>(results.size());
        result.depth = depth;
        result.sortingOrder = outermost.SortingOrder();
        result.screenPosition = pointer.position;
        if (eye) {
            const Vector3 hit = rectangle.WorldMatrix().TransformPoint({onWidget->x, onWidget->y, 0});
            const Vector3 forward = rectangle.Forward();
            const Vector3 fromEye = hit - eye->Transform().Position();
            // A widget's forward axis points away from its viewer.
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

    // If widgets have moved, the bounds of their chunks are wrong. This marks those chunks as stale, so that
    // the raycast doesn't rely on their bounds.
    CanvasDrawing::InvalidateMoved();

    const int widgetCount = CanvasRaycast::CountWidgets(*canvas);
    CanvasRaycast raycast{.caster = *this,
                          .pointer = pointer,
                          .results = results,
                          .outermost = *canvas,
                          .eye = eye,
                          .ray = ray,
                          .depth = widgetCount};
    raycast.TestCanvas(*canvas);
}

}  // namespace engine::ui
