#pragma once

#include <boost/container/small_vector.hpp>
#include <vector>

#include "engine/base/Log.h"
#include "engine/scene/SceneObject.h"

/// An interactable: base class for components that react when pointers or hands act on their object. In spite
/// of its name, it doesn't teleport the user; MoveTeleport does.
///
/// A pointer that is aimed at the object gazes at it, and can pull its trigger there. A hand that touches the
/// object hovers over it, and can hold it. Several pointers and hands can act on the object at once; the
/// GazeType argument tells which one it is.
///
/// Gaze and hover events have two handlers each. To react only when the first pointer comes and the last one
/// leaves, override the handler without a GazeType. To react to each pointer, override the handler with a
/// GazeType, and call the base class there. Since both have the same name, an override hides the other one,
/// so re-export it with `using`.
///
///     class Bell : public Teleport {
///     public:
///         using Teleport::OnHoverEnter;
///         void OnHoverEnter() override { Ring(); }
///     };
class Teleport : public engine::Component {
public:
    /// Types of pointers and hands. Values can be combined, one bit for each type.
    enum class GazeType : int32_t {
        None = 0,
        /// A gaze through the centre of the view.
        Reticle = 1,
        LeftHand = 2,
        RightHand = 4,
        /// A gaze that clicks an object by staying on it.
        ReticleCountDown = 8,
        LeftHandGesture = 16,
        RightHandGesture = 32,
        Mouse = 64,
        Touch = 128
    };
    BOOST_DESCRIBE_NESTED_ENUM(GazeType, None, Reticle, LeftHand, RightHand, ReticleCountDown,
                               LeftHandGesture, RightHandGesture, Mouse, Touch)

    /// If true, OnGazeEnter() and OnGazeStay() return false. The object still receives all events.
    bool disabled = false;
    /// Maximum number of hands that can hover over the object at once; negative means no limit. Further hands
    /// have to wait until another one leaves.
    int32_t m_HandLimit = -1;
    /// World position at which a hand's pointer or Reticle last hit the object.
    engine::Vector3 m_intersectionPosition;
    /// All hands that hover over the object, in the order in which they came. Hands beyond `m_HandLimit` are
    /// waiting: they cause no hover events.
    std::vector<GazeType> HoveringHands;
    /// `mCurGazeType`: types of the pointers that gaze at the object. `mCurHoverType`: the hands that hover
    /// over it, except those that are waiting because of `m_HandLimit`.
    GazeType mCurGazeType = GazeType::None, mCurHoverType = GazeType::None;

    virtual bool Disabled() const { return disabled; }
    virtual void SetDisabled(bool value) { disabled = value; }
    /// Calls SetDisabled() for all interactables on the same object.
    void disabledAll(bool value);

    // --- Triggers

    virtual void OnTriggerDown(GazeType) {}
    virtual void OnTriggerUp(GazeType) {}
    virtual void OnTriggerClick(GazeType) {}
    virtual void OnBeginDrag(GazeType) {}
    virtual void OnDrag(GazeType) {}
    virtual void OnEndDrag(GazeType) {}

    // --- Called by hovering hands, HoverStay() in each frame. Hands within `m_HandLimit` are passed on to
    // the OnHover functions

    virtual void HoverEnter(GazeType type);
    virtual void HoverExit(GazeType type);
    virtual void HoverStay(GazeType type);
    int32_t HandLimit() const { return m_HandLimit; }
    /// Sets `m_HandLimit`. Calls OnHoverEnter() for waiting hands that the new limit allows, and
    /// OnHoverExit() for hands that it no longer allows.
    void SetHandLimit(int32_t value);

    // --- Gaze. OnGazeEnter() and OnGazeStay() return whether the object reacts to the gaze

    /// Called when the first pointer reaches the object.
    virtual bool OnGazeEnter() { return !disabled; }
    virtual bool OnGazeStay(engine::Vector3 intersectionPosition);
    /// Called when the last pointer has left the object.
    virtual void OnGazeExit() {}
    /// The next three functions are called for each pointer: when it reaches the object, in each frame while
    /// it's on the object, and when it has left.
    virtual bool OnGazeEnter(GazeType type);
    virtual bool OnGazeStay(GazeType type, engine::Vector3 intersectionPosition);
    virtual void OnGazeExit(GazeType type);

    // --- Hands within `m_HandLimit` that hover over the object, and hands that hold it

    /// Called when the first hand starts to hover over the object. Hands beyond `m_HandLimit` don't count.
    virtual void OnHoverEnter() {}
    /// Called when the last hand stops hovering over the object. Hands beyond `m_HandLimit` don't count.
    virtual void OnHoverExit() {}
    virtual void OnHoverEnter(GazeType type);
    virtual void OnHoverStay(GazeType) {}
    virtual void OnHoverExit(GazeType type);
    virtual void OnAttachedToHand(GazeType) {}
    virtual void OnDetachedFromHand(GazeType) {}
    /// Called in each frame while a hand holds the object, unless the hand has grabbed another object since.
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
/// Returns whether `a` and `b` have a type in common.
constexpr bool HasAny(Teleport::GazeType a, Teleport::GazeType b) {
    return (a & b) != Teleport::GazeType::None;
}

/// Calls `notify` for each interactable (Teleport component) on the object. If a call throws, logs the
/// exception and goes on with the next one. Returns whether the object has any interactables.
template <typename Notify>
bool ForEachInteractable(engine::SceneObject* object, Notify&& notify) {
    if (!object) return false;
    // Collect the interactables first, since `notify` may add or remove components.
    boost::container::small_vector<engine::Ref<Teleport>, 4> receivers;
    for (engine::Component* component : object->Components()) {
        if (auto* receiver = dynamic_cast<Teleport*>(component)) receivers.emplace_back(receiver);
    }
    for (const engine::Ref<Teleport>& receiver : receivers) {
        if (receiver) engine::CatchAndLog("Interactable", [&] { notify(*receiver); });
    }
    return !receivers.empty();
}
