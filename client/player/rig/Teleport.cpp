#include "client/player/rig/Teleport.h"

#include <algorithm>

using engine::Vector3;

void Teleport::disabledAll(bool value) {
    for (Teleport* other : Owner().GetComponents<Teleport>()) other->SetDisabled(value);
}

// --- Hovering hands

namespace {

/// How many of `count` hands a limit lets in.
size_t Entered(int32_t limit, size_t count) {
    return limit < 0 ? count : std::min(count, static_cast<size_t>(limit));
}

}  // namespace

void Teleport::HoverEnter(GazeType type) {
    if (std::find(HoveringHands.begin(), HoveringHands.end(), type) != HoveringHands.end()) return;
    HoveringHands.push_back(type);
    if (Entered(m_HandLimit, HoveringHands.size()) == HoveringHands.size()) OnHoverEnter(type);
}

void Teleport::HoverExit(GazeType type) {
    const auto found = std::find(HoveringHands.begin(), HoveringHands.end(), type);
    if (found == HoveringHands.end()) return;
    const size_t entered = Entered(m_HandLimit, HoveringHands.size());
    const bool wasEntered = static_cast<size_t>(found - HoveringHands.begin()) < entered;
    HoveringHands.erase(found);
    if (!wasEntered) return;
    // The first one that waited takes the place.
    const GazeType next = entered <= HoveringHands.size() ? HoveringHands[entered - 1] : GazeType::None;
    OnHoverExit(type);
    if (next != GazeType::None) OnHoverEnter(next);
}

void Teleport::HoverStay(GazeType type) {
    const auto end =
        HoveringHands.begin() + static_cast<ptrdiff_t>(Entered(m_HandLimit, HoveringHands.size()));
    if (std::find(HoveringHands.begin(), end, type) != end) OnHoverStay(type);
}

void Teleport::SetHandLimit(int32_t value) {
    const std::vector<GazeType> hands = HoveringHands;
    const size_t before = Entered(m_HandLimit, hands.size()), after = Entered(value, hands.size());
    for (size_t i = before; i > after; --i) OnHoverExit(hands[i - 1]);
    for (size_t i = before; i < after; ++i) OnHoverEnter(hands[i]);
    m_HandLimit = value;
}

void Teleport::OnHoverEnter(GazeType type) {
    if (mCurHoverType == GazeType::None) OnHoverEnter();
    mCurHoverType = mCurHoverType | type;
}

void Teleport::OnHoverExit(GazeType type) {
    if (!Shares(mCurHoverType, type)) return;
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
    // One pointer leads: the view's middle always, else the left hand before the right one.
    const bool left = Shares(mCurGazeType, GazeType::LeftHand);
    const bool right = Shares(mCurGazeType, GazeType::RightHand);
    const bool leads =
        Shares(mCurGazeType, GazeType::Reticle) || (left ? !right || type == GazeType::LeftHand : right);
    if (!leads) return !disabled;
    m_intersectionPosition = intersectionPosition;
    return OnGazeStay(intersectionPosition) && !disabled;
}

void Teleport::OnGazeExit(GazeType type) {
    if (!Shares(mCurGazeType, type)) return;
    mCurGazeType = mCurGazeType & ~type;
    if (mCurGazeType == GazeType::None) OnGazeExit();
}
