#include "outside/server/File.h"
#include "outside/server/LiveFile.h"
#include "outside/server/routes/Routes.h"

#include <map>

namespace outside {

namespace {

/// Returns the name of the file that describes a space. `copyId`: id of the space's copy (its instance). The
/// id is converted to a number, so that the path can't leave the folder.
std::string DescriptionFile(const std::string& copyId) {
    return std::to_string(std::strtoull(copyId.c_str(), nullptr, 10)) + ".json";
}

/// Returns a component's catalog as it was published, but with "{uri}" at the start of each file's address.
/// Clients replace this placeholder with the component's own address.
Json Catalog(const std::filesystem::path& folder) {
    Json catalog = Json::parse(ReadFile(folder / "catalog.json"));
    for (Json& entry : catalog.at("entries")) {
        entry["url"] = "{uri}/Android/" + entry.at("url").get<std::string>();
    }
    return catalog;
}

/// Returns whether the component has a text with this name.
bool HasText(const Json& component, const char* name) {
    return component.contains(name) && component.at(name).is_string();
}

/// Returns how addresses name a version of a component: "VERSION+TIME", with the time at which its catalog
/// was last changed. The time is necessary because clients cache the content of each address for ever.
/// `version`: the version's folder.
std::string VersionWithTime(const std::filesystem::path& version) {
    return version.filename().string() + "+" + ModificationTime(version / "Android/catalog.json");
}

/// Adds two routes: one returns the address of a space's description, the other the description itself.
void AddSpaceDescriptions(LocalServer& server) {
    const std::filesystem::path folder = AnswersFolder(server.Options()) / "scenes";
    const auto sendAddress = [folder, &server](const Request& request, Reply reply) {
        const std::string name = DescriptionFile(request.Query("copy_id"));
        constexpr char NoDescription[] = "sce0001";
        if (!std::filesystem::exists(folder / name)) return Send(reply, {{"error_code", NoDescription}});
        Send(reply, {{"error_code", "suc0000"}, {"data", {{"config_url", server.Url("/scenes/" + name)}}}});
    };
    server.Route("GET", "/ostrel/api/v2/vr/client/scene/query", sendAddress);

    // The descriptions that clients have asked for so far, by the file's name. Each LiveFile remembers its
    // last valid content, in case somebody makes a mistake in the file.
    const auto descriptions = std::make_shared<std::map<std::string, LiveFile>>();
    const auto sendDescription = [folder, descriptions, &server](const Request& request, Reply reply) {
        const std::string name = DescriptionFile(request.path.substr(request.path.rfind('/') + 1));
        if (!std::filesystem::exists(folder / name)) {
            reply.Status(404).Send("no such space\n");
            return;
        }
        LiveFile& file = descriptions->try_emplace(name, server.Options(), "scenes/" + name).first->second;
        reply.Send(server.InsertServerAddress(file.Read().dump()), "application/json");
    };
    server.Route("GET", "/scenes/*", sendDescription);
}

/// Adds the route that returns the versions and addresses of components. `folder` has the published
/// components. The request lists their ids, separated by commas.
void AddComponentQuery(LocalServer& server, const std::filesystem::path& folder) {
    const auto components = std::make_shared<LiveFile>(server.Options(), "components.json");
    const auto sendComponents = [folder, components, &server](const Request& request, Reply reply) {
        // With a comma at both ends, each requested id stands between two commas.
        const std::string requested = "," + request.Query("ids") + ",";
        Json list = Json::array();
        for (const Json& component : components->Read()) {
            // Skip an incomplete component, so that the client still gets the others.
            if (!HasText(component, "id") || !HasText(component, "version")) continue;
            const std::string id = component.at("id"), version = component.at("version");
            const bool isRequested = requested.find("," + id + ",") != requested.npos;
            if (!isRequested) continue;

            // With the time, the address is a new one if the same version is published again.
            const std::string url =
                server.Url("/components/" + id + "/" + VersionWithTime(folder / id / version));
            // By default, a component is online and not disabled.
            list.push_back({{"id", id},
                            {"vum_url", url},
                            {"disable", component.value("disable", 0)},
                            {"state", component.value("state", 1)},
                            {"config_info", {{"version", version}, {"config_url", url + "/config.json"}}}});
        }
        Send(reply, {{"error_code", "suc0000"}, {"data", {{"list", list}}}});
    };
    server.Route("GET", "/ostrel/api/v2/vr/client/component/query", sendComponents);
}

/// Sends a file of a component. The path is "/components/ID/VERSION+TIME/FILE" (see VersionWithTime()). FILE
/// may be in subfolders. `folder` has the published components.
void SendComponentFile(const std::filesystem::path& folder, const std::string& path, const Reply& reply) {
    // Positions of ID and VERSION+TIME in `parts`.
    constexpr size_t IdAt = 1, VersionAt = 2, LeastParts = 4;
    std::vector<std::string> parts;
    for (const auto& part : std::filesystem::path(path).relative_path()) parts.push_back(part);
    // The folder's name is only the version, without the time.
    if (parts.size() > VersionAt) parts[VersionAt] = parts[VersionAt].substr(0, parts[VersionAt].find('+'));

    const bool leavesFolder = std::any_of(parts.begin(), parts.end(), [](const std::string& part) {
        return part.empty() || part == "." || part == "..";
    });
    if (parts.size() < LeastParts || leavesFolder) {
        reply.Status(404).Send("no such file\n");
        return;
    }

    // All versions of a component share one configuration, which is in the source folder outside/market.
    if (parts.back() == "config.json") {
        reply.SendFile(std::filesystem::path(MARKET) / parts[IdAt] / parts.back());
        return;
    }

    std::filesystem::path file = folder;
    for (size_t i = IdAt; i < parts.size(); ++i) file /= parts[i];
    if (file.filename() != "catalog_sc.json") {
        reply.SendFile(file);
        return;
    }

    // Clients read the catalog under this name, but only "catalog.json" is published (see Catalog()).
    if (std::filesystem::exists(file.parent_path() / "catalog.json"))
        Send(reply, Catalog(file.parent_path()));
    else
        reply.Status(404).Send("no such version\n");
}

}  // namespace

/// Adds the routes for what stands in spaces: a description of each space, the components (such as market
/// stalls) that it names, and the components' files.
void AddScenes(LocalServer& server) {
    AddSpaceDescriptions(server);

    const std::filesystem::path components = server.Options().contentFolder.parent_path() / "components";
    AddComponentQuery(server, components);
    server.Route("GET", "/components/*", [components](const Request& request, Reply reply) {
        SendComponentFile(components, request.path, reply);
    });
}

}  // namespace outside
