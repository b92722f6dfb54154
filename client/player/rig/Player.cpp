#include "client/player/rig/Player.h"

#include <algorithm>

namespace Telvo::APPFramework::InputSDK {

using engine::Dot;
using engine::Maybe;
using engine::Quaternion;
using engine::Vector3;

// ---- Hands

int32_t Player::handCount() const {
    return static_cast<int32_t>(std::count_if(hands.begin(), hands.end(), [](const engine::Ref<Hand>& hand) {
        return hand && hand->Owner().ActiveInHierarchy();
    }));
}

Maybe<Hand> Player::GetHand(int32_t i) const {
    for (const auto& hand : hands) {
        if (hand && hand->Owner().ActiveInHierarchy() && i-- == 0) return hand.Get();
    }
    return nullptr;
}

Maybe<Hand> Player::HandOf(Teleport::GazeType type) const {
    for (const auto& hand : hands) {
        if (hand && hand->gazeType == type && hand->Owner().ActiveInHierarchy()) return hand.Get();
    }
    return nullptr;
}

Maybe<Hand> Player::leftHand() const { return HandOf(Teleport::GazeType::LeftHand); }
Maybe<Hand> Player::rightHand() const { return HandOf(Teleport::GazeType::RightHand); }

// ---- Moves in progress

void Player::Start(int32_t& flag, MoveEventType type) {
    if (flag == 0) _moveEvent.Raise(type);
    ++flag;
}

void Player::Stop(int32_t& flag, MoveEventType type) {
    if (--flag == 0) _moveEvent.Raise(type);
}

void Player::StartTeleport() { Start(teleportingFlag, MoveEventType::StartTeleport); }
void Player::StopTeleport() { Stop(teleportingFlag, MoveEventType::StopTeleport); }
void Player::StartRotate() { Start(rotatingFlag, MoveEventType::StartRotate); }
void Player::StopRotate() { Stop(rotatingFlag, MoveEventType::StopRotate); }

void Player::AddMoveListener(const MoveListener& action, bool InvokeImmediately) {
    if (!action) return;
    if (InvokeImmediately && IsTeleporting()) action(MoveEventType::StartTeleport);
    if (InvokeImmediately && IsRotating()) action(MoveEventType::StartRotate);
    _moveEvent += action;
}

void Player::RemoveMoveListener(const MoveListener& action, bool InvokeImmediately) {
    if (!action) return;
    _moveEvent -= action;
    if (InvokeImmediately && IsTeleporting()) action(MoveEventType::StopTeleport);
    if (InvokeImmediately && IsRotating()) action(MoveEventType::StopRotate);
}

// ---- Placing the user

namespace {

/// Returns the direction in which the head faces, projected onto the floor. The vector isn't normalised.
Vector3 FacingOf(const Quaternion& head, Vector3 up) {
    const Vector3 sight = head * Vector3::Forward(), facing = engine::ProjectOnPlane(sight, up);
    if (!(facing == Vector3())) return facing;
    // If the head looks straight up, the chin points ahead. If it looks straight down, the top of the head
    // does.
    return head * (Dot(up, sight) > 0 ? -Vector3::Up() : Vector3::Up());
}

}  // namespace

void Player::SetFeetPosition(Vector3 FeetPosition) {
    engine::Transform& root = OriginTransform();
    root.SetPosition(root.Position() + FeetPosition - feetPositionGuess());
}

void Player::SetFeetPositionAndLookDirection(Vector3 FeetPosition, Vector3 LookDirection) {
    engine::Transform& root = OriginTransform();
    const Quaternion before = root.Rotation();
    const Vector3 up = root.Up(), look = engine::ProjectOnPlane(LookDirection, up);
    Quaternion rotation = before;
    if (!(look == Vector3())) {
        rotation = Quaternion::LookRotation(look, up);
        if (const auto head = hmdTransform()) {
            const Vector3 facing = FacingOf(head->Rotation(), up);
            rotation = rotation * Quaternion::LookRotation(facing, up).Inverse() * before;
        }
    }
    const Vector3 feet = rotation * (before.Inverse() * (feetPositionGuess() - root.Position()));
    root.SetPositionAndRotation(FeetPosition - feet, rotation);
}

void Player::SetHeadRotation(const Quaternion& HeadRotation) {
    SetFeetPositionAndLookDirection(feetPositionGuess(), HeadRotation * Vector3::Forward());
}

void Player::SetTransformAsChild(engine::Transform* t) {
    if (!t) return;
    t->Owner().SetParent(
        &(trackingInterliningTransform ? *trackingInterliningTransform : OriginTransform()).Owner());
}

/// Where the head is relative to `trackingInterliningTransform`, the parent of head and hands.
struct Player::HeadPlace {
    /// Horizontal offset from `trackingInterliningTransform` to the head, along this transform's axes.
    Vector3 offset;
    /// Rotation that makes the head face along the forward axis of `trackingInterliningTransform`.
    Quaternion turn;
};

std::optional<Player::HeadPlace> Player::FindHead() const {
    const engine::Transform& root = OriginTransform();
    const auto head = hmdTransform();
    if (!head || head == &root) return std::nullopt;
    const engine::Transform* interlining = trackingInterliningTransform.Get();
    if (!interlining || interlining == &root || interlining == head ||
        !interlining->Owner().IsWithin(root.Owner()) || !head->Owner().IsWithin(interlining->Owner())) {
        engine::LogError("Interlining seted illegal.");
        return std::nullopt;
    }
    const Quaternion into = interlining->Rotation().Inverse();
    const Vector3 position = into * (head->Position() - interlining->Position());
    const Vector3 facing = FacingOf(into * head->Rotation(), Vector3::Up());
    return HeadPlace{position.Horizontal(), Quaternion::LookRotation(facing).Inverse()};
}

void Player::ResetHead() {
    const auto head = FindHead();
    if (!head) return;
    const engine::Transform& root = OriginTransform();
    trackingInterliningTransform->SetPositionAndRotation(
        root.Position() - root.Rotation() * (head->turn * head->offset), root.Rotation() * head->turn);
}

void Player::ResetHeadPosition() {
    const auto head = FindHead();
    if (!head) return;
    engine::Transform& interlining = *trackingInterliningTransform;
    interlining.SetPosition(OriginTransform().Position() - interlining.Rotation() * head->offset);
}

void Player::ResetHeadRotation() {
    if (const auto head = FindHead())
        trackingInterliningTransform->SetRotation(OriginTransform().Rotation() * head->turn);
}

// ---- The list of heads

bool Player::AddHmdTransform(engine::Transform* t) {
    if (!t || std::find(hmdTransforms.begin(), hmdTransforms.end(), t) != hmdTransforms.end()) return false;
    hmdTransforms.emplace_back(t);
    return true;
}

bool Player::RemoveHmdTransform(engine::Transform* t) {
    const auto found = std::find(hmdTransforms.begin(), hmdTransforms.end(), t);
    if (!t || found == hmdTransforms.end()) return false;
    hmdTransforms.erase(found);
    return true;
}

void Player::SetLastHmdActive() {
    const auto last = std::find_if(hmdTransforms.rbegin(), hmdTransforms.rend(),
                                   [](const engine::Ref<engine::Transform>& head) { return bool(head); });
    if (last == hmdTransforms.rend()) return;
    (*last)->Owner().SetActive(true);
    for (auto other = std::next(last); other != hmdTransforms.rend(); ++other) {
        if (*other) (*other)->Owner().SetActive(false);
    }
}

}  // namespace Telvo::APPFramework::InputSDK
