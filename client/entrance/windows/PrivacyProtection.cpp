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
    const auto showPage = [this](const engine::Ref<engine::ui::Button>& button,
                                 const std::string& (*page)()) {
        button->onClick += {this, [this, page] {
                                currentOpenUrl = page();
                                engine::Device::Get().openUrl(currentOpenUrl);
                            }};
    };
    showPage(protocolBtn, &MetaLogic::USERAGREEMENT);
    if (closeBtn) closeBtn->onClick += {this, [this] { disagreeBtn->onClick.Raise(); }};
    showPage(protectedBtn, &MetaLogic::PRIVACYGREEMENT);
    if (protectedBtn2) showPage(protectedBtn2, &MetaLogic::PRIVACYGREEMENT);
}

bool PrivacyProtection::ShowPageInWebView() {
    const auto window = engine::Scenes::Get().FindFirst<PrivacyProtection>(true);
    // Don't open the page twice: if this window is hidden, the page is already open in front of it.
    if (window && window->Owner().ActiveInHierarchy()) window->OpenWebView();
    return static_cast<bool>(window);
}

void PrivacyProtection::OpenWebView() {
    const auto prefab =
        engine::Resources::Load<engine::Template>(AssetsCenter::GetAssetsPath("UI/ProtocolWebView"));
    const engine::Ref<engine::SceneObject> window = engine::Instantiate(prefab->Root());
    const auto view = engine::Ref(window->GetComponent<ProtocolWebView>());
    view->Init(
        currentOpenUrl, [view, self = engine::Ref(this)] { view->Load(self->currentOpenUrl); },
        [window] {
            VaskUI::Instance()->Close(window.Get());
            window->Destroy();
        });
    VaskUI::Instance()->Open(window.Get());
}

}  // namespace Telvo::Vask::Internal::UI
