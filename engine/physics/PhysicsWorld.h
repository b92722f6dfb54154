#pragma once

#include <BulletCollision/btBulletCollisionCommon.h>

#include <memory>
#include <set>
#include <vector>

#include "engine/physics/Physics.h"

namespace engine {

inline btVector3 ToBullet(Vector3 v) { return {v.x, v.y, v.z}; }
inline Vector3 FromBullet(const btVector3& v) { return {v.x(), v.y(), v.z()}; }

/// A Bullet shape, the triangles that it refers to, and its centre relative to the object.
struct Collider::Shape {
    std::unique_ptr<btStridingMeshInterface> triangles;
    std::unique_ptr<btCollisionShape> shape;
    Vector3 center;
};

struct Collider::Body {
    btCollisionObject object;
    std::unique_ptr<Shape> shape;
    /// The object's scale for which the shape was made.
    Vector3 scale;
    /// 1 for the collider that was enabled first, 2 for the next one, and so on. 0 if it never had a shape.
    uint32_t order = 0;
    /// Whether the collider belongs to a Rigidbody.
    bool moving = false;
    /// Whether the collider is enabled. An enabled collider can still have no shape.
    bool enabled = false;
};

/// Keeps all enabled colliders in a Bullet world. Only for the engine itself; other code uses the queries in
/// Physics.h.
///
/// Colliders that have moved are updated only when the next query needs them.
class PhysicsWorld {
public:
    static PhysicsWorld& Get();

    /// Adds a collider that was enabled. If it has no valid shape or position, it stays out of the Bullet
    /// world, but counts as enabled.
    void Add(Collider& collider);
    /// Removes a collider that was disabled.
    void Remove(Collider& collider);
    /// Updates a collider whose shape or Rigidbody has changed.
    void Rebuild(Collider& collider);

    /// Updates all colliders that have moved, and returns the Bullet world.
    btCollisionWorld& UpdatedWorld();
    static Collider& ColliderOf(const btCollisionObject& object) {
        return *static_cast<Collider*>(object.getUserPointer());
    }
    static uint32_t OrderOf(const Collider& collider) { return collider.m_body->order; }
    static const btCollisionObject& BulletObjectOf(const Collider& collider) {
        return collider.m_body->object;
    }

    /// Raises an event for each pair of colliders that touch or have just separated. Called after each fixed
    /// step.
    void UpdateContacts();
    void ChangeBodyCount(int change) { m_rigidbodyCount += change; }

private:
    PhysicsWorld();

    using Pair = std::pair<Ref<Collider>, Ref<Collider>>;
    enum class Phase { Enter, Stay, Exit };

    void UpdateMoved(Collider& collider);
    bool UpdatePosition(Collider& collider);
    void FindTouching(std::set<Pair>& touching);
    static void RaiseEvents(const Pair& pair, Phase phase);
    static void NotifyListeners(const Ref<Collider>& collider, const Ref<Collider>& other, Phase phase);
    static void CallListener(ContactListener& listener, Collider& other, bool isTrigger, Phase phase);

    btDefaultCollisionConfiguration m_configuration;
    btCollisionDispatcher m_dispatcher{&m_configuration};
    btDbvtBroadphase m_broadphase;
    btCollisionWorld m_world{&m_dispatcher, &m_broadphase, &m_configuration};
    /// Number of colliders that have ever been added.
    uint32_t m_addedCount = 0;
    /// Number of enabled Rigidbody components.
    int m_rigidbodyCount = 0;
    /// The pairs that touch now, and those that touched after the fixed step before.
    std::set<Pair> m_touching, m_touchedBefore;
};

}  // namespace engine
