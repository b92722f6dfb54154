#include "client/player/rig/Player.h"

#include <algorithm>

namespace Telvo::APPFramework::InputSDK {

using engine::Dot;
using engine::Maybe;
using engine::Quaternion;
using engine::Vector3;

// ---- Hands

namespace {

bool IsActiveHand(const engine::Ref<Hand>& hand) { return hand && hand->Owner().ActiveInHierarchy(); }

}  // namespace

int32_t Player::handCount() const {
    return static_cast<int32_t>(std::count_if(hands.begin(), hands.end(), IsActiveHand));
}

Maybe<Hand> Player::GetHand(int32_t i) const {
    int32_t index = 0;
    for (const auto& hand : hands) {
        if (!IsActiveHand(hand)) continue;
        if (index == i) return hand.Get();
        ++index;
    }
    return nullptr;
}

/// Returns the left or the right hand, or null while it's inactive.
Maybe<Hand> Player::FindActiveHand(Teleport::GazeType type) const {
    for (const auto& hand : hands) {
        if (hand && hand->gazeType == type && IsActiveHand(hand)) return hand.Get();
    }
    return nullptr;
}

Maybe<Hand> Player::leftHand() const { return FindActiveHand(Teleport::GazeType::LeftHand); }
Maybe<Hand> Player::rightHand() const { return FindActiveHand(Teleport::GazeType::RightHand); }

// ---- Moves in progress

// Moves can overlap. Listeners are notified of the first start and of the last stop.

void Player::Start(int32_t& count, MoveEventType event) {
    if (count == 0) m_moveEvent.Raise(event);
    ++count;
}

void Player::Stop(int32_t& count, MoveEventType event) {
    --count;
    if (count == 0) m_moveEvent.Raise(event);
}

void Player::StartTeleport() { Start(m_teleportsInProgress, MoveEventType::StartTeleport); }
void Player::StopTeleport() { Stop(m_teleportsInProgress, MoveEventType::StopTeleport); }
void Player::StartRotate() { Start(m_turnsInProgress, MoveEventType::StartRotate); }
void Player::StopRotate() { Stop(m_turnsInProgress, MoveEventType::StopRotate); }

void Player::AddMoveListener(const MoveListener& action, bool InvokeImmediately) {
    if (!action) return;
    if (InvokeImmediately && IsTeleporting()) action(MoveEventType::StartTeleport);
    if (InvokeImmediately && IsRotating()) action(MoveEventType::StartRotate);
    m_moveEvent += action;
}

/// Removes a listener. With `InvokeImmediately`, also sends it the stop events that it would miss: one for
/// each kind of move in progress.
void Player::RemoveMoveListener(const MoveListener& action, bool InvokeImmediately) {
    if (!action) return;
    m_moveEvent -= action;
    if (InvokeImmediately && IsTeleporting()) action(MoveEventType::StopTeleport);
    if (InvokeImmediately && IsRotating()) action(MoveEventType::StopRotate);
}

// ---- Placing the user

namespace {

/// Returns the direction in which the head faces, projected onto the floor. The vector isn't normalised.
Vector3 FacingOf(const Quaternion& head, Vector3 up) {
    const Vector3 sight = head * Vector3::Forward();
    const Vector3 facing = engine::ProjectOnPlane(sight, up);
    const bool isVertical = facing == Vector3();
    if (!isVertical) return facing;

    // If the head looks straight up, the chin points ahead. If it looks straight down, the top of the head
    // does.
    const bool looksUp = Dot(up, sight) > 0;
    return head * (looksUp ? -Vector3::Up() : Vector3::Up());
}

/// Returns the rotation that the rig's origin needs so that the user looks in a direction. `head` may be
/// turned relative to the rig, and may be null.
Quaternion RotationTowards(Vector3 direction, const engine::Transform& origin,
                           const engine::Transform* head) {
    const Vector3 up = origin.Up();
    const Vector3 horizontal = engine::ProjectOnPlane(direction, up);
    const bool isVertical = horizontal == Vector3();
    if (isVertical) return origin.Rotation();

    const Quaternion wanted = Quaternion::LookRotation(horizontal, up);
    if (!head) return wanted;
    // Turn the origin by as much as the head has to turn.
    const Quaternion current = Quaternion::LookRotation(FacingOf(head->Rotation(), up), up);
    const Quaternion turn = wanted * current.Inverse();
    return turn * origin.Rotation();
}

}  // namespace

void Player::SetFeetPosition(Vector3 FeetPosition) {
    engine::Transform& root = OriginTransform();
    root.SetPosition(root.Position() + FeetPosition - feetPositionGuess());
}

void Player::SetFeetPositionAndLookDirection(Vector3 FeetPosition, Vector3 LookDirection) {
    engine::Transform& root = OriginTransform();
    const Quaternion oldRotation = root.Rotation();
    const Quaternion newRotation = RotationTowards(LookDirection, root, hmdTransform());

    // The feet turn with the rig. Place the rig so that they are at `FeetPosition` after the turn.
    const Vector3 oldFeetOffset = feetPositionGuess() - root.Position();
    const Vector3 newFeetOffset = newRotation * (oldRotation.Inverse() * oldFeetOffset);
    root.SetPositionAndRotation(FeetPosition - newFeetOffset, newRotation);
}

void Player::SetHeadRotation(const Quaternion& HeadRotation) {
    SetFeetPositionAndLookDirection(feetPositionGuess(), HeadRotation * Vector3::Forward());
}

void Player::SetTransformAsChild(engine::Transform* t) {
    if (!t) return;
    engine::Transform& parent =
        trackingInterliningTransform ? *trackingInterliningTransform : OriginTransform();
    t->Owner().SetParent(&parent.Owner());
}

/// Where the head is relative to `trackingInterliningTransform`, the parent of head and hands.
struct Player::HeadPose {
    /// Horizontal offset from `trackingInterliningTransform` to the head, along this transform's axes.
    Vector3 offset;
    /// Rotation that makes the head face along the forward axis of `trackingInterliningTransform`.
    Quaternion turnToForward;
};

/// Measures the head's pose relative to the interlining. Returns std::nullopt if there is no head to reset.
/// If the interlining isn't between the rig's origin and the head, logs an error and returns std::nullopt.
std::optional<Player::HeadPose> Player::FindHead() const {
    const engine::Transform& root = OriginTransform();
    const auto head = hmdTransform();
    if (!head || head == &root) return std::nullopt;

    const engine::Transform* interlining = trackingInterliningTransform.Get();
    const bool isBetweenOriginAndHead = interlining && interlining != &root && interlining != head &&
                                        interlining->Owner().IsWithin(root.Owner()) &&
                                        head->Owner().IsWithin(interlining->Owner());
    if (!isBetweenOriginAndHead) {
        engine::LogError("Interlining seted illegal.");
        return std::nullopt;
    }

    // Convert the head's pose to the interlining's axes.
    const Quaternion toLocal = interlining->Rotation().Inverse();
    const Vector3 position = toLocal * (head->Position() - interlining->Position());
    const Vector3 facing = FacingOf(toLocal * head->Rotation(), Vector3::Up());
    return HeadPose{.offset = position.Horizontal(),
                    .turnToForward = Quaternion::LookRotation(facing).Inverse()};
}

void Player::ResetHead() {
    const auto head = FindHead();
    if (!head) return;
    const engine::Transform& root = OriginTransform();
    // The device sets the head's own pose, so turn and move its parent, the interlining.
    const Quaternion newRotation = root.Rotation() * head->turnToForward;
    const Vector3 interliningToHead = root.Rotation() * (head->turnToForward * head->offset);
    trackingInterliningTransform->SetPositionAndRotation(root.Position() - interliningToHead, newRotation);
}

/// Puts the head above the rig's origin, without turning it.
void Player::ResetHeadPosition() {
    const auto head = FindHead();
    if (!head) return;
    // The device sets the head's own position, so move its parent, the interlining.
    engine::Transform& interlining = *trackingInterliningTransform;
    const Vector3 interliningToHead = interlining.Rotation() * head->offset;
    interlining.SetPosition(OriginTransform().Position() - interliningToHead);
}

void Player::ResetHeadRotation() {
    if (const auto head = FindHead())
        trackingInterliningTransform->SetRotation(OriginTransform().Rotation() * head->turnToForward);
}

// ---- The list of heads

bool Player::AddHmdTransform(engine::Transform* t) {
    if (!t) return false;
    const bool isKnown = std::find(hmdTransforms.begin(), hmdTransforms.end(), t) != hmdTransforms.end();
    if (isKnown) return false;
    hmdTransforms.emplace_back(t);
    return true;
}

/// Removes `t` from the objects that can be the user's head. Returns false if it isn't one of them.
bool Player::RemoveHmdTransform(engine::Transform* t) {
    if (!t) return false;
    const auto found = std::find(hmdTransforms.begin(), hmdTransforms.end(), t);
    if (found == hmdTransforms.end()) return false;
    hmdTransforms.erase(found);
    return true;
}

void Player::SetLastHmdActive() {
    // Skip heads that have been destroyed.
    const auto last = std::find_if(hmdTransforms.rbegin(), hmdTransforms.rend(),
                                   [](const engine::Ref<engine::Transform>& head) { return bool(head); });
    if (last == hmdTransforms.rend()) return;

    (*last)->Owner().SetActive(true);
    // The first active head is the user's, so deactivate all others.
    for (auto other = std::next(last); other != hmdTransforms.rend(); ++other) {
        if (*other) (*other)->Owner().SetActive(false);
    }
}

}  // namespace Telvo::APPFramework::InputSDK
