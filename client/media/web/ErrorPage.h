#pragma once

#include <string>

#include "engine/media/web/WebPage.h"

namespace Telvo::Spheral {

/// What is shown in place of a page that can't be loaded. Its button tries again.
class ErrorPage {
public:
    static constexpr const char* URL = "streaming-assets://HTML/errorPage.html";

    /// Takes the place of this address. False when it is the error page itself that has failed: no page can
    /// be shown here, which the object "NoBrowser" below the view's own says from here on.
    static bool Show(engine::WebPage& view, const std::string& failed);
};

}  // namespace Telvo::Spheral
