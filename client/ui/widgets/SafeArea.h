#pragma once

#include <array>

#include "engine/ui/RectangleTransform.h"

namespace Telvo::Zuzi::QEL::UI {

/// Keeps a full-screen panel away from notches and rounded corners.
///
/// The panel fills the safe area that the device reports. If that area doesn't begin at the left edge of the
/// screen, `Sim` selects a correction for it. On a desktop, the area is only corrected if `DebugMode` is on.
class SafeArea : public engine::Component {
public:
    enum class SimDevice { AutoX, Auto, PhoneType1, PhoneType2, UserDefined };
    enum class Orientation { Portrait, Landscape };
    /// A safe area for each orientation, in fractions of the screen's size.
    using Areas = std::array<engine::Rectangle, 2>;

    bool DebugMode = false;
    SimDevice Sim = SimDevice::AutoX;
    Orientation Orien = Orientation::Landscape;
    /// Corrections for SimDevice::AutoX, in pixels of a screen that is `StandardWidth` pixels wide.
    /// `SafeFixLeft`: how far to move the left edge of the safe area to the left. `SafeFixRight`: margin at
    /// the right edge of the screen.
    float SafeFixLeft = 0, SafeFixRight = 0;
    float StandardWidth = 2560;
    /// Width of the notch for SimDevice::UserDefined, in pixels of a screen that is `StandardWidth` pixels
    /// wide.
    float SafeLength = 0;
    Areas NSA_Phone1{{{0, 0.04187192f, 1, 0.9039409f}, {0.054187194f, 0.056f, 0.89162564f, 0.944f}}};
    Areas NSA_Phone2{{{0, 0.04187192f, 1, 0.9039409f}, {0.020525452f, 0, 0.97947454f, 1}}};
    Areas UserDefined_Phone;
    /// The rectangle of this component's object.
    engine::Ref<engine::RectangleTransform> Panel;
    /// The area that was applied last, in pixels.
    engine::Rectangle LastSafeArea;

    void OnCreated() override;
    void OnFrame() override { Refresh(); }

    BOOST_DESCRIBE_CLASS(SafeArea, (engine::Component),
                         (DebugMode, Sim, Orien, SafeFixLeft, SafeFixRight, StandardWidth, SafeLength), (),
                         ())

private:
    void Refresh();
    engine::Rectangle Correct(engine::Rectangle area, engine::Vector2 screen) const;
};
BOOST_DESCRIBE_ENUM(SafeArea::SimDevice, AutoX, Auto, PhoneType1, PhoneType2, UserDefined)
BOOST_DESCRIBE_ENUM(SafeArea::Orientation, Portrait, Landscape)

}  // namespace Telvo::Zuzi::QEL::UI
