#include "outside/server/world/Portraits.h"
#include "outside/server/Json.h"

#include <nlohmann/json.hpp>

#include "outside/server/File.h"
#include "outside/server/Text.h"

namespace outside::world {

namespace {

using Json = nlohmann::ordered_json;

/// What users have set, by account, in the words of their clients.
class Chosen {
public:
    explicit Chosen(std::filesystem::path file) : m_file(std::move(file)) {
        const Json kept = Json::parse(ReadFile(m_file), nullptr, false);
        if (!kept.is_object()) return;
        for (const auto& [account, icon] : kept.items()) {
            if (icon.is_string()) m_icons[account] = icon;
        }
    }

    const std::string* Find(const std::string& account) const {
        const auto found = m_icons.find(account);
        return found == m_icons.end() ? nullptr : &found->second;
    }
    void Set(const std::string& account, const std::string& icon) {
        m_icons[account] = icon;
        if (!m_file.empty()) WriteFile(m_file, Json(m_icons).dump(2) + "\n");
    }

private:
    std::filesystem::path m_file;
    std::map<std::string, std::string> m_icons;
};

/// As a client stores one that comes with it.
std::string Shipped(const std::string& name) { return Json{{"LocalPath", name}}.dump(); }

/// `user` is the id of a role, of anybody else in the world, or of an account.
std::string PortraitOf(const std::string& user, bool orUsual, const LocalServer& server, Town& town,
                       const Chosen& chosen) {
    const uint64_t id = std::strtoull(user.c_str(), nullptr, 10);
    const Role* role = town.FindRole(id);
    if (const std::string* icon = chosen.Find(role ? role->account : user)) return *icon;
    if (const auto own = town.portraits.find(id); own != town.portraits.end())
        return own->second.starts_with('/') ? server.Url(own->second) : Shipped(own->second);
    if (!orUsual) return "";
    return Shipped(role && role->staticId == Role::Woman ? "head_2" : "head_1");
}

void Send(const Reply& reply, const Json& json) { reply.Send(json.dump(), "application/json"); }

}  // namespace

void AddPortraits(LocalServer& server, const std::shared_ptr<Town>& town) {
    const auto chosen = std::make_shared<Chosen>(server.Options().portraits);
    const std::string path = "/ostrel/api/v2/vr/client/avatar/";
    server.Route("GET", path + "query", [&server, town, chosen](const Request& request, Reply reply) {
        const bool orUsual = SameName(request.Query("use_default"), "true");
        const std::string icon = PortraitOf(request.Query("user_id"), orUsual, server, *town, *chosen);
        Send(reply, {{"code", 0}, {"message", ""}, {"data", {{"avatar", icon}}}});
    });
    server.Route("POST", path + "set", [&server, chosen](const Request& request, Reply reply) {
        const std::string account = server.Options().accounts->Find(request);
        if (account.empty()) return (void)reply.Status(401).Send("nobody is signed in\n");
        const Json body = ParseJson(request.body, false);
        if (!body.is_object() || !body.value("avatar", Json()).is_string())
            return (void)reply.Status(400).Send("which portrait?\n");
        chosen->Set(account, body["avatar"]);
        Send(reply, {{"code", 0}, {"message", ""}});
    });
}

}  // namespace outside::world
