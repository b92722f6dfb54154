#pragma once

#include <limits>
#include <memory>

#include "engine/base/Asset.h"
#include "engine/render/Geometry.h"
#include "engine/scene/SceneObject.h"

namespace engine {

class Mesh;
class PhysicsWorld;

struct RayHit;

/// A shape that rays and other colliders can hit. It moves, turns and scales with its object.
///
/// Queries find triggers like all other colliders; triggers only raise different events, see ContactListener.
/// A query can be limited to some layers: a collider is in the layer of its object. When a collider has moved
/// or changed, the next query takes that into account, even in the same frame.
class Collider : public Component {
public:
    bool IsTrigger() const { return isTrigger; }
    void SetTrigger(bool trigger) {
        isTrigger = trigger;
        Refresh();
    }

    /// Casts a ray that can only hit this collider. Returns false, and leaves `hit` unchanged, if it doesn't.
    bool Raycast(const Ray& ray, RayHit& hit, float length = std::numeric_limits<float>::max()) const;
    /// Returns the collider's bounding box in the world. For a collider that is disabled or has no shape,
    /// that's a point at its object's position.
    Bounds WorldBounds() const;

    BOOST_DESCRIBE_CLASS(Collider, (Component), (), (isTrigger), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
    friend class PhysicsWorld;
    Collider();
    ~Collider() override;

    struct Shape;
    /// Creates the Bullet shape for an object of this scale, or returns null if there is nothing to hit.
    virtual std::unique_ptr<Shape> MakeShape(Vector3 scale) const = 0;
    /// Applies changed settings. Call this whenever the shape or `isTrigger` has changed.
    void Refresh();

    bool isTrigger = false;

private:
    struct Body;
    std::unique_ptr<Body> m_body;
};

class BoxCollider : public Collider {
public:
    Vector3 Center() const { return center; }
    Vector3 Size() const { return size; }
    void SetBox(Vector3 newCenter, Vector3 newSize) {
        center = newCenter;
        size = newSize;
        Refresh();
    }

    BOOST_DESCRIBE_CLASS(BoxCollider, (Collider), (), (center, size), ())

protected:
    std::unique_ptr<Shape> MakeShape(Vector3 scale) const override;
    Vector3 center, size = Vector3::One();
};

class SphereCollider : public Collider {
public:
    void SetSphere(Vector3 newCenter, float newRadius) {
        center = newCenter;
        radius = newRadius;
        Refresh();
    }

    BOOST_DESCRIBE_CLASS(SphereCollider, (Collider), (), (center, radius), ())

protected:
    std::unique_ptr<Shape> MakeShape(Vector3 scale) const override;
    Vector3 center;
    float radius = 0.5f;
};

/// A capsule along the object's y axis. `height` includes the round ends.
class CapsuleCollider : public Collider {
public:
    void SetCapsule(Vector3 newCenter, float newRadius, float newHeight) {
        center = newCenter;
        radius = newRadius;
        height = newHeight;
        Refresh();
    }

    BOOST_DESCRIBE_CLASS(CapsuleCollider, (Collider), (), (center, radius, height), ())

protected:
    std::unique_ptr<Shape> MakeShape(Vector3 scale) const override;
    Vector3 center;
    float radius = 0.5f, height = 2;
};

/// The triangles of a mesh, or its convex hull if `convex` is true. Rays hit the triangles only from the
/// front.
class MeshCollider : public Collider {
public:
    void SetMesh(Asset<engine::Mesh> value) {
        mesh = std::move(value);
        Refresh();
    }
    bool Convex() const { return convex; }
    void SetConvex(bool value) {
        convex = value;
        Refresh();
    }

    BOOST_DESCRIBE_CLASS(MeshCollider, (Collider), (), (mesh, convex), ())

protected:
    std::unique_ptr<Shape> MakeShape(Vector3 scale) const override;
    Asset<engine::Mesh> mesh;
    bool convex = false;
};

/// Marks an object as moving, so that the colliders on it and on its children raise events when they touch
/// other colliders. Physics never moves the object: forces have no effect on it, and other code sets its
/// transform.
class Rigidbody : public Component {
public:
    /// Physics ignores these settings. They are for other code that moves the object.
    bool isKinematic = true, useGravity = false, freezeRotation = false;

    BOOST_DESCRIBE_CLASS(Rigidbody, (Component), (isKinematic, useGravity, freezeRotation), (), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
};

}  // namespace engine
