#include "outside/server/File.h"
#include "outside/server/LiveFile.h"
#include "outside/server/routes/Routes.h"

#include <map>

namespace outside {

namespace {

/// Returns the name of the file that describes a space. `copy`: id of the space's copy (its instance). The id
/// is converted to a number, so that the path can't leave the folder.
std::string DescriptionFile(const std::string& copy) {
    return std::to_string(std::strtoull(copy.c_str(), nullptr, 10)) + ".json";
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

bool HasText(const Json& component, const char* name) {
    return component.contains(name) && component.at(name).is_string();
}

std::string VersionTag(const std::filesystem::path& version) {
    return version.filename().string() + "+" + ModificationTime(version / "Android/catalog.json");
}

}  // namespace

/// Adds the routes for what stands in spaces: a description of each space, the components (such as market
/// stalls) that it names, and the components' files.
void AddScenes(LocalServer& server) {
    const std::filesystem::path answers = AnswersFolder(server.Options()) / "scenes",
                                components = server.Options().contentFolder.parent_path() / "components";
    server.Route(
        "GET", "/ostrel/api/v2/vr/client/scene/query", [=, &server](const Request& request, Reply reply) {
            const std::string name = DescriptionFile(request.Query("copy_id"));
            if (!std::filesystem::exists(answers / name)) return Send(reply, {{"error_code", "sce0001"}});
            Send(reply,
                 {{"error_code", "suc0000"}, {"data", {{"config_url", server.Url("/scenes/" + name)}}}});
        });
    const auto descriptions = std::make_shared<std::map<std::string, LiveFile>>();
    server.Route("GET", "/scenes/*", [=, &server](const Request& request, Reply reply) {
        const std::string name = DescriptionFile(request.path.substr(request.path.rfind('/') + 1));
        if (!std::filesystem::exists(answers / name)) return (void)reply.Status(404).Send("no such space\n");
        LiveFile& file = descriptions->try_emplace(name, server.Options(), "scenes/" + name).first->second;
        reply.Send(server.InsertAddress(file.Read().dump()), "application/json");
    });

    const auto known = std::make_shared<LiveFile>(server.Options(), "components.json");
    server.Route("GET", "/ostrel/api/v2/vr/client/component/query",
                 [=, &server](const Request& request, Reply reply) {
                     const std::string ids = "," + request.Query("ids") + ",";
                     Json list = Json::array();
                     for (const Json& component : known->Read()) {
                         // Skip an incomplete component, so that the client still gets the others.
                         if (!HasText(component, "id") || !HasText(component, "version")) continue;
                         const std::string id = component.at("id"), version = component.at("version");
                         if (ids.find("," + id + ",") == ids.npos) continue;
                         const std::string url =
                             server.Url("/components/" + id + "/" + VersionTag(components / id / version));
                         list.push_back(
                             {{"id", id},
                              {"vum_url", url},
                              {"disable", component.value("disable", 0)},
                              {"state", component.value("state", 1)},
                              {"config_info", {{"version", version}, {"config_url", url + "/config.json"}}}});
                     }
                     Send(reply, {{"error_code", "suc0000"}, {"data", {{"list", list}}}});
                 });
    server.Route("GET", "/components/*", [=](const Request& request, Reply reply) {
        std::vector<std::string> parts;
        for (const auto& part : std::filesystem::path(request.path).relative_path()) parts.push_back(part);
        if (parts.size() > 2) parts[2] = parts[2].substr(0, parts[2].find('+'));
        const bool leaves = std::any_of(parts.begin(), parts.end(), [](const std::string& part) {
            return part.empty() || part == "." || part == "..";
        });
        if (parts.size() < 4 || leaves) return (void)reply.Status(404).Send("no such file\n");
        // All versions of a component share one configuration.
        if (parts.back() == "config.json")
            return reply.SendFile(std::filesystem::path(MARKET) / parts[1] / parts.back());
        std::filesystem::path file = components;
        for (size_t i = 1; i < parts.size(); ++i) file /= parts[i];
        if (file.filename() != "catalog_sc.json") return reply.SendFile(file);
        if (!std::filesystem::exists(file.parent_path() / "catalog.json"))
            return (void)reply.Status(404).Send("no such version\n");
        Send(reply, Catalog(file.parent_path()));
    });
}

}  // namespace outside
