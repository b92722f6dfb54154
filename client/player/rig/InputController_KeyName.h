#pragma once

#include <vector>

#include "client/player/rig/InputController.h"
#include "engine/input/Input.h"

namespace Telvo::APPFramework::InputSDK {

/// Reads the buttons, axes and poses of tracked hand controllers. Buttons and axes are read by name.
///
/// A controller is for the left or the right hand if its name contains "Left" or "Right". While it's
/// connected, the user's hand in the scene follows it, and InputManager lists this hand as present.
class InputController_KeyName : public VR::InputController {
public:
    /// If not empty, controllers whose names don't contain this text are ignored.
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
        /// The hand that follows the controller.
        engine::Ref<engine::Transform> hand;
    };

    void UpdateTrackedControllers();
    void RemoveLostDevices(const std::vector<std::string>& connected);
    void AddNewDevices(const std::vector<std::string>& connected);
    void AddDevice(const std::string& name, engine::TrackedNode node);
    void UpdateOrbixInput();
    bool ReadButton(VR::KeyEnums e, bool (engine::Input::*question)(std::string_view) const) const;

    std::vector<Device> m_controllers;
    /// True once the first controller was connected. Before that, buttons and axes have no names and can't be
    /// read.
    bool m_canReadByName = false;
};

}  // namespace Telvo::APPFramework::InputSDK
