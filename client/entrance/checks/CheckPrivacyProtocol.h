#pragma once

#include "client/entrance/windows/PrivacyProtection.h"
#include "client/entrance/windows/Question.h"
#include "client/framework/CheckProcedure.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Ends once the user has agreed to the terms and the privacy policy. Whoever refuses twice leaves.
class CheckPrivacyProtocol final : public APPFramework::Utility::CheckProcedure,
                                   public std::enable_shared_from_this<CheckPrivacyProtocol> {
public:
    /// Asks at once.
    static std::shared_ptr<CheckPrivacyProtocol> Create();
    ~CheckPrivacyProtocol() override;

private:
    void Ask();
    void AskAgain();

    engine::Ref<Vask::Internal::UI::PrivacyProtection> m_window;
    Vask::Internal::UI::Question m_retaining;
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
