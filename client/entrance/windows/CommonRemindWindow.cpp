#include "client/entrance/windows/CommonRemindWindow.h"

namespace Telvo::Vask::Internal::UI {

void CommonRemindWindow::OnCreated() {
    impl = Owner().GetOrAddComponent<Real>();
    if (cancelBtn && confirmBtn) {
        cancelBtnTxt = cancelBtn->Owner().GetComponentBelow<engine::ui::RichLabel>(true);
        confirmBtnTxt = confirmBtn->Owner().GetComponentBelow<engine::ui::RichLabel>(true);
    }
    static_cast<RemindWindowParts&>(*impl) = *this;
}

}  // namespace Telvo::Vask::Internal::UI
