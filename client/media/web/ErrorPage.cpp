#include "client/media/web/ErrorPage.h"

#include "engine/net/Url.h"

namespace Telvo::Spheral {

bool ErrorPage::Show(engine::WebPage& view, const std::string& failed) {
    const bool hasErrorPageFailed = failed.starts_with(URL);
    if (const auto note = view.Owner().Find("NoBrowser")) note->SetActive(hasErrorPageFailed);
    if (hasErrorPageFailed) return false;

    // Append the failed address after a "#". The error page's button loads that address again.
    view.Load(URL + ("#" + engine::EscapeValue(failed)));
    return true;
}

}  // namespace Telvo::Spheral
