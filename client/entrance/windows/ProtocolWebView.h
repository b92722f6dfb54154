#pragma once

#include <array>
#include <functional>
#include <string>

#include "engine/media/web/WebPage.h"
#include "engine/ui/layout/Layout.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Vask::Internal::UI {

/// Shows a long text from the web, such as an agreement, to scroll through. Where a page stands and no plain
/// text, it shows that page.
class ProtocolWebView : public engine::Component {
public:
    using Action = std::function<void()>;

    engine::Ref<engine::RectangleTransform> webviewRect;
    engine::Ref<engine::ui::Button> closeBtn, refreshBtn;
    /// A text of many pages takes two labels: the second one begins with the chapter "5.1.".
    engine::Ref<engine::ui::TextGraphic> txtHead, txtEnd;
    /// What scrolls.
    engine::Ref<engine::ui::SizeFitter> scrollContent;
    /// For what is no plain text; lies over the labels. May be missing.
    engine::Ref<engine::WebPage> webView;
    std::string url;
    Action onRefresh, onClose;

    /// Before its start, which loads the text.
    void Init(std::string address, Action refresh, Action close);
    /// Instead of what is still on its way. What is shown stays until the text is there.
    void Load(const std::string& address);
    /// Ends what loads, and lets go of the page.
    void Close();

    void OnCreated() override;
    void OnStarted() override;
    void OnDestroyed() override { Close(); }

    BOOST_DESCRIBE_CLASS(ProtocolWebView, (engine::Component),
                         (webviewRect, closeBtn, refreshBtn, txtHead, txtEnd, scrollContent, webView, url),
                         (), ())

private:
    static engine::Task<> Fetch(engine::Ref<ProtocolWebView> view, std::string address);
    void Show(const std::string& text);
    void ShowPage(const std::string& address);
    void OnPageFinished(std::string);

    std::array<std::string, 2> textList;
    std::array<engine::Ref<engine::ui::TextGraphic>, 2> textItemList;
    engine::TaskHandle m_loading;
};

}  // namespace Telvo::Vask::Internal::UI
