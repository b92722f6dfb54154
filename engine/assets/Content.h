#pragma once

#include <memory>
#include <string>

#include "engine/assets/Catalog.h"

namespace engine {

class Application;

/// Loads a scene of the client's own content by name, and opens it.
///
///     co_await LoadScene("Welcome", SceneMode::Single);
std::shared_ptr<SceneLoad> LoadScene(const std::string& name, SceneMode mode);

namespace assets {

/// Creates Catalog::OfSpace() and Catalog::OfClient(), and lets scene data refer to assets by {"asset": key}.
/// The catalogs are destroyed with the application.
void Start(Application& application);

}  // namespace assets

}  // namespace engine
