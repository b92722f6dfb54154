#include "engine/ui/Canvas.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Camera.h"
#include "engine/render/SheetStack.h"
#include "engine/ui/CanvasDrawing.h"
#include "engine/ui/ScreenSpace.h"

namespace engine::ui {

namespace {

std::vector<Canvas*>& EnabledOnes() {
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
    // What is above may not be enabled yet.
    const SceneObject* parent = Owner().Parent();
    if (!parent || !parent->GetComponentAbove<Canvas>()) FitScreen();
}

void Canvas::OnJoin() {
    // First, since it throws without a rectangle: each frame fits all canvases that are known.
    CanvasPart::OnJoin();
    EnabledOnes().push_back(this);
    FitScreen();
}

void Canvas::OnLeave() {
    std::erase(EnabledOnes(), this);
    m_sheets->Hide();
    CanvasPart::OnLeave();
    NoteOrder();
}

// --- Canvases and their parts

Canvas* Canvas::On(const SceneObject& object) {
    const RectangleTransform* rectangle = RectangleTransform::Of(object);
    if (!rectangle) return nullptr;
    for (CanvasPart* part : rectangle->Parts()) {
        if (part->GetRole() == Role::Canvas) return static_cast<Canvas*>(part);
    }
    return nullptr;
}

Canvas* Canvas::Above(const SceneObject* object) {
    for (; object; object = object->Parent()) {
        if (Canvas* canvas = On(*object)) return canvas;
    }
    return nullptr;
}

Canvas* Canvas::FindOuter() const { return mode == CanvasMode::World ? nullptr : Above(Owner().Parent()); }

Canvas& Canvas::Surface() const {
    const Canvas* canvas = this;
    while (canvas->DrawnBy()) canvas = canvas->DrawnBy();
    return const_cast<Canvas&>(*canvas);
}

const std::vector<Canvas*>& Canvas::Enabled() { return EnabledOnes(); }

void Canvas::NoteOrder() { g_orderKnown = false; }

const std::vector<Canvas*>& Canvas::All() {
    static std::vector<Canvas*> canvases;
    if (g_orderKnown) return canvases;
    g_orderKnown = true;
    canvases.clear();
    for (Canvas* canvas : EnabledOnes()) {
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
    CanvasDrawing::Settle(*this);
    m_drawing->MarkAll();
    FitScreen();
}

void Canvas::SetSortingOrder(int order) {
    sortingOrder = order;
    NoteOrder();
}

void Canvas::SetScaleFactor(float factor) {
    scaleFactor = factor;
    FitScreen();
}

Camera* Canvas::EventCamera() const {
    const Canvas& surface = Surface();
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
        // In front of the camera a unit is as large as it looks on the screen.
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
    // Halfway between twice and half as large lies the same size, so the mean is one of powers.
    return std::exp2(std::log2(wide) * (1 - weight) + std::log2(high) * weight);
}

}  // namespace engine::ui
