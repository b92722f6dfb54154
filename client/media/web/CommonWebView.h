#pragma once

#include <string>

#include "client/media/web/ErrorPage.h"
#include "engine/device/Device.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Spheral {

/// A panel with a web page, and buttons to close and reload the page. The close button only raises
/// closeClickEvent, whose handler decides what happens.
class CommonWebView : public engine::Component {
public:
    static constexpr const char* ErrorPageURL = ErrorPage::URL;

    /// The web page. Set it and the buttons before OnStarted(), which adds their event handlers.
    engine::Ref<engine::WebPage> _webView;
    /// Each button may be null.
    engine::Ref<engine::ui::Button> closeBtn, refreshBtn;
    engine::Event<> closeClickEvent, refreshClickEvent;

    void LoadUrl(const std::string& url);

    void OnCreated() override;
    void OnStarted() override;
    /// Raises refreshClickEvent if the device had no network when this panel was created, but has one now.
    void OnFocus(bool hasFocus) override;

    BOOST_DESCRIBE_CLASS(CommonWebView, (engine::Component),
                         (_webView, closeBtn, refreshBtn, closeClickEvent, refreshClickEvent), (), ())

private:
    void OnPageInitialised();
    void OnLoadFailed(const std::string& failed);
    void Close();
    void Refresh();

    /// The address that was passed to LoadUrl(), without the parameter that Refresh() adds.
    std::string baseUrl;
    /// The device's network when this panel was created. If there was none, the first one that OnFocus() has
    /// found.
    engine::Reachability m_firstNetwork = engine::Reachability::None;
};

}  // namespace Telvo::Spheral
