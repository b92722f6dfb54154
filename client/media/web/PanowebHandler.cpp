#include "client/media/web/PanowebHandler.h"

#include "client/core/session/NetworkManager.h"
#include "client/media/web/ErrorPage.h"
#include "client/ui/UIManager.h"

namespace Telvo::Spheral {

using engine::WebPage;
using Zuzi::QEL::MetaCore::NetworkManager;
using Zuzi::QEL::UI::Protocol::UIManager;

void PanowebHandler::LoadUrl(const std::string& url) {
    const engine::Ref<engine::SceneObject> window = engine::Instantiate(webView->Root());
    WebPage& page = *window->GetComponentBelow<WebPage>(true);
    page.message += {&page, [window](const std::string& path) {
                         if (path != "close") return;
                         engine::LogInfo("##### OnMessageReceived");
                         Close(window.Get());
                     }};
    page.secondaryClosed += {&page, [window] {
                                 engine::LogInfo("##### OnMultipleWindowClosed");
                                 Close(window.Get());
                             }};
    page.failed += {&page, [&page](const std::string& failed) { ErrorPage::Show(page, failed); }};
    UIManager::Open(window.Get());
    page.Load(url);
}

void PanowebHandler::SetCookie(const std::string& url, const std::string& cookie) {
    WebPage::SetCookie(engine::WebStore::Windows, url, cookie);
}

void PanowebHandler::Close(engine::SceneObject* window) {
    const engine::Ref<engine::SceneObject> ends = window;
    if (!ends) return;
    UIManager::Close(window);
    if (ends) ends->Destroy();
    if (NetworkManager::IsInstanceValid()) NetworkManager::Instance()->GetCion(nullptr);
}

}  // namespace Telvo::Spheral
