#pragma once

#include <memory>
#include <string>

#include "engine/assets/Catalog.h"

namespace engine {

class Application;

/// Opens a scene of the client's own content by name.
///
///     co_await LoadScene("Welcome", SceneMode::Single);
std::shared_ptr<SceneLoad> LoadScene(const std::string& name, SceneMode mode);

namespace assets {

/// Gives the application its two catalogs, and scene data their {"asset": key} fields. They end with the
/// application.
void Start(Application& application);

}  // namespace assets

}  // namespace engine
