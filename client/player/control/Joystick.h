#pragma once

#include "client/player/control/AbstractJoystick.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/events/Handlers.h"

namespace Telvo::Zuzi::QEL::MetaCore {

BOOST_DEFINE_ENUM_CLASS(AxisOptions, Both, Horizontal, Vertical)

/// A stick on a canvas: a base, and a knob that follows the finger as far as the base's rim.
///
/// Stands on the object that takes the finger. See FixedJoystick for the one at the screen's corner, and
/// JoystickLayouts.h for those that come where the finger goes down.
class Joystick : public AbstractJoystick,
                 public engine::ui::DownHandler,
                 public engine::ui::PotentialDragHandler,
                 public engine::ui::DragHandler,
                 public engine::ui::UpHandler {
public:
    bool snapX = false, snapY = false;

    /// How far the knob goes, in radii of the base.
    float HandleRange() const { return handleRange; }
    void SetHandleRange(float value) { handleRange = std::abs(value); }
    /// Up to here a push counts as none.
    float DeadZone() const { return deadZone; }
    void SetDeadZone(float value) { deadZone = std::abs(value); }
    AxisOptions Axes() const { return axisOptions; }
    void SetAxes(AxisOptions value) { axisOptions = value; }

    /// With snapping, -1, 0 or 1.
    float Horizontal() const override;
    float Vertical() const override;
    engine::Vector2 Direction() const { return {Horizontal(), Vertical()}; }
    engine::Maybe<engine::ui::Canvas> canvas();

    /// Nobody holds it: only a pale base is there.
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
    /// Decides about a push of so many radii; `radius` is half the base's size.
    virtual void HandleInput(float magnitude, engine::Vector2 normalised, engine::Vector2 radius,
                             engine::Camera* camera);
    /// Where a point of the screen lies for the base; the middle when it isn't on the own rectangle.
    engine::Vector2 ScreenPointToAnchoredPosition(engine::Vector2 screen) const;
    /// Takes the base along when the finger goes farther than so many radii.
    void PullBase(float threshold, float magnitude, engine::Vector2 normalised, engine::Vector2 radius);
    engine::RectangleTransform& Base() const { return *background; }

    float handleRange = 1, deadZone = 0;
    AxisOptions axisOptions = AxisOptions::Both;
    engine::Ref<engine::RectangleTransform> background, handle;
    /// An arrow at the rim; may be none.
    engine::Ref<engine::Transform> direction;
    engine::Ref<engine::Camera> cam;
    engine::Vector2 input;
    bool pointDown = false;

private:
    float Snap(float value, AxisOptions axis) const;
    void LetGo();

    engine::Ref<engine::ui::Canvas> _canvas;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
