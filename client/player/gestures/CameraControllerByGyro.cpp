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
    gyroscope.interval = 0.05f;
}

void CameraControllerByGyro::OnFrame() {
    const engine::Gyroscope& gyroscope = Input::Get().gyroscope;
    if (!gyroscope.present) return;
    const float left = std::pow(1 - slerpFactor, engine::FrameTime() * 60);
    Transform().SetRotation(Slerp(Transform().Rotation(), ConvertRotation(gyroscope.attitude), 1 - left));
}

Quaternion CameraControllerByGyro::ConvertRotation(const Quaternion& attitude) {
    constexpr Quaternion HalfTurn{0, 1, 0, 0}, Upright{0.7071068f, 0, 0, 0.7071068f};
    return HalfTurn * Upright * Quaternion{-attitude.x, -attitude.y, attitude.z, attitude.w};
}
