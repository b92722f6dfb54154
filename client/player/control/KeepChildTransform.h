#pragma once

#include "engine/scene/Transform.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Restores the world position and rotation of `child` at the end of the scope. Use this to move a parent
/// without moving the child. Does nothing if `child` is null.
class KeepChildTransform {
public:
    explicit KeepChildTransform(engine::Transform* child) : m_child(child) {
        if (!child) return;
        m_position = child->Position();
        m_rotation = child->Rotation();
    }
    ~KeepChildTransform() {
        if (m_child) m_child->SetPositionAndRotation(m_position, m_rotation);
    }
    KeepChildTransform(const KeepChildTransform&) = delete;
    KeepChildTransform& operator=(const KeepChildTransform&) = delete;

private:
    engine::Ref<engine::Transform> m_child;
    engine::Vector3 m_position;
    engine::Quaternion m_rotation;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
