#include "client/player/control/Joystick.h"

#include "engine/render/Camera.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/widgets/Image.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::Vector2;
using engine::ui::PointerData;

void Joystick::OnStarted() {
    // Values from a scene haven't passed the setters, which make them positive.
    SetHandleRange(handleRange);
    SetDeadZone(deadZone);

    // OnDrag() measures from the middle of the base, and places the knob relative to it.
    const Vector2 middle{0.5f, 0.5f};
    background->SetPivot(middle);
    handle->SetAnchors(middle, middle);
    handle->SetPivot(middle);
    Reset();
}

engine::Maybe<engine::ui::Canvas> Joystick::canvas() {
    if (!_canvas) _canvas = engine::ui::Canvas::FindAbove(&Owner());
    return _canvas.Get();
}

// --- Finger events

void Joystick::OnPointerDown(PointerData& data) {
    pointDown = true;
    OnDrag(data);
}

void Joystick::OnDrag(PointerData& data) {
    if (!pointDown) return;
    const auto surface = canvas();
    cam = surface ? surface->EventCamera() : nullptr;

    // Measure the push in radii of the base.
    const Vector2 middle = engine::ui::WorldToScreen(cam.Get(), background->Position());
    const Vector2 radius = background->Size() * 0.5f;
    const Vector2 radiusInPixels = radius * (surface ? surface->ScaleFactor() : 1);
    const Vector2 push = data.position - middle;
    input = {push.x / radiusInPixels.x, push.y / radiusInPixels.y};
    if (axisOptions == AxisOptions::Horizontal) input.y = 0;
    if (axisOptions == AxisOptions::Vertical) input.x = 0;

    // HandleInput() applies the dead zone to `input` and limits it to the rim. Some joysticks also move their
    // base there.
    const float magnitude = input.Length();
    const Vector2 normalised = magnitude > 1e-5f ? input / magnitude : Vector2();
    HandleInput(magnitude, normalised, radius, cam.Get());
    handle->SetAnchoredPosition(input * radius * handleRange);
}

void Joystick::HandleInput(float magnitude, Vector2 normalised, Vector2 /*radius*/,
                           engine::Camera* /*camera*/) {
    // Between the dead zone and the rim, `input` stays the finger's push, as OnDrag() has set it.
    if (magnitude <= deadZone)
        input = {};
    else if (magnitude > 1)
        input = normalised;
}

void Joystick::OnPointerUp(PointerData&) { Reset(); }
void Joystick::OnDisabled() { Reset(); }

void Joystick::Reset() {
    input = {};
    if (handle) handle->SetAnchoredPosition({});
    pointDown = false;
}

// --- Values of the axes

float Joystick::Horizontal() const { return snapX ? Snap(input.x, AxisOptions::Horizontal) : input.x; }
float Joystick::Vertical() const { return snapY ? Snap(input.y, AxisOptions::Vertical) : input.y; }

/// Returns -1, 0 or 1 for the push along one axis.
float Joystick::Snap(float value, AxisOptions axis) const {
    if (value == 0) return 0;
    if (axisOptions == AxisOptions::Both) {
        // Return 0 if the push is almost along the other axis, so that both axes together snap to eight
        // directions. `angle` is measured from straight up.
        const float angle = std::abs(std::atan2(input.x, input.y)) * engine::RadiansToDegrees;
        const bool isAlmostVertical = angle < 22.5f || angle > 157.5f;
        const bool isAlmostHorizontal = angle > 67.5f && angle < 112.5f;
        const bool isAlongOtherAxis = axis == AxisOptions::Horizontal ? isAlmostVertical : isAlmostHorizontal;
        if (isAlongOtherAxis) return 0;
    }
    return value > 0 ? 1 : -1;
}

// --- Appearance and position

void Joystick::HideHandle() {
    if (handle) handle->Owner().SetActive(false);
    if (direction) direction->Owner().SetActive(false);
    if (const auto image = GetComponent<engine::ui::Image>()) image->SetColour({1, 1, 1, 0.4f});
}

void Joystick::ShowHandle() {
    handle->Owner().SetActive(true);
    if (const auto image = GetComponent<engine::ui::Image>()) image->SetColour(engine::Colour::White());
}

Vector2 Joystick::ScreenPointToAnchoredPosition(Vector2 screen) const {
    const engine::RectangleTransform& own = *engine::RectangleTransform::Of(Owner());
    if (!engine::ui::ScreenPointInside(own, screen, cam.Get())) return {};

    // The local position is relative to the pivot of this rectangle, the result to the anchor of the base.
    const Vector2 local = engine::ui::ScreenToLocal(own, screen, cam.Get()).value_or(Vector2());
    const Vector2 anchor = background->AnchorMax() * own.Size();
    const Vector2 pivot = own.Pivot() * own.Size();
    return local - anchor + pivot;
}

void Joystick::PullBase(float threshold, float magnitude, Vector2 normalised, Vector2 radius) {
    const bool isFingerBeyond = magnitude > threshold;
    if (!isFingerBeyond) return;
    const Vector2 excess = normalised * (magnitude - threshold) * radius;
    background->SetAnchoredPosition(background->AnchoredPosition() + excess);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
