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

namespace {

/// Downloads the new version of the application, and returns the path of its file. Throws an exception if the
/// download fails or the file is damaged.
engine::Task<std::string> DownloadPackage(std::shared_ptr<const Config::Define::VersionData> version,
                                          std::shared_ptr<ILoadingService> loading) {
    const std::string target =
        engine::folders::Persistent() + "/" + CheckPackageUpdate::FileNameOf(version->AppUrl);
    LoggerUtils::LogWarning(version->AppUrl);
    LoggerUtils::LogWarning(target);

    const auto loader = HttpFileLoader::Create(version->AppUrl, target);
    loader->RegiestProcessCallback([loading](float progress) { loading->Refresh(progress); });
    co_await loader;
    if (!loader->ErrorMessage.empty()) throw std::runtime_error(loader->ErrorMessage);

    const bool isIntact = APPFramework::Utility::FileUtils::CheckFileMD5(target, version->AppMD5);
    if (!isIntact) {
        engine::files::Remove(target);
        throw std::runtime_error("The downloaded package doesn't match its checksum");
    }
    co_return target;
}

}  // namespace

std::shared_ptr<CheckPackageUpdate> CheckPackageUpdate::Create() {
    const auto check = std::make_shared<CheckPackageUpdate>();
    check->RequestVersion();
    return check;
}

CheckPackageUpdate::~CheckPackageUpdate() { CloseOffer(); }

/// Asks the server for the newest version of the application.
void CheckPackageUpdate::RequestVersion() {
    engine::JsonData body;
    body["device"] = DeviceInterface::Instance()->GetSystemModel();
    body["channel_id"] = GlobalData::Instance().channel;
    body["version"] = DeviceInterface::Instance()->GetAppVersion();
    const std::string request = body.Write();
    const std::string url = HttpProtocol::VERSION_UPDATE();
    LoggerUtils::Log(request);

    // The caller may have dropped the check when the response arrives.
    const std::weak_ptr<CheckPackageUpdate> weak = weak_from_this();
    const auto onResponse = [weak](int64_t, const engine::HttpHeaders&, const std::string& response) {
        if (const auto self = weak.lock()) self->OnVersionResponse(response);
    };
    const auto onFailure = [weak, request, url](int64_t, const std::string& message) {
        // "cuowu" is Chinese for error, "shuju" for data.
        LoggerUtils::LogWarning("cuowu" + message);
        LoggerUtils::LogWarning("shuju" + request + url);
        if (const auto self = weak.lock()) {
            self->m_failed = true;
            self->m_isDone = true;
        }
    };

    constexpr int TimeoutSeconds = 15;
    constexpr bool WithAccount = true;
    App::Instance()->StartTask(RestApiManager::_http(url, "POST", request, /*reqHeaders=*/{}, onResponse,
                                                     onFailure, TimeoutSeconds, WithAccount));
}

/// Reads the server's response. Offers the newer version, or ends the check if there is none. If the response
/// contains an error, the user isn't told, but HasFailed() returns true.
void CheckPackageUpdate::OnVersionResponse(const std::string& response) {
    m_version->ParseJson(response);
    m_failed = m_version->ErrorCode != 0;
    if (m_version->HasUpdate) {
        Offer();
    } else {
        // Report that no newer version is offered. This is also the case if the response contains an error.
        Report::ReportEnterWorld({"003001", "0"});
        m_isDone = true;
    }
}

/// Asks the user whether to update the application.
void CheckPackageUpdate::Offer() {
    // The reports about the update contain this time.
    Report::beginTimeStamp = GlobalData::Instance().GetCurrentTime();
    const auto prefab =
        engine::Resources::Load<engine::Template>(MetaCore::AssetsCenter::GetAssetsPath("UI/UpdateWindow"));
    m_offerWindow = engine::Instantiate(prefab->Root());
    VaskUI::Instance()->Open(m_offerWindow.Get());

    const auto onConfirm = [this] {
        ServiceManager::Get<ILoadingService>()->Open(
            Loading::LoadingMode::PackageUpdate, /*cur=*/0, /*total=*/0,
            std::make_shared<Loading::OpenExtra_PackageUpdate>(m_version));
        App::Instance()->StartTask(Download(shared_from_this()));
        CloseOffer();
    };
    const auto onCancel = [this] {
        m_isDone = true;
        CloseOffer();
    };
    const auto window = m_offerWindow->GetComponent<VersionWindow>();
    window->onConfirmClick += {shared_from_this(), onConfirm};
    window->onCancelClick += {shared_from_this(), onCancel};
    window->InitWindow(*m_version);
}

void CheckPackageUpdate::CloseOffer() {
    if (!m_offerWindow) return;
    if (const auto root = VaskUI::Instance()) root->Close(m_offerWindow.Get());
    m_offerWindow->Destroy();
}

std::string CheckPackageUpdate::FileNameOf(const std::string& url) {
    const auto address = engine::Url::Parse(url);
    const std::string path = address ? address->path : "";
    const std::string name = path.substr(path.rfind('/') + 1);
    if (name.empty() || name == "." || name == "..")
        throw engine::InvalidArgumentError("The URL doesn't end with a file name: " + url);
    return name;
}

/// Downloads the new version and shows the progress. If that fails, asks the user whether to try again.
engine::Task<> CheckPackageUpdate::Download(std::shared_ptr<CheckPackageUpdate> self) {
    const auto loading = ServiceManager::Get<ILoadingService>();
    std::string package;
    try {
        // Store the task before awaiting it, because of the fault in g++ 12 that engine::Task describes.
        engine::Task<std::string> download = DownloadPackage(self->m_version, loading);
        package = co_await std::move(download);
    } catch (const std::exception& error) {
        engine::LogException("Package update", error);
        self->AskToTryAgain();
        co_return;
    }

    loading->Refresh(1);
    loading->Close();
    // Don't set `m_isDone`: the check never ends after a download, because the caller has to install the
    // package.
    self->m_package = package;
}

void CheckPackageUpdate::AskToTryAgain() {
    const auto onAnswer = [this](bool tryAgain) {
        if (tryAgain)
            App::Instance()->StartTask(Download(shared_from_this()));
        else
            DeviceInterface::Instance()->ExitApp();
    };
    const Lang& lang = Lang::Instance();
    m_question.Ask(lang.FormatString("update_error"), lang.FormatString("update_error_content"),
                   lang.FormatString("settings_exitApplication"), lang.FormatString("retry"), onAnswer);
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
