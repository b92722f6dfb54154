#include "engine/physics/PhysicsWorld.h"

#include <cmath>
#include <vector>

#include "engine/base/Log.h"
#include "engine/scene/MoveTracker.h"

namespace engine {

namespace {

// Bullet's collision groups. Colliders that don't move aren't tested against each other.
constexpr int StillGroup = 1, MovingGroup = 2;

}  // namespace

PhysicsWorld& PhysicsWorld::Get() {
    static PhysicsWorld& world = *[] {
        auto* made = new PhysicsWorld;
        made->m_world.setForceUpdateAllAabbs(false);
        return made;
    }();
    return world;
}

void PhysicsWorld::Add(Collider& collider) {
    Collider::Body& body = *collider.m_body;
    body.enabled = true;
    MoveTracker::TrackForPhysics(collider.Transform());
    body.scale = collider.Transform().WorldScale();
    if (std::isfinite(body.scale.SquaredLength())) body.shape = collider.MakeShape(body.scale);
    if (!body.shape) return;
    if (!UpdatePosition(collider)) {
        body.shape = nullptr;
        return;
    }
    if (!body.order) body.order = ++m_added;
    body.moving = collider.Owner().GetComponentAbove<Rigidbody>() != nullptr;
    body.object.setCollisionShape(body.shape->shape.get());
    body.object.setUserPointer(&collider);
    body.object.setCollisionFlags(body.moving ? btCollisionObject::CF_KINEMATIC_OBJECT
                                              : btCollisionObject::CF_STATIC_OBJECT);
    body.object.forceActivationState(body.moving ? DISABLE_DEACTIVATION : ISLAND_SLEEPING);
    m_world.addCollisionObject(&body.object, body.moving ? MovingGroup : StillGroup,
                               body.moving ? StillGroup | MovingGroup : MovingGroup);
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

void PhysicsWorld::UpdateMoved(Collider& collider) {
    Collider::Body& body = *collider.m_body;
    if (body.shape && collider.Transform().WorldScale() == body.scale && UpdatePosition(collider))
        m_world.updateSingleAabb(&body.object);
    else
        Rebuild(collider);
}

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
    if (m_bodies == 0 && m_touching.empty()) return;
    m_before.swap(m_touching);
    m_touching.clear();
    FindTouching(m_touching);
    const std::set<Pair> now = m_touching, before = m_before;
    for (const Pair& pair : before) {
        if (!now.contains(pair)) RaiseEvents(pair, Phase::Exit);
    }
    for (const Pair& pair : now) RaiseEvents(pair, before.contains(pair) ? Phase::Stay : Phase::Enter);
}

void PhysicsWorld::FindTouching(std::set<Pair>& touching) {
    UpdatedWorld().performDiscreteCollisionDetection();
    for (int i = 0; i < m_dispatcher.getNumManifolds(); ++i) {
        const btPersistentManifold& manifold = *m_dispatcher.getManifoldByIndexInternal(i);
        for (int k = 0; k < manifold.getNumContacts(); ++k) {
            if (manifold.getContactPoint(k).getDistance() > 0) continue;
            Ref<Collider> a = &ColliderOf(*manifold.getBody0()), b = &ColliderOf(*manifold.getBody1());
            if (b < a) std::swap(a, b);
            touching.emplace(a, b);
            break;
        }
    }
}

void PhysicsWorld::RaiseEvents(const Pair& pair, Phase phase) {
    const auto tell = [&](const Ref<Collider>& to, const Ref<Collider>& other) {
        if (!to || !other) return;
        std::vector<Ref<Component>> listeners;
        const auto add = [&](SceneObject& object) {
            for (Component* component : object.Components()) {
                if (dynamic_cast<ContactListener*>(component)) listeners.emplace_back(component);
            }
        };
        add(to->Owner());
        const auto body = to->Owner().GetComponentAbove<Rigidbody>();
        if (body && &body->Owner() != &to->Owner()) add(body->Owner());
        using Event = void (ContactListener::*)(Collider&);
        static constexpr Event Triggers[] = {&ContactListener::OnTriggerEnter,
                                             &ContactListener::OnTriggerStay,
                                             &ContactListener::OnTriggerExit};
        static constexpr Event Contacts[] = {&ContactListener::OnContactEnter,
                                             &ContactListener::OnContactStay,
                                             &ContactListener::OnContactExit};
        const bool trigger = to->IsTrigger() || other->IsTrigger();
        const Event event = (trigger ? Triggers : Contacts)[static_cast<size_t>(phase)];
        for (const Ref<Component>& component : listeners) {
            if (!component || !other) continue;
            CatchAndLog("Contact event",
                        [&] { (dynamic_cast<ContactListener*>(component.Get())->*event)(*other); });
        }
    };
    tell(pair.first, pair.second);
    tell(pair.second, pair.first);
}

}  // namespace engine
