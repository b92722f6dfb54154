#include "client/player/rig/Teleport.h"

#include <algorithm>

using engine::Vector3;

void Teleport::disabledAll(bool value) {
    for (Teleport* other : Owner().GetComponents<Teleport>()) other->SetDisabled(value);
}

// --- Hovering hands

namespace {

/// Returns how many of `count` hovering hands are accepted; the others have to wait. `limit`: maximum;
/// negative means no limit.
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
    // The object hasn't been notified of hands that only waited.
    if (!wasAccepted) return;

    // The accepted hands are the first ones in the list. If a hand was waiting, it has now moved up to the
    // last of their places.
    const size_t lastPlace = accepted - 1;
    const bool hasMovedUp = lastPlace < HoveringHands.size();
    const GazeType next = hasMovedUp ? HoveringHands[lastPlace] : GazeType::None;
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
    // Copy the list, since the event handlers may change it.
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
    // Only the first pointer calls the handler without a GazeType, which may return false.
    bool reacts = true;
    const bool isFirstPointer = mCurGazeType == GazeType::None;
    if (isFirstPointer) reacts = OnGazeEnter();
    mCurGazeType = mCurGazeType | type;
    return reacts && !disabled;
}

namespace {

/// Returns whether the position at which the pointer `type` hits an object counts, while all of `pointers`
/// are on the object. Of two hands, only the left one's counts. Without a hand or a Reticle, none does.
bool DoesPositionCount(Teleport::GazeType type, Teleport::GazeType pointers) {
    using GazeType = Teleport::GazeType;
    const bool hasReticle = HasAny(pointers, GazeType::Reticle);
    const bool hasLeftHand = HasAny(pointers, GazeType::LeftHand);
    const bool hasRightHand = HasAny(pointers, GazeType::RightHand);
    if (hasReticle) return true;
    if (hasLeftHand && hasRightHand) return type == GazeType::LeftHand;
    return hasLeftHand || hasRightHand;
}

}  // namespace

bool Teleport::OnGazeStay(GazeType type, Vector3 intersectionPosition) {
    if (!DoesPositionCount(type, mCurGazeType)) return !disabled;

    // Subclasses can override the next handler without storing the position, so store it here.
    m_intersectionPosition = intersectionPosition;
    return OnGazeStay(intersectionPosition) && !disabled;
}

void Teleport::OnGazeExit(GazeType type) {
    if (!HasAny(mCurGazeType, type)) return;
    mCurGazeType = mCurGazeType & ~type;
    if (mCurGazeType == GazeType::None) OnGazeExit();
}
