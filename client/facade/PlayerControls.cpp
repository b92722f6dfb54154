#include "client/facade/PlayerControls.h"

namespace Telvo::VR::Vask {

using engine::Vector3;

// --- Walking

NetworkAvatar* PlayerJoystickController::NetAvatar() const {
    const auto avatar = impl ? impl->NetAvatar() : nullptr;
    if (!avatar) return nullptr;
    return avatar->Owner().GetComponentBelow<NetworkAvatar>(/*withInactive=*/true).Get();
}

void PlayerJoystickController::SetNetAvatar(NetworkAvatar* value) {
    if (!impl) return;
    if (!value) {
        impl->SetNetAvatar(nullptr);
        return;
    }

    // `value` is the avatar's component for scripts, but `impl` needs the client's own.
    const auto avatar = value->Owner().GetComponentBelow<NetworkAvatar::CoreAvatar>(/*withInactive=*/true);
    impl->SetNetAvatar(avatar.Get());
}

void PlayerJoystickController::SetPlayerTrans(engine::Transform* value) {
    if (impl) impl->SetPlayerTrans(value);
}
void PlayerJoystickController::SetMoveElevatorOnly() {
    if (impl) impl->SetMoveElevatorOnly();
}
void PlayerJoystickController::SetMoveAll() {
    if (impl) impl->SetMoveAll();
}
void PlayerJoystickController::CheckPlayerSwitchStop() {
    if (impl) impl->CheckPlayerSwitchStop();
}
void PlayerJoystickController::FixPlayerPosition() {
    if (impl) impl->FixPlayerPosition();
}
void PlayerJoystickController::SetPlayerTransform(Vector3 position, const engine::Quaternion& rotation) {
    if (impl) impl->SetPlayerTransform(position, rotation);
}
bool PlayerJoystickController::IsContainOperationSet(UserInteractionOperationSet opt) const {
    return impl && impl->IsContainOperationSet(static_cast<Core::UserInteractionOperationSet>(opt));
}
void PlayerJoystickController::SetPlayerMoveAndRotateState(bool moveState, bool lookState) {
    if (impl) impl->SetPlayerMoveAndRotateState(moveState, lookState);
}

// --- Camera

void PlayerThirdCamera::OnFrame() {
    if (!impl) return;

    // Scripts turn the camera by setting `_rotationX` and `_rotationY`. Apply each new value only once: in
    // every frame, it would undo the turns that the user makes.
    if (_rotationX != m_lastPitch) {
        m_lastPitch = _rotationX;
        impl->rotationX = m_lastPitch;
    }
    if (_rotationY != m_lastYaw) {
        m_lastYaw = _rotationY;
        impl->rotationY = m_lastYaw;
    }
}

float PlayerThirdCamera::MIN_PLAYERTHIRDCAMERA_DISTANCE() const {
    return impl ? impl->MIN_PLAYERTHIRDCAMERA_DISTANCE() : 0;
}
void PlayerThirdCamera::SetMIN_PLAYERTHIRDCAMERA_DISTANCE(float value) {
    if (impl) impl->SetMIN_PLAYERTHIRDCAMERA_DISTANCE(value);
}
float PlayerThirdCamera::MAX_PLAYERTHIRDCAMERA_DISTANCE() const {
    return impl ? impl->MAX_PLAYERTHIRDCAMERA_DISTANCE() : 0;
}
void PlayerThirdCamera::SetMAX_PLAYERTHIRDCAMERA_DISTANCE(float value) {
    if (impl) impl->SetMAX_PLAYERTHIRDCAMERA_DISTANCE(value);
}
void PlayerThirdCamera::SetDistance(float value) {
    if (impl) impl->SetDistance(value);
}
void PlayerThirdCamera::SetRotationXMinLimit(float value) {
    if (impl) impl->SetRotationXMinLimit(value);
}
void PlayerThirdCamera::SetTargetOffsets(Vector3 newCamOffset) {
    if (impl) impl->SetTargetOffsets(newCamOffset);
}
void PlayerThirdCamera::ResetPerspective() {
    if (impl) impl->ResetPerspective();
}

// --- Navigation

float PlayerNaviController::GetDistToDst(Vector3, Vector3, std::vector<Vector3>& path) {
    path.clear();
    return 0;
}

bool PlayerNaviController::SampleCanArrivePos(Vector3, Vector3, float, Vector3& oPos) const {
    oPos = {};
    return false;
}

}  // namespace Telvo::VR::Vask
