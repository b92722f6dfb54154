#include "outside/server/routes/Routes.h"
#include "outside/server/world/Spaces.h"

namespace outside {

/// The content packages that ostrel-publish has put into "packages" beside the content folder, below /cdn.
/// The client asks for that of a world as "home/Android", and for its own as "telvo/Android".
void AddPackages(LocalServer& server) {
    const std::filesystem::path& content = server.Options().contentFolder;
    const std::filesystem::path packages = content.parent_path() / "packages";
    if (!content.empty()) server.Serve("/cdn", packages);
    // The desktop profile asks for an edition of its own, which is the same here.
    for (const world::Space& space : world::Spaces) {
        const std::string package = space.package;
        if (!content.empty() && !package.empty())
            server.Serve("/cdn/" + package + "/Windows", packages / package / "Android");
    }
    // Nothing of its own was published: then what was shipped is the newest.
    const std::string own = "/telvo/Android/version_config.json";
    server.Route("GET", "/cdn" + own, [content, list = packages.string() + own](const Request&, Reply reply) {
        if (!content.empty() && std::filesystem::exists(list))
            reply.SendFile(list);
        else
            reply.Send(R"({"version_num":"0.0.0.0","contents":[]})", "application/json");
    });
}

}  // namespace outside
