#pragma once

#include <memory>

#include "engine/base/Asset.h"
#include "engine/render/Geometry.h"
#include "engine/scene/SceneObject.h"

namespace engine {

class Mesh;
class PhysicsWorld;

struct RayHit;

/// A shape that rays and other colliders meet, at its object's place and size.
///
/// A trigger is met by queries like any other; it only raises other events. Its object's layer decides who
/// looks for it. Moves and changes count at once, also for queries later in the same frame.
class Collider : public Component {
public:
    bool IsTrigger() const { return isTrigger; }
    void SetTrigger(bool trigger) { isTrigger = trigger, Refresh(); }

    /// Against this collider alone.
    bool Raycast(const Ray& ray, RayHit& hit, float length = 3.402823466e38f) const;
    /// A point at its object's place while it is disabled.
    Bounds WorldBounds() const;

    BOOST_DESCRIBE_CLASS(Collider, (Component), (), (isTrigger), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
    friend class PhysicsWorld;
    Collider();
    ~Collider() override;

    struct Shape;
    /// For the object's present size.
    virtual std::unique_ptr<Shape> MakeShape(Vector3 scale) const = 0;
    /// After a change of the shape.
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
    void SetBox(Vector3 middle, Vector3 extent) { center = middle, size = extent, Refresh(); }

    BOOST_DESCRIBE_CLASS(BoxCollider, (Collider), (), (center, size), ())

protected:
    std::unique_ptr<Shape> MakeShape(Vector3 scale) const override;
    Vector3 center, size = Vector3::One();
};

class SphereCollider : public Collider {
public:
    void SetSphere(Vector3 middle, float extent) { center = middle, radius = extent, Refresh(); }

    BOOST_DESCRIBE_CLASS(SphereCollider, (Collider), (), (center, radius), ())

protected:
    std::unique_ptr<Shape> MakeShape(Vector3 scale) const override;
    Vector3 center;
    float radius = 0.5f;
};

/// Upright; its height includes the round ends.
class CapsuleCollider : public Collider {
public:
    void SetCapsule(Vector3 middle, float extent, float length) {
        center = middle, radius = extent, height = length, Refresh();
    }

    BOOST_DESCRIBE_CLASS(CapsuleCollider, (Collider), (), (center, radius, height), ())

protected:
    std::unique_ptr<Shape> MakeShape(Vector3 scale) const override;
    Vector3 center;
    float radius = 0.5f, height = 2;
};

/// The triangles of a mesh, met from their front only; or, when convex, the tight hull around them.
class MeshCollider : public Collider {
public:
    void SetMesh(Asset<engine::Mesh> value) { mesh = std::move(value), Refresh(); }
    bool Convex() const { return convex; }
    void SetConvex(bool value) { convex = value, Refresh(); }

    BOOST_DESCRIBE_CLASS(MeshCollider, (Collider), (), (mesh, convex), ())

protected:
    std::unique_ptr<Shape> MakeShape(Vector3 scale) const override;
    Asset<engine::Mesh> mesh;
    bool convex = false;
};

/// Makes the colliders on its object and below it a thing that moves: they raise events when they touch
/// others. Moved by whoever sets its transform; forces don't act on it.
class Rigidbody : public Component {
public:
    /// For whoever asks what moves it.
    bool isKinematic = true, useGravity = false, freezeRotation = false;

    BOOST_DESCRIBE_CLASS(Rigidbody, (Component), (isKinematic, useGravity, freezeRotation), (), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
};

}  // namespace engine
