#include "outside/server/routes/Routes.h"
#include "outside/server/world/Spaces.h"

namespace outside {

/// Serves content packages below /cdn. The program ostrel-publish writes them to the folder "packages" beside
/// the content folder. "theatre/Android", for example, is the package of a space. "telvo/Android" has the
/// client's own content.
void AddPackages(LocalServer& server) {
    const std::filesystem::path& content = server.Options().contentFolder;
    const std::filesystem::path packages = content.parent_path() / "packages";
    const bool hasContent = !content.empty();
    if (hasContent) server.ServeFolder("/cdn", packages);

    // Clients with the desktop profile request the edition "Windows". Send them the same files.
    for (const world::Space& space : world::Spaces) {
        const std::string package = space.package;
        // Some spaces have no package of their own.
        if (hasContent && !package.empty())
            server.ServeFolder("/cdn/" + package + "/Windows", packages / package / "Android");
    }
    // If no package was published for the client itself, return version 0.0.0.0, so that clients keep the
    // content that they were shipped with.
    const std::string versionPath = "/telvo/Android/version_config.json";
    const std::string versionFile = packages.string() + versionPath;
    server.Route("GET", "/cdn" + versionPath, [hasContent, versionFile](const Request&, Reply reply) {
        const bool isPublished = hasContent && std::filesystem::exists(versionFile);
        if (isPublished)
            reply.SendFile(versionFile);
        else
            reply.Send(R"({"version_num":"0.0.0.0","contents":[]})", "application/json");
    });
}

}  // namespace outside
