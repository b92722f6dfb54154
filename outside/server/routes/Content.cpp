#include "outside/server/routes/Routes.h"

namespace outside {

/// The files of the content folder below /content.
void AddContent(LocalServer& server) {
    if (!server.Options().contentFolder.empty()) server.Serve("/content", server.Options().contentFolder);
}

}  // namespace outside
