#pragma once

#include <string>

#include "client/media/web/ErrorPage.h"
#include "engine/device/Device.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Spheral {

/// The panel around a web page, with a button to close it and one to load it anew. What closing means is up
/// to its owner.
class CommonWebView : public engine::Component {
public:
    static constexpr const char* ErrorPageURL = ErrorPage::URL;

    /// These count as they are at the start.
    engine::Ref<engine::WebPage> _webView;
    /// Either may be missing.
    engine::Ref<engine::ui::Button> closeBtn, refreshBtn;
    engine::Event<> closeClickEvent, refreshClickEvent;

    void LoadUrl(const std::string& url);

    void OnCreated() override;
    void OnStarted() override;
    /// Once a device without a network has one, the owner's refresh action is due.
    void OnFocus(bool hasFocus) override;

    BOOST_DESCRIBE_CLASS(CommonWebView, (engine::Component),
                         (_webView, closeBtn, refreshBtn, closeClickEvent, refreshClickEvent), (), ())

private:
    void Close();
    void Refresh();

    std::string baseUrl;
    engine::Reachability netState = engine::Reachability::None;
};

}  // namespace Telvo::Spheral
