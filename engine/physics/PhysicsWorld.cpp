#include "engine/physics/PhysicsWorld.h"

#include <cmath>
#include <vector>

#include "engine/base/Log.h"
#include "engine/scene/MoveTracker.h"

namespace engine {

namespace {

// Bullet's collision groups.
constexpr int StillGroup = 1, MovingGroup = 2;

}  // namespace

PhysicsWorld::PhysicsWorld() {
    // Bullet needn't update all bounding boxes before each search, because UpdateMoved() updates those of the
    // colliders that have moved.
    m_world.setForceUpdateAllAabbs(false);
}

PhysicsWorld& PhysicsWorld::Get() {
    static PhysicsWorld& world = *new PhysicsWorld;
    return world;
}

void PhysicsWorld::Add(Collider& collider) {
    Collider::Body& body = *collider.m_body;
    body.enabled = true;
    // From now on, UpdatedWorld() learns of its moves.
    MoveTracker::TrackForPhysics(collider.Transform());

    body.scale = collider.Transform().WorldScale();
    const bool hasValidScale = std::isfinite(body.scale.SquaredLength());
    if (hasValidScale) body.shape = collider.MakeShape(body.scale);
    if (!body.shape) return;
    const bool hasValidPosition = UpdatePosition(collider);
    if (!hasValidPosition) {
        body.shape = nullptr;
        return;
    }

    // OverlapBox() sorts colliders by this number. They keep it when they are disabled and enabled again.
    if (body.order == 0) {
        ++m_addedCount;
        body.order = m_addedCount;
    }

    // Only colliders that belong to a Rigidbody count as moving.
    body.moving = collider.Owner().GetComponentAbove<Rigidbody>() != nullptr;
    body.object.setCollisionShape(body.shape->shape.get());
    body.object.setUserPointer(&collider);
    body.object.setCollisionFlags(body.moving ? btCollisionObject::CF_KINEMATIC_OBJECT
                                              : btCollisionObject::CF_STATIC_OBJECT);
    // Bullet skips pairs of which neither collider is active, so those that move must never fall asleep.
    body.object.forceActivationState(body.moving ? DISABLE_DEACTIVATION : ISLAND_SLEEPING);

    // Colliders that don't move aren't tested against each other.
    const int group = body.moving ? MovingGroup : StillGroup;
    const int testedGroups = body.moving ? StillGroup | MovingGroup : MovingGroup;
    m_world.addCollisionObject(&body.object, group, testedGroups);
}

void PhysicsWorld::Remove(Collider& collider) {
    Collider::Body& body = *collider.m_body;
    body.enabled = false;
    if (!body.shape) return;
    m_world.removeCollisionObject(&body.object);
    body.shape = nullptr;
}

void PhysicsWorld::Rebuild(Collider& collider) {
    if (!collider.m_body->enabled) return;
    Remove(collider);
    Add(collider);
}

/// Updates a collider whose object has moved.
void PhysicsWorld::UpdateMoved(Collider& collider) {
    Collider::Body& body = *collider.m_body;
    // The shape can stay if only position or rotation have changed.
    const bool canKeepShape = body.shape && collider.Transform().WorldScale() == body.scale;
    if (canKeepShape && UpdatePosition(collider))
        m_world.updateSingleAabb(&body.object);
    else
        Rebuild(collider);
}

/// Updates the position of the collider in the Bullet world. Returns false if the position isn't finite.
bool PhysicsWorld::UpdatePosition(Collider& collider) {
    Collider::Body& body = *collider.m_body;
    const Transform& transform = collider.Transform();
    const Quaternion rotation = transform.Rotation();
    const Vector3 middle = transform.WorldMatrix().Position() + rotation * body.shape->center;
    // Reject infinite and NaN positions: a single collider with such a position would break Bullet's queries
    // for all others.
    if (!std::isfinite(middle.SquaredLength() + Dot(rotation, rotation))) return false;
    body.object.setWorldTransform(
        btTransform(btQuaternion(rotation.x, rotation.y, rotation.z, rotation.w), ToBullet(middle)));
    return true;
}

btCollisionWorld& PhysicsWorld::UpdatedWorld() {
    std::vector<Ref<Transform>>& moved = MoveTracker::MovedForPhysics();
    for (size_t i = 0; i < moved.size(); ++i) {
        if (!moved[i]) continue;
        for (Component* component : moved[i]->Owner().Components()) {
            auto* collider = dynamic_cast<Collider*>(component);
            if (collider) UpdateMoved(*collider);
        }
        // Read the matrix, because MoveTracker reports the transform's next move only after that.
        // UpdateMoved() hasn't read it if the collider is disabled.
        moved[i]->WorldMatrix();
    }
    moved.clear();
    return m_world;
}

// --- Contacts

void PhysicsWorld::UpdateContacts() {
    // Without a Rigidbody, no colliders begin to touch. Those that touched until now still get an exit event.
    if (m_rigidbodyCount == 0 && m_touching.empty()) return;

    m_touchedBefore.swap(m_touching);
    m_touching.clear();
    FindTouching(m_touching);

    // Copies stay valid even if a listener causes another call of this function.
    const std::set<Pair> now = m_touching, before = m_touchedBefore;
    for (const Pair& pair : before) {
        if (!now.contains(pair)) RaiseEvents(pair, Phase::Exit);
    }
    for (const Pair& pair : now) RaiseEvents(pair, before.contains(pair) ? Phase::Stay : Phase::Enter);
}

/// Adds all pairs of colliders that touch to `touching`.
void PhysicsWorld::FindTouching(std::set<Pair>& touching) {
    UpdatedWorld().performDiscreteCollisionDetection();
    for (int i = 0; i < m_dispatcher.getNumManifolds(); ++i) {
        const btPersistentManifold& manifold = *m_dispatcher.getManifoldByIndexInternal(i);
        for (int k = 0; k < manifold.getNumContacts(); ++k) {
            // Bullet also reports points that are close, but don't touch yet.
            const bool isOnlyClose = manifold.getContactPoint(k).getDistance() > 0;
            if (isOnlyClose) continue;

            // Put the two in a fixed order, because UpdateContacts() compares the pairs of two steps.
            Ref<Collider> a = &ColliderOf(*manifold.getBody0()), b = &ColliderOf(*manifold.getBody1());
            if (b < a) std::swap(a, b);
            touching.emplace(a, b);
            break;
        }
    }
}

/// Raises the events of both colliders.
void PhysicsWorld::RaiseEvents(const Pair& pair, Phase phase) {
    NotifyListeners(pair.first, pair.second, phase);
    NotifyListeners(pair.second, pair.first, phase);
}

namespace {

void AddListenersOn(const SceneObject& object, std::vector<Ref<Component>>& listeners) {
    for (Component* component : object.Components()) {
        if (dynamic_cast<ContactListener*>(component)) listeners.emplace_back(component);
    }
}

}  // namespace

/// Tells the listeners of one collider that another one touches it or has separated from it. The listeners
/// are on the collider's own object and on that of its Rigidbody.
void PhysicsWorld::NotifyListeners(const Ref<Collider>& collider, const Ref<Collider>& other, Phase phase) {
    // A listener that was called before may have destroyed one of the colliders.
    if (!collider || !other) return;

    std::vector<Ref<Component>> listeners;
    AddListenersOn(collider->Owner(), listeners);
    const auto body = collider->Owner().GetComponentAbove<Rigidbody>();
    const bool isBodyAbove = body && &body->Owner() != &collider->Owner();
    if (isBodyAbove) AddListenersOn(body->Owner(), listeners);

    const bool isTrigger = collider->IsTrigger() || other->IsTrigger();
    for (const Ref<Component>& component : listeners) {
        // Each listener may destroy the following ones, or the other collider.
        if (!component || !other) continue;
        CatchAndLog("Contact event", [&] {
            CallListener(*dynamic_cast<ContactListener*>(component.Get()), *other, isTrigger, phase);
        });
    }
}

void PhysicsWorld::CallListener(ContactListener& listener, Collider& other, bool isTrigger, Phase phase) {
    switch (phase) {
        case Phase::Enter:
            if (isTrigger)
                listener.OnTriggerEnter(other);
            else
                listener.OnContactEnter(other);
            break;
        case Phase::Stay:
            if (isTrigger)
                listener.OnTriggerStay(other);
            else
                listener.OnContactStay(other);
            break;
        case Phase::Exit:
            if (isTrigger)
                listener.OnTriggerExit(other);
            else
                listener.OnContactExit(other);
            break;
    }
}

}  // namespace engine
