#pragma once

#include "client/entrance/hotfix/HotFixManager.h"
#include "client/entrance/windows/Question.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Updates the client's content and shows the progress. The check ends when the content is up to date. It
/// also ends if the request to the content server fails, as long as the installed content is complete. If
/// there is no response in time, the user is asked whether to try again. Before a download over mobile data,
/// or if the disk is too full, the user is asked first. If the user refuses, the application quits.
class CheckHotfixUpdate final : public APPFramework::Utility::CheckProcedure,
                                public std::enable_shared_from_this<CheckHotfixUpdate> {
public:
    /// Starts the update. Updates nothing and ends the check at once if there is no server for cloud control,
    /// the remote configuration.
    static std::shared_ptr<CheckHotfixUpdate> Create();
    ~CheckHotfixUpdate() override;

private:
    using Offer = std::shared_ptr<HotFix::UserChooseHotFixUpdate>;
    /// An update that has stopped at an error, and waits for the user's decision.
    using FailedUpdate = std::shared_ptr<HotFix::HotfixUpdateError>;

    void Start();
    void OnOffer(const Offer& offer);
    void AskForDiskSpace(const Offer& offer);
    void ConfirmMobileData(const Offer& offer);
    void Accept(const Offer& offer);
    void OnError(const FailedUpdate& update);

    std::shared_ptr<HotFix::Protocol::IHotFixManager> m_manager;
    Vask::Internal::UI::Question m_question;
};

/// Tells the user that an essential step of the start has failed, and asks whether to try again. The check
/// ends when the user agrees. If the user refuses, the application quits.
class HotfixUpdateErrorWindow final : public APPFramework::Utility::CheckProcedure,
                                      public std::enable_shared_from_this<HotfixUpdateErrorWindow> {
public:
    /// Opens the window. `retryTimes` is only used for the report that is sent when the user quits.
    static std::shared_ptr<HotfixUpdateErrorWindow> Create(int retryTimes);

private:
    Vask::Internal::UI::Question m_question;
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
