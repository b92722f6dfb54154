#include "client/ui/widgets/SafeArea.h"

#include "client/framework/App.h"
#include "engine/base/Log.h"
#include "engine/ui/ScreenSpace.h"

namespace Telvo::Zuzi::QEL::UI {

using engine::Rectangle;
using engine::Vector2;

namespace {

/// Converts an area from fractions of the screen's size to pixels.
Rectangle ToPixels(const Rectangle& area, Vector2 screen) {
    return {area.x * screen.x, area.y * screen.y, area.width * screen.x, area.height * screen.y};
}

}  // namespace

void SafeArea::OnCreated() {
    // The areas for SimDevice::UserDefined leave out a notch that covers this share of the screen. The first
    // one is for portrait, the second one for landscape. Each consists of x, y, width and height.
    const float notch = SafeLength / StandardWidth;
    UserDefined_Phone = {{{0, notch, 1, 1 - notch}, {notch, 0, 1 - notch, 1}}};
    Panel = engine::RectangleTransform::Of(Owner());
    Refresh();
}

/// Corrects the safe `area` that the device reports, in the way that `Sim` selects: AutoX moves its edges,
/// Auto changes nothing, and the others replace it by a fixed area. All sizes are in pixels.
Rectangle SafeArea::Correct(Rectangle area, Vector2 screen) const {
    const auto orientation = static_cast<size_t>(Orien);
    // `SafeFixLeft` and `SafeFixRight` are for a screen that is `StandardWidth` pixels wide.
    const float scale = screen.x / StandardWidth;
    switch (Sim) {
        case SimDevice::AutoX:
            // Use the full height. Move the left edge to the left, and replace the margin at the right edge.
            area.x -= SafeFixLeft * scale;
            return {area.x, 0, screen.x - area.x - SafeFixRight * scale, screen.y};
        case SimDevice::PhoneType1:
            return ToPixels(NSA_Phone1[orientation], screen);
        case SimDevice::PhoneType2:
            return ToPixels(NSA_Phone2[orientation], screen);
        case SimDevice::UserDefined:
            return ToPixels(UserDefined_Phone[orientation], screen);
        default:
            return area;
    }
}

/// Fits the panel into the safe area if that has changed.
void SafeArea::Refresh() {
    const Vector2 screen = engine::ui::ScreenSize();
    const Rectangle reported = engine::ui::SafeArea();
    // Phones with a notch at the left edge report an area that begins beside it. Only correct such areas, and
    // on a desktop only in `DebugMode`.
    const bool allowsCorrection = DebugMode || !APPFramework::Utility::App::IsWindows();
    const bool isInsetAtLeft = reported.x != 0;
    const Rectangle area = allowsCorrection && isInsetAtLeft ? Correct(reported, screen) : reported;
    if (area == LastSafeArea) return;

    LastSafeArea = area;
    Panel->SetAnchors({area.x / screen.x, area.y / screen.y},
                      {area.Right() / screen.x, area.Top() / screen.y});
    engine::LogInfo(
        "欧斯楚 New safe area applied to {0}: x ={1}, y ={2}, w ={3}, h ={4} of {5} x {6}; the device says "
        "{7}, {8}, {9}, {10}",
        Owner().Name(), area.x, area.y, area.width, area.height, screen.x, screen.y, reported.x, reported.y,
        reported.width, reported.height);
}

}  // namespace Telvo::Zuzi::QEL::UI
