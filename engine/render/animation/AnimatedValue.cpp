#include "engine/render/animation/AnimatedValue.h"

namespace engine {

std::deque<AnimatedValue>& AnimatedValue::All() {
    static auto& all = *new std::deque<AnimatedValue>{
        Make<&Transform::LocalPosition, &Transform::SetLocalPosition>("position"),
        Make<&Transform::LocalRotation, &Transform::SetLocalRotation>("rotation"),
        Make<&Transform::LocalScale, &Transform::SetLocalScale>("scale")};
    return all;
}

void AnimatedValue::Add(AnimatedValue value) {
    for (const AnimatedValue& known : All()) {
        // Each pair of getter and setter has its own `m_find`.
        const bool isRegistered = known.m_name == value.m_name && known.m_find == value.m_find;
        if (isRegistered) return;
    }
    // Find() searches from the front, so that the latest registration is used.
    All().push_front(std::move(value));
}

const AnimatedValue* AnimatedValue::Find(SceneObject& object, std::string_view name, Component*& holder) {
    for (const AnimatedValue& value : All()) {
        if (value.m_name != name) continue;
        holder = value.m_find(object);
        if (holder) return &value;
    }
    return nullptr;
}

}  // namespace engine
