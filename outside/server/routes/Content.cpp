#include "outside/server/routes/Routes.h"

namespace outside {

/// Serves the files of the content folder below /content.
void AddContent(LocalServer& server) {
    if (!server.Options().contentFolder.empty())
        server.ServeFolder("/content", server.Options().contentFolder);
}

}  // namespace outside
