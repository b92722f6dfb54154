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
    if (AcceptedCount(m_HandLimit, HoveringHands.size()) == HoveringHands.size()) OnHoverEnter(type);
}

void Teleport::HoverExit(GazeType type) {
    const auto found = std::find(HoveringHands.begin(), HoveringHands.end(), type);
    if (found == HoveringHands.end()) return;
    const size_t entered = AcceptedCount(m_HandLimit, HoveringHands.size());
    const bool wasEntered = static_cast<size_t>(found - HoveringHands.begin()) < entered;
    HoveringHands.erase(found);
    if (!wasEntered) return;
    // The object can now accept another hand (see `m_HandLimit`). Take the one that has waited longest.
    const GazeType next = entered <= HoveringHands.size() ? HoveringHands[entered - 1] : GazeType::None;
    OnHoverExit(type);
    if (next != GazeType::None) OnHoverEnter(next);
}

void Teleport::HoverStay(GazeType type) {
    const auto end =
        HoveringHands.begin() + static_cast<ptrdiff_t>(AcceptedCount(m_HandLimit, HoveringHands.size()));
    if (std::find(HoveringHands.begin(), end, type) != end) OnHoverStay(type);
}

void Teleport::SetHandLimit(int32_t value) {
    const std::vector<GazeType> hands = HoveringHands;
    const size_t before = AcceptedCount(m_HandLimit, hands.size()),
                 after = AcceptedCount(value, hands.size());
    for (size_t i = before; i > after; --i) OnHoverExit(hands[i - 1]);
    for (size_t i = before; i < after; ++i) OnHoverEnter(hands[i]);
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
    const bool noticed = mCurGazeType != GazeType::None || OnGazeEnter();
    mCurGazeType = mCurGazeType | type;
    return noticed && !disabled;
}

bool Teleport::OnGazeStay(GazeType type, Vector3 intersectionPosition) {
    // Store the position if a Reticle or only one hand points at the object. If both hands do, but no
    // Reticle, store only the left hand's position.
    const bool left = HasAny(mCurGazeType, GazeType::LeftHand);
    const bool right = HasAny(mCurGazeType, GazeType::RightHand);
    const bool leads =
        HasAny(mCurGazeType, GazeType::Reticle) || (left ? !right || type == GazeType::LeftHand : right);
    if (!leads) return !disabled;
    m_intersectionPosition = intersectionPosition;
    return OnGazeStay(intersectionPosition) && !disabled;
}

void Teleport::OnGazeExit(GazeType type) {
    if (!HasAny(mCurGazeType, type)) return;
    mCurGazeType = mCurGazeType & ~type;
    if (mCurGazeType == GazeType::None) OnGazeExit();
}
