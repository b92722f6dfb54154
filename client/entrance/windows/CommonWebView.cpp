#include "client/entrance/windows/CommonWebView.h"

namespace Telvo::Vask::Internal::UI {

void CommonWebView::OnCreated() {
    impl = Owner().GetOrAddComponent<Spheral::CommonWebView>();
    impl->_webView = _webView;
    impl->closeBtn = closeBtn;
    impl->refreshBtn = refreshBtn;
    impl->closeClickEvent = closeClickEvent;
}

}  // namespace Telvo::Vask::Internal::UI
