#pragma once

#include <limits>
#include <span>
#include <vector>

#include "engine/physics/Collider.h"
#include "engine/scene/Layers.h"

namespace engine {

class Application;

struct RayHit {
    Collider* collider = nullptr;
    Vector3 point, normal;
    float distance = 0;

    SceneObject& Object() const { return collider->Owner(); }
};

/// What touches a component's object. A component that wants to hear of it implements this interface.
///
/// The events come with the fixed steps, to the components on both colliders' objects and on their rigid
/// bodies'. At least one of the two has to have a Rigidbody; where either is a trigger, the trigger events
/// are raised.
class ContactListener {
public:
    virtual ~ContactListener() = default;

    virtual void OnTriggerEnter(Collider& /*other*/) {}
    virtual void OnTriggerStay(Collider& /*other*/) {}
    virtual void OnTriggerExit(Collider& /*other*/) {}
    virtual void OnContactEnter(Collider& /*other*/) {}
    virtual void OnContactStay(Collider& /*other*/) {}
    virtual void OnContactExit(Collider& /*other*/) {}
};

/// Questions to the colliders of the loaded scenes.
///
/// Triggers are met too. None reports a collider in which it starts. `layers` has a bit for each layer that
/// counts.
namespace physics {

constexpr float Unbounded = std::numeric_limits<float>::max();
constexpr Vector3 Gravity{0, -9.81f, 0};

/// The nearest hit.
bool Raycast(const Ray& ray, RayHit& hit, float length = Unbounded, uint32_t layers = layers::All);
/// All hits, nearest first.
std::vector<RayHit> RaycastAll(const Ray& ray, float length = Unbounded, uint32_t layers = layers::All);
/// Into the caller's memory, in no particular order, until it is full. Answers how many.
size_t RaycastAll(const Ray& ray, std::span<RayHit> hits, float length = Unbounded,
                  uint32_t layers = layers::All);
/// The nearest hit of a sphere that moves along the ray; the distance is that of its middle.
bool SphereCast(const Ray& ray, float radius, RayHit& hit, float length = Unbounded,
                uint32_t layers = layers::All);
/// All that a body's colliders would meet on the way, nearest first, its own left out.
std::vector<RayHit> Sweep(const Rigidbody& body, Vector3 direction, float length,
                          uint32_t layers = layers::All);
/// What touches an upright box, in the order in which the colliders came to be enabled. Answers how many.
size_t OverlapBox(Vector3 center, Vector3 halfExtents, std::span<Collider*> found,
                  uint32_t layers = layers::All);

/// Registers the component types and raises contact events from now on.
void Start(Application& application);

}  // namespace physics

}  // namespace engine
