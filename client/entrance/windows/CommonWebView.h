#pragma once

#include "client/media/web/CommonWebView.h"

namespace Telvo::Vask::Internal::UI {

/// Templates can contain this component instead of the real CommonWebView (client/media/web/). It adds the
/// real component to the same object, because other code looks for it there.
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
