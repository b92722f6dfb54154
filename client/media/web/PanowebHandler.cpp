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
    WebPage& page = *window->GetComponentBelow<WebPage>(/*withInactive=*/true);

    const auto onMessage = [window](const std::string& message) {
        if (message != "close") return;
        engine::LogInfo("##### OnMessageReceived");
        Close(window.Get());
    };
    // When a window that the page has opened closes, the page's own window closes, too.
    const auto onSecondaryClosed = [window] {
        engine::LogInfo("##### OnMultipleWindowClosed");
        Close(window.Get());
    };
    const auto onFailed = [&page](const std::string& failed) { ErrorPage::Show(page, failed); };
    page.message += {&page, onMessage};
    page.secondaryClosed += {&page, onSecondaryClosed};
    page.failed += {&page, onFailed};

    UIManager::Open(window.Get());
    page.Load(url);
}

void PanowebHandler::SetCookie(const std::string& url, const std::string& cookie) {
    WebPage::SetCookie(engine::WebStore::Windows, url, cookie);
}

void PanowebHandler::Close(engine::SceneObject* window) {
    const engine::Ref<engine::SceneObject> closing = window;
    if (!closing) return;
    UIManager::Close(window);
    // A handler of the close event may already have destroyed the window.
    if (closing) closing->Destroy();

    // The page may have been a shop, so request the user's balance of coins again.
    if (NetworkManager::IsInstanceValid()) NetworkManager::Instance()->GetCion(/*answer=*/nullptr);
}

}  // namespace Telvo::Spheral
