#pragma once

namespace Telvo::Spheral {

/// This folder's component types.
void RegisterWebViews();

}  // namespace Telvo::Spheral
