#pragma once

#include <boost/container/small_vector.hpp>
#include <vector>

#include "engine/base/Log.h"
#include "engine/scene/SceneObject.h"

/// Something in the world that pointers and hands can act on: the base of all that reacts to them.
///
/// Pointers gaze at it and pull their trigger over it; hands hover over it and hold it. Every call says whose
/// pointer it is, so that several may act on one object at once. A subclass that reacts once for the object,
/// whoever points, overrides the handlers without a source; one that tells sources apart overrides the
/// others and calls the base. Both kinds share names: re-export what an override hides.
///
///     class Bell : public Teleport {
///     public:
///         using Teleport::OnHoverEnter;
///         void OnHoverEnter() override { Ring(); }
///     };
class Teleport : public engine::Component {
public:
    /// Whose pointer; a set of them has several bits.
    enum class GazeType : int32_t {
        None = 0,
        /// The middle of the view.
        Reticle = 1,
        LeftHand = 2,
        RightHand = 4,
        /// The middle of the view, which clicks by staying on a thing.
        ReticleCountDown = 8,
        LeftHandGesture = 16,
        RightHandGesture = 32,
        Mouse = 64,
        Touch = 128
    };
    BOOST_DESCRIBE_NESTED_ENUM(GazeType, None, Reticle, LeftHand, RightHand, ReticleCountDown,
                               LeftHandGesture, RightHandGesture, Mouse, Touch)

    /// While set, pointers pass it by.
    bool disabled = false;
    /// How many hovering hands may be entered at once; negative means all.
    int32_t m_HandLimit = -1;
    /// Where a pointer last met it.
    engine::Vector3 m_intersectionPosition;
    /// In the order in which they came; the first m_HandLimit of them are entered.
    std::vector<GazeType> HoveringHands;
    /// Who points at it, and whose hand is entered.
    GazeType mCurGazeType = GazeType::None, mCurHoverType = GazeType::None;

    virtual bool Disabled() const { return disabled; }
    virtual void SetDisabled(bool value) { disabled = value; }
    /// Of all interactables on the same object.
    void disabledAll(bool value);

    // --- Triggers

    virtual void OnTriggerDown(GazeType) {}
    virtual void OnTriggerUp(GazeType) {}
    virtual void OnTriggerClick(GazeType) {}
    virtual void OnBeginDrag(GazeType) {}
    virtual void OnDrag(GazeType) {}
    virtual void OnEndDrag(GazeType) {}

    // --- Hovering hands, as many as the limit lets in

    virtual void HoverEnter(GazeType type);
    virtual void HoverExit(GazeType type);
    virtual void HoverStay(GazeType type);
    int32_t HandLimit() const { return m_HandLimit; }
    /// Lets hands in or puts them out at once.
    void SetHandLimit(int32_t value);

    // --- Gaze. The answers say whether it took notice.

    /// The first pointer came.
    virtual bool OnGazeEnter() { return !disabled; }
    virtual bool OnGazeStay(engine::Vector3 intersectionPosition);
    /// The last one left.
    virtual void OnGazeExit() {}
    virtual bool OnGazeEnter(GazeType type);
    virtual bool OnGazeStay(GazeType type, engine::Vector3 intersectionPosition);
    virtual void OnGazeExit(GazeType type);

    // --- Hands that are entered, and the hand that holds it

    /// The first hand came.
    virtual void OnHoverEnter() {}
    /// The last one left.
    virtual void OnHoverExit() {}
    virtual void OnHoverEnter(GazeType type);
    virtual void OnHoverStay(GazeType) {}
    virtual void OnHoverExit(GazeType type);
    virtual void OnAttachedToHand(GazeType) {}
    virtual void OnDetachedFromHand(GazeType) {}
    /// In every frame in which that hand holds it on top of others.
    virtual void OnAttachStay(GazeType) {}
    virtual void OnHandFocusAcquired(GazeType) {}
    virtual void OnHandFocusLost(GazeType) {}

    BOOST_DESCRIBE_CLASS(Teleport, (engine::Component), (disabled, m_HandLimit), (), ())
};

constexpr Teleport::GazeType operator|(Teleport::GazeType a, Teleport::GazeType b) {
    return Teleport::GazeType(int32_t(a) | int32_t(b));
}
constexpr Teleport::GazeType operator&(Teleport::GazeType a, Teleport::GazeType b) {
    return Teleport::GazeType(int32_t(a) & int32_t(b));
}
constexpr Teleport::GazeType operator~(Teleport::GazeType a) { return Teleport::GazeType(~int32_t(a)); }
/// Whether the two sets have anything in common.
constexpr bool Shares(Teleport::GazeType a, Teleport::GazeType b) {
    return (a & b) != Teleport::GazeType::None;
}

/// Calls `tell` with every interactable on the object, and answers whether there is any. One that fails is
/// logged, and the others still hear of it.
template <typename Tell>
bool TellInteractables(engine::SceneObject* object, Tell&& tell) {
    if (!object) return false;
    // A handler may add or remove others.
    boost::container::small_vector<engine::Ref<Teleport>, 4> receivers;
    for (engine::Component* component : object->Components()) {
        if (auto* receiver = dynamic_cast<Teleport*>(component)) receivers.emplace_back(receiver);
    }
    for (const engine::Ref<Teleport>& receiver : receivers) {
        if (receiver) engine::Guarded("Interactable", [&] { tell(*receiver); });
    }
    return !receivers.empty();
}
