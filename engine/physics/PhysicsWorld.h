#pragma once

#include <BulletCollision/btBulletCollisionCommon.h>

#include <memory>
#include <set>
#include <vector>

#include "engine/physics/Physics.h"

namespace engine {

inline btVector3 ToBullet(Vector3 v) { return {v.x, v.y, v.z}; }
inline Vector3 FromBullet(const btVector3& v) { return {v.x(), v.y(), v.z()}; }

/// A Bullet shape with what it refers to, and where its middle lies on the object.
struct Collider::Shape {
    std::unique_ptr<btStridingMeshInterface> triangles;
    std::unique_ptr<btCollisionShape> shape;
    Vector3 center;
};

struct Collider::Body {
    btCollisionObject object;
    std::unique_ptr<Shape> shape;
    Vector3 scale;
    uint32_t order = 0;
    bool moving = false;
    /// Also when it has no shape.
    bool enabled = false;
};

/// Bullet's picture of the enabled colliders. The engine's own; see Physics.h for the questions to it.
///
/// Follows moves lazily: a query first brings those up to date that have moved since the last one.
class PhysicsWorld {
public:
    static PhysicsWorld& Get();

    void Add(Collider& collider);
    void Remove(Collider& collider);
    /// Its shape or its rigid body is another one.
    void Renew(Collider& collider);

    /// The world as it stands now.
    btCollisionWorld& Current();
    static Collider& Of(const btCollisionObject& object) {
        return *static_cast<Collider*>(object.getUserPointer());
    }
    static uint32_t OrderOf(const Collider& collider) { return collider.m_body->order; }
    static const btCollisionObject& ObjectOf(const Collider& collider) { return collider.m_body->object; }

    void StepContacts();
    void CountBody(int change) { m_bodies += change; }

private:
    using Pair = std::pair<Ref<Collider>, Ref<Collider>>;
    enum class Phase { Enter, Stay, Exit };

    /// After its object moved.
    void Follow(Collider& collider);
    /// False for one that is nowhere.
    bool Place(Collider& collider);
    void FindTouching(std::set<Pair>& touching);
    static void Tell(const Pair& pair, Phase phase);

    btDefaultCollisionConfiguration m_configuration;
    btCollisionDispatcher m_dispatcher{&m_configuration};
    btDbvtBroadphase m_broadphase;
    btCollisionWorld m_world{&m_dispatcher, &m_broadphase, &m_configuration};
    uint32_t m_added = 0;
    int m_bodies = 0;
    std::set<Pair> m_touching, m_before;
};

}  // namespace engine
