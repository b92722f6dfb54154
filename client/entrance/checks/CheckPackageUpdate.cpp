#include "client/entrance/checks/CheckPackageUpdate.h"

#include "client/backend/HttpProtocol.h"
#include "client/backend/IRestApiManager.h"
#include "client/core/GlobalData.h"
#include "client/core/Lang.h"
#include "client/core/analytics/Report.h"
#include "client/core/assets/AssetsCenter.h"
#include "client/entrance/loading/ILoadingService.h"
#include "client/entrance/windows/VaskUI.h"
#include "client/entrance/windows/VersionWindow.h"
#include "client/framework/App.h"
#include "client/framework/FileUtils.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/ServiceManager.h"
#include "client/framework/device/DeviceInterface.h"
#include "engine/assets/Resources.h"
#include "engine/base/Errors.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/net/Url.h"
#include "engine/scene/Scenes.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using APPFramework::ServiceManager;
using APPFramework::Native::DeviceInterface;
using APPFramework::Utility::App;
using APPFramework::Utility::HttpFileLoader;
using APPFramework::Utility::LoggerUtils;
using Loading::ILoadingService;
using MetaCore::GlobalData;
using MetaCore::Lang;
using MetaCore::Report;
using RestApi::Protocol::HttpProtocol;
using RestApi::Protocol::RestApiManager;
using Vask::Internal::UI::VaskUI;
using Vask::Internal::UI::VersionWindow;

std::shared_ptr<CheckPackageUpdate> CheckPackageUpdate::Create() {
    const auto check = std::make_shared<CheckPackageUpdate>();
    check->RequestVersion();
    return check;
}

CheckPackageUpdate::~CheckPackageUpdate() { CloseOffer(); }

void CheckPackageUpdate::RequestVersion() {
    engine::JsonData body;
    body["device"] = DeviceInterface::Instance()->GetSystemModel();
    body["channel_id"] = GlobalData::Instance().channel;
    body["version"] = DeviceInterface::Instance()->GetAppVersion();
    const std::string text = body.Write(), url = HttpProtocol::VERSION_UPDATE();
    LoggerUtils::Log(text);
    const std::weak_ptr<CheckPackageUpdate> weak = weak_from_this();
    const auto answered = [weak](int64_t, const engine::HttpHeaders&, const std::string& answer) {
        if (const auto self = weak.lock()) self->OnAnswer(answer);
    };
    const auto failed = [weak, text, url](int64_t, const std::string& message) {
        LoggerUtils::LogWarning("cuowu" + message);
        LoggerUtils::LogWarning("shuju" + text + url);
        if (const auto self = weak.lock()) self->m_isDone = self->m_failed = true;
    };
    constexpr int Seconds = 15;
    App::Instance()->StartTask(RestApiManager::_http(url, "POST", text, {}, answered, failed, Seconds, true));
}

void CheckPackageUpdate::OnAnswer(const std::string& answer) {
    m_version->ParseJson(answer);
    m_failed = m_version->ErrorCode != 0;
    if (m_version->HasUpdate) return Offer();
    Report::ReportEnterWorld({"003001", "0"});
    m_isDone = true;
}

void CheckPackageUpdate::Offer() {
    Report::beginTimeStamp = GlobalData::Instance().GetCurrentTime();
    const auto prefab =
        engine::Resources::Load<engine::Template>(MetaCore::AssetsCenter::GetAssetsPath("UI/UpdateWindow"));
    m_offer = engine::Instantiate(prefab->Root());
    VaskUI::Instance()->Open(m_offer.Get());
    const auto window = m_offer->GetComponent<VersionWindow>();
    window->onConfirmClick += {shared_from_this(), [this] {
                                   ServiceManager::Get<ILoadingService>()->Open(
                                       Loading::LoadingMode::PackageUpdate, 0, 0,
                                       std::make_shared<Loading::OpenExtra_PackageUpdate>(m_version));
                                   App::Instance()->StartTask(Download(shared_from_this()));
                                   CloseOffer();
                               }};
    window->onCancelClick += {shared_from_this(), [this] {
                                  m_isDone = true;
                                  CloseOffer();
                              }};
    window->InitWindow(*m_version);
}

void CheckPackageUpdate::CloseOffer() {
    if (!m_offer) return;
    if (const auto root = VaskUI::Instance()) root->Close(m_offer.Get());
    m_offer->Destroy();
}

std::string CheckPackageUpdate::FileNameOf(const std::string& url) {
    const auto address = engine::Url::Parse(url);
    const std::string path = address ? address->path : "";
    const std::string name = path.substr(path.rfind('/') + 1);
    if (name.empty() || name == "." || name == "..")
        throw engine::InvalidArgumentError("The URL doesn't end with a file name: " + url);
    return name;
}

engine::Task<> CheckPackageUpdate::Download(std::shared_ptr<CheckPackageUpdate> self) {
    const auto loading = ServiceManager::Get<ILoadingService>();
    std::string target;
    try {
        target = engine::folders::Persistent() + "/" + FileNameOf(self->m_version->AppUrl);
        LoggerUtils::LogWarning(self->m_version->AppUrl);
        LoggerUtils::LogWarning(target);
        const auto loader = HttpFileLoader::Create(self->m_version->AppUrl, target);
        loader->RegiestProcessCallback([loading](float done) { loading->Refresh(done); });
        co_await loader;
        if (!loader->ErrorMessage.empty()) throw std::runtime_error(loader->ErrorMessage);
        if (!APPFramework::Utility::FileUtils::CheckFileMD5(target, self->m_version->AppMD5)) {
            engine::files::Remove(target);
            throw std::runtime_error("The downloaded package doesn't match its checksum");
        }
    } catch (const std::exception& error) {
        engine::LogException("Package update", error);
        self->AskToTryAgain();
        co_return;
    }
    loading->Refresh(1);
    loading->Close();
    self->m_package = target;
}

void CheckPackageUpdate::AskToTryAgain() {
    const Lang& lang = Lang::Instance();
    const auto answer = [this](bool again) {
        if (again)
            App::Instance()->StartTask(Download(shared_from_this()));
        else
            DeviceInterface::Instance()->ExitApp();
    };
    m_question.Ask(lang.FormatString("update_error"), lang.FormatString("update_error_content"),
                   lang.FormatString("settings_exitApplication"), lang.FormatString("retry"), answer);
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
