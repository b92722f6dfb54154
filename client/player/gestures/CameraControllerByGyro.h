#pragma once

#include "engine/scene/SceneObject.h"

/// Looks around as the device is turned, on phones with a gyroscope.
class CameraControllerByGyro : public engine::Component {
public:
    /// From the device's axes to those of the scene.
    static engine::Quaternion ConvertRotation(const engine::Quaternion& attitude);

    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(CameraControllerByGyro, (engine::Component), (), (), ())

private:
    /// Part of the way to the device's attitude in each sixtieth of a second.
    static constexpr float slerpFactor = 0.5f;
};
