#pragma once

#include "engine/media/web/WebPage.h"

/// Loads a page in the world anew, for buttons and scripts. Nothing happens before the page is there.
class WebView : public engine::Component {
public:
    engine::Ref<engine::WebPage> webViewPrefab;

    /// The page as it is now.
    void RefreshView() {
        if (Ready()) webViewPrefab->Reload();
    }
    /// From where it began.
    void CleanAndLoadView() {
        if (Ready()) webViewPrefab->Load(webViewPrefab->initialAddress);
    }

    BOOST_DESCRIBE_CLASS(WebView, (engine::Component), (webViewPrefab, RefreshView, CleanAndLoadView), (), ())

private:
    bool Ready() const { return webViewPrefab && webViewPrefab->Initialised(); }
};
