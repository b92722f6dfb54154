#pragma once

#include <array>

#include "engine/ui/RectangleTransform.h"

namespace Telvo::Zuzi::QEL::UI {

/// Keeps a panel that fills the screen out of notches and rounded corners.
///
/// What the device reports is corrected by `Sim` wherever something is cut off at the left edge. A desktop
/// window is left alone, unless `DebugMode` is on.
class SafeArea : public engine::Component {
public:
    enum class SimDevice { AutoX, Auto, PhoneType1, PhoneType2, UserDefined };
    enum class Orientation { Portrait, Landscape };
    /// Parts of the screen, by orientation.
    using Areas = std::array<engine::Rectangle, 2>;

    bool DebugMode = false;
    SimDevice Sim = SimDevice::AutoX;
    Orientation Orien = Orientation::Landscape;
    /// AutoX moves the edges outwards by these, in pixels of a design that is StandardWidth wide.
    float SafeFixLeft = 0, SafeFixRight = 0;
    float StandardWidth = 2560;
    /// Of a UserDefined notch, in the same pixels.
    float SafeLength = 0;
    Areas NSA_Phone1{{{0, 0.04187192f, 1, 0.9039409f}, {0.054187194f, 0.056f, 0.89162564f, 0.944f}}};
    Areas NSA_Phone2{{{0, 0.04187192f, 1, 0.9039409f}, {0.020525452f, 0, 0.97947454f, 1}}};
    Areas UserDefined_Phone;
    /// The own rectangle.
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
