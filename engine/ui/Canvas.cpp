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

bool g_orderKnown = false;

}  // namespace

Canvas::Canvas()
    : CanvasPart(Role::Canvas),
      m_drawing(std::make_unique<CanvasDrawing>(*this)),
      m_sheets(std::make_unique<SheetStack>()) {}

Canvas::~Canvas() = default;

void Canvas::OnPrepare() {
    // Don't fit a canvas to the screen if it will be nested in another one. FindOuter() can't tell that yet,
    // because it only finds enabled canvases.
    const SceneObject* parent = Owner().Parent();
    if (!parent || !parent->GetComponentAbove<Canvas>()) FitScreen();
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
    InvalidateOrder();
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
    const Canvas* canvas = this;
    while (canvas->DrawnBy()) canvas = canvas->DrawnBy();
    return const_cast<Canvas&>(*canvas);
}

const std::vector<Canvas*>& Canvas::AllEnabled() { return EnabledCanvases(); }

void Canvas::InvalidateOrder() { g_orderKnown = false; }

const std::vector<Canvas*>& Canvas::Roots() {
    static std::vector<Canvas*> canvases;
    if (g_orderKnown) return canvases;
    g_orderKnown = true;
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
    m_sheets->Hide();
    if (!ActiveAndEnabled()) return;
    CanvasDrawing::Reinsert(*this);
    m_drawing->InvalidateAll();
    FitScreen();
}

void Canvas::SetSortingOrder(int order) {
    sortingOrder = order;
    InvalidateOrder();
}

void Canvas::SetScaleFactor(float factor) {
    scaleFactor = factor;
    FitScreen();
}

Camera* Canvas::EventCamera() const {
    const Canvas& surface = Root();
    if (surface.mode == CanvasMode::ScreenOverlay) return nullptr;
    return surface.camera ? surface.camera.Get() : Camera::Main().Get();
}

void Canvas::FitScreen() {
    if (mode == CanvasMode::World || DrawnBy()) return;
    Camera* eye = EventCamera();
    const Vector2 screen =
        eye ? Vector2{static_cast<float>(eye->PixelWidth()), static_cast<float>(eye->PixelHeight())}
            : ScreenSize();
    if (screen.x <= 0 || screen.y <= 0) return;
    if (const auto scaler = Owner().GetComponent<CanvasScaler>()) {
        if (scaler->Enabled()) scaleFactor = scaler->FactorFor(screen);
    }
    float scale = scaleFactor;
    Vector3 position{screen.x / 2, screen.y / 2, 0};
    Quaternion rotation;
    if (eye) {
        // Scale the canvas so that one unit covers `scaleFactor` pixels at the distance `planeDistance` from
        // the camera.
        const float height = 2 * planeDistance * std::tan(eye->fieldOfView * DegreesToRadians / 2);
        scale *= height / screen.y;
        rotation = eye->Transform().Rotation();
        position = eye->Transform().Position() + rotation * Vector3{0, 0, planeDistance};
    }
    RectangleTransform& rectangle = Rectangle();
    const Vector3 size = Vector3::One() * scale;
    if (rectangle.LocalScale().x != scale) rectangle.SetLocalScale(size);
    if (!(rectangle.Rotation() == rotation)) rectangle.SetRotation(rotation);
    if (!(rectangle.Position() == position)) rectangle.SetPosition(position);
    rectangle.SetSize(screen / scaleFactor);
}

float CanvasScaler::FactorFor(Vector2 screen) const {
    const float wide = screen.x / std::max(referenceResolution.x, 1.0f);
    const float high = screen.y / std::max(referenceResolution.y, 1.0f);
    if (match == ScreenMatch::Expand) return std::min(wide, high);
    // Average the logarithms, so that half size and double size average to the original size.
    return std::exp2(std::log2(wide) * (1 - weight) + std::log2(high) * weight);
}

}  // namespace engine::ui
