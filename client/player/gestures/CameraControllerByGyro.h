#pragma once

#include "engine/scene/SceneObject.h"

/// Turns the camera as the user turns the device. Needs a phone with a gyroscope.
class CameraControllerByGyro : public engine::Component {
public:
    /// Converts the attitude that the gyroscope reports to the scene's coordinate system.
    static engine::Quaternion ConvertRotation(const engine::Quaternion& attitude);

    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(CameraControllerByGyro, (engine::Component), (), (), ())

private:
    /// The camera follows the device smoothly: in 1/60 second, it turns by this share of the remaining angle.
    static constexpr float slerpFactor = 0.5f;
};
