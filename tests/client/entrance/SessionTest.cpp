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

/// Answer to the question after a failure.
constexpr bool TryAgain = true;

/// A client whose user goes from space to space.
class Traveller : public Client {
public:
    using Client::Client;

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
        {"broken connection", [&] { BreakConnections(site.server->Options().port); }},
        {"restart of the server, which forgets everybody", [&] { site.StartServer(site.StopServer()); }},
    };
    for (const auto& [what, loseConnection] : losses) {
        SCOPED_TRACE(what);
        client.heard.clear();
        loseConnection();

        // Signing out clears the user's items at once.
        EXPECT_FALSE(GlobalData::Instance().mapPackItem.empty());
        Login::OnLogout();
        EXPECT_TRUE(GlobalData::Instance().mapPackItem.empty());

        // The client logs in anew, and doesn't restore the old connection.
        client.UntilHeard("EnterSpace");
        client.Until("others again", IsAmongOthers);
        EXPECT_EQ(client.Count("LoginSuccessed"), 1u);
        EXPECT_EQ(client.Count("ReconnectSussess"), 0u);
    }
}

TEST(Session, QueueShowsTheLoadingScreenAndSignOutStopsTheSound) {
    Site site;
    Traveller client(site.folder, "Ann");
    client.AwaitArrival();

    // After a restart, the server lets users in one by one, every 200 ms.
    client.heard.clear();
    outside::ServerOptions options = site.StopServer();
    options.queuePace = std::chrono::milliseconds(200);
    site.StartServer(options);
    client.UntilHeard("QueueProgress");
    EXPECT_TRUE(SceneLoadingManager::Instance()->IsLoading);
    client.AwaitArrival();

    // After a sign-out, there is no sound until the user is back.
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
    const auto countRequests = [&] {
        return std::ranges::count_if(site.server->Requests(), [](const auto& request) {
            return request.path.starts_with("/cdn/theatre/");
        });
    };
    client.AwaitArrival();
    EXPECT_EQ(countRequests(), 0);

    client.GoTo(Client::Theatre);
    client.AwaitArrival();
    const auto requestsOfFirstVisit = countRequests();
    EXPECT_GT(requestsOfFirstVisit, 10);
    EXPECT_TRUE(engine::Scenes::Get().Find("House"));  // a part of the theatre

    // At the second visit, the client only asks whether there is a new version.
    client.GoTo(Client::Square);
    client.AwaitArrival();
    client.GoTo(Client::Theatre);
    client.AwaitArrival();
    EXPECT_EQ(countRequests(), requestsOfFirstVisit + 1);
}

/// Fixture for visits to the theatre, whose package is downloaded. At first, the user is there.
class TheatrePackage : public testing::Test {
protected:
    // Titles of the client's question whether to try again.
    static constexpr const char *Damaged = "内容损坏", *WrongVersion = "版本不符", *DiskFull = "空间不足",
                                *DownloadFailed = "下载失败", *Timeout = "等待超时", *NotOpenYet = "暂未开放";

    TheatrePackage() {
        client.AwaitArrival();
        client.GoTo(Client::Theatre);
        client.AwaitArrival();
    }
    /// Returns the path of a downloaded model, the stage house.
    std::string Model() const {
        for (const auto& file : std::filesystem::directory_iterator(folder + "assets/Models/Theatre")) {
            if (file.path().filename().string().starts_with("StageHouse")) return file.path();
        }
        throw std::runtime_error("There is no stage house");
    }
    /// Changes the byte at this position of a file.
    static void ChangeByte(const std::string& path, size_t position) {
        std::string bytes = engine::files::Read(path);
        bytes.at(position) ^= 1;
        engine::files::Write(path, bytes);
    }
    void ReplaceScene() const {
        for (const auto& file : std::filesystem::directory_iterator(folder + "scenes"))
            engine::files::Write(file.path(), "{}");
    }
    void ReplaceModuleByOneForAnotherClient() const {
        const auto md5 = [this] { return engine::ToHex(engine::Md5(engine::files::Read(moduleFile))); };
        const std::string before = md5();
        // The byte behind this text says for which client the module was compiled.
        const std::string mark = "script module, interface ";
        ChangeByte(moduleFile, engine::files::Read(moduleFile).find(mark) + mark.size());
        // The version list has to contain the new checksum, or the file would count as damaged.
        engine::files::Write(versionList,
                             engine::ReplaceAll(engine::files::Read(versionList), before, md5()));
    }
    /// Makes the client download a model again, and write it to /dev/full, which is always full.
    void FillDisk() const {
        const std::string model = Model();
        engine::files::Remove(versionList);
        engine::files::Remove(model);
        std::filesystem::create_symlink("/dev/full", model);
    }

    Site site;
    Traveller client{site.folder, "Ann"};
    const std::string folder = engine::folders::Persistent() + "/theatre/",
                      moduleFile = folder + "Hotfix.dll", versionList = folder + "version_config.json";
};

TEST_F(TheatrePackage, UserCanTryAgainOrReturnToTheSquareAfterAFailure) {
    const auto failWith = [&](const outside::Fault& fault) {
        return [this, fault] { site.server->AddFault("/cdn/*", fault); };
    };
    const auto endFaults = [&] { site.server->ClearFaults(); };
    const struct {
        const char* what;
        std::function<void()> harm;
        const char* title;
        /// Ends the fault before the user tries again. Null if the client can repair the package by itself.
        std::function<void()> repair;
    } cases[] = {
        {"another scene", [&] { ReplaceScene(); }, Damaged},
        {"half a catalog", [&] { std::filesystem::resize_file(folder + "catalog.json", 5000); }, Damaged},
        {"no module", [&] { engine::files::Remove(moduleFile); }, Damaged},
        {"a wrong byte in a model", [&] { ChangeByte(Model(), std::filesystem::file_size(Model()) / 2); },
         Damaged},
        {"a module for another client", [&] { ReplaceModuleByOneForAnotherClient(); }, WrongVersion},
        {"a full disk", [&] { FillDisk(); }, DiskFull, [&] { engine::files::Remove(Model()); }},
        {"a server with problems", failWith({.status = 503}), DownloadFailed, endFaults},
        {"a server that doesn't answer", failWith({.silent = true}), Timeout, endFaults},
        {"a network that sends its own login page in place of all files",
         [&] {
             engine::files::Remove(folder);
             failWith({.otherBytes = true})();
         },
         DownloadFailed, endFaults},
        {"no package on the server", failWith({.status = 404}), NotOpenYet, endFaults},
    };
    for (const auto& [what, harm, title, repair] : cases) {
        SCOPED_TRACE(what);
        client.GoTo(Client::Square);
        client.AwaitArrival();
        harm();
        client.GoTo(Client::Theatre);
        EXPECT_EQ(client.AnswerQuestion(TryAgain, repair), title);
        client.AwaitArrival();
        EXPECT_TRUE(engine::Scenes::Get().Find("House"));  // a part of the theatre
    }

    // The user doesn't try again. The way back to the square fails once.
    client.GoTo(Client::Square);
    client.AwaitArrival();
    site.server->AddFault("/cdn/*", {.status = 404});
    client.GoTo(Client::Theatre);
    qelb_answer_next("world_transfer_scene", /*status=*/1, nullptr, 0);
    EXPECT_EQ(client.AnswerQuestion(!TryAgain), NotOpenYet);
    EXPECT_EQ(client.AnswerQuestion(TryAgain), "网络连接异常");  // "a problem with the connection"
    client.AwaitArrival();
    EXPECT_EQ(NetworkManager::Instance()->CurrentSpace->Id, Client::Square);
}

}  // namespace
