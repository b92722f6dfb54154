#include "engine/physics/Collider.h"

#include <BulletCollision/CollisionShapes/btShapeHull.h>

#include <algorithm>

#include "engine/physics/PhysicsWorld.h"
#include "engine/render/Mesh.h"

namespace engine {

Collider::Collider() : m_body(std::make_unique<Body>()) {}
Collider::~Collider() = default;

void Collider::OnJoin() { PhysicsWorld::Get().Add(*this); }
void Collider::OnLeave() { PhysicsWorld::Get().Remove(*this); }
void Collider::Refresh() { PhysicsWorld::Get().Rebuild(*this); }

Bounds Collider::WorldBounds() const {
    PhysicsWorld::Get().UpdatedWorld();  // updates this collider, too, if it has moved
    if (!m_body->shape) return {Transform().Position(), {}};
    btVector3 low, high;
    m_body->shape->shape->getAabb(m_body->object.getWorldTransform(), low, high);
    return Bounds::FromCorners(FromBullet(low), FromBullet(high));
}

namespace {

Vector3 Absolute(Vector3 v) { return {std::abs(v.x), std::abs(v.y), std::abs(v.z)}; }

/// Sets the margin that Bullet adds to a convex shape. Thin shapes get a smaller margin, otherwise they would
/// become too large. `smallestHalf` is half the length of the shortest side.
void FitMargin(btConvexInternalShape& shape, float smallestHalf) {
    shape.setMargin(std::min(0.01f, smallestHalf * 0.2f));
}

}  // namespace

std::unique_ptr<Collider::Shape> BoxCollider::MakeShape(Vector3 scale) const {
    auto made = std::make_unique<Shape>();
    const Vector3 halfSize = Absolute(size * scale) * 0.5f;
    auto box = std::make_unique<btBoxShape>(ToBullet(halfSize));
    // Bullet adds a margin to the box. A thin box needs a thin margin, or it would become too large.
    FitMargin(*box, std::min({halfSize.x, halfSize.y, halfSize.z}));
    made->shape = std::move(box);
    made->center = center * scale;
    return made;
}

std::unique_ptr<Collider::Shape> SphereCollider::MakeShape(Vector3 scale) const {
    auto made = std::make_unique<Shape>();
    const Vector3 absScale = Absolute(scale);
    // A sphere can't be stretched, so it grows with the largest of the three scales.
    made->shape = std::make_unique<btSphereShape>(radius * std::max({absScale.x, absScale.y, absScale.z}));
    made->center = center * scale;
    return made;
}

std::unique_ptr<Collider::Shape> CapsuleCollider::MakeShape(Vector3 scale) const {
    auto made = std::make_unique<Shape>();
    const Vector3 absScale = Absolute(scale);
    // The capsule's axis is y.
    const float scaledRadius = radius * std::max(absScale.x, absScale.z);
    // Bullet's height is that of the part between the round ends.
    const float straightHeight = std::max(height * absScale.y - 2 * scaledRadius, 0.0f);
    made->shape = std::make_unique<btCapsuleShape>(scaledRadius, straightHeight);
    made->center = center * scale;
    return made;
}

namespace {

/// Returns the convex hull of a mesh, simplified to a few vertices.
std::unique_ptr<btConvexHullShape> MakeConvexHull(const Mesh& mesh, Vector3 scale) {
    // Calculate the bounding box once at the end, not after each point.
    constexpr bool UpdateBounds = false;
    btConvexHullShape allVertices;
    for (const Vector3& vertex : mesh.Vertices())
        allVertices.addPoint(ToBullet(vertex * scale), UpdateBounds);
    allVertices.recalcLocalAabb();

    btShapeHull hull(&allVertices);
    hull.buildHull(/*margin=*/0);
    // The new shape copies the vertices, beginning at the first coordinate of the first one.
    return std::make_unique<btConvexHullShape>(&hull.getVertexPointer()->getX(), hull.numVertices());
}

/// Returns the triangles of all parts of a mesh.
std::unique_ptr<btTriangleMesh> CopyTriangles(const Mesh& mesh, Vector3 scale) {
    auto triangles = std::make_unique<btTriangleMesh>();
    const std::span<const Vector3> vertices = mesh.Vertices();
    for (size_t part = 0; part < mesh.SubMeshCount(); ++part) {
        const std::span<const uint32_t> indices = mesh.Indices(part);
        for (size_t i = 0; i + 2 < indices.size(); i += 3) {
            const auto corner = [&](size_t k) { return ToBullet(vertices[indices[i + k]] * scale); };
            triangles->addTriangle(corner(0), corner(1), corner(2));
        }
    }
    return triangles;
}

}  // namespace

std::unique_ptr<Collider::Shape> MeshCollider::MakeShape(Vector3 scale) const {
    if (!mesh || mesh->VertexCount() == 0) return nullptr;

    auto made = std::make_unique<Shape>();
    if (convex) {
        made->shape = MakeConvexHull(*mesh, scale);
        return made;
    }

    auto triangles = CopyTriangles(*mesh, scale);
    if (triangles->getNumTriangles() == 0) return nullptr;
    constexpr bool CompressTree = true;  // the search tree then takes less memory
    made->shape = std::make_unique<btBvhTriangleMeshShape>(triangles.get(), CompressTree);
    made->triangles = std::move(triangles);  // the shape refers to them
    return made;
}

namespace {

/// Updates the colliders on the body's object and below it. Call this when the body is enabled or disabled,
/// because colliders only count as moving if they belong to a Rigidbody.
void RebuildColliders(const Rigidbody& body) {
    for (Collider* collider : body.Owner().GetComponentsBelow<Collider>())
        PhysicsWorld::Get().Rebuild(*collider);
}

}  // namespace

void Rigidbody::OnJoin() {
    PhysicsWorld::Get().ChangeBodyCount(1);
    RebuildColliders(*this);
}

void Rigidbody::OnLeave() {
    PhysicsWorld::Get().ChangeBodyCount(-1);
    RebuildColliders(*this);
}

}  // namespace engine
