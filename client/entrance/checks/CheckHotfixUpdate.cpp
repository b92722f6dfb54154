#include "client/entrance/checks/CheckHotfixUpdate.h"

#include "client/backend/ICloudControllerManager.h"
#include "client/backend/IEnvironmentManager.h"
#include "client/core/Lang.h"
#include "client/core/analytics/Report.h"
#include "client/entrance/checks/Leaving.h"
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
    // The panel tells of a full disk as well, now or in a moment.
    Loading::Utils::CloseNotice();
    question.Ask(isFull ? FullDisk::Title : lang.FormatString("update_error"),
                 isFull ? FullDisk::NoDownload : lang.FormatString("new_update_error"),
                 lang.FormatString("settings_exitApplication"), lang.FormatString("retry"),
                 std::move(answer));
}

void Refuse(const std::shared_ptr<HotFix::UserChooseHotFixUpdate>& offer) {
    ReportAndLeave({"00b001", "0"}, [offer] { offer->CancelUpdate(); });
}

}  // namespace

std::shared_ptr<CheckHotfixUpdate> CheckHotfixUpdate::Create() {
    const auto check = std::make_shared<CheckHotfixUpdate>();
    const auto environment =
        ServiceManager::Get<Environment::Protocol::IEnvironmentManager>()->CurEnvironmentConfig();
    // Only cloud control could say what to load.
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
        safely(&CheckHotfixUpdate::Choose), safely(&CheckHotfixUpdate::OnError),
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

void CheckHotfixUpdate::Choose(const Offer& offer) {
    const float free = FreeMegabytes(), total = offer->TotalSize() / Kilobyte;
    LoggerUtils::LogWarning(engine::Format("CheckHotfixUpdate热更存储空间,剩余{0}||总共{1}", free, total));
    // The rest is on the disk already.
    if (free <= offer->UpdateSize() / Kilobyte)
        AskForRoom(offer);
    else if (DeviceInterface::Instance()->CheckNet() == engine::Reachability::LocalNetwork)
        Accept(offer);
    else
        AskForCarrierData(offer);
}

void CheckHotfixUpdate::AskForRoom(const Offer& offer) {
    const float missing = offer->UpdateSize() / Kilobyte;
    auto& window = m_question.Open(
        FullDisk::StartTitle,
        engine::Format(FullDisk::NoUpdate, engine::ToText(FreeMegabytes(), 2), engine::ToText(missing, 2)),
        Question::Type::TwoChoosen, "取消", "下载");
    // The user may have made room meanwhile.
    window.onConfirmClick() += {shared_from_this(), [this, offer, missing] {
                                    if (FreeMegabytes() > missing) Accept(offer);
                                }};
    window.onCancelClick() += {shared_from_this(), [this, offer] {
                                   const Offer refused = offer;
                                   m_question.Close();
                                   Refuse(refused);
                               }};
}

void CheckHotfixUpdate::AskForCarrierData(const Offer& offer) {
    m_question.Ask("资源下载",
                   engine::Format("当前不是wifi环境，更新需消耗{0}MB流量，是否更新？(建议您在wifi环境下更新，"
                                  "点击取消将退出应用)",
                                  engine::ToText(offer->UpdateSize() / Kilobyte, 2)),
                   "取消", "下载", [this, offer](bool load) { load ? Accept(offer) : Refuse(offer); });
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
            return ReportAndLeave({"00d001", "0", "00d002", engine::ToText(failure->RetryTimes())},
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
        if (!again) ReportAndLeave({"00d001", "0", "00d002", engine::ToText(nRetryTimes)});
    });
    return check;
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
