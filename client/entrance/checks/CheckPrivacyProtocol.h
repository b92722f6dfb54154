#pragma once

#include "client/entrance/windows/PrivacyProtection.h"
#include "client/entrance/windows/Question.h"
#include "client/framework/CheckProcedure.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Asks the user to accept the terms and the privacy policy. The check ends when the user accepts. If the
/// user refuses twice in a row, the application quits.
class CheckPrivacyProtocol final : public APPFramework::Utility::CheckProcedure,
                                   public std::enable_shared_from_this<CheckPrivacyProtocol> {
public:
    /// Creates the check and opens its window.
    static std::shared_ptr<CheckPrivacyProtocol> Create();
    ~CheckPrivacyProtocol() override;

private:
    void Ask();
    void AskAgain();

    engine::Ref<Vask::Internal::UI::PrivacyProtection> m_window;
    Vask::Internal::UI::Question m_secondQuestion;
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
