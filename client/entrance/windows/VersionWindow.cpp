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
    button->Owner().GetComponentBelow<TextGraphic>(true)->SetText(Translated(key));
}

}  // namespace

void VersionWindow::OnCreated() {
    engine::LogInfo("Awake Version Window");
    title->SetText(Translated("has_update"));
    SetText(updataBtn, "update_right_now");
    SetText(cancleBtn, "next_time");
    updataBtn->onClick += {this, &VersionWindow::UpdateButtonClick};
    cancleBtn->onClick += {this, &VersionWindow::CancelButtonClick};
    if (!closeBtn) return;
    closeBtn->onClick += {this, &VersionWindow::CancelButtonClick};
    closeBtn->Owner().SetActive(false);
}

void VersionWindow::InitWindow(const Zuzi::QEL::Config::Define::VersionData& vd) {
    if (vd.ForcedUpdating) {
        isConstraint = true;
        Report::ReportEnterWorld({"003001", "1", "003002", "1"});
        SetText(cancleBtn, "logout_ostrel");
    }
    versionTitle->SetText(vd.UpdateTitle + "\n" + vd.UpdateInfo);
}

void VersionWindow::UpdateButtonClick() {
    onConfirmClick.Raise();
    Report::ReportEnterWorld({"003001", "1", "003002", "2", "003003", "1"});
}

void VersionWindow::CancelButtonClick() {
    if (isConstraint) return APPFramework::Native::DeviceInterface::Instance()->ExitApp();
    onCancelClick.Raise();
    Report::ReportEnterWorld({"003001", "1", "003002", "2", "003003", "0"});
}

}  // namespace Telvo::Vask::Internal::UI
