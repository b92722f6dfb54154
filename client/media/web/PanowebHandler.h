#pragma once

#include <string>

#include "client/framework/Singleton.h"
#include "engine/media/web/WebPage.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Spheral {

/// Opens web pages in windows over the whole screen. The boot scene has it.
///
///     PanowebHandler::SetCookie(url, "name=value");
///     PanowebHandler::Instance()->LoadUrl(url);
///
/// Each window is its own. It ends by its toolbar, by the page's message "close", or with a window that the
/// page had opened; the balance of coins is then asked for, since the page may have been a shop.
class PanowebHandler : public VR::Singleton2<PanowebHandler> {
public:
    /// The template of a window: a page with its toolbar.
    engine::Asset<engine::Template> webView;

    void LoadUrl(const std::string& url);
    /// For all windows; counts from the next page on.
    static void SetCookie(const std::string& url, const std::string& cookie);
    /// Ends a window. None is no mistake: two endings may meet.
    static void Close(engine::SceneObject* window);

    void OnCreated() override { Owner().SurviveSceneLoads(); }

    BOOST_DESCRIBE_CLASS(PanowebHandler, (VR::Singleton2<PanowebHandler>), (webView), (), ())
};

/// The toolbar of such a window, on the window's own object.
class PanowebTopBar : public engine::Component {
public:
    /// Can be seen only while there is a page to go back to.
    engine::Ref<engine::ui::Button> Back;
    engine::Ref<engine::WebPage> _webView;

    void OnBack() { _webView->GoBack(); }
    void OnClose() { PanowebHandler::Close(&Owner()); }
    void OnReload() { _webView->Reload(); }

    void OnFrame() override { Back->Owner().SetActive(_webView->CanGoBack()); }

    BOOST_DESCRIBE_CLASS(PanowebTopBar, (engine::Component), (Back, _webView, OnBack, OnClose, OnReload), (),
                         ())
};

}  // namespace Telvo::Spheral
