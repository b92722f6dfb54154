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

/// Interface for components that want to know what touches their object.
///
/// After each fixed step, events are raised for each pair of colliders that touch or have just separated. At
/// least one of the two colliders needs a Rigidbody, on its own object or on one above it. The events go to
/// the components on the objects of both colliders and of their rigid bodies. If one of the colliders is a
/// trigger, the OnTrigger functions are called, otherwise the OnContact functions.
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

/// Queries that find colliders in the loaded scenes.
///
/// They find triggers as well. Rays and moving shapes don't hit colliders in which they start. `layers` has a
/// bit for each layer to search.
namespace physics {

constexpr float Unbounded = std::numeric_limits<float>::max();
constexpr Vector3 Gravity{0, -9.81f, 0};

/// Finds the nearest hit. Returns false, and leaves `hit` unchanged, if nothing is hit.
bool Raycast(const Ray& ray, RayHit& hit, float length = Unbounded, uint32_t layers = layers::All);
/// Returns the nearest hit of each collider on the ray, sorted by distance.
std::vector<RayHit> RaycastAll(const Ray& ray, float length = Unbounded, uint32_t layers = layers::All);
/// Writes hits to `hits` until it's full, in no particular order. Returns their number.
size_t RaycastAll(const Ray& ray, std::span<RayHit> hits, float length = Unbounded,
                  uint32_t layers = layers::All);
/// Moves a sphere along the ray and finds the first collider that it hits. `hit.distance` is how far the
/// sphere's centre moves before that. Returns false if nothing is hit.
bool SphereCast(const Ray& ray, float radius, RayHit& hit, float length = Unbounded,
                uint32_t layers = layers::All);
/// Returns everything that the colliders of `body` would hit if it moved by `length` metres, the nearest
/// first. Colliders of the same body don't hit each other. Mesh colliders of `body` take part only if they
/// are convex.
std::vector<RayHit> Sweep(const Rigidbody& body, Vector3 direction, float length,
                          uint32_t layers = layers::All);
/// Finds the colliders that touch an axis-aligned box, in the order in which they were first enabled. Returns
/// how many of them were written to `found`.
size_t OverlapBox(Vector3 center, Vector3 halfExtents, std::span<Collider*> found,
                  uint32_t layers = layers::All);

/// Registers the physics components, and raises contact events after each fixed step from now on.
void Start(Application& application);

}  // namespace physics

}  // namespace engine
