#include "outside/server/routes/Routes.h"

namespace outside {

/// The content packages that ostrel-publish has put into "packages" beside the content folder, below /cdn.
/// The client asks for that of a world as "home/Android".
void AddPackages(LocalServer& server) {
    const std::filesystem::path& content = server.Options().contentFolder;
    if (!content.empty()) server.Serve("/cdn", content.parent_path() / "packages");
}

}  // namespace outside
