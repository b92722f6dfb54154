#include "client/entrance/windows/CommonRemindWindow.h"

namespace Telvo::Vask::Internal::UI {

void CommonRemindWindow::OnCreated() {
    // Add the component that does the work.
    impl = Owner().GetOrAddComponent<Real>();
    if (cancelBtn && confirmBtn) {
        cancelBtnTxt = cancelBtn->Owner().GetComponentBelow<engine::ui::RichLabel>(/*withInactive=*/true);
        confirmBtnTxt = confirmBtn->Owner().GetComponentBelow<engine::ui::RichLabel>(/*withInactive=*/true);
    }
    // It needs all parts of this one.
    static_cast<RemindWindowParts&>(*impl) = *this;
}

}  // namespace Telvo::Vask::Internal::UI
