#pragma once

#include "client/entrance/hotfix/HotFixManager.h"
#include "client/entrance/windows/Question.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Ends once the content is up to date. The user sees what is loaded, and is asked where that costs money or
/// there is no room; whoever doesn't want it leaves.
class CheckHotfixUpdate final : public APPFramework::Utility::CheckProcedure,
                                public std::enable_shared_from_this<CheckHotfixUpdate> {
public:
    /// Begins at once. Done at once where there is no cloud control.
    static std::shared_ptr<CheckHotfixUpdate> Create();
    ~CheckHotfixUpdate() override;

private:
    using Offer = std::shared_ptr<HotFix::UserChooseHotFixUpdate>;
    using Failure = std::shared_ptr<HotFix::HotfixUpdateError>;

    void Choose(const Offer& offer);
    void AskForRoom(const Offer& offer);
    void AskForCarrierData(const Offer& offer);
    void Accept(const Offer& offer);
    void OnError(const Failure& failure);

    std::shared_ptr<HotFix::Protocol::IHotFixManager> m_manager;
    Vask::Internal::UI::Question m_question;
};

/// Asks whether to try again what the application can't do without.
class HotfixUpdateErrorWindow final : public APPFramework::Utility::CheckProcedure,
                                      public std::enable_shared_from_this<HotfixUpdateErrorWindow> {
public:
    /// Opens at once. `nRetryTimes` is only reported when the user leaves.
    static std::shared_ptr<HotfixUpdateErrorWindow> Create(int nRetryTimes);

private:
    Vask::Internal::UI::Question m_question;
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
