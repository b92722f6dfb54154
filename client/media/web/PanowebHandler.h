#pragma once

#include <string>

#include "client/framework/Singleton.h"
#include "engine/media/web/WebPage.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Spheral {

/// Opens web pages in windows that cover the whole screen. The boot scene contains this component.
///
///     PanowebHandler::SetCookie(url, "name=value");
///     PanowebHandler::Instance()->LoadUrl(url);
///
/// Each page gets a window of its own. The window closes when the user presses the close button in its
/// toolbar, when the page sends the message "close", or when another window that the page has opened closes.
/// The client then requests the user's balance of coins again, since the page may have been a shop.
class PanowebHandler : public VR::Singleton2<PanowebHandler> {
public:
    /// Template for the windows: a web page with a toolbar.
    engine::Asset<engine::Template> webView;

    void LoadUrl(const std::string& url);
    /// Sets a cookie for the pages in all windows. Takes effect with the next page that is loaded.
    static void SetCookie(const std::string& url, const std::string& cookie);
    /// Closes a window. `window` may be null, for example if the window has already been closed in another
    /// way.
    static void Close(engine::SceneObject* window);

    void OnCreated() override { Owner().SurviveSceneLoads(); }

    BOOST_DESCRIBE_CLASS(PanowebHandler, (VR::Singleton2<PanowebHandler>), (webView), (), ())
};

/// The toolbar of a PanowebHandler window. Add this component to the window's root object, which OnClose()
/// closes.
class PanowebTopBar : public engine::Component {
public:
    /// Button that is visible only while there is a page to go back to.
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
