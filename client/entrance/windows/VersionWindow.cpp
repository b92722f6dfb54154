#include "client/entrance/windows/VersionWindow.h"

#include "client/core/Lang.h"
#include "client/core/analytics/Report.h"
#include "client/framework/device/DeviceInterface.h"
#include "engine/base/Log.h"

namespace Telvo::Vask::Internal::UI {

using engine::ui::Button;
using engine::ui::TextGraphic;
using Zuzi::QEL::MetaCore::Report;

namespace {

std::string Translated(const char* key) { return Zuzi::QEL::MetaCore::Lang::Instance().FormatString(key); }

void SetText(const engine::Ref<Button>& button, const char* key) {
    button->Owner().GetComponentBelow<TextGraphic>(/*withInactive=*/true)->SetText(Translated(key));
}

/// Reports whether the user has accepted the update.
void ReportAnswer(bool hasAccepted) {
    Report::ReportEnterWorld({"003001", "1", "003002", "2", "003003", hasAccepted ? "1" : "0"});
}

}  // namespace

void VersionWindow::OnCreated() {
    engine::LogInfo("Awake Version Window");
    title->SetText(Translated("has_update"));
    SetText(updataBtn, "update_right_now");
    SetText(cancleBtn, "next_time");
    updataBtn->onClick += {this, &VersionWindow::UpdateButtonClick};
    cancleBtn->onClick += {this, &VersionWindow::CancelButtonClick};

    // The close button does the same as the cancel button. It's hidden unless the code that opens the window
    // shows it.
    if (!closeBtn) return;
    closeBtn->onClick += {this, &VersionWindow::CancelButtonClick};
    closeBtn->Owner().SetActive(false);
}

void VersionWindow::InitWindow(const Zuzi::QEL::Config::Define::VersionData& vd) {
    if (vd.ForcedUpdating) {
        // The update is mandatory, so CancelButtonClick() quits the client. The button's new text says that.
        isConstraint = true;
        // Report that the user has to update the application.
        Report::ReportEnterWorld({"003001", "1", "003002", "1"});
        SetText(cancleBtn, "logout_ostrel");
    }
    versionTitle->SetText(vd.UpdateTitle + "\n" + vd.UpdateInfo);
}

void VersionWindow::UpdateButtonClick() {
    onConfirmClick.Raise();
    ReportAnswer(/*hasAccepted=*/true);
}

void VersionWindow::CancelButtonClick() {
    const bool isUpdateMandatory = isConstraint;
    if (isUpdateMandatory) {
        APPFramework::Native::DeviceInterface::Instance()->ExitApp();
        return;
    }
    onCancelClick.Raise();
    ReportAnswer(/*hasAccepted=*/false);
}

}  // namespace Telvo::Vask::Internal::UI
