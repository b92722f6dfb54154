#include "outside/server/world/Portraits.h"

#include "outside/server/Certificate.h"
#include "outside/server/Encoding.h"
#include "outside/server/File.h"
#include "outside/server/Json.h"
#include "outside/server/world/Visit.h"

namespace outside::world {

namespace {

/// URL path below which the server offers uploaded pictures.
constexpr const char* Uploaded = "/portraits";
constexpr size_t LargestPicture = 256 << 10, LongestIcon = 2000;

/// Stores the portraits that users have set, by account. Each is a text that the client has sent. In this
/// text, "{server}" stands for the server's address, which may be different in the next run.
class PortraitStore {
public:
    explicit PortraitStore(const ServerOptions& options)
        : m_file(options.portraitsFile),
          m_folder(m_file.empty() ? std::filesystem::temp_directory_path() / ("ostrel-" + RandomKey(8))
                                  : std::filesystem::path(m_file).replace_extension()) {
        const Json kept = Json::parse(ReadFile(m_file), nullptr, false);
        if (!kept.is_object()) return;
        for (const auto& [account, icon] : kept.items()) {
            if (icon.is_string()) m_icons[account] = icon;
        }
    }
    ~PortraitStore() {
        std::error_code ignored;
        if (m_file.empty()) std::filesystem::remove_all(m_folder, ignored);
    }
    PortraitStore(const PortraitStore&) = delete;

    /// Returns the folder with the uploaded pictures.
    const std::filesystem::path& Folder() const { return m_folder; }
    /// Returns the portrait that the account has set, or an empty string if it has set none.
    std::string Find(const std::string& account) const {
        const auto found = m_icons.find(account);
        return found == m_icons.end() ? "" : found->second;
    }
    void Set(const std::string& account, const std::string& icon) {
        m_icons[account] = icon;
        if (!m_file.empty()) WriteFile(m_file, Json(m_icons).dump(2) + "\n");
    }
    /// Saves a picture that the account has uploaded, and returns its file name, which is different for each
    /// picture. Deletes the account's earlier pictures, except the one that is still set as its portrait.
    std::string SavePicture(const std::string& account, const std::string& png) const {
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

/// Returns a portrait in the format that clients expect. `user` is an account, or the id of a player, a
/// resident or a guide. Returns an empty string if there's no portrait yet, never the picture of someone
/// else.
std::string PortraitOf(const std::string& user, const LocalServer& server, Town& town,
                       const PortraitStore& store) {
    const uint64_t id = std::strtoull(user.c_str(), nullptr, 10);
    const Role* role = town.FindRole(id);
    const std::string icon = store.Find(role ? role->account : user);
    if (!icon.empty()) return server.InsertAddress(icon);
    const auto own = town.portraits.find(id);
    if (own == town.portraits.end()) return "";
    // A portrait that isn't a path is the name of an icon that is shipped with the client. Clients expect
    // such names in this JSON form.
    if (!own->second.starts_with('/')) return Json{{"LocalPath", own->second}}.dump();
    const std::string file = own->second.substr(own->second.find('/', 1) + 1);
    return server.Url(own->second + "?" + ModificationTime(town.content / file) + ".png");
}

/// Returns the account that has sent the request. If it isn't signed in, refuses the request and returns an
/// empty string.
std::string RequireAccount(const LocalServer& server, const Request& request, const Reply& reply) {
    const std::string account = server.Options().accounts->Find(request);
    if (account.empty()) reply.Status(401).Send("nobody is signed in\n");
    return account;
}

}  // namespace

void AddPortraits(LocalServer& server, const std::shared_ptr<Town>& town) {
    const auto store = std::make_shared<PortraitStore>(server.Options());
    town->headIconOf = [&server, &town = *town, store](const Role& role) {
        return PortraitOf(std::to_string(role.id), server, town, *store);
    };
    const std::string path = "/ostrel/api/v2/vr/client/avatar/";
    server.Route("GET", path + "query", [&server, town, store](const Request& request, Reply reply) {
        const std::string icon = PortraitOf(request.Query("user_id"), server, *town, *store);
        Send(reply, {{"code", 0}, {"message", ""}, {"data", {{"avatar", icon}}}});
    });
    server.Route("POST", path + "set", [&server, town, store](const Request& request, Reply reply) {
        const std::string account = RequireAccount(server, request, reply);
        if (account.empty()) return;
        const Json body = ParseJson(request.body, false);
        const Json wanted = body.is_object() ? body.value("avatar", Json()) : Json();
        // Limit the length: all players nearby and all friends get this text.
        if (!wanted.is_string() || wanted.get_ref<const std::string&>().size() > LongestIcon)
            return (void)reply.Status(400).Send("the portrait is missing or too long\n");
        std::string icon = wanted;
        if (const std::string here = server.Url(""); icon.starts_with(here + "/"))
            icon.replace(0, here.size(), "{server}");
        store->Set(account, icon);
        Send(reply, {{"code", 0}, {"message", ""}});
        for (Visit* visit : town->visits) {
            if (visit->CurrentRole() && visit->CurrentRole()->account == account) visit->SendLook();
        }
    });
    server.ServeFolder(Uploaded, store->Folder());
    server.Route(
        "POST", "/ostrel/api/v2/vr/photo/upload", [&server, store](const Request& request, Reply reply) {
            const std::string account = RequireAccount(server, request, reply);
            if (account.empty()) return;
            if (!request.body.starts_with("\x89PNG\r\n\x1a\n") || request.body.size() > LargestPicture)
                return (void)reply.Status(400).Send("the image isn't a PNG file, or is too large\n");
            const std::string name = store->SavePicture(account, request.body);
            const Json picture = {{"material_id", name},
                                  {"thumb_img_url", server.Url(Uploaded + ("/" + name))}};
            Send(reply, {{"code", 0}, {"message", ""}, {"data", picture}});
        });
}

}  // namespace outside::world
