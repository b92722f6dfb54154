#include <spawn.h>
#include <sys/wait.h>

#include "client/core/Message.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/NetworkManager.h"
#include "client/entrance/MetaEntrance.h"
#include "client/entrance/notices/NoticeWindow.h"
#include "client/framework/device/DeviceInterface.h"
#include "client/player/rig/Player.h"
#include "client/protocol/world_protocal_define.pb.h"
#include "client/ui/remind/CommonRemindWindow.h"
#include "client/voice/RtcClient.h"
#include "engine/render/Camera.h"
#include "engine/render/Light.h"
#include "outside/libs/include/qelb_test.h"
#include "tests/client/entrance/Client.h"
#include "tests/outside/libs/BreakConnections.h"

// Tests of the whole client with the local server: from the boot scene until the user is on the town square,
// among other people.

using namespace Telvo::Zuzi::QEL::MetaCore;
using ClientEntrance = Telvo::Zuzi::QEL::MetaEntrance::MetaEntrance;
using Telvo::Zuzi::QEL::Notice::NoticeWindow;

namespace {

constexpr const char* FolderVariable = "CLIENT_FOLDER";
/// Number of other people on the town square: five who walk, and eight who stand.
constexpr size_t OtherPlayerCount = 13;

std::vector<std::shared_ptr<NetworkPlayer>> OtherPlayers() {
    return NetworkSetting::Instance()->GetAllPlayer();
}
std::shared_ptr<NetworkPlayer> Find(const std::string& name) {
    for (const auto& player : OtherPlayers()) {
        if (player->name() == name) return player;
    }
    return nullptr;
}
/// Returns the window with the client's question to the user; null if there's none.
engine::Maybe<Telvo::Zuzi::QEL::UI::CommonRemindWindow> Question() {
    const auto root = engine::Scenes::Get().Find("VaskUI");
    return root ? root->GetComponentBelow<Telvo::Zuzi::QEL::UI::CommonRemindWindow>() : nullptr;
}
bool Says(const std::string& text) {
    const auto labels = engine::Scenes::Get().FindAll<engine::ui::TextGraphic>();
    return std::ranges::any_of(labels, [&](const auto* label) { return label->Text() == text; });
}
size_t StallCount() {
    const auto market = engine::Scenes::Get().Find("SCComponentsRoot");
    size_t count = 0;
    for (size_t i = 0; market && i < market->ChildCount(); ++i) count += market->Child(i).Name() == "Stall";
    return count;
}
size_t AvatarCount() { return engine::Scenes::Get().FindAll<NetworkAvatar>(true).size(); }

template <typename Message>
std::string Bytes(void (*fill)(Message&)) {
    Message message;
    fill(message);
    return message.SerializeAsString();
}

TEST(Start, UserReachesTheSquareAfterFailedAttempts) {
    // The native core, the library for the network traffic, fails to start twice, with error 5. Then the
    // server says once that the user has no invitation.
    int asked = 0;
    Site site;
    qelb_fail_starts(2, 5);
    site.server->Route("GET", "/ostrel/api/v2/vr/client/invite_code/status",
                       [&asked](const outside::Request&, outside::Reply reply) {
                           reply.Send(asked++ ? R"({"code":0})" : R"({"code":1,"message":"no invitation"})");
                       });
    Client client(site.folder, "Ann");
    for (int i = 0; i < 3; ++i) {
        client.Until("the question whether to try again", [] { return bool(Question()); });
        Question()->confirmBtn->Press();
    }

    // After that, the start takes its usual course.
    client.UntilHeard("NewPlayerAdd");
    const Lines road = {"QueueProgress",       "Connected",  "LoginSuccessed", "EnterWorldSpaceSuccessed",
                        "SpaceParamChangeUpd", "EnterSpace", "NewPlayerAdd"};
    EXPECT_EQ(client.FirstTimes(road), road);

    // The user stands at the start, and can walk five metres in a second.
    const auto me = GlobalData::Instance().Me;
    ASSERT_TRUE(me);
    ASSERT_TRUE(me->Avatar);
    EXPECT_EQ(me->name(), "Ann");
    const engine::Vector3 start = NetworkManager::Instance()->InitPosition;
    EXPECT_LT(Distance(me->Avatar->Transform().Position(), start), 1e-3f);
    client.AwaitWalking();
    // Keys have no effect until half a second after the loading screen has closed.
    client.Run(1);
    engine::Input::Get().SetKey(engine::ui::KeyCode('w'), true);
    client.Run(1);
    engine::Input::Get().SetKey(engine::ui::KeyCode('w'), false);
    client.Run(0.1);
    EXPECT_NEAR(Distance(me->Avatar->Transform().Position(), start), 5, 0.1f);

    // The log contains no secrets.
    for (const std::string& secret :
         {site.server->Options().secretKey, *GlobalData::Instance().vr_token, std::string("bigworld")})
        EXPECT_EQ(client.log.find(secret), std::string::npos);
}

TEST(Start, BrokenConnectionKeepsEverybodyAndLoginElsewhereEndsTheSession) {
    Site site;
    Client client(site.folder, "Ann");
    client.Until("everybody", [] {
        return OtherPlayers().size() == OtherPlayerCount && AvatarCount() == OtherPlayerCount + 1;
    });
    client.AwaitWalking();
    client.Run(0.1);
    const auto me = GlobalData::Instance().Me;
    const engine::Vector3 there = me->playerInfo->Position() + engine::Vector3{1, 0, 2};

    // The connection breaks while somebody else jumps and the user walks on.
    const auto jumper = OtherPlayers().front();
    jumper->Avatar->StartJump();
    BreakConnections(site.server->Options().port);
    Telvo::APPFramework::InputSDK::Player::Instance()->Transform().SetPosition(there);
    client.Run(0.5);

    // The client reconnects and says so. Another message can replace that one.
    client.UntilHeard("ReconnectSussess");
    client.Until("a toast", [] { return Says("网络连接已恢复"); });
    Telvo::APPFramework::Native::DeviceInterface::Instance()->ShowTosat("照片已保存");
    client.Until("the device's toast", [] { return Says("照片已保存"); });

    // Everybody is there once, and the server knows where the user has gone.
    client.Run(1);
    EXPECT_EQ(OtherPlayers().size(), OtherPlayerCount);
    EXPECT_EQ(AvatarCount(), OtherPlayerCount + 1);
    EXPECT_FALSE(jumper->Avatar->IsJumping());
    // Request the user's coins, because the response also contains the position that the server has for the
    // user.
    NetworkManager::Instance()->GetCion([](const auto&...) {});
    client.Until("the new place", [&] { return Distance(me->playerInfo->Position(), there) < 0.1f; });

    // The server tells the client that the user has signed in on another device.
    const std::string elsewhere =
        Bytes<QELBase::Proto::SCInteractionUpd>([](auto& command) { command.set_strcmd("$replace_logout"); });
    qelb_push_event("world", 14, 0, 0, elsewhere.data(), static_cast<int32_t>(elsewhere.size()));
    client.UntilHeard("Disconnected");
    client.Run(20);
    EXPECT_EQ(client.Count("LoginSuccessed"), 1u);
    EXPECT_EQ(*client.heard.back().data.Get<std::string>(), "ReplaceLogout");

    // The client must not reconnect by itself, but must ask the user. This function checks the question,
    // confirms it and waits for the new login.
    const auto confirmAndAwaitLogin = [&](const std::string& told) {
        ASSERT_TRUE(Question());
        EXPECT_EQ(Question()->ContentTxtPro()->Text(), told);
        Question()->confirmBtn->Press();
        EXPECT_FALSE(Question());
        client.heard.clear();
        client.UntilHeard("LoginSuccessed");
    };
    confirmAndAwaitLogin("您的帐号在其他设备登录");

    // The server refuses the login, because the account is locked (1004). After the first refusal, the client
    // tries a new token, and only after the second one it asks the user.
    for (int i = 0; i < 2; ++i) {
        EXPECT_FALSE(Question());
        GlobalData::SendCoreEvent("LoginFailed", R"({"errorCode":10001,"detailErrorCode":1004})");
    }
    confirmAndAwaitLogin("因系统检测到违规行为，您当前帐号已被锁定，可联系 support@ostrel.example 进行申诉");
}

TEST(Start, EverybodyIsBackAfterEachKindOfNewSession) {
    Site site;
    Client client(site.folder, "Ann");
    client.Until("everybody", [] {
        return OtherPlayers().size() == OtherPlayerCount && AvatarCount() == OtherPlayerCount + 1;
    });
    NetworkManager& session = *NetworkManager::Instance();
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"a restart of the server", [&] { site.StartServer(site.StopServer()); }},
        {"a server that was away for long",
         [&] {
             session.SetReconnectTimeout(1);
             const outside::ServerOptions options = site.StopServer();
             client.UntilHeard("Disconnected");
             client.Run(10);
             site.StartServer(options);
         }},
        {"a soft reset", [] { ClientEntrance::Instance()->Initialize(true); }},
        {"a soft reset without the account", [] { ClientEntrance::Instance()->Initialize(false); }},
        {"another login",
         [&] {
             session.Disconnect(true);
             ClientEntrance::Login(false);
         }},
    };
    for (const auto& [way, end] : ways) {
        SCOPED_TRACE(way);
        client.heard.clear();
        end();
        client.UntilHeard("EnterSpace");
        client.Until("everybody again", [] {
            return OtherPlayers().size() == OtherPlayerCount && AvatarCount() == OtherPlayerCount + 1;
        });
        EXPECT_EQ(client.Count("LoginSuccessed"), 1u);
        // The client makes pauses between its attempts.
        EXPECT_LT(site.server->Requests().size(), 100u);
    }
}

TEST(Start, UserCanEnterTheWorldAgainAfterLeavingIt) {
    Site site;
    Client client(site.folder, "Ann");
    client.Until("everybody", [] { return OtherPlayers().size() == OtherPlayerCount; });

    // Leave the world, and enter the square (101) as soon as that has succeeded. Code 0 stands for success.
    NetworkManager& session = *NetworkManager::Instance();
    std::vector<NetworkErrorCode> answers;
    const auto note = [&](NetworkErrorCode code, const Text&) { answers.push_back(code); };
    session.LeaveWorld([&](NetworkErrorCode code, const Text& text) {
        note(code, text);
        session.EnterScene(1, 101, 0, note);
    });
    client.Until("both answers", [&] { return answers.size() == 2; });
    EXPECT_EQ(answers, (std::vector<NetworkErrorCode>(2)));
    client.heard.clear();
    client.UntilHeard("EnterSpace");
    client.Until("everybody again", [] { return OtherPlayers().size() == OtherPlayerCount; });

    // The new session answers requests.
    client.heard.clear();
    session.GetCion(nullptr);
    client.UntilHeard("CoinOstrelUpd");
    EXPECT_EQ(GlobalData::Instance().coinOstrel, 100u);
}

TEST(Start, SpaceChosenLastIsEntered) {
    Site site;
    Client client(site.folder, "Ann");
    client.Until("everybody", [] { return OtherPlayers().size() == OtherPlayerCount; });
    NetworkManager& session = *NetworkManager::Instance();
    // All other people are in the space 101. Each EnterScene() interrupts the previous one, whose scene is
    // still loading.
    for (const uint64_t space : {102, 101, 102}) {
        client.heard.clear();
        session.EnterScene(1, space, 0, nullptr);
        client.UntilHeard("EnterWorldSpaceSuccessed");
    }

    // The space 102 is empty. The market belongs to the space 101.
    client.UntilHeard("EnterSpace");
    client.Run(2);
    EXPECT_EQ(session.CurrentSpace->Id, 102u);
    EXPECT_EQ(StallCount(), 0u);
    EXPECT_EQ(OtherPlayers().size(), 0u);
    EXPECT_EQ(AvatarCount(), 1u);

    session.EnterScene(1, 101, 0, nullptr);
    client.Until("everybody again", [] {
        return OtherPlayers().size() == OtherPlayerCount && AvatarCount() == OtherPlayerCount + 1;
    });
    client.Until("the market", [] { return StallCount() == 6; });
}

TEST(Start, TapSwitchesALampOffButASwipeDoesNot) {
    Site site;
    Client client(site.folder, "Ann");
    client.UntilHeard("EnterSpace");
    engine::SceneObject* lamp = nullptr;
    engine::Scenes::Get().Walk(false, [&](engine::SceneObject& object) {
        if (object.Name() == "StreetLamp" && object.GetComponent<engine::Collider>()) lamp = &object;
    });
    const auto light = lamp->GetComponentBelow<engine::Light>();
    const engine::Vector3 foot = lamp->Transform().Position();
    using Telvo::APPFramework::InputSDK::Player;
    Player::Instance()->Transform().SetPosition(foot - engine::Vector3{0, 0, 4});
    // At first the loading screen covers the lamp. Then the announcements cover it, until the client's
    // simulated user closes them.
    client.Until("the announcements", [] { return engine::Scenes::Get().FindFirst<NoticeWindow>(); });
    client.Until("a free view", [] { return !engine::Scenes::Get().FindFirst<NoticeWindow>(); });
    client.Run(0.5);

    engine::Input& finger = engine::Input::Get();
    // Presses the lamp, moves the finger by `way` and releases it. Returns whether that has switched the lamp
    // off.
    const auto pressAndMove = [&](engine::Vector2 way) {
        const engine::Vector3 position =
            engine::Camera::Main()->WorldToScreenPoint(foot + engine::Vector3{0, 3, 0});
        finger.MoveMouse({position.x, position.y});
        finger.PressButton();
        client.Run(0.1);
        EXPECT_TRUE(light->Enabled());  // nothing happens before the release
        finger.MoveMouse({position.x + way.x, position.y + way.y});
        client.Run(0.1);
        finger.ReleaseButton();
        client.Run(0.1);
        return !light->Enabled();
    };
    EXPECT_FALSE(pressAndMove({60, 0}));
    client.Run(1);
    EXPECT_TRUE(pressAndMove({}));
}

/// Not a test by itself: the next test runs this as the second client, in a process of its own.
TEST(Start, DISABLED_Bob) {
    Client client(std::getenv(FolderVariable), "Bob");
    client.Until("Ann", [] { return Find("Ann") != nullptr; });
    client.AwaitWalking();
    client.Run(1);
    engine::Input::Get().SetKey(engine::ui::KeyCode('w'), true);
    engine::Input::Get().SetKey(engine::ui::KeyCode::Space, true);
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    client.Until("a walk", [&] { return std::chrono::steady_clock::now() > end; });
}

TEST(Start, TwoClientsSeeEachOther) {
    Site site;
    Client client(site.folder, "Ann");
    client.UntilHeard("EnterSpace");
    setenv(FolderVariable, site.folder.c_str(), 1);
    // Bob's process must run its only test, even if this process runs only a shard of the tests.
    unsetenv("GTEST_TOTAL_SHARDS");
    unsetenv("GTEST_SHARD_INDEX");
    const char* arguments[] = {"bob", "--gtest_also_run_disabled_tests", "--gtest_filter=*Bob",
                               "--gtest_brief=1", nullptr};
    pid_t bob = 0;
    ASSERT_EQ(posix_spawn(&bob, "/proc/self/exe", nullptr, nullptr, const_cast<char**>(arguments), environ),
              0);

    // Bob walks and jumps for a second. Then his process ends, and his figure disappears.
    client.Until("Bob", [] { return Find("Bob") && Find("Bob")->Avatar; });
    const engine::Ref<engine::Transform> figure(&Find("Bob")->Avatar->Transform());
    const engine::Vector3 start = figure->Position();
    client.Until("Bob's jump", [] { return Find("Bob")->Avatar->IsJumping(); });
    client.Until("Bob's walk", [&] { return figure && Distance(figure->Position(), start) > 1; });
    client.Until("Bob's end", [] { return !Find("Bob"); });
    EXPECT_FALSE(figure);
    int result = -1;
    waitpid(bob, &result, 0);
    EXPECT_EQ(result, 0);
}

TEST(Start, VoiceBanEndsInTimeAndAResetForgetsTheAccount) {
    Site site;
    Client client(site.folder, "Ann");
    client.UntilHeard("EnterSpace");
    NetworkManager& session = *NetworkManager::Instance();

    // `bans` gets a line for each event about a ban: whether it begins, the number of bans, and the seconds
    // that are left.
    Lines bans;
    client.app.bus.Subscribe(
        "NewInternalCoreEvent",
        [&](const engine::Message& message) {
            const auto event = message.payload.GetShared<Message::CoreEvent>();
            if (const auto ban = event->data.GetShared<Message::VoiceForbid>())
                bans.push_back(engine::Format("{0} {1} {2}", ban->forbid, ban->num, ban->countdown));
        },
        true);

    client.Until("the near room", [] { return Telvo::Zuzi::QEL::Rtc::RtcClient::IsInNearRoom(); });
    client.app.bus.Post(Message::Type::EnableMic, true);
    // Returns what the client has last done with the microphone in the voice room for people nearby: "1" for
    // muting it, "0" for unmuting it. The first use of this lambda only starts to record the calls.
    const auto microphone = [] {
        std::string last;
        for (const std::string& call : engine::Split(qelb_room_calls(), "\n")) {
            if (call.starts_with("rtc_nearroom_mute_microphone")) last = call.substr(call.rfind(' ') + 1);
        }
        return last;
    };
    microphone();

    // First, the user is banned from speaking for two seconds. Later, the user enters a space while two
    // seconds of another ban are left.
    static uint32_t end;
    end = static_cast<uint32_t>(session.GetTimeStamp() / 1000 + 2);
    const std::string ban = Bytes<QELBase::Proto::SCChatForbidRes>([](auto& reply) {
        reply.set_forbidcnt(1);
        reply.set_unforbidtime(end);
    });
    qelb_answer_next("world_chat_forbid", 0, ban.data(), static_cast<int32_t>(ban.size()));
    session.ChatForbid("words", nullptr);
    client.Run(2.9);
    EXPECT_EQ(bans, Lines{"True 1 2"});
    EXPECT_EQ(microphone(), "1");
    client.Run(0.2);
    EXPECT_EQ(bans, (Lines{"True 1 2", "False 1 0"}));
    EXPECT_EQ(microphone(), "0");

    const auto entry = std::make_shared<Defines::EnterWorldUpd>();
    entry->World = session.CurrentWorld;
    entry->Space = session.CurrentSpace;
    entry->ResourcesName = "Plaza";
    entry->UnForbidTime = 2;
    session.OnReceiveData(Defines::WorldEventType::ENTER_WORLD_SUCCESS, {}, 0, entry);
    client.Run(3.1);
    EXPECT_EQ(bans.size(), 3u);

    // The position and the other data for fraud detection.
    engine::Scenes::Get().Find("Player")->Transform().SetPosition({1, 2.5f, -3});
    EXPECT_EQ(ClientEntrance::GetPlayerPosition(), "1.00_2.50_-3.00");
    EXPECT_TRUE(ClientEntrance::GetRiskJson(false).starts_with("{\"z\":"));
    EXPECT_TRUE(ClientEntrance::GetRiskJson(true).starts_with("{\"c\":"));

    // A reset forgets the user's property. The token stays only if the account is to be kept.
    GlobalData& data = GlobalData::Instance();
    const auto token = data.vr_token;
    EXPECT_FALSE(data.mapCurrency.empty());
    ClientEntrance::Instance()->Initialize(true);
    EXPECT_TRUE(data.mapCurrency.empty());
    EXPECT_EQ(data.vr_token, token);
    ClientEntrance::Instance()->Initialize(false);
    EXPECT_EQ(data.vr_token, "");
}

}  // namespace
