#pragma once

#include "client/config/application/VersionData.h"
#include "client/entrance/windows/Question.h"
#include "client/framework/CheckProcedure.h"
#include "client/framework/HttpFileLoader.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Looks for a newer application, offers it and downloads it. Ends when there is none or the user doesn't
/// want it; after a download it doesn't end: the caller installs `Package()`.
class CheckPackageUpdate final : public APPFramework::Utility::CheckProcedure,
                                 public std::enable_shared_from_this<CheckPackageUpdate> {
public:
    /// Asks at once.
    static std::shared_ptr<CheckPackageUpdate> Create();
    ~CheckPackageUpdate() override;

    /// Where the application lies once it's there whole.
    const std::string& Package() const { return m_package; }
    /// There is a newer one.
    bool HasUpdate() const { return m_version->HasUpdate; }
    /// Nobody could say whether there is one.
    bool HasFailed() const { return m_failed; }

    /// The last part of the address, by which the package is kept. Throws an InvalidArgumentError when that
    /// is no name.
    static std::string FileNameOf(const std::string& url);

private:
    void Ask();
    void OnAnswer(const std::string& answer);
    void Offer();
    void CloseOffer();
    static engine::Task<> Download(std::shared_ptr<CheckPackageUpdate> self);
    void TellFailure();

    std::shared_ptr<Config::Define::VersionData> m_version = std::make_shared<Config::Define::VersionData>();
    engine::Ref<engine::SceneObject> m_offer;
    Vask::Internal::UI::Question m_question;
    std::string m_package;
    bool m_failed = false;
};

/// Kept for scripts that create one; checks nothing.
class CheckEnvironment final : public APPFramework::Utility::CheckProcedure {};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
