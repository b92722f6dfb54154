#pragma once

namespace Telvo::Spheral {

/// Registers the component types for web pages, such as CommonWebView and PanowebHandler.
void RegisterWebViews();

}  // namespace Telvo::Spheral
