#include "client/player/rig/HeadController.h"

namespace Telvo::APPFramework::InputSDK {

void HeadController::OnCreated() {
    // Look up the instance now, so that IsInstanceValid() returns true from here on.
    Instance();

    // Find what the scene hasn't set.
    if (!inputCtrl) inputCtrl = GetComponent<VR::InputController>();
    if (Pointers.empty()) {
        for (VR::LaserPointer* pointer : Owner().GetComponentsBelow<VR::LaserPointer>(/*withInactive=*/true))
            Pointers.push_back(pointer);
    }
}

void HeadController::SetType(GazeType type) {
    for (const auto& pointer : Pointers) {
        if (pointer) pointer->Owner().SetActive(pointer->gazeType == type);
    }
}

engine::Maybe<VR::LaserPointer> HeadController::GetLaserPointer(GazeType type) const {
    for (const auto& pointer : Pointers) {
        if (pointer && pointer->gazeType == type) return pointer.Get();
    }
    return nullptr;
}

bool HeadController::GetButton(HeadEnums key) const {
    return !freezed && inputCtrl && inputCtrl->GetButton(key);
}
bool HeadController::GetButtonDown(HeadEnums key) const {
    return !freezed && inputCtrl && inputCtrl->GetButtonDown(key);
}
bool HeadController::GetButtonUp(HeadEnums key) const {
    return !freezed && inputCtrl && inputCtrl->GetButtonUp(key);
}

}  // namespace Telvo::APPFramework::InputSDK
