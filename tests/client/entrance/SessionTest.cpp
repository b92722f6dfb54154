#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/NetworkManager.h"
#include "client/entrance/Login.h"
#include "client/ui/remind/CommonRemindWindow.h"
#include "engine/device/Folders.h"
#include "tests/client/entrance/Client.h"
#include "tests/outside/libs/BreakLines.h"

// Out of the world and into it again, and from space to space.

using namespace Telvo::Zuzi::QEL::MetaCore;
using Telvo::Zuzi::QEL::Loading::SceneLoadingManager;
using Telvo::Zuzi::QEL::MetaEntrance::Login;

namespace {

constexpr uint64_t Square = 101, Theatre = 103;

/// The way to a space, by way of the world.
class Traveller : public Client {
public:
    using Client::Client;

    void SetOut(uint64_t space) {
        heard.clear();
        NetworkManager::Instance()->EnterScene(1, space, 0, nullptr);
    }
    void Arrive() {
        UntilHeard("EnterSpace");
        Until("the end of the loading screen", [] { return !SceneLoadingManager::Instance()->IsLoading; });
    }
    /// What it says, and then the user presses one of its buttons.
    std::string Answer(bool tryAgain) {
        using Window = Telvo::Zuzi::QEL::UI::CommonRemindWindow;
        const auto open = [] { return engine::Scenes::Get().FindFirst<Window>(); };
        Until("a question", [&] { return bool(open()); });
        const std::string title = open()->title->Text();
        (tryAgain ? open()->confirmBtn : open()->cancelBtn)->Press();
        return title;
    }
};

bool IsAmongOthers() { return !NetworkSetting::Instance()->GetAllPlayer().empty(); }

TEST(Session, WhoSignsOutWithoutALineComesInAgain) {
    Site site;
    Client client(site.folder, "Ann");
    client.Until("others", IsAmongOthers);
    const std::pair<const char*, std::function<void()>> losses[] = {
        {"a line that comes back by itself", [&] { BreakLines(site.server->Options().port); }},
        {"a server that has forgotten everybody", [&] { site.StartServer(site.StopServer()); }},
    };
    for (const auto& [loss, lose] : losses) {
        SCOPED_TRACE(loss);
        client.heard.clear();
        lose();
        EXPECT_FALSE(GlobalData::Instance().mapPackItem.empty());
        Login::OnLogout();
        EXPECT_TRUE(GlobalData::Instance().mapPackItem.empty()) << "the next account has others";
        client.UntilHeard("EnterSpace");
        client.Until("others again", IsAmongOthers);
        EXPECT_EQ(client.Count("ReconnectSussess"), 0u) << "the old session has come back";
        EXPECT_EQ(client.Count("LoginSuccessed"), 1u);
    }
}

TEST(Session, TheTheatreComesWhenSomebodyGoesThere) {
    Site site;
    Traveller client(site.folder, "Ann");
    auto fetched = [&, seen = size_t{0}]() mutable {
        const auto requests = site.server->Requests();
        const auto isPart = [](const auto& request) { return request.path.starts_with("/cdn/theatre/"); };
        const auto since = requests.begin() + static_cast<ptrdiff_t>(seen);
        const auto count = std::count_if(since, requests.end(), isPart);
        seen = requests.size();
        return count;
    };
    client.Arrive();
    EXPECT_EQ(fetched(), 0) << "the first start needs none of it";

    client.SetOut(Theatre);
    client.Arrive();
    EXPECT_GT(fetched(), 10);
    EXPECT_TRUE(engine::Scenes::Get().Find("House"));
    client.SetOut(Square);
    client.Arrive();
    client.SetOut(Theatre);
    client.Arrive();
    EXPECT_EQ(fetched(), 1) << "there is nothing new";

    // A file has been damaged meanwhile, and then the package is gone.
    client.SetOut(Square);
    client.Arrive();
    const std::string scenes = engine::folders::Persistent() + "/theatre/scenes";
    for (const auto& file : std::filesystem::directory_iterator(scenes))
        engine::files::Write(file.path(), "{}");
    client.SetOut(Theatre);
    EXPECT_EQ(client.Answer(true), "内容损坏");
    client.Arrive();
    client.SetOut(Square);
    client.Arrive();
    site.server->AddFault("/cdn/*", {.status = 404});
    client.SetOut(Theatre);
    EXPECT_EQ(client.Answer(true), "暂未开放");
    EXPECT_EQ(client.Answer(false), "暂未开放");
    client.Arrive();
    EXPECT_EQ(NetworkManager::Instance()->CurrentSpace->Id, Square);
}

}  // namespace
