#include "outside/server/world/Portraits.h"

#include "outside/server/Certificate.h"
#include "outside/server/Encoding.h"
#include "outside/server/File.h"
#include "outside/server/Json.h"
#include "outside/server/world/Visit.h"

namespace outside::world {

namespace {

/// URL path below which the server offers uploaded pictures.
constexpr const char* UploadsPath = "/portraits";
/// In bytes.
constexpr size_t LargestPicture = 256 << 10, LongestPortrait = 2000;

/// Returns the folder for uploaded pictures: beside the file with the portraits, or a temporary one if
/// there's no such file.
std::filesystem::path PicturesFolder(const std::filesystem::path& portraitsFile) {
    if (portraitsFile.empty()) return std::filesystem::temp_directory_path() / ("ostrel-" + RandomKey(8));
    return std::filesystem::path(portraitsFile).replace_extension();
}

/// Stores the portraits that users have set, by account. Each is a text that the client has sent. In this
/// text, "{server}" stands for the server's address, which may be different in the next run.
class PortraitStore {
public:
    /// Loads the portraits that earlier runs have saved.
    explicit PortraitStore(const ServerOptions& options)
        : m_file(options.portraitsFile), m_folder(PicturesFolder(m_file)) {
        const Json saved = Json::parse(ReadFile(m_file), nullptr, /*allow_exceptions=*/false);
        if (!saved.is_object()) return;
        for (const auto& [account, portrait] : saved.items()) {
            if (portrait.is_string()) m_portraits[account] = portrait;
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
        const auto found = m_portraits.find(account);
        return found == m_portraits.end() ? "" : found->second;
    }
    void Set(const std::string& account, const std::string& portrait) {
        m_portraits[account] = portrait;
        if (!m_file.empty()) WriteFile(m_file, Json(m_portraits).dump(2) + "\n");
    }
    /// Saves a picture that the account has uploaded, and returns its file name, which is different for each
    /// picture. Deletes the account's earlier pictures, except the one that is still set as its portrait.
    std::string SavePicture(const std::string& account, const std::string& png) const {
        const std::string prefix = Md5(account) + "-";
        const std::string name = prefix + Md5(png) + ".png";
        std::filesystem::create_directories(m_folder);
        WriteFile(m_folder / name, png);

        // A portrait is a text that contains the picture's URL.
        const std::string portrait = Find(account);
        for (const auto& file : std::filesystem::directory_iterator(m_folder)) {
            const std::string other = file.path().filename();
            const bool isEarlier = other.starts_with(prefix) && other != name;
            const bool isPortrait = portrait.find(other) != portrait.npos;
            if (isEarlier && !isPortrait) std::filesystem::remove(file.path());
        }
        return name;
    }

private:
    std::filesystem::path m_file, m_folder;
    std::map<std::string, std::string> m_portraits;
};

/// Returns a portrait in the format that clients expect. `user` is an account, or the id of a player, a
/// resident, the assistant or the town's guide. Returns an empty string if there's no portrait yet, never the
/// picture of someone else.
std::string PortraitOf(const std::string& user, const LocalServer& server, Town& town,
                       const PortraitStore& store) {
    const uint64_t id = std::strtoull(user.c_str(), nullptr, 10);
    const Role* role = town.FindRole(id);
    const std::string setByUser = store.Find(role ? role->account : user);
    if (!setByUser.empty()) return server.InsertServerAddress(setByUser);

    const auto found = town.portraits.find(id);
    if (found == town.portraits.end()) return "";
    const std::string& portrait = found->second;
    // A portrait that isn't a path is the name of an icon that is shipped with the client. Clients expect
    // such names in this JSON form.
    const bool isIcon = !portrait.starts_with('/');
    if (isIcon) return Json{{"LocalPath", portrait}}.dump();

    // Clients use a cached picture without asking whether it has changed, so the URL must change with the
    // file. In the path, the part before the second slash stands for the content folder.
    const std::string file = portrait.substr(portrait.find('/', 1) + 1);
    return server.Url(portrait + "?" + ModificationTime(town.content / file) + ".png");
}

/// Returns the account that has sent the request. If it isn't signed in, refuses the request and returns an
/// empty string.
std::string RequireAccount(const LocalServer& server, const Request& request, const Reply& reply) {
    const std::string account = server.Options().accounts->Find(request);
    if (account.empty()) reply.Status(401).Send("nobody is signed in\n");
    return account;
}

/// Handles the requests about portraits.
class PortraitRequests {
public:
    PortraitRequests(const LocalServer& server, std::shared_ptr<Town> town,
                     std::shared_ptr<PortraitStore> store)
        : m_server(server), m_town(std::move(town)), m_store(std::move(store)) {}

    void SendPortrait(const Request& request, const Reply& reply) const {
        const std::string portrait = PortraitOf(request.Query("user_id"), m_server, *m_town, *m_store);
        Send(reply, {{"code", 0}, {"message", ""}, {"data", {{"avatar", portrait}}}});
    }

    void SetPortrait(const Request& request, const Reply& reply) const {
        const std::string account = RequireAccount(m_server, request, reply);
        if (account.empty()) return;
        const Json body = ParseJson(request.body, /*throws=*/false);
        const Json sent = body.is_object() ? body.value("avatar", Json()) : Json();
        // Limit the length: all players nearby and all friends get this text.
        const bool isValid = sent.is_string() && sent.get_ref<const std::string&>().size() <= LongestPortrait;
        if (!isValid) {
            reply.Status(400).Send("the portrait is missing or too long\n");
            return;
        }

        // Store the server's address as "{server}", since it may be different in the next run.
        std::string portrait = sent;
        const std::string address = m_server.Url("");
        if (portrait.starts_with(address + "/")) portrait.replace(0, address.size(), "{server}");
        m_store->Set(account, portrait);
        Send(reply, {{"code", 0}, {"message", ""}});

        // Show the new portrait to everybody at once.
        for (Visit* visit : m_town->visits) {
            if (visit->CurrentRole() && visit->CurrentRole()->account == account) visit->SendLook();
        }
    }

    /// Stores a picture, and sends its URL. The client then sets this URL as the user's portrait.
    void UploadPicture(const Request& request, const Reply& reply) const {
        const std::string account = RequireAccount(m_server, request, reply);
        if (account.empty()) return;
        const bool isPng = request.body.starts_with("\x89PNG\r\n\x1a\n");
        if (!isPng || request.body.size() > LargestPicture) {
            reply.Status(400).Send("the image isn't a PNG file, or is too large\n");
            return;
        }

        const std::string name = m_store->SavePicture(account, request.body);
        const Json picture = {{"material_id", name},
                              {"thumb_img_url", m_server.Url(UploadsPath + ("/" + name))}};
        Send(reply, {{"code", 0}, {"message", ""}, {"data", picture}});
    }

private:
    const LocalServer& m_server;
    const std::shared_ptr<Town> m_town;
    const std::shared_ptr<PortraitStore> m_store;
};

}  // namespace

void AddPortraits(LocalServer& server, const std::shared_ptr<Town>& town) {
    const auto store = std::make_shared<PortraitStore>(server.Options());
    // `town` keeps this function, so the function refers to `town` without owning it. Otherwise, neither
    // would ever be destroyed.
    town->headIconOf = [&server, &town = *town, store](const Role& role) {
        return PortraitOf(std::to_string(role.id), server, town, *store);
    };

    const auto requests = std::make_shared<PortraitRequests>(server, town, store);
    const std::string api = "/ostrel/api/v2/vr/";
    server.Route("GET", api + "client/avatar/query", [requests](const Request& request, const Reply& reply) {
        requests->SendPortrait(request, reply);
    });
    server.Route("POST", api + "client/avatar/set", [requests](const Request& request, const Reply& reply) {
        requests->SetPortrait(request, reply);
    });
    server.Route("POST", api + "photo/upload", [requests](const Request& request, const Reply& reply) {
        requests->UploadPicture(request, reply);
    });
    server.ServeFolder(UploadsPath, store->Folder());
}

}  // namespace outside::world
