#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/NetworkManager.h"
#include "client/entrance/Login.h"
#include "client/ui/remind/CommonRemindWindow.h"
#include "engine/base/Crypto.h"
#include "engine/device/Folders.h"
#include "outside/libs/include/qelb_test.h"
#include "tests/client/entrance/Client.h"
#include "tests/outside/libs/BreakConnections.h"

// Tests for leaving the world and entering it again, and for going from space to space.

using namespace Telvo::Zuzi::QEL::MetaCore;
using Telvo::Zuzi::QEL::Loading::SceneLoadingManager;
using Telvo::Zuzi::QEL::MetaEntrance::Login;

namespace {

/// Ids of the spaces.
constexpr uint64_t Square = 101, Theatre = 103;
/// Answer to the question after a failure.
constexpr bool TryAgain = true;

/// A client whose user goes from space to space.
class Traveller : public Client {
public:
    using Client::Client;

    void GoTo(uint64_t space) {
        heard.clear();
        NetworkManager::Instance()->EnterScene(1, space, 0, nullptr);
    }
    void AwaitArrival() {
        UntilHeard("EnterSpace");
        Until("the end of the loading screen", [] { return !SceneLoadingManager::Instance()->IsLoading; });
    }
    /// Waits until the client asks the user a question, and calls `before`. Then confirms if `tryAgain` is
    /// true, or else cancels. Returns the question's title.
    std::string AnswerQuestion(bool tryAgain, const std::function<void()>& before = nullptr) {
        using Window = Telvo::Zuzi::QEL::UI::CommonRemindWindow;
        const auto open = [] { return engine::Scenes::Get().FindFirst<Window>(); };
        Until("a question", [&] { return bool(open()); });
        const std::string title = open()->title->Text();
        if (before) before();
        (tryAgain ? open()->confirmBtn : open()->cancelBtn)->Press();
        return title;
    }
};

bool IsAmongOthers() { return !NetworkSetting::Instance()->GetAllPlayer().empty(); }
bool HasSound() {
    const auto sounds = engine::Scenes::Get().FindAll<engine::AudioSource>();
    return std::ranges::any_of(sounds,
                               [](const auto* sound) { return sound->IsPlaying() && sound->Volume() > 0; });
}

TEST(Session, SignOutWithoutAConnectionStartsANewSession) {
    Site site;
    Client client(site.folder, "Ann");
    client.Until("others", IsAmongOthers);

    const std::pair<const char*, std::function<void()>> losses[] = {
        {"a line that comes back by itself", [&] { BreakConnections(site.server->Options().port); }},
        {"a server that has forgotten everybody", [&] { site.StartServer(site.StopServer()); }},
    };
    for (const auto& [loss, lose] : losses) {
        SCOPED_TRACE(loss);
        client.heard.clear();
        lose();
        EXPECT_FALSE(GlobalData::Instance().mapPackItem.empty());
        Login::OnLogout();
        EXPECT_TRUE(GlobalData::Instance().mapPackItem.empty());

        // The user enters with a new login. The old session doesn't come back.
        client.UntilHeard("EnterSpace");
        client.Until("others again", IsAmongOthers);
        EXPECT_EQ(client.Count("ReconnectSussess"), 0u);
        EXPECT_EQ(client.Count("LoginSuccessed"), 1u);
    }
}

TEST(Session, QueueShowsTheLoadingScreenAndSignOutStopsTheSound) {
    Site site;
    Traveller client(site.folder, "Ann");
    client.AwaitArrival();

    // The server restarts, and lets the user in only after a queue, which moves every 200 ms.
    client.heard.clear();
    outside::ServerOptions slow = site.StopServer();
    slow.queuePace = std::chrono::milliseconds(200);
    site.StartServer(slow);
    client.UntilHeard("QueueProgress");
    EXPECT_TRUE(SceneLoadingManager::Instance()->IsLoading);
    client.AwaitArrival();

    // Signing out stops the music until the user is back.
    client.Until("music", HasSound);
    client.heard.clear();
    Login::OnLogout();
    EXPECT_FALSE(HasSound());
    client.AwaitArrival();
    client.Until("music again", HasSound);
}

TEST(Session, TheatreIsDownloadedWhenTheUserFirstGoesThere) {
    Site site;
    Traveller client(site.folder, "Ann");
    // Returns how many files of the theatre the client has requested since the last call.
    auto countNewRequests = [&, seen = size_t{0}]() mutable {
        const auto requests = site.server->Requests();
        const auto isPart = [](const auto& request) { return request.path.starts_with("/cdn/theatre/"); };
        const auto since = requests.begin() + static_cast<ptrdiff_t>(seen);
        const auto count = std::count_if(since, requests.end(), isPart);
        seen = requests.size();
        return count;
    };
    client.AwaitArrival();
    EXPECT_EQ(countNewRequests(), 0);

    client.GoTo(Theatre);
    client.AwaitArrival();
    EXPECT_GT(countNewRequests(), 10);
    EXPECT_TRUE(engine::Scenes::Get().Find("House"));

    // The second visit only asks whether there is a new version.
    client.GoTo(Square);
    client.AwaitArrival();
    client.GoTo(Theatre);
    client.AwaitArrival();
    EXPECT_EQ(countNewRequests(), 1);
}

TEST(Session, DamagedOrMissingPackageIsReportedAndLoadedAgain) {
    namespace files = engine::files;
    Site site;
    Traveller client(site.folder, "Ann");
    client.AwaitArrival();
    client.GoTo(Theatre);
    client.AwaitArrival();
    const std::string theatre = engine::folders::Persistent() + "/theatre/", module = theatre + "Hotfix.dll",
                      list = theatre + "version_config.json";
    // Returns the file of a model in the theatre.
    const auto model = [&] {
        for (const auto& file : std::filesystem::directory_iterator(theatre + "assets/Models/Theatre")) {
            if (file.path().filename().string().starts_with("StageHouse")) return file.path();
        }
        throw std::runtime_error("There is no stage house");
    };
    // Changes the byte behind the text `after`. If that is empty, changes the byte in the middle.
    const auto changeByte = [](const std::string& path, const std::string& after) {
        std::string bytes = files::Read(path);
        const size_t place = after.empty() ? bytes.size() / 2 : bytes.find(after) + after.size();
        bytes.at(place) ^= 1;
        files::Write(path, bytes);
    };
    const auto md5 = [&] { return engine::ToHex(engine::Md5(files::Read(module))); };
    const struct {
        const char* what;
        std::function<void()> damage;
        /// The title of the client's question whether to try again.
        const char* title;
        /// Ends the fault while the question is open. Null if the client can repair the damage by itself.
        std::function<void()> repair;
    } cases[] = {
        {"a scene that is another one",
         [&] {
             for (const auto& file : std::filesystem::directory_iterator(theatre + "scenes"))
                 files::Write(file.path(), "{}");
         },
         "内容损坏"},
        {"half a catalog", [&] { std::filesystem::resize_file(theatre + "catalog.json", 5000); }, "内容损坏"},
        {"no module", [&] { files::Remove(module); }, "内容损坏"},
        {"a wrong byte in a model", [&] { changeByte(model(), ""); }, "内容损坏"},
        {"a module for another client",
         [&] {
             const std::string before = md5();
             changeByte(module, "script module, interface ");
             files::Write(list, engine::ReplaceAll(files::Read(list), before, md5()));
         },
         "版本不符"},
        {"a full disk",
         [&] {
             files::Remove(list);
             const std::filesystem::path path = model();
             files::Remove(path);
             std::filesystem::create_symlink("/dev/full", path);
         },
         "空间不足", [&] { files::Remove(model()); }},
        {"a server that has trouble", [&] { site.server->AddFault("/cdn/*", {.status = 503}); }, "下载失败",
         [&] { site.server->ClearFaults(); }},
        {"a silent server", [&] { site.server->AddFault("/cdn/*", {.silent = true}); }, "等待超时",
         [&] { site.server->ClearFaults(); }},
        {"a page that asks for a login to the network",
         [&] {
             files::Remove(theatre);
             site.server->AddFault("/cdn/*", {.otherBytes = true});
         },
         "下载失败", [&] { site.server->ClearFaults(); }},
        {"no package", [&] { site.server->AddFault("/cdn/*", {.status = 404}); }, "暂未开放",
         [&] { site.server->ClearFaults(); }},
    };
    for (const auto& [what, damage, title, repair] : cases) {
        SCOPED_TRACE(what);
        client.GoTo(Square);
        client.AwaitArrival();
        damage();

        // The user tries again, and gets into the theatre.
        client.GoTo(Theatre);
        EXPECT_EQ(client.AnswerQuestion(TryAgain, repair), title);
        client.AwaitArrival();
        EXPECT_TRUE(engine::Scenes::Get().Find("House"));
    }

    // If the theatre can't be entered, the client goes back to the town square. If that fails as well, the
    // user can try it again.
    client.GoTo(Square);
    client.AwaitArrival();
    site.server->AddFault("/cdn/*", {.status = 404});
    client.GoTo(Theatre);
    qelb_answer_next("world_transfer_scene", 1, nullptr, 0);  // error 1 for the way back
    EXPECT_EQ(client.AnswerQuestion(!TryAgain), "暂未开放");
    EXPECT_EQ(client.AnswerQuestion(TryAgain), "网络连接异常");
    client.AwaitArrival();
    EXPECT_EQ(NetworkManager::Instance()->CurrentSpace->Id, Square);
}

}  // namespace
