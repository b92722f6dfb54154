#include "client/player/rig/Teleport.h"

#include <algorithm>

using engine::Vector3;

void Teleport::disabledAll(bool value) {
    for (Teleport* other : Owner().GetComponents<Teleport>()) other->SetDisabled(value);
}

// --- Hovering hands

namespace {

/// Returns how many of `count` hovering hands are accepted. `limit`: maximum; negative means no limit.
size_t AcceptedCount(int32_t limit, size_t count) {
    return limit < 0 ? count : std::min(count, static_cast<size_t>(limit));
}

}  // namespace

void Teleport::HoverEnter(GazeType type) {
    if (std::find(HoveringHands.begin(), HoveringHands.end(), type) != HoveringHands.end()) return;
    HoveringHands.push_back(type);
    const bool isAccepted = AcceptedCount(m_HandLimit, HoveringHands.size()) == HoveringHands.size();
    if (isAccepted) OnHoverEnter(type);
}

void Teleport::HoverExit(GazeType type) {
    const auto found = std::find(HoveringHands.begin(), HoveringHands.end(), type);
    if (found == HoveringHands.end()) return;
    const size_t accepted = AcceptedCount(m_HandLimit, HoveringHands.size());
    const bool wasAccepted = static_cast<size_t>(found - HoveringHands.begin()) < accepted;
    HoveringHands.erase(found);
    // Hands that only waited have caused no event.
    if (!wasAccepted) return;

    // The object can now accept another hand (see `m_HandLimit`). Take the one that has waited longest.
    const bool isHandWaiting = accepted <= HoveringHands.size();
    const GazeType next = isHandWaiting ? HoveringHands[accepted - 1] : GazeType::None;
    OnHoverExit(type);
    if (next != GazeType::None) OnHoverEnter(next);
}

void Teleport::HoverStay(GazeType type) {
    // The accepted hands are the first ones in the list.
    const size_t accepted = AcceptedCount(m_HandLimit, HoveringHands.size());
    const auto end = HoveringHands.begin() + static_cast<ptrdiff_t>(accepted);
    const bool isAccepted = std::find(HoveringHands.begin(), end, type) != end;
    if (isAccepted) OnHoverStay(type);
}

void Teleport::SetHandLimit(int32_t value) {
    const std::vector<GazeType> hands = HoveringHands;
    const size_t oldCount = AcceptedCount(m_HandLimit, hands.size());
    const size_t newCount = AcceptedCount(value, hands.size());
    // Only one of these loops runs: the first for a lower limit, the second for a higher one.
    for (size_t i = oldCount; i > newCount; --i) OnHoverExit(hands[i - 1]);
    for (size_t i = oldCount; i < newCount; ++i) OnHoverEnter(hands[i]);
    m_HandLimit = value;
}

void Teleport::OnHoverEnter(GazeType type) {
    if (mCurHoverType == GazeType::None) OnHoverEnter();
    mCurHoverType = mCurHoverType | type;
}

void Teleport::OnHoverExit(GazeType type) {
    if (!HasAny(mCurHoverType, type)) return;
    mCurHoverType = mCurHoverType & ~type;
    if (mCurHoverType == GazeType::None) OnHoverExit();
}

// --- Gaze

bool Teleport::OnGazeStay(Vector3 intersectionPosition) {
    m_intersectionPosition = intersectionPosition;
    return !disabled;
}

bool Teleport::OnGazeEnter(GazeType type) {
    bool reacts = true;
    const bool isFirstPointer = mCurGazeType == GazeType::None;
    if (isFirstPointer) reacts = OnGazeEnter();
    mCurGazeType = mCurGazeType | type;
    return reacts && !disabled;
}

namespace {

/// Returns whether an object stores where the pointer `type` hits it, while `pointers` gaze at it. If both
/// hands point at the object, but no Reticle does, it stores only the left hand's position.
bool StoresPositionOf(Teleport::GazeType type, Teleport::GazeType pointers) {
    using GazeType = Teleport::GazeType;
    const bool hasReticle = HasAny(pointers, GazeType::Reticle);
    const bool hasLeftHand = HasAny(pointers, GazeType::LeftHand);
    const bool hasRightHand = HasAny(pointers, GazeType::RightHand);
    if (hasReticle) return true;
    if (hasLeftHand && hasRightHand) return type == GazeType::LeftHand;
    return hasLeftHand || hasRightHand;
}

}  // namespace

/// Called in each frame for each pointer on the object. Stores where the pointer hits the object. Returns
/// whether the object reacts to the gaze.
bool Teleport::OnGazeStay(GazeType type, Vector3 intersectionPosition) {
    if (!StoresPositionOf(type, mCurGazeType)) return !disabled;

    // Store it here, too, since subclasses can override the handler without a GazeType.
    m_intersectionPosition = intersectionPosition;
    return OnGazeStay(intersectionPosition) && !disabled;
}

void Teleport::OnGazeExit(GazeType type) {
    if (!HasAny(mCurGazeType, type)) return;
    mCurGazeType = mCurGazeType & ~type;
    if (mCurGazeType == GazeType::None) OnGazeExit();
}
