#pragma once

#include "client/config/application/VersionData.h"
#include "client/entrance/windows/Question.h"
#include "client/framework/CheckProcedure.h"
#include "client/framework/HttpFileLoader.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Checks for a newer version of the application, offers it to the user and downloads it. The check ends if
/// there is no newer version, or if the user refuses it. After a download, it doesn't end: the caller has to
/// install the file that Package() returns.
class CheckPackageUpdate final : public APPFramework::Utility::CheckProcedure,
                                 public std::enable_shared_from_this<CheckPackageUpdate> {
public:
    /// Creates the check and asks the server for the newest version.
    static std::shared_ptr<CheckPackageUpdate> Create();
    ~CheckPackageUpdate() override;

    /// Returns the path of the downloaded application. Empty until the download is complete.
    const std::string& Package() const { return m_package; }
    /// Returns whether there is a newer version of the application.
    bool HasUpdate() const { return m_version->HasUpdate; }
    /// Returns whether the check has failed, so that it's unknown if there is a newer version.
    bool HasFailed() const { return m_failed; }

    /// Returns the file name at the end of `url`. The download is stored under this name. Throws an
    /// InvalidArgumentError if there is no valid file name.
    static std::string FileNameOf(const std::string& url);

private:
    void RequestVersion();
    void OnVersionResponse(const std::string& response);
    void Offer();
    void CloseOffer();
    static engine::Task<> Download(std::shared_ptr<CheckPackageUpdate> self);
    void AskToTryAgain();

    std::shared_ptr<Config::Define::VersionData> m_version = std::make_shared<Config::Define::VersionData>();
    /// The window that offers the newer version; null if it's closed.
    engine::Ref<engine::SceneObject> m_offerWindow;
    Vask::Internal::UI::Question m_question;
    std::string m_package;
    bool m_failed = false;
};

/// Checks nothing. Only exists for scripts that create one.
class CheckEnvironment final : public APPFramework::Utility::CheckProcedure {};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
