#pragma once

#include <string>

#include "engine/assets/Catalog.h"

namespace Telvo::Zuzi::QEL::UI {

/// Loads the template of a view from the current space's package or, if it isn't there, from the client's own
/// assets. Always calls `callback`. If no template can be loaded, logs an error and passes null.
void LoadTemplate(const std::string& key,
                  const engine::Delegate<void(const engine::Asset<engine::Template>&)>& callback);

}  // namespace Telvo::Zuzi::QEL::UI
