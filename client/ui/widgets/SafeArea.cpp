#include "client/ui/widgets/SafeArea.h"

#include "client/framework/App.h"
#include "engine/base/Log.h"
#include "engine/ui/ScreenSpace.h"

namespace Telvo::Zuzi::QEL::UI {

using engine::Rectangle;
using engine::Vector2;

void SafeArea::OnCreated() {
    const float notch = SafeLength / StandardWidth;
    UserDefined_Phone = {{{0, notch, 1, 1 - notch}, {notch, 0, 1 - notch, 1}}};
    Panel = engine::RectangleTransform::Of(Owner());
    Refresh();
}

Rectangle SafeArea::Correct(Rectangle area, Vector2 screen) const {
    const auto part = [&](const Areas& areas) {
        const Rectangle& wanted = areas[static_cast<size_t>(Orien)];
        return Rectangle{wanted.x * screen.x, wanted.y * screen.y, wanted.width * screen.x,
                         wanted.height * screen.y};
    };
    const float pixel = screen.x / StandardWidth;
    switch (Sim) {
        case SimDevice::AutoX:
            area.x -= SafeFixLeft * pixel;
            return {area.x, 0, screen.x - area.x - SafeFixRight * pixel, screen.y};
        case SimDevice::PhoneType1:
            return part(NSA_Phone1);
        case SimDevice::PhoneType2:
            return part(NSA_Phone2);
        case SimDevice::UserDefined:
            return part(UserDefined_Phone);
        default:
            return area;
    }
}

void SafeArea::Refresh() {
    const Vector2 screen = engine::ui::ScreenSize();
    const Rectangle reported = engine::ui::SafeArea();
    const bool corrects = DebugMode || !APPFramework::Utility::App::IsWindows();
    const Rectangle area = corrects && reported.x != 0 ? Correct(reported, screen) : reported;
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
