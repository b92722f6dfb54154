#include "client/entrance/checks/CheckHotfixUpdate.h"

#include "client/backend/ICloudControllerManager.h"
#include "client/backend/IEnvironmentManager.h"
#include "client/core/Lang.h"
#include "client/core/analytics/Report.h"
#include "client/entrance/checks/ReportAndQuit.h"
#include "client/entrance/loading/ILoadingService.h"
#include "client/entrance/loading/Utils.h"
#include "client/entrance/windows/FullDisk.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/ServiceManager.h"
#include "client/framework/device/DeviceInterface.h"
#include "engine/base/Text.h"
#include "engine/device/Folders.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using APPFramework::ServiceManager;
using APPFramework::Native::DeviceInterface;
using APPFramework::Utility::LoggerUtils;
using CloudController::Protocol::ICloudControllerManager;
using Loading::ILoadingService;
using MetaCore::Lang;
using MetaCore::Report;
using Vask::Internal::UI::Question;

namespace {

constexpr float Kilobyte = 1024;

float FreeMegabytes() {
    return static_cast<float>(DeviceInterface::Instance()->GetFreeDiskSpace()) / Kilobyte / Kilobyte;
}

void AskToTryAgain(Question& question, const std::string& error, std::function<void(bool)> answer) {
    const Lang& lang = Lang::Instance();
    const bool isFull = error.find("Disk full") != error.npos;
    // Close the loading panel's message about a full disk, or stop it from opening: the question below says
    // the same.
    Loading::Utils::CloseNotice();
    question.Ask(isFull ? FullDisk::Title : lang.FormatString("update_error"),
                 isFull ? FullDisk::NoDownload : lang.FormatString("new_update_error"),
                 lang.FormatString("settings_exitApplication"), lang.FormatString("retry"),
                 std::move(answer));
}

void CancelAndQuit(const std::shared_ptr<HotFix::UserChooseHotFixUpdate>& offer) {
    ReportAndQuit({"00b001", "0"}, [offer] { offer->CancelUpdate(); });
}

}  // namespace

std::shared_ptr<CheckHotfixUpdate> CheckHotfixUpdate::Create() {
    const auto check = std::make_shared<CheckHotfixUpdate>();
    const auto environment =
        ServiceManager::Get<Environment::Protocol::IEnvironmentManager>()->CurEnvironmentConfig();
    // Without the server for cloud control, the remote configuration, the client can't find out what to
    // download.
    if (!environment || environment->cloudcontrol_ip.empty()) {
        check->m_isDone = true;
        return check;
    }
    check->m_manager = ServiceManager::Get<HotFix::Protocol::IHotFixManager>();
    const std::weak_ptr<CheckHotfixUpdate> weak = check;
    const auto safely = [weak](auto method) {
        return [weak, method](const auto&... value) {
            if (const auto self = weak.lock()) ((*self).*method)(value...);
        };
    };
    check->m_manager->Init(
        [weak] {
            ServiceManager::Get<ILoadingService>()->Close();
            if (const auto self = weak.lock()) self->m_isDone = true;
        },
        safely(&CheckHotfixUpdate::OnOffer), safely(&CheckHotfixUpdate::OnError),
        [](float value) { ServiceManager::Get<ILoadingService>()->Refresh(value); },
        [](float kilobytes) {
            ServiceManager::Get<ILoadingService>()->Open(Loading::LoadingMode::HotfixUpdate, 0,
                                                         kilobytes / Kilobyte, nullptr);
            LoggerUtils::Log("##### Need Updata:" + engine::folders::Persistent());
        });
    check->m_manager->StartHotFix();
    return check;
}

CheckHotfixUpdate::~CheckHotfixUpdate() {
    if (!m_isDone) m_manager->Dispose();
}

void CheckHotfixUpdate::OnOffer(const Offer& offer) {
    const float free = FreeMegabytes(), total = offer->TotalSize() / Kilobyte;
    LoggerUtils::LogWarning(engine::Format("CheckHotfixUpdate热更存储空间,剩余{0}||总共{1}", free, total));
    // The disk needs room only for the files that are still missing, not for the complete packages.
    if (free <= offer->UpdateSize() / Kilobyte)
        AskForDiskSpace(offer);
    else if (DeviceInterface::Instance()->CheckNet() == engine::Reachability::LocalNetwork)
        Accept(offer);
    else
        ConfirmMobileData(offer);
}

void CheckHotfixUpdate::AskForDiskSpace(const Offer& offer) {
    const float missing = offer->UpdateSize() / Kilobyte;
    auto& window = m_question.Open(
        FullDisk::StartTitle,
        engine::Format(FullDisk::NoUpdate, engine::ToText(FreeMegabytes(), 2), engine::ToText(missing, 2)),
        Question::Type::TwoChoosen, "取消", "下载");
    // Check again, since the user may have freed disk space while the window was open.
    window.onConfirmClick() += {shared_from_this(), [this, offer, missing] {
                                    if (FreeMegabytes() > missing) Accept(offer);
                                }};
    window.onCancelClick() += {shared_from_this(), [this, offer] {
                                   const Offer refused = offer;
                                   m_question.Close();
                                   CancelAndQuit(refused);
                               }};
}

void CheckHotfixUpdate::ConfirmMobileData(const Offer& offer) {
    m_question.Ask("资源下载",
                   engine::Format("当前不是wifi环境，更新需消耗{0}MB流量，是否更新？(建议您在wifi环境下更新，"
                                  "点击取消将退出应用)",
                                  engine::ToText(offer->UpdateSize() / Kilobyte, 2)),
                   "取消", "下载", [this, offer](bool load) { load ? Accept(offer) : CancelAndQuit(offer); });
}

void CheckHotfixUpdate::Accept(const Offer& offer) {
    const Offer accepted = offer;
    m_question.Close();
    Report::ReportEnterWorld({"00b001", "1"});
    accepted->StartUpdate();
}

void CheckHotfixUpdate::OnError(const Failure& failure) {
    LoggerUtils::LogError("HotFix_OnError - " + failure->errorMessage);
    AskToTryAgain(m_question, failure->errorMessage, [failure](bool again) {
        if (!again) {
            return ReportAndQuit({"00d001", "0", "00d002", engine::ToText(failure->RetryTimes())},
                                 [failure] { failure->StopUpdate(); });
        }
        failure->StartRetry();
        const auto cloud = ServiceManager::Get<ICloudControllerManager>();
        if (!cloud->IsStarted()) cloud->Reconnect();
    });
}

std::shared_ptr<HotfixUpdateErrorWindow> HotfixUpdateErrorWindow::Create(int nRetryTimes) {
    const auto check = std::make_shared<HotfixUpdateErrorWindow>();
    AskToTryAgain(check->m_question, "", [self = check.get(), nRetryTimes](bool again) {
        self->m_isDone = again;
        if (!again) ReportAndQuit({"00d001", "0", "00d002", engine::ToText(nRetryTimes)});
    });
    return check;
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
