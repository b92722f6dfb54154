#include "client/player/gestures/CameraControllerByGyro.h"

#include <cmath>

#include "engine/base/Log.h"
#include "engine/input/Input.h"
#include "engine/scene/Application.h"

using engine::Input;
using engine::Quaternion;

void CameraControllerByGyro::OnStarted() {
    engine::Gyroscope& gyroscope = Input::Get().gyroscope;
    if (!gyroscope.present) return engine::LogError("The gyroscope isn't available");
    gyroscope.enabled = true;
    gyroscope.interval = 0.05f;  // seconds between two measurements
}

void CameraControllerByGyro::OnFrame() {
    const engine::Gyroscope& gyroscope = Input::Get().gyroscope;
    if (!gyroscope.present) return;

    // `slerpFactor` is the share for 1/60 second. Convert it to the length of this frame.
    const float remainingShare = std::pow(1 - slerpFactor, engine::FrameTime() * 60);
    const Quaternion target = ConvertRotation(gyroscope.attitude);
    Transform().SetRotation(Slerp(Transform().Rotation(), target, 1 - remainingShare));
}

Quaternion CameraControllerByGyro::ConvertRotation(const Quaternion& attitude) {
    constexpr Quaternion HalfTurn{0, 1, 0, 0}, Upright{0.7071068f, 0, 0, 0.7071068f};
    // Mirror the z axis, then turn by 90 degrees about the x axis and by 180 degrees about the y axis.
    return HalfTurn * Upright * Quaternion{-attitude.x, -attitude.y, attitude.z, attitude.w};
}
