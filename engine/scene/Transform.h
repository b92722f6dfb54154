#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "engine/base/Matrix.h"
#include "engine/scene/Component.h"

namespace engine {

class Transform;

/// Transforms in order: the children of one parent, or the roots of a scene.
///
/// Taking one away leaves a hole that the next access by position closes, so that taking many away costs no
/// more than they are.
class TransformList {
public:
    size_t Count() const { return m_list ? m_list->count : 0; }
    Transform* At(size_t index) const;
    void Add(Transform* transform);
    void Insert(Transform* transform, size_t index);
    void Remove(Transform* transform);
    size_t IndexOf(const Transform* transform) const;
    /// The first whose object has that name, found among many as fast as among few; none when there is none.
    Transform* FirstNamed(std::string_view name) const;
    /// The next one with the same name.
    Transform* NextNamed(const Transform& transform) const;
    /// Before and after its object gets another name.
    void ForgetName(Transform& transform);
    void NoteName(Transform& transform);
    template <typename Visit>
    void Each(Visit&& visit) const {
        if (!m_list) return;
        for (size_t i = m_list->first; i < m_list->places.size(); ++i) {
            if (m_list->places[i]) visit(*m_list->places[i]);
        }
    }
    /// One of them, in no particular order; the others follow it by Transform::m_beside. This way leads through
    /// no other memory than theirs.
    Transform* Any() const { return m_any; }

private:
    struct Names;
    /// Apart, since most transforms have no children.
    struct List {
        List();
        ~List();
        std::vector<Transform*> places;
        size_t first = 0, count = 0;
        /// Made by the first search among many.
        std::unique_ptr<Names> names;
    };
    void Close() const;
    void Link(Transform& transform);
    void Unlink(Transform& transform);

    Transform* m_any = nullptr;
    std::unique_ptr<List> m_list;
};

/// Where an object stands, relative to its parent and in the world. Every object has exactly one.
///
/// Keeps the Euler angles that were last written and gives them back folded into 0 to 360, so that a caller
/// may read the triple, change one axis and write it back; only a rotation set another way derives new
/// angles.
class Transform : public Component {
public:
    Vector3 LocalPosition() const { return m_position; }
    void SetLocalPosition(Vector3 position) {
        m_position = position;
        Invalidate();
    }
    Quaternion LocalRotation() const { return m_rotation; }
    void SetLocalRotation(const Quaternion& rotation);
    /// Degrees; turns about z, then x, then y.
    Vector3 LocalEuler() const;
    void SetLocalEuler(Vector3 degrees);
    Vector3 LocalScale() const { return m_scale; }
    void SetLocalScale(Vector3 scale);
    /// All three in one step.
    void SetLocalPose(Vector3 position, const Quaternion& rotation, Vector3 scale);

    Vector3 Position() const { return WorldMatrix().Position(); }
    void SetPosition(Vector3 position);
    Quaternion Rotation() const;
    void SetRotation(const Quaternion& rotation);
    Vector3 Euler() const;
    void SetEuler(Vector3 degrees);
    void SetPositionAndRotation(Vector3 position, const Quaternion& rotation);
    /// The product of all scales above; exact only while no parent is turned within a stretched one.
    Vector3 WorldScale() const;

    Vector3 Forward() const { return Rotation() * Vector3::Forward(); }
    Vector3 Up() const { return Rotation() * Vector3::Up(); }
    Vector3 Right() const { return Rotation() * Vector3::Right(); }
    /// A direction of no length changes nothing.
    void SetForward(Vector3 forward);
    void LookAt(Vector3 point, Vector3 up = Vector3::Up());
    /// Turns about the own axes.
    void Rotate(Vector3 degrees) { SetLocalRotation(m_rotation * Quaternion::Euler(degrees)); }

    const Matrix& WorldMatrix() const {
        if (m_stale) Refresh();
        return m_world;
    }
    /// Points with scale, directions by rotation only.
    Vector3 PointToWorld(Vector3 local) const { return WorldMatrix().Point(local); }
    Vector3 PointToLocal(Vector3 world) const { return WorldMatrix().Inverse().Point(world); }
    Vector3 DirectionToWorld(Vector3 local) const { return Rotation() * local; }
    Vector3 DirectionToLocal(Vector3 world) const { return Rotation().Inverse() * world; }

    /// Counts up whenever the place in the world may have changed; for those who mirror it elsewhere.
    uint32_t Version() const { return m_version; }
    /// Counts up whenever an object joins or leaves what hangs below this one, at any depth.
    uint32_t BranchVersion() const { return m_branch; }

    Transform* Parent() const { return m_parent; }

    static void* operator new(size_t size);
    static void operator delete(void* memory, size_t size);

    BOOST_DESCRIBE_CLASS(Transform, (Component), (), (), ())

protected:
    friend class ComponentType;
    Transform() = default;
    ~Transform() override;
    /// Called after it got another parent or another place among its siblings; for layouts.
    virtual void OnPlaced() {}
    /// Called when it moves within its parent, or together with a parent that isn't watched itself. Only
    /// after Watch().
    virtual void OnMoved() {}
    void Watch() { m_watched = true; }
    void Invalidate() {
        if (m_watched) OnMoved();
        Follow();
    }

private:
    friend class Lifecycle;
    friend class Moves;
    friend class SceneObject;
    friend class TransformList;
    friend class Tree;

    void Follow() {
        ++m_version;
        // All below a stale transform are stale already.
        if (!m_stale) Spread();
    }
    void Spread();
    void Refresh() const;
    void BranchChanged() {
        for (Transform* above = m_parent; above; above = above->m_parent) ++above->m_branch;
    }

    // A move of a parent reads and writes the first nine, of hundreds of bones and more: they share a cache line.
    uint32_t m_version = 0, m_drawingNumber = 0;
    Transform* m_parent = nullptr;
    TransformList m_children;
    /// Siblings; see TransformList::Any().
    Transform* m_beside = nullptr;
    mutable uint32_t m_place = 0;
    mutable bool m_stale = true;
    bool m_watched = false, m_physicsListens = false;
    mutable bool m_eulerKnown = true;

    Vector3 m_position, m_scale = Vector3::One();
    Quaternion m_rotation;
    mutable Matrix m_world;
    mutable Vector3 m_euler;
    uint32_t m_branch = 0;
    /// The one that has this as its m_beside.
    Transform* m_before = nullptr;
};

}  // namespace engine
