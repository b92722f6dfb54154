#include "engine/ui/Canvas.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Camera.h"
#include "engine/render/SheetStack.h"
#include "engine/ui/CanvasDrawing.h"
#include "engine/ui/ScreenSpace.h"

namespace engine::ui {

namespace {

std::vector<Canvas*>& EnabledCanvases() {
    static std::vector<Canvas*> canvases;
    return canvases;
}

/// Whether the list that Canvas::Roots() returns is up to date.
bool g_rootsKnown = false;

/// Returns the size in pixels of what the camera shows; of the screen if `camera` is null.
Vector2 ViewSize(const Camera* camera) {
    if (!camera) return ScreenSize();
    return {static_cast<float>(camera->PixelWidth()), static_cast<float>(camera->PixelHeight())};
}

}  // namespace

Canvas::Canvas()
    : CanvasPart(Role::Canvas),
      m_drawing(std::make_unique<CanvasDrawing>(*this)),
      m_sheets(std::make_unique<SheetStack>()) {}

Canvas::~Canvas() = default;

/// Fits the canvas to the screen, so that the objects on it have their final size when their OnCreated()
/// runs.
void Canvas::OnPrepare() {
    // A nested canvas keeps its own size. FindOuter() can't tell yet whether this one will be nested, because
    // it only finds enabled canvases.
    const SceneObject* parent = Owner().Parent();
    const bool willBeNested = parent && parent->GetComponentAbove<Canvas>();
    if (!willBeNested) FitScreen();
}

void Canvas::OnJoin() {
    // Call the base class first: it throws if the object has no RectangleTransform. Such a canvas must not
    // get into the list, since each frame calls FitScreen() for all canvases there.
    CanvasPart::OnJoin();
    EnabledCanvases().push_back(this);
    FitScreen();
}

void Canvas::OnLeave() {
    std::erase(EnabledCanvases(), this);
    m_sheets->Hide();
    CanvasPart::OnLeave();
    InvalidateRoots();
}

// --- Outer and nested canvases

Canvas* Canvas::FindOn(const SceneObject& object) {
    const RectangleTransform* rectangle = RectangleTransform::Of(object);
    if (!rectangle) return nullptr;
    for (CanvasPart* part : rectangle->Parts()) {
        if (part->GetRole() == Role::Canvas) return static_cast<Canvas*>(part);
    }
    return nullptr;
}

Canvas* Canvas::FindAbove(const SceneObject* object) {
    for (; object; object = object->Parent()) {
        if (Canvas* canvas = FindOn(*object)) return canvas;
    }
    return nullptr;
}

Canvas* Canvas::FindOuter() const {
    return mode == CanvasMode::World ? nullptr : FindAbove(Owner().Parent());
}

Canvas& Canvas::Root() const {
    // The result isn't const: this function only promises not to change the canvas itself.
    auto* canvas = const_cast<Canvas*>(this);
    while (canvas->DrawnBy()) canvas = canvas->DrawnBy();
    return *canvas;
}

const std::vector<Canvas*>& Canvas::AllEnabled() { return EnabledCanvases(); }

void Canvas::InvalidateRoots() { g_rootsKnown = false; }

const std::vector<Canvas*>& Canvas::Roots() {
    static std::vector<Canvas*> canvases;
    if (g_rootsKnown) return canvases;
    g_rootsKnown = true;

    canvases.clear();
    for (Canvas* canvas : EnabledCanvases()) {
        if (!canvas->DrawnBy()) canvases.push_back(canvas);
    }
    std::stable_sort(canvases.begin(), canvases.end(),
                     [](const Canvas* a, const Canvas* b) { return a->sortingOrder < b->sortingOrder; });
    return canvases;
}

// --- Settings

void Canvas::SetMode(CanvasMode value) {
    if (mode == value) return;
    mode = value;
    // Stop the cameras from drawing the canvas. If they must draw it in the new mode, too, UploadMeshes()
    // starts that again.
    m_sheets->Hide();
    if (!ActiveAndEnabled()) return;

    // World canvases are never nested, so the new mode can begin or end the nesting of this canvas.
    CanvasDrawing::Reinsert(*this);
    m_drawing->InvalidateAll();
    FitScreen();
}

void Canvas::SetSortingOrder(int order) {
    sortingOrder = order;
    InvalidateRoots();
}

void Canvas::SetScaleFactor(float factor) {
    scaleFactor = factor;
    FitScreen();
}

Camera* Canvas::EventCamera() const {
    const Canvas& root = Root();
    if (root.mode == CanvasMode::ScreenOverlay) return nullptr;
    return root.camera ? root.camera.Get() : Camera::Main().Get();
}

void Canvas::FitScreen() {
    const bool isNested = DrawnBy() != nullptr;
    if (mode == CanvasMode::World || isNested) return;

    const Camera* viewCamera = EventCamera();  // null for an overlay
    const Vector2 screen = ViewSize(viewCamera);
    if (screen.x <= 0 || screen.y <= 0) return;
    const auto scaler = Owner().GetComponent<CanvasScaler>();
    if (scaler && scaler->Enabled()) scaleFactor = scaler->FactorFor(screen);

    // For an overlay, positions in the world are pixels of the screen.
    float scale = scaleFactor;
    Vector3 position{screen.x / 2, screen.y / 2, 0};
    Quaternion rotation;
    if (viewCamera) {
        // Scale the canvas so that one unit covers `scaleFactor` pixels at the distance `planeDistance` from
        // the camera.
        const float height = 2 * planeDistance * std::tan(viewCamera->fieldOfView * DegreesToRadians / 2);
        scale *= height / screen.y;
        rotation = viewCamera->Transform().Rotation();
        position = viewCamera->Transform().Position() + rotation * Vector3{0, 0, planeDistance};
    }

    // Set only what has changed: this runs in every frame, and these setters mark the canvas as moved.
    // SetSize() checks that itself.
    RectangleTransform& rectangle = Rectangle();
    if (rectangle.LocalScale().x != scale) rectangle.SetLocalScale(Vector3::One() * scale);
    if (!(rectangle.Rotation() == rotation)) rectangle.SetRotation(rotation);
    if (!(rectangle.Position() == position)) rectangle.SetPosition(position);
    rectangle.SetSize(screen / scaleFactor);
}

float CanvasScaler::FactorFor(Vector2 screen) const {
    const float widthFactor = screen.x / std::max(referenceResolution.x, 1.0f);
    const float heightFactor = screen.y / std::max(referenceResolution.y, 1.0f);
    if (match == ScreenMatch::Expand) return std::min(widthFactor, heightFactor);
    // A `weight` of 0 fits the width, 1 fits the height. In between, average the logarithms, so that half
    // size and double size average to the original size.
    return std::exp2(std::log2(widthFactor) * (1 - weight) + std::log2(heightFactor) * weight);
}

}  // namespace engine::ui
