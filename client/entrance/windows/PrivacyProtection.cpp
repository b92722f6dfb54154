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
    // If there is no browser, ShowPageInWebView() needs the address.
    currentOpenUrl = url;
    engine::Device::Get().openUrl(currentOpenUrl);
}

bool PrivacyProtection::ShowPageInWebView() {
    const auto window = engine::Scenes::Get().FindFirst<PrivacyProtection>(/*withInactive=*/true);
    // Don't open the page twice: if this window is hidden, the page is already open in front of it.
    if (window && window->Owner().ActiveInHierarchy()) window->OpenWebView();
    return static_cast<bool>(window);
}

void PrivacyProtection::OpenWebView() {
    const auto prefab =
        engine::Resources::Load<engine::Template>(AssetsCenter::GetAssetsPath("UI/ProtocolWebView"));
    const engine::Ref<engine::SceneObject> window = engine::Instantiate(prefab->Root());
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
