#pragma once

#include <string>

#include "engine/assets/Catalog.h"

namespace Telvo::Zuzi::QEL::UI {

/// Finds a template for views in the current world's package, or else among the client's own. Calls back in
/// any case, with none after a log line when neither has it.
void LoadTemplate(const std::string& key,
                  const engine::Delegate<void(const engine::Asset<engine::Template>&)>& callback);

}  // namespace Telvo::Zuzi::QEL::UI
