#include "engine/ui/events/PhysicsRayCaster.h"

#include "engine/physics/Physics.h"
#include "engine/render/Camera.h"

namespace engine {

Camera* PhysicsRayCaster::EventCamera() const { return GetComponent<Camera>(); }

void PhysicsRayCaster::Cast(const ui::PointerData& pointer, std::vector<ui::RaycastResult>& results) {
    Camera* eye = EventCamera();
    if (!eye) return;
    // The ray begins at the near plane. So distances are measured from there, like those of widgets, and both
    // can be compared.
    for (const RayHit& hit :
         physics::RaycastAll(eye->ScreenPointToRay(pointer.position), eye->farPlane, eventMask)) {
        ui::RaycastResult result;
        result.object = &hit.Object();
        result.caster = this;
        result.camera = eye;
        result.index = static_cast<int>(results.size());
        result.distance = hit.distance;
        result.worldPosition = hit.point;
        result.worldNormal = hit.normal;
        result.screenPosition = pointer.position;
        results.push_back(result);
    }
}

}  // namespace engine
