#include "outside/server/world/Portraits.h"

#include "outside/server/Certificate.h"
#include "outside/server/Codes.h"
#include "outside/server/File.h"
#include "outside/server/Json.h"
#include "outside/server/world/Visit.h"

namespace outside::world {

namespace {

/// Where the server answers with an uploaded picture.
constexpr const char* Uploaded = "/portraits";
constexpr size_t LargestPicture = 256 << 10, LongestIcon = 2000;

/// What users have set as their portraits, by account, in the words of their clients; but this server's own
/// address, which the next run may not have, is "{server}" there.
class Chosen {
public:
    explicit Chosen(const ServerOptions& options)
        : m_file(options.portraits),
          m_folder(m_file.empty() ? std::filesystem::temp_directory_path() / ("ostrel-" + RandomKey(8))
                                  : std::filesystem::path(m_file).replace_extension()) {
        const Json kept = Json::parse(ReadFile(m_file), nullptr, false);
        if (!kept.is_object()) return;
        for (const auto& [account, icon] : kept.items()) {
            if (icon.is_string()) m_icons[account] = icon;
        }
    }
    ~Chosen() {
        std::error_code ignored;
        if (m_file.empty()) std::filesystem::remove_all(m_folder, ignored);
    }
    Chosen(const Chosen&) = delete;

    /// Of the uploaded pictures.
    const std::filesystem::path& Folder() const { return m_folder; }
    /// The empty text for who has set none.
    std::string Find(const std::string& account) const {
        const auto found = m_icons.find(account);
        return found == m_icons.end() ? "" : found->second;
    }
    void Set(const std::string& account, const std::string& icon) {
        m_icons[account] = icon;
        if (!m_file.empty()) WriteFile(m_file, Json(m_icons).dump(2) + "\n");
    }
    /// Keeps an account's picture in place of earlier ones, but for the one that is shown until another is
    /// set. Its name changes with the picture.
    std::string Keep(const std::string& account, const std::string& png) const {
        const std::string owner = Md5(account) + "-", name = owner + Md5(png) + ".png";
        std::filesystem::create_directories(m_folder);
        WriteFile(m_folder / name, png);
        for (const auto& file : std::filesystem::directory_iterator(m_folder)) {
            const std::string other = file.path().filename();
            if (other.starts_with(owner) && other != name && Find(account).find(other) == std::string::npos)
                std::filesystem::remove(file.path());
        }
        return name;
    }

private:
    std::filesystem::path m_file, m_folder;
    std::map<std::string, std::string> m_icons;
};

/// `user` is the id of a role, of anybody else in the world, or of an account. Nobody gets somebody else's
/// face: the empty text is for who has none yet.
std::string PortraitOf(const std::string& user, const LocalServer& server, Town& town, const Chosen& chosen) {
    const uint64_t id = std::strtoull(user.c_str(), nullptr, 10);
    const Role* role = town.FindRole(id);
    const std::string icon = chosen.Find(role ? role->account : user);
    if (!icon.empty()) return server.WithAddress(icon);
    const auto own = town.portraits.find(id);
    if (own == town.portraits.end()) return "";
    // The others are shipped, and named as clients store them.
    if (!own->second.starts_with('/')) return Json{{"LocalPath", own->second}}.dump();
    const std::string file = own->second.substr(own->second.find('/', 1) + 1);
    return server.Url(own->second + "?" + LastChange(town.content / file) + ".png");
}

/// Of the account that has sent the request; without one it's refused, and the answer empty.
std::string AccountOf(const LocalServer& server, const Request& request, const Reply& reply) {
    const std::string account = server.Options().accounts->Find(request);
    if (account.empty()) reply.Status(401).Send("nobody is signed in\n");
    return account;
}

}  // namespace

void AddPortraits(LocalServer& server, const std::shared_ptr<Town>& town) {
    const auto chosen = std::make_shared<Chosen>(server.Options());
    town->headIconOf = [&server, &town = *town, chosen](const Role& role) {
        return PortraitOf(std::to_string(role.id), server, town, *chosen);
    };
    const std::string path = "/ostrel/api/v2/vr/client/avatar/";
    server.Route("GET", path + "query", [&server, town, chosen](const Request& request, Reply reply) {
        const std::string icon = PortraitOf(request.Query("user_id"), server, *town, *chosen);
        Send(reply, {{"code", 0}, {"message", ""}, {"data", {{"avatar", icon}}}});
    });
    server.Route("POST", path + "set", [&server, town, chosen](const Request& request, Reply reply) {
        const std::string account = AccountOf(server, request, reply);
        if (account.empty()) return;
        const Json body = ParseJson(request.body, false);
        const Json wanted = body.is_object() ? body.value("avatar", Json()) : Json();
        // Everybody around gets this text, and all friends.
        if (!wanted.is_string() || wanted.get_ref<const std::string&>().size() > LongestIcon)
            return (void)reply.Status(400).Send("which portrait?\n");
        std::string icon = wanted;
        if (const std::string here = server.Url(""); icon.starts_with(here + "/"))
            icon.replace(0, here.size(), "{server}");
        chosen->Set(account, icon);
        Send(reply, {{"code", 0}, {"message", ""}});
        for (Visit* visit : town->visits) {
            if (visit->Own() && visit->Own()->account == account) visit->TellHowItLooks();
        }
    });
    server.Serve(Uploaded, chosen->Folder());
    server.Route(
        "POST", "/ostrel/api/v2/vr/photo/upload", [&server, chosen](const Request& request, Reply reply) {
            const std::string account = AccountOf(server, request, reply);
            if (account.empty()) return;
            if (!request.body.starts_with("\x89PNG\r\n\x1a\n") || request.body.size() > LargestPicture)
                return (void)reply.Status(400).Send("that is no small PNG picture\n");
            const std::string name = chosen->Keep(account, request.body);
            const Json picture = {{"material_id", name},
                                  {"thumb_img_url", server.Url(Uploaded + ("/" + name))}};
            Send(reply, {{"code", 0}, {"message", ""}, {"data", picture}});
        });
}

}  // namespace outside::world
