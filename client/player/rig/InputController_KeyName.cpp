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

Teleport::GazeType SourceOf(TrackedNode node) {
    return node == TrackedNode::LeftHand ? Teleport::GazeType::LeftHand : Teleport::GazeType::RightHand;
}

}  // namespace

// ---- Connected controllers

void InputController_KeyName::OnFrame() {
    UpdateTrackedControllers();
    UpdateOrbixInput();
}

void InputController_KeyName::UpdateTrackedControllers() {
    const std::vector<std::string>& connected = Input::Get().Controllers();
    for (size_t i = 0; i < trackedControllers.size();) {
        if (std::find(connected.begin(), connected.end(), trackedControllers[i].name) != connected.end()) {
            ++i;
            continue;
        }
        const Device lost = std::move(trackedControllers[i]);
        trackedControllers.erase(trackedControllers.begin() + static_cast<ptrdiff_t>(i));
        NotifyHandLost(lost.name, SourceOf(lost.node));
    }
    for (const std::string& name : connected) {
        if (name.empty() || name.find(ControllerName) == std::string::npos) continue;
        const bool left = name.find("Left") != std::string::npos;
        if (!left && name.find("Right") == std::string::npos) continue;
        const TrackedNode node = left ? TrackedNode::LeftHand : TrackedNode::RightHand;
        if (std::none_of(trackedControllers.begin(), trackedControllers.end(),
                         [&](const Device& device) { return device.node == node; }))
            AddDevice(name, node);
    }
}

void InputController_KeyName::AddDevice(const std::string& name, TrackedNode node) {
    engine::Maybe<Hand> hand;
    if (MotionController::IsInstanceValid()) hand = MotionController::Instance()->GetHand(SourceOf(node));
    if (!hand) hand = GetComponent<Hand>();
    if (!hand) return engine::LogError("AddDevice Hand is null :{0}", engine::EnumName(node));
    trackedControllers.push_back({name, node, &hand->Transform()});
    m_named = true;
    NotifyHandDetected(name, SourceOf(node));
}

void InputController_KeyName::OnDestroyed() {
    for (const Device& device : std::exchange(trackedControllers, {}))
        NotifyHandLost(device.name, SourceOf(device.node));
}

void InputController_KeyName::NotifyHandDetected(const std::string& name, GazeType gazeType) {
    InputManager::Instance()->HandDetected(name, gazeType);
}

void InputController_KeyName::NotifyHandLost(const std::string& name, GazeType gazeType) {
    if (InputManager::IsInstanceValid()) InputManager::Instance()->HandLost(name, gazeType);
}

// ---- Poses, buttons and axes

void InputController_KeyName::UpdateOrbixInput() {
    if (freezed) return;
    for (const Device& device : trackedControllers) {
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
    return e >= KeyEnums::SelectLeft && e < KeyEnums::BackLeft ? boost::describe::enum_to_string(e, nullptr)
                                                               : nullptr;
}
const char* AxisName(AxisEnums e) {
    return e >= AxisEnums::SelectPressedValueLeft && e < AxisEnums::KeyCount
               ? boost::describe::enum_to_string(e, nullptr)
               : nullptr;
}

}  // namespace

std::optional<std::string> InputController_KeyName::getKeyEnumName(int e) const {
    const char* name = m_named ? ButtonName(KeyEnums(e)) : nullptr;
    return name ? std::optional<std::string>(name) : std::nullopt;
}

std::optional<std::string> InputController_KeyName::getAxisEnumName(int e) const {
    const char* name = m_named ? AxisName(AxisEnums(e)) : nullptr;
    return name ? std::optional<std::string>(name) : std::nullopt;
}

bool InputController_KeyName::ReadButton(KeyEnums e, bool (Input::*question)(std::string_view) const) const {
    const char* name = m_named ? ButtonName(e) : nullptr;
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
    const char* name = m_named ? AxisName(e) : nullptr;
    return name ? Input::Get().Axis(name) : 0;
}

}  // namespace Telvo::APPFramework::InputSDK
