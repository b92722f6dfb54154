#pragma once

#include <array>
#include <functional>
#include <string>

#include "engine/media/web/WebPage.h"
#include "engine/ui/layout/Layout.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Vask::Internal::UI {

/// Shows a long text from the web, such as an agreement, in a scroll view. If the address leads to a web page
/// instead of plain text, shows the page in a web view.
class ProtocolWebView : public engine::Component {
public:
    using Action = std::function<void()>;

    engine::Ref<engine::RectangleTransform> webviewRect;
    engine::Ref<engine::ui::Button> closeBtn, refreshBtn;
    /// The two labels that show the text, one below the other. `txtEnd` gets the part from chapter "5.1." on.
    engine::Ref<engine::ui::TextGraphic> txtHead, txtEnd;
    engine::Ref<engine::ui::SizeFitter> scrollContent;
    /// Shows web pages, on top of the labels. May be null.
    engine::Ref<engine::WebPage> webView;
    std::string url;
    Action onRefresh, onClose;

    /// Sets the address and the callbacks of the buttons. Call this before OnStarted(), which loads the text.
    void Init(std::string address, Action refresh, Action close);
    /// Loads the text at `address`. Cancels the load that is still running, if any. The old text stays
    /// visible until the new one has loaded.
    void Load(const std::string& address);
    /// Cancels the running load, and releases the web view.
    void Close();

    void OnCreated() override;
    void OnStarted() override;
    void OnDestroyed() override { Close(); }

    BOOST_DESCRIBE_CLASS(ProtocolWebView, (engine::Component),
                         (webviewRect, closeBtn, refreshBtn, txtHead, txtEnd, scrollContent, webView, url),
                         (), ())

private:
    static engine::Task<> FetchAndShow(engine::Ref<ProtocolWebView> view, std::string address);
    void ShowText(const std::string& text);
    void ShowPage(const std::string& address);
    void OnPageFinished(std::string);

    /// The two parts of the text, and the labels that show them.
    std::array<std::string, 2> m_texts;
    std::array<engine::Ref<engine::ui::TextGraphic>, 2> m_labels;
    /// The running FetchAndShow().
    engine::TaskHandle m_loading;
};

}  // namespace Telvo::Vask::Internal::UI
