#pragma once

#include "engine/media/web/WebPage.h"

/// Lets buttons and scripts reload a web page in the world. Does nothing until that page is initialised.
class WebView : public engine::Component {
public:
    engine::Ref<engine::WebPage> webViewPrefab;

    /// Reloads the current address.
    void RefreshView() {
        if (IsReady()) webViewPrefab->Reload();
    }
    /// Loads the initial address again.
    void CleanAndLoadView() {
        if (IsReady()) webViewPrefab->Load(webViewPrefab->initialAddress);
    }

    BOOST_DESCRIBE_CLASS(WebView, (engine::Component), (webViewPrefab, RefreshView, CleanAndLoadView), (), ())

private:
    bool IsReady() const { return webViewPrefab && webViewPrefab->Initialised(); }
};
