#pragma once

#include <string>

#include "engine/media/web/WebPage.h"

namespace Telvo::Spheral {

/// The page that is shown when another page can't be loaded. Its button tries to load the other page again.
class ErrorPage {
public:
    static constexpr const char* URL = "streaming-assets://HTML/errorPage.html";

    /// Shows the error page because the address `failed` couldn't be loaded, and returns true. If `failed` is
    /// the error page itself, activates the view's child object "NoBrowser" instead, and returns false.
    static bool Show(engine::WebPage& view, const std::string& failed);
};

}  // namespace Telvo::Spheral
