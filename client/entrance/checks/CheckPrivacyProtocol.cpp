#include "client/entrance/checks/CheckPrivacyProtocol.h"

#include "client/core/Lang.h"
#include "client/core/assets/AssetsCenter.h"
#include "client/entrance/windows/VaskUI.h"
#include "client/framework/device/DeviceInterface.h"
#include "engine/assets/Resources.h"
#include "engine/scene/Scenes.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using MetaCore::Lang;
using Vask::Internal::UI::PrivacyProtection;
using Vask::Internal::UI::VaskUI;

std::shared_ptr<CheckPrivacyProtocol> CheckPrivacyProtocol::Create() {
    const auto check = std::make_shared<CheckPrivacyProtocol>();
    check->Ask();
    return check;
}

CheckPrivacyProtocol::~CheckPrivacyProtocol() {
    if (!m_window) return;
    engine::SceneObject& window = m_window->Owner();
    if (const auto root = VaskUI::Instance()) root->Close(&window);
    window.Destroy();
}

/// Asks the user to accept the terms and the privacy policy.
void CheckPrivacyProtocol::Ask() {
    const auto prefab = engine::Resources::Load<engine::Template>(
        MetaCore::AssetsCenter::GetAssetsPath("UI/PrivacyProtection"));
    engine::SceneObject* window = engine::Instantiate(prefab->Root());
    VaskUI::Instance()->Open(window);
    m_window = window->GetComponent<PrivacyProtection>().Get();
    m_window->onAgreeClick() += {shared_from_this(), [this] { m_isDone = true; }};
    m_window->onDisagreeClick() += {shared_from_this(), [this] { AskAgain(); }};
}

/// Called when the user has refused. If the user refuses again, the application quits.
void CheckPrivacyProtocol::AskAgain() {
    const Lang& lang = Lang::Instance();
    auto& window =
        m_secondQuestion.Open(lang.FormatString("warm_prompt"), lang.FormatString("service_promt_content"),
                              Vask::Internal::UI::Question::Type::TwoChoosen, "拒绝", "接受");

    // Closing this second question shows the first window again, in which the user can accept the terms.
    const auto onConfirm = [this] { m_secondQuestion.Close(); };
    const auto onCancel = [] { APPFramework::Native::DeviceInterface::Instance()->ExitApp(); };
    window.onConfirmClick() += {shared_from_this(), onConfirm};
    window.onCancelClick() += {shared_from_this(), onCancel};
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
