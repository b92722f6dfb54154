#include "engine/ui/Canvas.h"

#include <algorithm>
#include <cmath>

#include "engine/render/Camera.h"
#include "engine/ui/CanvasDisplay.h"
#include "engine/ui/ScreenSpace.h"

namespace engine::ui {

namespace {

std::vector<Canvas*>& EnabledOnes() {
    static std::vector<Canvas*> canvases;
    return canvases;
}

}  // namespace

Canvas::Canvas() : CanvasPart(Role::Canvas), m_drawing(std::make_unique<CanvasDrawing>(*this)) {}

Canvas::~Canvas() = default;

void Canvas::OnEnabled() {
    EnabledOnes().push_back(this);
    CanvasPart::OnEnabled();
    FitScreen();
}

void Canvas::OnDisabled() {
    std::erase(EnabledOnes(), this);
    m_drawing->Release();
    CanvasDisplay::HideInWorld(*this);
    CanvasPart::OnDisabled();
}

const std::vector<Canvas*>& Canvas::All() {
    static std::vector<Canvas*> canvases;
    canvases.clear();
    for (Canvas* canvas : EnabledOnes()) {
        if (canvas->GetCanvas() != canvas) continue;
        const auto place = std::upper_bound(
            canvases.begin(), canvases.end(), canvas,
            [](const Canvas* a, const Canvas* b) { return a->sortingOrder < b->sortingOrder; });
        canvases.insert(place, canvas);
    }
    return canvases;
}

void Canvas::SetMode(CanvasMode value) {
    if (mode == value) return;
    mode = value;
    if (mode == CanvasMode::ScreenOverlay) CanvasDisplay::HideInWorld(*this);
    m_drawing->MarkAll();
    FitScreen();
}

void Canvas::SetScaleFactor(float factor) {
    scaleFactor = factor;
    FitScreen();
}

Camera* Canvas::EventCamera() const {
    if (mode == CanvasMode::ScreenOverlay) return nullptr;
    return camera ? camera.Get() : Camera::Main();
}

void Canvas::FitScreen() {
    const bool inner = Owner().Parent() && Owner().Parent()->GetComponentAbove<Canvas>();
    if (mode == CanvasMode::World || inner) return;
    Camera* eye = EventCamera();
    const Vector2 screen =
        eye ? Vector2{static_cast<float>(eye->PixelWidth()), static_cast<float>(eye->PixelHeight())}
            : ScreenSize();
    if (screen.x <= 0 || screen.y <= 0) return;
    if (const auto* scaler = Owner().GetComponent<CanvasScaler>()) {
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
