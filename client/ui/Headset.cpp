#include "client/ui/Headset.h"

namespace Telvo::Zuzi::QEL::UI::headset {

void StandInWorld(engine::ui::Canvas& canvas) {
    /// Metres.
    constexpr float Height = 1.9f;
    const auto scaler = canvas.GetComponent<engine::ui::CanvasScaler>();
    const engine::Vector2 size = scaler ? scaler->referenceResolution : canvas.Rectangle().Size();
    canvas.SetMode(engine::ui::CanvasMode::World);
    canvas.SetScaleFactor(1);
    canvas.Rectangle().SetSize(size);
    canvas.Rectangle().SetLocalScale(engine::Vector3::One() * (Height / size.y));
}

engine::Vector3 PlaceBefore(engine::Transform& wall, const engine::Transform& head, float distance) {
    const engine::Vector3 forward =
        engine::Quaternion::Euler({0, head.Euler().y, 0}) * engine::Vector3::Forward();
    const engine::Vector3 middle = head.Position() + forward * distance;
    wall.SetPosition(middle);
    wall.LookAt(middle + forward);
    return middle;
}

}  // namespace Telvo::Zuzi::QEL::UI::headset
