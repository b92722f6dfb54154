#pragma once

#include "client/player/control/AbstractJoystick.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/events/Handlers.h"

namespace Telvo::Zuzi::QEL::MetaCore {

BOOST_DEFINE_ENUM_CLASS(AxisOptions, Both, Horizontal, Vertical)

/// A joystick on a canvas: a base, and a knob that follows the finger up to the rim of the base.
///
/// Belongs on the object that receives the finger's events. FixedJoystick stays in the corner of the screen.
/// FloatingJoystick and its variants appear where the finger goes down.
class Joystick : public AbstractJoystick,
                 public engine::ui::DownHandler,
                 public engine::ui::PotentialDragHandler,
                 public engine::ui::DragHandler,
                 public engine::ui::UpHandler {
public:
    bool snapX = false, snapY = false;

    /// Returns how far the knob can move from the middle of the base. 1 is the radius of the base.
    float HandleRange() const { return handleRange; }
    void SetHandleRange(float value) { handleRange = std::abs(value); }
    /// Returns the size of the dead zone: shorter pushes are ignored. 1 is the radius of the base.
    float DeadZone() const { return deadZone; }
    void SetDeadZone(float value) { deadZone = std::abs(value); }
    AxisOptions Axes() const { return axisOptions; }
    void SetAxes(AxisOptions value) { axisOptions = value; }

    /// The next two functions return the push along each axis, from -1 to 1. With `snapX` or `snapY`, the
    /// value is always -1, 0 or 1.
    float Horizontal() const override;
    float Vertical() const override;
    engine::Vector2 Direction() const { return {Horizontal(), Vertical()}; }
    engine::Maybe<engine::ui::Canvas> canvas();

    /// Makes the joystick look untouched: hides its knob and its arrow, and makes the base pale.
    virtual void HideHandle();
    virtual void ShowHandle();

    void OnStarted() override;
    void OnPointerDown(engine::ui::PointerData& data) override;
    void OnPotentialDrag(engine::ui::PointerData& data) override { data.useDragThreshold = false; }
    void OnDrag(engine::ui::PointerData& data) override;
    void OnPointerUp(engine::ui::PointerData& data) override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(Joystick, (AbstractJoystick), (snapX, snapY),
                         (handleRange, deadZone, axisOptions, background, handle, direction), ())

protected:
    /// Sets `input` to zero if a push is within the dead zone, and limits its length to 1 otherwise.
    /// `magnitude`: length of the push in radii of the base; `normalised`: its direction; `radius`: half the
    /// base's size. Only derived classes use `radius` and `camera`.
    virtual void HandleInput(float magnitude, engine::Vector2 normalised, engine::Vector2 radius,
                             engine::Camera* camera);
    /// Converts a point on the screen to an anchored position for the base, so that the base can appear under
    /// the finger. Returns zero if the point is outside this object's rectangle.
    engine::Vector2 ScreenPointToAnchoredPosition(engine::Vector2 screen) const;
    /// Lets the base follow the finger: moves it until the finger is at most `threshold` radii from its
    /// middle. The other parameters are those of HandleInput().
    void PullBase(float threshold, float magnitude, engine::Vector2 normalised, engine::Vector2 radius);
    engine::RectangleTransform& Base() const { return *background; }

    float handleRange = 1, deadZone = 0;
    AxisOptions axisOptions = AxisOptions::Both;
    engine::Ref<engine::RectangleTransform> background, handle;
    /// Arrow at the rim of the joystick's base; can be null.
    engine::Ref<engine::Transform> direction;
    engine::Ref<engine::Camera> cam;
    engine::Vector2 input;
    bool pointDown = false;

private:
    float Snap(float value, AxisOptions axis) const;
    void Reset();

    engine::Ref<engine::ui::Canvas> _canvas;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
