#pragma once

#include <string>

#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Preloads the pictures of the loading screen, and the scene in which the user was last, because most users
/// go there again. This happens while the welcome scene is shown.
class ScenePreload {
public:
    /// Loads the pictures and the scene's models, and uploads them to the graphics card.
    static engine::Task<> Begin();
    /// Releases the preloaded assets, and stores the name `scene` for the next start. Call this when a scene
    /// has opened. For a scene that was downloaded for a space, pass an empty name to store nothing: the
    /// scene may be gone at the next start.
    static void End(const std::string& scene);
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
