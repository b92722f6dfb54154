#include "engine/physics/PhysicsWorld.h"

#include <cmath>
#include <vector>

#include "engine/base/Log.h"
#include "engine/scene/Moves.h"

namespace engine {

namespace {

// Still things needn't be compared with each other.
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
    Moves::TellPhysics(collider.Transform());
    body.scale = collider.Transform().WorldScale();
    if (std::isfinite(body.scale.SquaredLength())) body.shape = collider.MakeShape(body.scale);
    if (!body.shape) return;
    if (!Place(collider)) {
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

void PhysicsWorld::Renew(Collider& collider) {
    if (!collider.m_body->enabled) return;
    Remove(collider);
    Add(collider);
}

void PhysicsWorld::Follow(Collider& collider) {
    Collider::Body& body = *collider.m_body;
    if (body.shape && collider.Transform().WorldScale() == body.scale && Place(collider))
        m_world.updateSingleAabb(&body.object);
    else
        Renew(collider);
}

bool PhysicsWorld::Place(Collider& collider) {
    Collider::Body& body = *collider.m_body;
    const Transform& transform = collider.Transform();
    const Quaternion turn = transform.Rotation();
    const Vector3 middle = transform.WorldMatrix().Position() + turn * body.shape->center;
    // One box without a place would spoil Bullet's search for all others.
    if (!std::isfinite(middle.SquaredLength() + Dot(turn, turn))) return false;
    body.object.setWorldTransform(
        btTransform(btQuaternion(turn.x, turn.y, turn.z, turn.w), ToBullet(middle)));
    return true;
}

btCollisionWorld& PhysicsWorld::Current() {
    std::vector<Ref<Transform>>& moved = Moves::ForPhysics();
    for (size_t i = 0; i < moved.size(); ++i) {
        if (!moved[i]) continue;
        for (Component* component : moved[i]->Owner().Components()) {
            auto* collider = dynamic_cast<Collider*>(component);
            if (collider) Follow(*collider);
        }
        // Reports the next move again, also without a collider that is enabled now.
        moved[i]->WorldMatrix();
    }
    moved.clear();
    return m_world;
}

// --- Contacts

void PhysicsWorld::StepContacts() {
    if (m_bodies == 0 && m_touching.empty()) return;
    m_before.swap(m_touching);
    m_touching.clear();
    FindTouching(m_touching);
    const std::set<Pair> now = m_touching, before = m_before;
    for (const Pair& pair : before) {
        if (!now.contains(pair)) Tell(pair, Phase::Exit);
    }
    for (const Pair& pair : now) Tell(pair, before.contains(pair) ? Phase::Stay : Phase::Enter);
}

void PhysicsWorld::FindTouching(std::set<Pair>& touching) {
    Current().performDiscreteCollisionDetection();
    for (int i = 0; i < m_dispatcher.getNumManifolds(); ++i) {
        const btPersistentManifold& manifold = *m_dispatcher.getManifoldByIndexInternal(i);
        for (int k = 0; k < manifold.getNumContacts(); ++k) {
            if (manifold.getContactPoint(k).getDistance() > 0) continue;
            Ref<Collider> a = &Of(*manifold.getBody0()), b = &Of(*manifold.getBody1());
            if (b < a) std::swap(a, b);
            touching.emplace(a, b);
            break;
        }
    }
}

void PhysicsWorld::Tell(const Pair& pair, Phase phase) {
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
            Guarded("Contact event",
                    [&] { (dynamic_cast<ContactListener*>(component.Get())->*event)(*other); });
        }
    };
    tell(pair.first, pair.second);
    tell(pair.second, pair.first);
}

}  // namespace engine
