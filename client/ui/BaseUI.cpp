#include "client/ui/BaseUI.h"

#include "client/player/rig/MotionController.h"

namespace Telvo::Zuzi::QEL::UI::Protocol {

using APPFramework::InputSDK::MotionController;

void BaseUI::OnPointerEnter(engine::ui::PointerData&) { isPointerInside = true; }

void BaseUI::OnPointerExit(engine::ui::PointerData&) { isPointerInside = false; }

void BaseUI::OnFrame() {
    if (isPointerInside && MotionController::Instance()->GetButtonDown(VR::KeyEnums::Select)) OutSideClick();
}

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
