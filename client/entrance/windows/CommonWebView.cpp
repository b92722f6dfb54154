#include "client/entrance/windows/CommonWebView.h"

namespace Telvo::Vask::Internal::UI {

/// Adds the component that does the work, Spheral::CommonWebView. The template has set the view's parts in
/// this component, so copies them.
void CommonWebView::OnCreated() {
    impl = Owner().GetOrAddComponent<Spheral::CommonWebView>();
    impl->_webView = _webView;
    impl->closeBtn = closeBtn;
    impl->refreshBtn = refreshBtn;
    impl->closeClickEvent = closeClickEvent;
}

}  // namespace Telvo::Vask::Internal::UI
