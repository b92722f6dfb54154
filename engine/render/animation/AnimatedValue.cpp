#include "engine/render/animation/AnimatedValue.h"

namespace engine {

std::deque<AnimatedValue>& AnimatedValue::All() {
    static auto& all = *new std::deque<AnimatedValue>{
        Make<&Transform::LocalPosition, &Transform::SetLocalPosition>("position"),
        Make<&Transform::LocalRotation, &Transform::SetLocalRotation>("rotation"),
        Make<&Transform::LocalScale, &Transform::SetLocalScale>("scale")};
    return all;
}

/// Registers a value, unless that has been done already.
void AnimatedValue::Add(AnimatedValue value) {
    for (const AnimatedValue& known : All()) {
        // Each pair of getter and setter has an `m_findHolder` of its own, so it identifies the pair.
        const bool isRegistered = known.m_name == value.m_name && known.m_findHolder == value.m_findHolder;
        if (isRegistered) return;
    }
    // Find() searches from the front, so that the latest registration is used.
    All().push_front(std::move(value));
}

const AnimatedValue* AnimatedValue::Find(SceneObject& object, std::string_view name, Component*& holder) {
    for (const AnimatedValue& value : All()) {
        if (value.m_name != name) continue;
        holder = value.m_findHolder(object);
        if (holder) return &value;
    }
    return nullptr;
}

}  // namespace engine
