#pragma once

#include "client/media/web/CommonWebView.h"

namespace Telvo::Vask::Internal::UI {

/// Stands in the templates of windows with a web page and adds the real panel to their object, where
/// everybody looks for it.
class CommonWebView : public engine::Component {
public:
    engine::Ref<engine::WebPage> _webView;
    engine::Ref<engine::ui::Button> closeBtn, refreshBtn;
    engine::Event<> closeClickEvent;
    engine::Ref<Spheral::CommonWebView> impl;

    void LoadUrl(const std::string& url) { impl->LoadUrl(url); }

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(CommonWebView, (engine::Component),
                         (_webView, closeBtn, refreshBtn, closeClickEvent), (), ())
};

}  // namespace Telvo::Vask::Internal::UI
