#include "engine/physics/Physics.h"

#include <BulletCollision/NarrowPhaseCollision/btRaycastCallback.h>

#include <algorithm>

#include "engine/physics/PhysicsWorld.h"
#include "engine/render/Mesh.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"

namespace engine {

namespace {

/// Start and end of a ray.
struct Line {
    btVector3 from, to;
    float length;

    /// Ends the line at `maxLength`, or already behind the farthest collider, because positions on a very
    /// long line would be imprecise. `radius`: size of the sphere that moves along the line, if any.
    Line(btCollisionWorld& world, const Ray& ray, float maxLength, float radius = 0)
        : from(ToBullet(ray.origin)) {
        btVector3 low, high;
        world.getBroadphase()->getBroadphaseAabb(low, high);
        // No collider is farther away than the length of this vector.
        const btVector3 farthest = (from - low).absolute() + (from - high).absolute();
        constexpr float Margin = 1;  // so that the line ends behind the colliders, not on their surface
        length = std::min(maxLength, farthest.length() + radius + Margin);
        to = from + ToBullet(ray.direction) * length;
    }
};

/// Returns whether the collider is in one of these layers, which are the bits of `layers`.
bool IsInLayers(const btBroadphaseProxy* proxy, uint32_t layers) {
    const auto* object = static_cast<const btCollisionObject*>(proxy->m_clientObject);
    return layers::Mask(PhysicsWorld::ColliderOf(*object).Owner().Layer()) & layers;
}

/// Returns a normal that Bullet has reported, in world space.
btVector3 WorldNormal(const btCollisionObject& object, const btVector3& normal, bool isInWorldSpace) {
    return isInWorldSpace ? normal : object.getWorldTransform().getBasis() * normal;
}

/// Finds the nearest hit of a ray.
struct NearestHit final : btCollisionWorld::RayResultCallback {
    uint32_t layers;
    btVector3 normal;

    explicit NearestHit(uint32_t layers) : layers(layers) {
        m_flags |= btTriangleRaycastCallback::kF_FilterBackfaces;
    }
    bool needsCollision(btBroadphaseProxy* proxy) const override { return IsInLayers(proxy, layers); }
    /// Called for each hit. Bullet then ignores all hits beyond `m_closestHitFraction`, a share of the ray's
    /// length.
    btScalar addSingleResult(btCollisionWorld::LocalRayResult& result, bool isNormalInWorld) override {
        m_closestHitFraction = result.m_hitFraction;
        m_collisionObject = result.m_collisionObject;
        normal = WorldNormal(*m_collisionObject, result.m_hitNormalLocal, isNormalInWorld);
        return m_closestHitFraction;
    }
};

/// Describes a hit. `distance` is measured from the start of the ray.
RayHit HitOf(const btCollisionObject& object, const Ray& ray, float distance, const btVector3& normal) {
    return {&PhysicsWorld::ColliderOf(object), ray.origin + ray.direction * distance,
            FromBullet(normal).Normalised(), distance};
}

/// Collects the nearest hit of each collider. Writes the hits to an array of the caller, or to a vector,
/// which grows.
class HitList {
public:
    explicit HitList(std::span<RayHit> array) : m_hits(array) {}
    explicit HitList(std::vector<RayHit>& vector) : m_vector(&vector) {}

    /// Adds a hit, unless there is a nearer one of the same collider. Does nothing if the hits go to an array
    /// that is full.
    void Add(const RayHit& hit) {
        for (RayHit& known : m_hits.first(m_count)) {
            if (known.collider != hit.collider) continue;
            if (hit.distance < known.distance) known = hit;
            return;
        }

        const bool isFull = m_count == m_hits.size();
        if (isFull) {
            if (!m_vector) return;  // an array can't grow
            m_vector->resize(std::max<size_t>(8, m_count * 2));
            m_hits = *m_vector;
        }
        m_hits[m_count] = hit;
        ++m_count;
    }
    void Clear() { m_count = 0; }
    size_t Count() const { return m_count; }
    /// Sorts the hits in the vector by distance, and removes its unused elements.
    void Sort() {
        m_vector->resize(m_count);
        std::stable_sort(m_vector->begin(), m_vector->end(),
                         [](const RayHit& a, const RayHit& b) { return a.distance < b.distance; });
    }

private:
    /// The array, or the elements of `m_vector`. The first `m_count` are in use.
    std::span<RayHit> m_hits;
    /// The vector that grows, or null if the hits go to an array.
    std::vector<RayHit>* m_vector = nullptr;
    size_t m_count = 0;
};

/// Collects all hits of a ray.
struct AllRayHits final : btCollisionWorld::RayResultCallback {
    const Ray& ray;
    float length;
    uint32_t layers;
    HitList& hits;

    AllRayHits(const Ray& ray, float length, uint32_t layers, HitList& hits)
        : ray(ray), length(length), layers(layers), hits(hits) {
        m_flags |= btTriangleRaycastCallback::kF_FilterBackfaces;
    }
    bool needsCollision(btBroadphaseProxy* proxy) const override { return IsInLayers(proxy, layers); }
    /// Called for each hit. Bullet then ignores all hits beyond `m_closestHitFraction`, a share of the ray's
    /// length.
    btScalar addSingleResult(btCollisionWorld::LocalRayResult& result, bool isNormalInWorld) override {
        const btCollisionObject& object = *result.m_collisionObject;
        const btVector3 normal = WorldNormal(object, result.m_hitNormalLocal, isNormalInWorld);
        hits.Add(HitOf(object, ray, result.m_hitFraction * length, normal));
        return m_closestHitFraction;  // still 1, so that Bullet ignores no hits
    }
};

/// Tests whether a line hits a box, and reports the hit to `result`. A line that starts in the box doesn't
/// hit it.
///
/// Along each axis, the line is between the box's two sides for a part of its length. It's inside the box
/// where these three parts overlap: from `enter` to `leave`, which are shares of the line's length.
void CastAgainstBox(const Line& line, btCollisionObject& object,
                    btCollisionWorld::RayResultCallback& result) {
    const btTransform& boxToWorld = object.getWorldTransform();
    const btVector3 halfSize =
        static_cast<const btBoxShape*>(object.getCollisionShape())->getHalfExtentsWithMargin();
    // The line in the box's space, in which the box's sides are at right angles to the axes.
    const btVector3 start = boxToWorld.invXform(line.from), path = boxToWorld.invXform(line.to) - start;

    btScalar enter = 0, leave = 1;
    btVector3 normal(0, 0, 0);
    for (int axis = 0; axis < 3; ++axis) {
        const bool isParallel = path[axis] == 0;
        if (isParallel) {
            const bool isBeside = btFabs(start[axis]) > halfSize[axis];
            if (isBeside) return;
            continue;
        }

        const btScalar sign = path[axis] > 0 ? 1 : -1;
        const btScalar axisEnter = (-sign * halfSize[axis] - start[axis]) / path[axis];
        const btScalar axisLeave = (sign * halfSize[axis] - start[axis]) / path[axis];
        leave = std::min(leave, axisLeave);
        if (axisEnter < enter) continue;
        enter = axisEnter;
        normal.setZero();
        normal[axis] = -sign;
    }

    const bool crossesNoSide = normal.isZero();  // because it starts in the box or behind it
    const bool misses = enter > leave;
    const bool isBehindKnownHit = enter > result.m_closestHitFraction;
    if (crossesNoSide || misses || isBehindKnownHit) return;

    btCollisionWorld::LocalRayResult hit(&object, nullptr, boxToWorld.getBasis() * normal, enter);
    result.addSingleResult(hit, /*normalInWorldSpace=*/true);
}

/// Tests whether a line hits one collider, and reports the hit to `result`.
void CastAgainst(const Line& line, btCollisionObject& object, btCollisionWorld::RayResultCallback& result) {
    // Test boxes here and not with Bullet, whose results for boxes are only approximate. Bullet also misses
    // long boxes if the line passes through them near an edge.
    const btCollisionShape& shape = *object.getCollisionShape();
    if (shape.getShapeType() == BOX_SHAPE_PROXYTYPE) {
        CastAgainstBox(line, object, result);
        return;
    }

    const btTransform from(btQuaternion::getIdentity(), line.from), to(btQuaternion::getIdentity(), line.to);
    btCollisionWorld::rayTestSingle(from, to, &object, &shape, object.getWorldTransform(), result);
}

/// Bullet calls process() for each collider whose bounding box the line hits.
struct LineCallback final : btBroadphaseRayCallback {
    const Line& line;
    btCollisionWorld::RayResultCallback& result;

    LineCallback(const Line& line, btCollisionWorld::RayResultCallback& result) : line(line), result(result) {
        // Bullet's rayTest() reads the line's direction and length from these members of the base class.
        const btVector3 direction = (line.to - line.from).normalized();
        for (int axis = 0; axis < 3; ++axis) {
            m_rayDirectionInverse[axis] = direction[axis] == 0 ? BT_LARGE_FLOAT : 1 / direction[axis];
            m_signs[axis] = m_rayDirectionInverse[axis] < 0;
        }
        m_lambda_max = line.length;
    }
    bool process(const btBroadphaseProxy* proxy) override {
        if (result.needsCollision(const_cast<btBroadphaseProxy*>(proxy)))
            CastAgainst(line, *static_cast<btCollisionObject*>(proxy->m_clientObject), result);
        return true;  // Bullet ignores the result
    }
};

/// Reports to `result` where a line hits colliders.
void CastAgainstAll(btCollisionWorld& world, const Line& line, btCollisionWorld::RayResultCallback& result) {
    LineCallback callback(line, result);
    world.getBroadphase()->rayTest(line.from, line.to, callback);
}

/// Collects what a moving shape hits. Ignores colliders that it already touches at its start.
struct SweepHits final : btCollisionWorld::ConvexResultCallback {
    float length;
    uint32_t layers;
    HitList& hits;
    /// The body that moves, if any. Its own colliders are ignored.
    const Rigidbody* movingBody = nullptr;
    bool nearestOnly = false;

    SweepHits(float length, uint32_t layers, HitList& hits) : length(length), layers(layers), hits(hits) {}
    /// Returns whether the moving shape can hit this collider.
    bool needsCollision(btBroadphaseProxy* proxy) const override {
        if (!IsInLayers(proxy, layers)) return false;
        if (!movingBody) return true;
        const auto* object = static_cast<const btCollisionObject*>(proxy->m_clientObject);
        return PhysicsWorld::ColliderOf(*object).Owner().GetComponentAbove<Rigidbody>() != movingBody;
    }
    /// Called for each hit. Bullet then ignores all hits beyond `m_closestHitFraction`, a share of the way.
    /// That stays 1 unless only the nearest hit is wanted.
    btScalar addSingleResult(btCollisionWorld::LocalConvexResult& result, bool isNormalInWorld) override {
        // Like a ray, the shape doesn't hit the colliders in which it starts.
        const bool touchesAtStart = result.m_hitFraction <= 0;
        if (touchesAtStart) return m_closestHitFraction;

        // Bullet reports a new hit only if it's nearer than the last one, so replace the last one.
        if (nearestOnly) hits.Clear();
        const btCollisionObject& object = *result.m_hitCollisionObject;
        const btVector3 normal = WorldNormal(object, result.m_hitNormalLocal, isNormalInWorld);
        hits.Add({.collider = &PhysicsWorld::ColliderOf(object),
                  .point = FromBullet(result.m_hitPointLocal),
                  .normal = FromBullet(normal).Normalised(),
                  .distance = result.m_hitFraction * length});

        if (nearestOnly) m_closestHitFraction = result.m_hitFraction;
        return m_closestHitFraction;
    }
};

}  // namespace

bool Collider::Raycast(const Ray& ray, RayHit& hit, float length) const {
    btCollisionWorld& world = PhysicsWorld::Get().UpdatedWorld();
    const Line line(world, ray, length);
    // Bullet's functions take no constant objects, but don't change them.
    auto& object = const_cast<btCollisionObject&>(PhysicsWorld::BulletObjectOf(*this));
    const bool isInWorld = object.getBroadphaseHandle() != nullptr;
    if (!isInWorld) return false;

    NearestHit nearest(layers::All);
    CastAgainst(line, object, nearest);
    if (!nearest.hasHit()) return false;
    hit = HitOf(object, ray, nearest.m_closestHitFraction * line.length, nearest.normal);
    return true;
}

namespace physics {

bool Raycast(const Ray& ray, RayHit& hit, float length, uint32_t layers) {
    btCollisionWorld& world = PhysicsWorld::Get().UpdatedWorld();
    const Line line(world, ray, length);
    NearestHit nearest(layers);
    CastAgainstAll(world, line, nearest);
    if (!nearest.hasHit()) return false;
    hit = HitOf(*nearest.m_collisionObject, ray, nearest.m_closestHitFraction * line.length, nearest.normal);
    return true;
}

namespace {

/// Adds the nearest hit of each collider on the ray to `hits`.
void CollectHits(const Ray& ray, float length, uint32_t layers, HitList& hits) {
    btCollisionWorld& world = PhysicsWorld::Get().UpdatedWorld();
    const Line line(world, ray, length);
    AllRayHits all(ray, line.length, layers, hits);
    CastAgainstAll(world, line, all);
}

}  // namespace

std::vector<RayHit> RaycastAll(const Ray& ray, float length, uint32_t layers) {
    std::vector<RayHit> found;
    HitList hits(found);  // writes to `found`
    CollectHits(ray, length, layers, hits);
    hits.Sort();
    return found;
}

size_t RaycastAll(const Ray& ray, std::span<RayHit> hits, float length, uint32_t layers) {
    HitList list(hits);
    CollectHits(ray, length, layers, list);
    return list.Count();
}

bool SphereCast(const Ray& ray, float radius, RayHit& hit, float length, uint32_t layers) {
    btCollisionWorld& world = PhysicsWorld::Get().UpdatedWorld();
    const Line line(world, ray, length, radius);
    RayHit nearest[1];  // HitList needs an array
    HitList hits{std::span<RayHit>(nearest)};
    SweepHits sweep(line.length, layers, hits);
    sweep.nearestOnly = true;

    const btSphereShape sphere(radius);
    const btTransform from(btQuaternion::getIdentity(), line.from), to(btQuaternion::getIdentity(), line.to);
    world.convexSweepTest(&sphere, from, to, sweep);
    if (hits.Count() == 0) return false;
    hit = nearest[0];
    return true;
}

std::vector<RayHit> Sweep(const Rigidbody& body, Vector3 direction, float length, uint32_t layers) {
    btCollisionWorld& world = PhysicsWorld::Get().UpdatedWorld();
    std::vector<RayHit> found;
    HitList hits(found);  // writes to `found`
    for (const Collider* collider : body.Owner().GetComponentsBelow<Collider>()) {
        const btCollisionObject& object = PhysicsWorld::BulletObjectOf(*collider);
        const bool isInWorld = object.getBroadphaseHandle() != nullptr;
        // Bullet can only move convex shapes.
        if (!isInWorld || !object.getCollisionShape()->isConvex()) continue;

        const btTransform& from = object.getWorldTransform();
        btTransform to = from;
        to.setOrigin(from.getOrigin() + ToBullet(direction) * length);
        SweepHits sweep(length, layers, hits);
        sweep.movingBody = &body;  // ignores the body's other colliders
        world.convexSweepTest(static_cast<const btConvexShape*>(object.getCollisionShape()), from, to, sweep);
    }
    hits.Sort();
    return found;
}

namespace {

/// Collects the colliders that touch `probe`.
struct Touching final : btCollisionWorld::ContactResultCallback {
    const btCollisionObject& probe;
    uint32_t layers;
    std::vector<Collider*>& found;

    Touching(const btCollisionObject& probe, uint32_t layers, std::vector<Collider*>& found)
        : probe(probe), layers(layers), found(found) {}
    bool needsCollision(btBroadphaseProxy* proxy) const override { return IsInLayers(proxy, layers); }
    /// Called for each point where a collider is close to `probe`, the searched volume. `a` and `b` are these
    /// two, in any order.
    btScalar addSingleResult(btManifoldPoint& point, const btCollisionObjectWrapper* a, int, int,
                             const btCollisionObjectWrapper* b, int, int) override {
        const btCollisionObject* other =
            a->getCollisionObject() == &probe ? b->getCollisionObject() : a->getCollisionObject();
        Collider* collider = &PhysicsWorld::ColliderOf(*other);
        // Bullet also reports points that are close, but don't touch yet.
        const bool touches = point.getDistance() <= 0;
        if (touches && std::find(found.begin(), found.end(), collider) == found.end())
            found.push_back(collider);
        return 0;  // Bullet ignores the result
    }
};

}  // namespace

size_t OverlapBox(Vector3 center, Vector3 halfExtents, std::span<Collider*> found, uint32_t layers) {
    btCollisionWorld& world = PhysicsWorld::Get().UpdatedWorld();
    btBoxShape box(ToBullet(halfExtents));
    btCollisionObject probe;
    probe.setCollisionShape(&box);
    probe.setWorldTransform(btTransform(btQuaternion::getIdentity(), ToBullet(center)));

    // Static, so that its memory is used again by the next call.
    static std::vector<Collider*> all;
    all.clear();
    Touching touching(probe, layers, all);
    world.contactTest(&probe, touching);

    // Bullet's order depends on where the colliders are. Sort them by when they were first enabled.
    std::sort(all.begin(), all.end(), [](const Collider* a, const Collider* b) {
        return PhysicsWorld::OrderOf(*a) < PhysicsWorld::OrderOf(*b);
    });
    const size_t count = std::min(all.size(), found.size());
    std::copy_n(all.begin(), count, found.begin());
    return count;
}

void Start(Application& application) {
    ComponentType::Register<BoxCollider>();
    ComponentType::Register<SphereCollider>();
    ComponentType::Register<CapsuleCollider>();
    ComponentType::Register<MeshCollider>();
    ComponentType::Register<Rigidbody>();
    application.AddStep(FrameMoment::Physics, [&world = PhysicsWorld::Get()] { world.UpdateContacts(); });
}

}  // namespace physics

}  // namespace engine
