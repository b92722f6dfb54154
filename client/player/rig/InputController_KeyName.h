#pragma once

#include <vector>

#include "client/player/rig/InputController.h"
#include "engine/input/Input.h"

namespace Telvo::APPFramework::InputSDK {

/// Reads tracked hand controllers: their buttons and axes by name, and where they are.
///
/// A controller is the left or the right one by its name. While it is connected, the rig's hand of that side
/// follows it, and the input manager knows of it.
class InputController_KeyName : public VR::InputController {
public:
    /// When set, only controllers whose name contains it count.
    std::string ControllerName;

    using InputController::GetButton;
    using InputController::GetButtonDown;
    using InputController::GetButtonUp;
    bool GetButton(VR::KeyEnums e) const override;
    bool GetButtonDown(VR::KeyEnums e) const override;
    bool GetButtonUp(VR::KeyEnums e) const override;
    float GetAxis(VR::AxisEnums e) const override;
    std::optional<std::string> getKeyEnumName(int e) const override;
    std::optional<std::string> getAxisEnumName(int e) const override;
    void NotifyHandDetected(const std::string& name, GazeType gazeType) override;
    void NotifyHandLost(const std::string& name, GazeType gazeType) override;

    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(InputController_KeyName, (VR::InputController), (ControllerName), (), ())

private:
    struct Device {
        std::string name;
        engine::TrackedNode node;
        /// What follows it.
        engine::Ref<engine::Transform> hand;
    };

    void UpdateTrackedControllers();
    void UpdateOrbixInput();
    void AddDevice(const std::string& name, engine::TrackedNode node);
    bool Ask(VR::KeyEnums e, bool (engine::Input::*question)(std::string_view) const) const;

    std::vector<Device> trackedControllers;
    /// Buttons and axes have names once the first controller came.
    bool m_named = false;
};

}  // namespace Telvo::APPFramework::InputSDK
