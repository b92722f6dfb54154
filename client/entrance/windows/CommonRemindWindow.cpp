#include "client/entrance/windows/CommonRemindWindow.h"

namespace Telvo::Vask::Internal::UI {

/// Adds the component that does the work, Zuzi::QEL::UI::CommonRemindWindow. The template has set the
/// window's parts in this component, so copies them.
void CommonRemindWindow::OnCreated() {
    impl = Owner().GetOrAddComponent<Real>();
    if (cancelBtn && confirmBtn) {
        cancelBtnTxt = cancelBtn->Owner().GetComponentBelow<engine::ui::RichLabel>(/*withInactive=*/true);
        confirmBtnTxt = confirmBtn->Owner().GetComponentBelow<engine::ui::RichLabel>(/*withInactive=*/true);
    }
    // Both components inherit their parts from RemindWindowParts.
    static_cast<RemindWindowParts&>(*impl) = *this;
}

}  // namespace Telvo::Vask::Internal::UI
