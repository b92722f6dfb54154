#include "client/player/rig/InputController_KeyName.h"

#include <algorithm>

#include "client/player/rig/InputManager.h"
#include "client/player/rig/MotionController.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Input;
using engine::TrackedNode;
using VR::AxisEnums;
using VR::KeyEnums;

namespace {

Teleport::GazeType GazeTypeOf(TrackedNode node) {
    return node == TrackedNode::LeftHand ? Teleport::GazeType::LeftHand : Teleport::GazeType::RightHand;
}

/// Returns the hand that a controller is for, according to the controller's name.
std::optional<TrackedNode> HandInName(const std::string& name) {
    if (name.find("Left") != std::string::npos) return TrackedNode::LeftHand;
    if (name.find("Right") != std::string::npos) return TrackedNode::RightHand;
    return std::nullopt;
}

}  // namespace

// ---- Connected controllers

void InputController_KeyName::OnFrame() {
    UpdateTrackedControllers();
    UpdateOrbixInput();
}

void InputController_KeyName::UpdateTrackedControllers() {
    const std::vector<std::string>& connected = Input::Get().Controllers();
    RemoveLostDevices(connected);
    AddNewDevices(connected);
}

void InputController_KeyName::RemoveLostDevices(const std::vector<std::string>& connected) {
    for (size_t i = 0; i < m_controllers.size();) {
        const bool isConnected =
            std::find(connected.begin(), connected.end(), m_controllers[i].name) != connected.end();
        if (isConnected) {
            ++i;
            continue;
        }
        const Device lost = std::move(m_controllers[i]);
        m_controllers.erase(m_controllers.begin() + static_cast<ptrdiff_t>(i));
        NotifyHandLost(lost.name, GazeTypeOf(lost.node));
    }
}

void InputController_KeyName::AddNewDevices(const std::vector<std::string>& connected) {
    for (const std::string& name : connected) {
        // An empty `ControllerName` accepts every name.
        const bool isIgnored = name.empty() || name.find(ControllerName) == std::string::npos;
        if (isIgnored) continue;
        const std::optional<TrackedNode> node = HandInName(name);
        if (!node) continue;

        // Each hand follows only one controller.
        const bool hasController = std::any_of(m_controllers.begin(), m_controllers.end(),
                                               [&](const Device& device) { return device.node == *node; });
        if (!hasController) AddDevice(name, *node);
    }
}

/// Lets the user's left or right hand in the scene follow this controller. `node` tells which hand.
void InputController_KeyName::AddDevice(const std::string& name, TrackedNode node) {
    engine::Maybe<Hand> hand;
    if (MotionController::IsInstanceValid()) hand = MotionController::Instance()->GetHand(GazeTypeOf(node));
    // Without a MotionController, the hand can be on this object.
    if (!hand) hand = GetComponent<Hand>();
    if (!hand) return engine::LogError("AddDevice Hand is null :{0}", engine::EnumName(node));
    m_controllers.push_back({name, node, &hand->Transform()});
    m_canReadByName = true;  // buttons and axes, from the first controller on
    NotifyHandDetected(name, GazeTypeOf(node));
}

void InputController_KeyName::OnDestroyed() {
    const std::vector<Device> lost = std::exchange(m_controllers, {});
    for (const Device& device : lost) NotifyHandLost(device.name, GazeTypeOf(device.node));
}

void InputController_KeyName::NotifyHandDetected(const std::string& name, GazeType gazeType) {
    InputManager::Instance()->HandDetected(name, gazeType);
}

void InputController_KeyName::NotifyHandLost(const std::string& name, GazeType gazeType) {
    if (InputManager::IsInstanceValid()) InputManager::Instance()->HandLost(name, gazeType);
}

// ---- Poses, buttons and axes

/// Moves the user's hands to the poses of their controllers.
void InputController_KeyName::UpdateOrbixInput() {
    if (freezed) return;  // the hands stay where they are
    for (const Device& device : m_controllers) {
        const auto pose = Input::Get().PoseOf(device.node);
        if (pose && device.hand)
            device.hand->SetLocalPose(pose->position, pose->rotation, device.hand->LocalScale());
    }
}

namespace {

/// The next two functions return the name by which devices report a button or an axis: the name of the
/// enumerator. They return null if no device has this button or axis.
const char* ButtonName(KeyEnums e) {
    // Devices don't report the back buttons.
    const bool isReported = e >= KeyEnums::SelectLeft && e < KeyEnums::BackLeft;
    return isReported ? boost::describe::enum_to_string(e, nullptr) : nullptr;
}
const char* AxisName(AxisEnums e) {
    const bool isSingleAxis = e >= AxisEnums::SelectPressedValueLeft && e < AxisEnums::KeyCount;
    return isSingleAxis ? boost::describe::enum_to_string(e, nullptr) : nullptr;
}

}  // namespace

std::optional<std::string> InputController_KeyName::getKeyEnumName(int e) const {
    const char* name = m_canReadByName ? ButtonName(KeyEnums(e)) : nullptr;
    if (!name) return std::nullopt;
    return name;
}

std::optional<std::string> InputController_KeyName::getAxisEnumName(int e) const {
    const char* name = m_canReadByName ? AxisName(AxisEnums(e)) : nullptr;
    if (!name) return std::nullopt;
    return name;
}

/// Returns what `question`, such as `&Input::NamedButtonHeld`, returns for the button. Returns false if
/// devices have no such button.
bool InputController_KeyName::ReadButton(KeyEnums e, bool (Input::*question)(std::string_view) const) const {
    const char* name = m_canReadByName ? ButtonName(e) : nullptr;
    return name && (Input::Get().*question)(name);
}

bool InputController_KeyName::GetButton(KeyEnums e) const {
    return CompoundKeyEnums(e) ? GetCompoundButton(e) : ReadButton(e, &Input::NamedButtonHeld);
}

bool InputController_KeyName::GetButtonDown(KeyEnums e) const {
    return CompoundKeyEnums(e) ? GetCompoundButtonDown(e) : ReadButton(e, &Input::NamedButtonWentDown);
}

bool InputController_KeyName::GetButtonUp(KeyEnums e) const {
    return CompoundKeyEnums(e) ? GetCompoundButtonUp(e) : ReadButton(e, &Input::NamedButtonWentUp);
}

float InputController_KeyName::GetAxis(AxisEnums e) const {
    const char* name = m_canReadByName ? AxisName(e) : nullptr;
    return name ? Input::Get().Axis(name) : 0;
}

}  // namespace Telvo::APPFramework::InputSDK
