#include "client/ui/BaseUI.h"

#include <algorithm>

#include "client/player/rig/MotionController.h"

namespace Telvo::Zuzi::QEL::UI::Protocol {

using APPFramework::InputSDK::MotionController;

void BaseUI::OnPointerEnter(engine::ui::PointerData&) {
    ++m_pointers;
    isPointerInside = true;
}

void BaseUI::OnPointerExit(engine::ui::PointerData&) {
    m_pointers = std::max(m_pointers - 1, 0);
    isPointerInside = m_pointers > 0;
}

void BaseUI::OnFrame() {
    if (!isPointerInside) return;
    if (MotionController::Instance()->GetButtonDown(VR::KeyEnums::Select)) OutSideClick();
}

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
