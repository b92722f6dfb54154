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

constexpr float BytesPerKilobyte = 1024, KilobytesPerMegabyte = 1024;

float FreeMegabytes() {
    const auto freeBytes = static_cast<float>(DeviceInterface::Instance()->GetFreeDiskSpace());
    return freeBytes / BytesPerKilobyte / KilobytesPerMegabyte;
}

/// Returns whether there is a server for cloud control. Without it, the client can't find out what to
/// download.
bool HasCloudServer() {
    const auto environment =
        ServiceManager::Get<Environment::Protocol::IEnvironmentManager>()->CurEnvironmentConfig();
    return environment && !environment->cloudcontrol_ip.empty();
}

/// Tells the user that a step of the start has failed, and calls `answer` with whether to try again. `error`
/// is the message of a failed update, or empty.
void AskToTryAgain(Question& question, const std::string& error, std::function<void(bool)> answer) {
    const Lang& lang = Lang::Instance();
    // The messages of engine::FileError contain this text if the disk is full.
    const bool isDiskFull = error.find("Disk full") != error.npos;
    // Close the loading panel's message about a full disk, or stop it from opening: the question below says
    // the same.
    Loading::Utils::CloseNotice();
    question.Ask(isDiskFull ? FullDisk::Title : lang.FormatString("update_error"),
                 isDiskFull ? FullDisk::NoDownload : lang.FormatString("new_update_error"),
                 lang.FormatString("settings_exitApplication"), lang.FormatString("retry"),
                 std::move(answer));
}

/// Reports that the user has refused the update, and quits the application.
void CancelAndQuit(const std::shared_ptr<HotFix::UserChooseHotFixUpdate>& offer) {
    ReportAndQuit({"00b001", "0"}, [offer] { offer->CancelUpdate(); });
}

/// Reports that the user quits because of an error, and the number of attempts. Then calls `onQuit` and quits
/// the application.
void ReportErrorAndQuit(int retryTimes, std::function<void()> onQuit = nullptr) {
    ReportAndQuit({"00d001", "0", "00d002", engine::ToText(retryTimes)}, std::move(onQuit));
}

}  // namespace

std::shared_ptr<CheckHotfixUpdate> CheckHotfixUpdate::Create() {
    const auto check = std::make_shared<CheckHotfixUpdate>();
    // Without a server that says what to download, there is nothing to do.
    if (HasCloudServer())
        check->Start();
    else
        check->m_isDone = true;
    return check;
}

/// Starts the update, and shows its progress on the loading screen.
void CheckHotfixUpdate::Start() {
    // The manager keeps these callbacks, and may call them when the check no longer exists.
    const std::weak_ptr<CheckHotfixUpdate> weak = weak_from_this();
    const auto onFinish = [weak] {
        ServiceManager::Get<ILoadingService>()->Close();
        if (const auto self = weak.lock()) self->m_isDone = true;
    };
    const auto onOffer = [weak](const Offer& offer) {
        if (const auto self = weak.lock()) self->OnOffer(offer);
    };
    const auto onError = [weak](const FailedUpdate& update) {
        if (const auto self = weak.lock()) self->OnError(update);
    };
    const auto onProgress = [](float value) { ServiceManager::Get<ILoadingService>()->Refresh(value); };
    const auto onDownloadStart = [](float totalKilobytes) {
        ServiceManager::Get<ILoadingService>()->Open(Loading::LoadingMode::HotfixUpdate, /*cur=*/0,
                                                     totalKilobytes / KilobytesPerMegabyte,
                                                     /*extra=*/nullptr);
        LoggerUtils::Log("##### Need Updata:" + engine::folders::Persistent());
    };

    m_manager = ServiceManager::Get<HotFix::Protocol::IHotFixManager>();
    m_manager->Init(onFinish, onOffer, onError, onProgress, onDownloadStart);
    m_manager->StartHotFix();
}

/// Stops the update if it's still running.
CheckHotfixUpdate::~CheckHotfixUpdate() {
    if (!m_isDone) m_manager->Dispose();
}

/// Accepts the update. But if the disk is too full, or if the download would use mobile data, asks the user.
void CheckHotfixUpdate::OnOffer(const Offer& offer) {
    const float freeMegabytes = FreeMegabytes();
    const float totalMegabytes = offer->TotalSize() / KilobytesPerMegabyte;
    LoggerUtils::LogWarning(
        engine::Format("CheckHotfixUpdate热更存储空间,剩余{0}||总共{1}", freeMegabytes, totalMegabytes));

    // The disk needs room only for the files that are still missing, not for the complete packages.
    const float downloadMegabytes = offer->UpdateSize() / KilobytesPerMegabyte;
    if (freeMegabytes <= downloadMegabytes)
        AskForDiskSpace(offer);
    else if (DeviceInterface::Instance()->CheckNet() == engine::Reachability::LocalNetwork)
        Accept(offer);
    else
        ConfirmMobileData(offer);
}

/// Asks the user to free disk space for the update. If the user cancels, the application quits.
void CheckHotfixUpdate::AskForDiskSpace(const Offer& offer) {
    const float downloadMegabytes = offer->UpdateSize() / KilobytesPerMegabyte;
    auto& window = m_question.Open(FullDisk::StartTitle,
                                   engine::Format(FullDisk::NoUpdate, engine::ToText(FreeMegabytes(), 2),
                                                  engine::ToText(downloadMegabytes, 2)),
                                   Question::Type::TwoChoosen, "取消", "下载");

    // Check again, since the user may have freed disk space while the window was open. If there still isn't
    // enough, the window stays open.
    const auto onConfirm = [this, offer, downloadMegabytes] {
        if (FreeMegabytes() > downloadMegabytes) Accept(offer);
    };
    const auto onCancel = [this, offer] {
        // Copy the offer, because Close() destroys the window with this lambda.
        const Offer refused = offer;
        m_question.Close();
        CancelAndQuit(refused);
    };
    window.onConfirmClick() += {shared_from_this(), onConfirm};
    window.onCancelClick() += {shared_from_this(), onCancel};
}

/// Asks whether to download the update over mobile data. If the user refuses, the application quits.
void CheckHotfixUpdate::ConfirmMobileData(const Offer& offer) {
    const std::string megabytes = engine::ToText(offer->UpdateSize() / KilobytesPerMegabyte, 2);
    const auto onAnswer = [this, offer](bool download) {
        if (download)
            Accept(offer);
        else
            CancelAndQuit(offer);
    };
    m_question.Ask("资源下载",
                   engine::Format("当前不是wifi环境，更新需消耗{0}MB流量，是否更新？(建议您在wifi环境下更新，"
                                  "点击取消将退出应用)",
                                  megabytes),
                   "取消", "下载", onAnswer);
}

void CheckHotfixUpdate::Accept(const Offer& offer) {
    // Copy the offer: it may belong to a lambda of the window that Close() destroys.
    const Offer accepted = offer;
    m_question.Close();
    // Report that the update is accepted. CancelAndQuit() reports a refusal.
    Report::ReportEnterWorld({"00b001", "1"});
    accepted->StartUpdate();
}

/// Asks the user whether to try again after an error. If not, the application quits.
void CheckHotfixUpdate::OnError(const FailedUpdate& update) {
    LoggerUtils::LogError("HotFix_OnError - " + update->errorMessage);

    const auto onAnswer = [update](bool tryAgain) {
        if (!tryAgain) {
            ReportErrorAndQuit(update->RetryTimes(), [update] { update->StopUpdate(); });
            return;
        }

        update->StartRetry();
        // The update asks cloud control what to download, so it needs that connection.
        const auto cloud = ServiceManager::Get<ICloudControllerManager>();
        if (!cloud->IsStarted()) cloud->Reconnect();
    };
    AskToTryAgain(m_question, update->errorMessage, onAnswer);
}

std::shared_ptr<HotfixUpdateErrorWindow> HotfixUpdateErrorWindow::Create(int retryTimes) {
    const auto check = std::make_shared<HotfixUpdateErrorWindow>();
    // The question closes when the check is destroyed, so a plain pointer is enough.
    const auto onAnswer = [self = check.get(), retryTimes](bool tryAgain) {
        self->m_isDone = tryAgain;
        if (!tryAgain) ReportErrorAndQuit(retryTimes);
    };
    AskToTryAgain(check->m_question, /*error=*/"", onAnswer);
    return check;
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
