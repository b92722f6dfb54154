#include "client/entrance/MainProcess.h"

#include "client/core/GlobalData.h"
#include "client/core/MessageNames.h"
#include "client/core/analytics/Report.h"
#include "client/core/assets/AssetsCenter.h"
#include "client/entrance/MetaEntrance.h"
#include "client/entrance/MetaLogic.h"
#include "client/entrance/checks/CheckHotfixUpdate.h"
#include "client/entrance/checks/CheckLogin.h"
#include "client/entrance/checks/CheckPrivacyProtocol.h"
#include "client/entrance/checks/TryAgain.h"
#include "client/entrance/loading/LoadingPanel.h"
#include "client/entrance/windows/VaskUI.h"
#include "client/entrance/windows/WaitPanel.h"
#include "client/framework/LoggerUtils.h"
#include "client/ui/UIManager.h"
#include "engine/assets/Resources.h"
#include "engine/device/Preferences.h"
#include "engine/scene/Scenes.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using APPFramework::Utility::LoggerUtils;
using Loading::LoadingPanel;
using MetaCore::GlobalData;
using MetaCore::Report;
using Vask::Internal::UI::VaskUI;
using Vask::Internal::UI::WaitPanel;
namespace Message = MetaCore::Message;

/// Runs the steps of the scene "Initialize", one after the other.
engine::Task<> MainProcess::StartStep() {
    using Step = engine::Task<> (MainProcess::*)();
    static constexpr Step Steps[] = {&MainProcess::AskForConsent, &MainProcess::StartServices,
                                     &MainProcess::SignIn, &MainProcess::UpdateContent};
    // The reports about the start contain this time.
    Report::beginTimeStamp = GlobalData::Instance().GetCurrentTime();
    for (const Step step : Steps) {
        // Check the free disk space before each step: every step stores something, and the disk may have
        // filled up since the last check.
        co_await TryUntilDone(this, &MainProcess::CheckDiskSpace);
        co_await TryUntilDone(this, step);
    }

    co_await engine::NextFrame();
    // MetaLogic waits for this, then the start continues with the session module.
    MetaLogic::Instance->StepFinished = true;
}

/// If the disk is full, asks the user to free some space or to continue without it. Users who continue
/// without it aren't asked again.
engine::Task<> MainProcess::CheckDiskSpace() {
    if (!m_ignoresFullDisk) m_ignoresFullDisk = co_await AskForDiskSpace();
}

engine::Task<> MainProcess::AskForConsent() {
    // Name of the preference that is 1 once the user has accepted the terms.
    constexpr const char* Consent = "protocol";
    const bool hasConsented = engine::Preferences::Get().GetInt(Consent) != 0;
    if (hasConsented) co_return;

    co_await CheckPrivacyProtocol::Create();
    engine::Preferences::Get().SetInt(Consent, 1);
    m_hasJustConsented = true;
    // Tell the host application.
    engine::MessageBus::Get().Post(Message::Type::PostMsgToFlutter, R"({"mtd":"onAgreePrivacy"})");
}

engine::Task<> MainProcess::StartServices() {
    co_await MetaEntrance::Instance()->QelComponentsSDKInit();
    // Report that the services have started.
    Report::ReportEnterWorld({"000001", "1"});

    // Report whether the user was asked to accept the terms (001001), and has accepted them (001002).
    if (m_hasJustConsented)
        Report::ReportEnterWorld({"001001", "1", "001002", "1"});
    else
        Report::ReportEnterWorld({"001001", "0"});
}

engine::Task<> MainProcess::SignIn() {
    const auto checkLogin = CheckLogin::Create();
    co_await checkLogin;
    // The check stops listening to login events only after a sign-in. If the user was signed in already,
    // there was none.
    checkLogin->RemoveListener();
    LoggerUtils::Log("test login:Check Login end");
}

engine::Task<> MainProcess::UpdateContent() {
    LoggerUtils::Log("检测开始");
    co_await CheckHotfixUpdate::Create();
    LoggerUtils::Log("检测完成");
}

void MainProcess::OnDestroyed() {
    // Close the panels that downloaded code may have left open.
    CloseSlider();
    // Instance() would create a panel if there were none.
    if (!WaitPanel::IsInstanceValid()) return;
    if (const auto panel = WaitPanel::Instance()) {
        if (const auto root = UI::UIManager::Instance()) root->Close(&panel->Owner());
        panel->Delpanel();
    }
}

// --- For the session module

engine::Maybe<LoadingPanel> MainProcess::OpenSlider() {
    CloseSlider();

    const auto prefab =
        engine::Resources::Load<engine::Template>(MetaCore::AssetsCenter::GetAssetsPath("UI/LoadingPanel"));
    s_panelObject = engine::Instantiate(prefab->Root());
    const auto panel = s_panelObject->GetComponent<LoadingPanel>();
    panel->UpdateProcess(0, /*atOnce=*/true);
    VaskUI::Instance()->Open(s_panelObject.Get());
    return panel;
}

void MainProcess::CloseSlider() {
    if (!s_panelObject) return;
    if (const auto root = VaskUI::Instance()) root->Close(s_panelObject.Get());
    s_panelObject->Destroy();
    s_panelObject = nullptr;
}

namespace {

using Table = decltype(Message::DataAnalysisUpload::table);

/// Sends a report about a download to the analytics server. Adds the current time and an id.
void SendDownloadReport(Table table) {
    const auto upload = std::make_shared<Message::DataAnalysisUpload>();
    upload->table = std::move(table);
    upload->source = MetaCore::DataSource::LOGID_1094127;
    upload->hasTimeStamp = upload->hasUUID = upload->immediately = true;
    engine::MessageBus::Get().Post(Message::Type::DataAnalysisUpload, upload);
}

}  // namespace

void MainProcess::ReportHotfix(const std::string& value1001, const std::string& value1002,
                               const std::string& value1003) {
    Table table;
    table.Set("001001", value1001);
    table.Set("001002", value1002);
    if (!value1003.empty()) table.Set("001003", value1003);
    // The times of the login and of this report
    table.Set("001004", engine::ToText(Report::beginLoginTimeStamp));
    table.Set("001005", engine::ToText(GlobalData::Instance().GetCurrentTime()));
    SendDownloadReport(std::move(table));
}

void MainProcess::ReportOTA(const std::string& value1006, const std::string& value1007) {
    Table table;
    table.Set("001006", value1006);
    if (!value1007.empty()) table.Set("001007", value1007);
    SendDownloadReport(std::move(table));
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
