#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "engine/base/Matrix.h"
#include "engine/scene/Component.h"

namespace engine {

class Transform;

/// An ordered list of transforms: the children of one parent, or the roots of a scene.
///
/// Removing a transform leaves a hole. The next access by index closes all holes, so removing many is cheap.
class TransformList {
public:
    size_t Count() const { return m_list ? m_list->count : 0; }
    Transform* At(size_t index) const;
    void Add(Transform* transform);
    void Insert(Transform* transform, size_t index);
    void Remove(Transform* transform);
    size_t IndexOf(const Transform* transform) const;
    /// Returns the first transform whose object has this name, or null. Also fast in long lists.
    Transform* FirstNamed(std::string_view name) const;
    /// Returns the next transform after `transform` that has the same name, or null.
    Transform* NextNamed(const Transform& transform) const;
    /// Call RemoveName() before an object in the list gets another name, and AddName() afterwards.
    void RemoveName(Transform& transform);
    void AddName(Transform& transform);
    template <typename Visit>
    void Each(Visit&& visit) const {
        if (!m_list) return;
        for (size_t i = m_list->firstUsed; i < m_list->slots.size(); ++i) {
            if (m_list->slots[i]) visit(*m_list->slots[i]);
        }
    }
    /// Returns the head of a linked list of the same transforms, in no particular order. The links are
    /// members of the transforms, so iterating over this list touches no other memory.
    Transform* FirstLink() const { return m_firstLink; }

private:
    struct Names;
    /// The content of a TransformList. Allocated when the first transform is added, since most lists stay
    /// empty.
    struct List {
        List();
        ~List();
        /// The transforms in order, with a null for each hole. All slots before `firstUsed` are holes.
        std::vector<Transform*> slots;
        size_t firstUsed = 0;
        /// Number of transforms, without the holes.
        size_t count = 0;
        /// The transforms by name. Created by the first search in a long list, null before that.
        std::unique_ptr<Names> names;
    };
    Transform* FindFrom(size_t slot, std::string_view name) const;
    void RemoveHoles() const;
    void AddToUnorderedList(Transform& transform);
    void RemoveFromUnorderedList(Transform& transform);

    Transform* m_firstLink = nullptr;
    /// Null until the first transform is added.
    std::unique_ptr<List> m_list;
};

/// The position, rotation and scale of an object, local and in the world. Each object has one transform.
///
/// Remembers the Euler angles that were last set, and returns these, each from 0 to 360 degrees. So a caller
/// can read all three, change one and set them again. Computes the angles only if the rotation was set in
/// another way.
class Transform : public Component {
public:
    Vector3 LocalPosition() const { return m_position; }
    void SetLocalPosition(Vector3 position) {
        m_position = position;
        InvalidateWorldMatrix();
    }
    Quaternion LocalRotation() const { return m_rotation; }
    void SetLocalRotation(const Quaternion& rotation);
    /// Returns the local rotation as angles in degrees. The object is rotated about the z axis first, then x,
    /// then y.
    Vector3 LocalEuler() const;
    void SetLocalEuler(Vector3 degrees);
    Vector3 LocalScale() const { return m_scale; }
    void SetLocalScale(Vector3 scale);
    /// Sets position, rotation and scale in one step.
    void SetLocalPose(Vector3 position, const Quaternion& rotation, Vector3 scale);

    Vector3 Position() const { return WorldMatrix().Position(); }
    void SetPosition(Vector3 position);
    Quaternion Rotation() const;
    void SetRotation(const Quaternion& rotation);
    /// Returns the angles in degrees. Without a parent, these are the local angles, which come back as they
    /// were set. EulerAngles() may compute others for the same rotation.
    Vector3 Euler() const;
    void SetEuler(Vector3 degrees);
    void SetPositionAndRotation(Vector3 position, const Quaternion& rotation);
    /// Returns the product of the scales of this object and all its parents. The result is inexact if one of
    /// them is rotated below a parent whose scale differs between the axes.
    Vector3 WorldScale() const;

    Vector3 Forward() const { return Rotation() * Vector3::Forward(); }
    Vector3 Up() const { return Rotation() * Vector3::Up(); }
    Vector3 Right() const { return Rotation() * Vector3::Right(); }
    /// Turns the object to face in this direction. Does nothing if the vector is zero.
    void SetForward(Vector3 forward);
    void LookAt(Vector3 point, Vector3 up = Vector3::Up());
    /// Turns the object about its own axes.
    void Rotate(Vector3 degrees) { SetLocalRotation(m_rotation * Quaternion::Euler(degrees)); }

    const Matrix& WorldMatrix() const {
        if (m_stale) UpdateWorldMatrix();
        return m_world;
    }
    /// The next four functions convert between local and world space. Directions are rotated but not scaled.
    Vector3 PointToWorld(Vector3 local) const { return WorldMatrix().TransformPoint(local); }
    Vector3 PointToLocal(Vector3 world) const { return WorldMatrix().Inverse().TransformPoint(world); }
    Vector3 DirectionToWorld(Vector3 local) const { return Rotation() * local; }
    Vector3 DirectionToLocal(Vector3 world) const { return Rotation().Inverse() * world; }

    /// Returns a number that grows whenever the world matrix may have changed. For code that keeps a copy of
    /// the matrix.
    uint32_t Version() const { return m_version; }
    /// Returns a number that grows whenever an object is added or removed below this one, at any depth. For
    /// code that keeps references to objects below.
    uint32_t BranchVersion() const { return m_branchVersion; }

    Transform* Parent() const { return m_parent; }

    static void* operator new(size_t size);
    static void operator delete(void* memory, size_t size);

    BOOST_DESCRIBE_CLASS(Transform, (Component), (), (), ())

protected:
    friend class ComponentType;
    Transform() = default;
    ~Transform() override;
    /// Called when the transform gets another parent or another place among its siblings. UI layouts react to
    /// this.
    virtual void OnPlaced() {}
    /// Called when the transform has moved, if it has called EnableOnMoved(). If its parent has called
    /// EnableOnMoved(), too, a move of the parent only calls the parent's OnMoved(), which must then handle
    /// the transforms below.
    virtual void OnMoved() {}
    void EnableOnMoved() { m_callsOnMoved = true; }
    /// Call this after each change of the local position, rotation or scale.
    void InvalidateWorldMatrix() {
        if (m_callsOnMoved) OnMoved();
        MarkMoved();
    }

private:
    friend class Lifecycle;
    friend class MoveTracker;
    friend class SceneObject;
    friend class TransformList;
    friend class SceneTree;

    void MarkMoved() {
        ++m_version;
        // If `m_stale` is set already, it is also set for all transforms below.
        if (!m_stale) MarkBranchStale();
    }
    void MarkBranchStale();
    void UpdateWorldMatrix() const;
    /// Called when this transform is added to a parent or removed from it; see BranchVersion().
    void RaiseBranchVersionsAbove() {
        for (Transform* above = m_parent; above; above = above->m_parent) ++above->m_branchVersion;
    }

    // When a parent moves, the members from here to `m_physicsListens` are used in all transforms below it,
    // which are often hundreds of bones. So these members share a cache line.
    uint32_t m_version = 0, m_drawingNumber = 0;
    Transform* m_parent = nullptr;
    TransformList m_children;
    /// The next transform in the unordered list of siblings; see TransformList.
    Transform* m_nextLink = nullptr;
    /// Index of this transform in TransformList::List::slots.
    mutable uint32_t m_slot = 0;
    /// Whether `m_world` is out of date.
    mutable bool m_stale = true;
    bool m_callsOnMoved = false, m_physicsListens = false;
    /// Whether `m_euler` describes the current rotation.
    mutable bool m_isEulerCurrent = true;

    Vector3 m_position, m_scale = Vector3::One();
    Quaternion m_rotation;
    mutable Matrix m_world;
    mutable Vector3 m_euler;
    uint32_t m_branchVersion = 0;
    /// The previous transform in the unordered list of siblings.
    Transform* m_previousLink = nullptr;
};

}  // namespace engine
