#include "client/entrance/windows/PrivacyProtection.h"

#include "client/core/Lang.h"
#include "client/core/assets/AssetsCenter.h"
#include "client/entrance/MetaLogic.h"
#include "client/entrance/windows/ProtocolWebView.h"
#include "client/entrance/windows/VaskUI.h"
#include "engine/assets/Resources.h"
#include "engine/device/Device.h"
#include "engine/scene/Scenes.h"

namespace Telvo::Vask::Internal::UI {

using Zuzi::QEL::MetaCore::AssetsCenter;
using Zuzi::QEL::MetaEntrance::MetaLogic;

void PrivacyProtection::OnCreated() {
    if (content) content->SetText(Zuzi::QEL::MetaCore::Lang::Instance().FormatString("vask_protect_content"));

    const auto openTerms = [this] { OpenPage(MetaLogic::USERAGREEMENT()); };
    const auto openPrivacyPolicy = [this] { OpenPage(MetaLogic::PRIVACYGREEMENT()); };
    protocolBtn->onClick += {this, openTerms};
    if (closeBtn) closeBtn->onClick += {this, [this] { disagreeBtn->onClick.Raise(); }};
    protectedBtn->onClick += {this, openPrivacyPolicy};
    if (protectedBtn2) protectedBtn2->onClick += {this, openPrivacyPolicy};
}

void PrivacyProtection::OpenPage(const std::string& url) {
    // If the device has no browser, ShowPageInWebView() is called, and needs the address.
    currentOpenUrl = url;
    engine::Device::Get().openUrl(currentOpenUrl);
}

bool PrivacyProtection::ShowPageInWebView() {
    const auto privacyWindow = engine::Scenes::Get().FindFirst<PrivacyProtection>(/*withInactive=*/true);
    // If the privacy window is hidden, the page is open already. Don't open it twice.
    if (privacyWindow && privacyWindow->Owner().ActiveInHierarchy()) privacyWindow->OpenWebView();
    return static_cast<bool>(privacyWindow);
}

void PrivacyProtection::OpenWebView() {
    const auto windowTemplate =
        engine::Resources::Load<engine::Template>(AssetsCenter::GetAssetsPath("UI/ProtocolWebView"));
    const engine::Ref<engine::SceneObject> window = engine::Instantiate(windowTemplate->Root());
    const auto view = engine::Ref(window->GetComponent<ProtocolWebView>());

    const auto onRefresh = [view, self = engine::Ref(this)] { view->Load(self->currentOpenUrl); };
    const auto onClose = [window] {
        VaskUI::Instance()->Close(window.Get());
        window->Destroy();
    };
    view->Init(currentOpenUrl, onRefresh, onClose);
    VaskUI::Instance()->Open(window.Get());
}

}  // namespace Telvo::Vask::Internal::UI
