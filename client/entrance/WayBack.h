#pragma once

#include <string>

#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Whoever comes back mostly goes where they were last. While the welcome stands, that scene gets ready, and
/// the loading page on the way there.
class WayBack {
public:
    /// Reads their pictures and models and lets the graphics card have them.
    static engine::Task<> Prepare();
    /// Lets go of what was prepared, since a scene has opened. Remembers that one, if it comes with the
    /// client: other packages may have gone by the next start.
    static void End(const std::string& scene);
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
