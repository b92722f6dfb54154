#include "client/player/rig/TrackedRig.h"

#include "client/player/rig/Player.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Dot;
using engine::Vector3;

template <typename T>
void TrackedRig<T>::OnCreated() {
    // Look up the instance now, so that IsInstanceValid() returns true from here on.
    VR::Singleton2<T>::Instance();
    if (!trackingOriginTransform) trackingOriginTransform = &this->Transform();
}

template <typename T>
engine::Transform& TrackedRig<T>::OriginTransform() const {
    return trackingOriginTransform ? *trackingOriginTransform : this->Transform();
}

template <typename T>
engine::Maybe<engine::Transform> TrackedRig<T>::hmdTransform() const {
    for (const auto& head : hmdTransforms) {
        if (head && head->Owner().ActiveInHierarchy()) return head.Get();
    }
    return nullptr;
}

template <typename T>
float TrackedRig<T>::eyeHeight() const {
    const auto head = hmdTransform();
    if (!head) return 0;
    const engine::Transform& root = OriginTransform();
    return std::abs(Dot(head->Position() - root.Position(), root.Up())) / root.WorldScale().x;
}

template <typename T>
Vector3 TrackedRig<T>::feetPositionGuess() const {
    const engine::Transform& root = OriginTransform();
    const auto head = hmdTransform();
    if (!head) return root.Position();
    return root.Position() + engine::ProjectOnPlane(head->Position() - root.Position(), root.Up());
}

template <typename T>
Vector3 TrackedRig<T>::bodyDirectionGuess() const {
    const engine::Transform& root = OriginTransform();
    const auto head = hmdTransform();
    if (!head) return root.Forward();
    const Vector3 direction = engine::ProjectOnPlane(head->Forward(), root.Up());
    // If the user looks so far down or up that the head is upside down, the body faces the other way.
    return Dot(head->Up(), root.Up()) < 0 ? -direction : direction;
}

template class TrackedRig<Player>;
template class TrackedRig<VR::Player>;

}  // namespace Telvo::APPFramework::InputSDK
