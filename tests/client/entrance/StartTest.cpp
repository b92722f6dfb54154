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
/// Returns whether the user is on the town square, and all people there have a figure.
bool IsEverybodyHere() {
    return OtherPlayers().size() == OtherPlayerCount && AvatarCount() == OtherPlayerCount + 1;
}

/// Returns the bytes of a message whose fields are set by `fill`.
template <typename Message, typename Fill>
std::string Serialize(const Fill& fill) {
    Message message;
    fill(message);
    return message.SerializeAsString();
}

TEST(Start, UserReachesTheSquareAfterFailedAttemptsAndCanWalk) {
    bool wasRefused = false;  // used by the server, so it has to exist longer
    Site site;
    // The native core, the library for the network traffic, fails to start twice.
    qelb_fail_starts(/*times=*/2, /*code=*/5);
    // After that, the server says once that the user has no invitation.
    site.server->Route(
        "GET", "/ostrel/api/v2/vr/client/invite_code/status",
        [&wasRefused](const outside::Request&, outside::Reply reply) {
            reply.Send(wasRefused ? R"({"code":0})" : R"({"code":1,"message":"no invitation"})");
            wasRefused = true;
        });
    Client client(site.folder, "Ann");
    for (int i = 0; i < 3; ++i) {
        client.Until("the question whether to try again", [] { return bool(Question()); });
        Question()->confirmBtn->Press();
    }

    // After that, the start takes its usual course.
    client.UntilHeard("NewPlayerAdd");
    const Lines usualEvents = {
        "QueueProgress",       "Connected",  "LoginSuccessed", "EnterWorldSpaceSuccessed",
        "SpaceParamChangeUpd", "EnterSpace", "NewPlayerAdd"};
    EXPECT_EQ(client.FirstTimes(usualEvents), usualEvents);
    const auto me = GlobalData::Instance().Me;
    ASSERT_TRUE(me);
    ASSERT_TRUE(me->Avatar);
    EXPECT_EQ(me->name(), "Ann");
    const engine::Vector3 start = NetworkManager::Instance()->InitPosition;
    EXPECT_LT(Distance(me->Avatar->Transform().Position(), start), 1e-3f);

    // The user walks five metres in a second.
    client.AwaitWalking();
    client.Run(1);  // keys have no effect for another half a second
    engine::Input::Get().SetKey(engine::ui::KeyCode('w'), true);
    client.Run(1);
    engine::Input::Get().SetKey(engine::ui::KeyCode('w'), false);
    client.Run(0.1);
    EXPECT_NEAR(Distance(me->Avatar->Transform().Position(), start), 5, 0.1f);

    // The log contains no secrets.
    const std::string clientKey = "bigworld";
    for (const std::string& secret :
         {site.server->Options().secretKey, *GlobalData::Instance().vr_token, clientKey})
        EXPECT_EQ(client.log.find(secret), std::string::npos);
}

/// Tells the client that the user has logged in on another device.
void ReportLoginOnAnotherDevice() {
    const std::string message = Serialize<QELBase::Proto::SCInteractionUpd>(
        [](auto& command) { command.set_strcmd("$replace_logout"); });
    constexpr int32_t InteractionUpdate = 14;
    qelb_push_event("world", InteractionUpdate, /*errorCode=*/0, /*detailErrorCode=*/0, message.data(),
                    static_cast<int32_t>(message.size()));
}

/// Checks the client's question to the user, confirms it, and waits until the client has logged in again.
void ConfirmNewLogin(Client& client, const std::string& question) {
    ASSERT_TRUE(Question());
    EXPECT_EQ(Question()->ContentTxtPro()->Text(), question);
    Question()->confirmBtn->Press();
    EXPECT_FALSE(Question());
    client.heard.clear();
    client.UntilHeard("LoginSuccessed");
}

TEST(Start, BrokenConnectionIsRestoredButALoginElsewhereEndsTheSession) {
    Site site;
    Client client(site.folder, "Ann");
    client.Until("everybody", IsEverybodyHere);
    client.AwaitWalking();
    client.Run(0.1);

    // While the connection is broken, the user walks on, and somebody else's jump ends.
    const auto me = GlobalData::Instance().Me;
    const engine::Vector3 newPlace = me->playerInfo->Position() + engine::Vector3{1, 0, 2};
    const auto jumper = OtherPlayers().front();
    jumper->Avatar->StartJump();
    BreakConnections(site.server->Options().port);
    Telvo::APPFramework::InputSDK::Player::Instance()->Transform().SetPosition(newPlace);
    client.Run(0.5);

    // The client reconnects, and says so until the next toast.
    client.UntilHeard("ReconnectSussess");
    constexpr const char *ConnectionIsBack = "网络连接已恢复", *PhotoIsSaved = "照片已保存";
    client.Until("the toast", [] { return Says(ConnectionIsBack); });
    Telvo::APPFramework::Native::DeviceInterface::Instance()->ShowTosat(PhotoIsSaved);
    client.Until("the next toast", [] { return Says(PhotoIsSaved); });

    // Everybody is there once, and stands on the ground.
    client.Run(1);
    EXPECT_EQ(OtherPlayers().size(), OtherPlayerCount);
    EXPECT_EQ(AvatarCount(), OtherPlayerCount + 1);
    EXPECT_FALSE(jumper->Avatar->IsJumping());
    // The server knows the user's new place, which it sends together with the number of coins.
    NetworkManager::Instance()->GetCion([](const auto&...) {});
    client.Until("the new place", [&] { return Distance(me->playerInfo->Position(), newPlace) < 0.1f; });

    // After a login on another device, the client asks before it logs in again.
    ReportLoginOnAnotherDevice();
    client.UntilHeard("Disconnected");
    client.Run(20);
    EXPECT_EQ(client.Count("LoginSuccessed"), 1u);
    EXPECT_EQ(*client.heard.back().data.Get<std::string>(), "ReplaceLogout");
    ConfirmNewLogin(client, "您的帐号在其他设备登录");  // "your account has logged in on another device"

    // If the server refuses the login, the client tries once more before it asks. The code 1004 means that
    // the account is locked.
    for (int i = 0; i < 2; ++i) {
        EXPECT_FALSE(Question());
        GlobalData::SendCoreEvent("LoginFailed", R"({"errorCode":10001,"detailErrorCode":1004})");
    }
    ConfirmNewLogin(client,
                    "因系统检测到违规行为，您当前帐号已被锁定，可联系 support@ostrel.example 进行申诉");
}

TEST(Start, EverybodyIsBackAfterEachKindOfNewSession) {
    Site site;
    Client client(site.folder, "Ann");
    client.Until("everybody", IsEverybodyHere);
    NetworkManager& session = *NetworkManager::Instance();
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"a restart of the server", [&] { site.StartServer(site.StopServer()); }},
        {"a server that was away for long",
         [&] {
             session.SetReconnectTimeout(/*timeoutSec=*/1);
             const outside::ServerOptions options = site.StopServer();
             client.UntilHeard("Disconnected");
             client.Run(10);
             site.StartServer(options);
         }},
        {"a soft reset", [] { ClientEntrance::Instance()->Initialize(/*keepLogin=*/true); }},
        {"a soft reset without the account",
         [] { ClientEntrance::Instance()->Initialize(/*keepLogin=*/false); }},
        {"another login",
         [&] {
             session.Disconnect(/*force=*/true);
             ClientEntrance::Login(/*isDebug=*/false);
         }},
    };
    for (const auto& [way, startNewSession] : ways) {
        SCOPED_TRACE(way);
        client.heard.clear();
        startNewSession();
        client.UntilHeard("EnterSpace");
        client.Until("everybody again", IsEverybodyHere);
        EXPECT_EQ(client.Count("LoginSuccessed"), 1u);
        // The client pauses between its attempts, so there are few requests.
        EXPECT_LT(site.server->Requests().size(), 100u);
    }
}

TEST(Start, UserCanEnterTheWorldAgainAfterLeavingIt) {
    Site site;
    Client client(site.folder, "Ann");
    client.Until("everybody", IsEverybodyHere);

    // Enter the square again as soon as the server has confirmed the leave.
    NetworkManager& session = *NetworkManager::Instance();
    std::optional<NetworkErrorCode> left, entered;
    session.LeaveWorld([&](NetworkErrorCode code, const Text&) {
        left = code;
        session.EnterScene(Client::MainWorld, Client::Square, /*zoneId=*/0,
                           [&](NetworkErrorCode result, const Text&) { entered = result; });
    });
    client.Until("both answers", [&] { return left && entered; });
    EXPECT_EQ(left, NetworkErrorCode::Success);
    EXPECT_EQ(entered, NetworkErrorCode::Success);
    client.heard.clear();
    client.UntilHeard("EnterSpace");
    client.Until("everybody again", IsEverybodyHere);

    // The server answers the user's requests, for example for the number of coins. New users have 100.
    client.heard.clear();
    session.GetCion(nullptr);
    client.UntilHeard("CoinOstrelUpd");
    EXPECT_EQ(GlobalData::Instance().coinOstrel, 100u);
}

TEST(Start, SpaceChosenLastIsEntered) {
    Site site;
    Client client(site.folder, "Ann");
    client.Until("everybody", IsEverybodyHere);

    // The user doesn't wait until a space has loaded before choosing the next one.
    for (const uint64_t space : {Client::Garden, Client::Square, Client::Garden}) {
        client.GoTo(space);
        client.UntilHeard("EnterWorldSpaceSuccessed");
    }

    // The user is alone in the garden. The market and all other people are on the square.
    client.UntilHeard("EnterSpace");
    client.Run(2);
    EXPECT_EQ(NetworkManager::Instance()->CurrentSpace->Id, Client::Garden);
    EXPECT_EQ(StallCount(), 0u);
    EXPECT_EQ(OtherPlayers().size(), 0u);
    EXPECT_EQ(AvatarCount(), 1u);

    client.GoTo(Client::Square);
    client.Until("everybody again", IsEverybodyHere);
    client.Until("the six stalls of the market", [] { return StallCount() == 6; });
}

engine::SceneObject& FindStreetLamp() {
    engine::SceneObject* lamp = nullptr;
    engine::Scenes::Get().Walk(false, [&](engine::SceneObject& object) {
        if (object.Name() == "StreetLamp" && object.GetComponent<engine::Collider>()) lamp = &object;
    });
    return *lamp;
}

TEST(Start, TapSwitchesALampOffButASwipeDoesNot) {
    Site site;
    Client client(site.folder, "Ann");
    client.UntilHeard("EnterSpace");

    // The user stands four metres in front of a lamp.
    const engine::SceneObject& lamp = FindStreetLamp();
    const engine::Vector3 foot = lamp.Transform().Position(), top = foot + engine::Vector3{0, 3, 0};
    using Telvo::APPFramework::InputSDK::Player;
    Player::Instance()->Transform().SetPosition(foot - engine::Vector3{0, 0, 4});
    // The window with announcements covers the lamp until the client's simulated user closes it.
    client.Until("the announcements", [] { return engine::Scenes::Get().FindFirst<NoticeWindow>(); });
    client.Until("a free view", [] { return !engine::Scenes::Get().FindFirst<NoticeWindow>(); });
    client.Run(0.5);

    const auto light = lamp.GetComponentBelow<engine::Light>();
    engine::Input& finger = engine::Input::Get();
    const auto pressLampAndMove = [&](float pixels) {
        const engine::Vector3 place = engine::Camera::Main()->WorldToScreenPoint(top);
        finger.MoveMouse({place.x, place.y});
        finger.PressButton();
        client.Run(0.1);
        EXPECT_TRUE(light->Enabled());  // nothing happens before the release
        finger.MoveMouse({place.x + pixels, place.y});
        client.Run(0.1);
        finger.ReleaseButton();
        client.Run(0.1);
    };
    pressLampAndMove(60);
    EXPECT_TRUE(light->Enabled());
    client.Run(1);
    pressLampAndMove(0);
    EXPECT_FALSE(light->Enabled());
}

/// Not a test by itself: TwoClientsSeeEachOther runs this as the second client, in a process of its own. Bob
/// waits for Ann, then walks and jumps for a second.
TEST(Start, DISABLED_Bob) {
    Client client(std::getenv(FolderVariable), "Bob");
    client.Until("Ann", [] { return Find("Ann") != nullptr; });
    client.AwaitWalking();
    client.Run(1);  // keys have no effect for another half a second
    engine::Input::Get().SetKey(engine::ui::KeyCode('w'), true);
    engine::Input::Get().SetKey(engine::ui::KeyCode::Space, true);
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    client.Until("a walk", [&] { return std::chrono::steady_clock::now() > end; });
}

/// Runs the test above in another process, with the same server.
pid_t StartBob(const Site& site) {
    setenv(FolderVariable, site.folder.c_str(), 1);
    // These variables would let the process run only a part of the tests, perhaps without Bob's.
    unsetenv("GTEST_TOTAL_SHARDS");
    unsetenv("GTEST_SHARD_INDEX");
    const char* arguments[] = {"bob", "--gtest_also_run_disabled_tests", "--gtest_filter=*Bob",
                               "--gtest_brief=1", nullptr};
    pid_t bob = 0;
    EXPECT_EQ(posix_spawn(&bob, "/proc/self/exe", nullptr, nullptr, const_cast<char**>(arguments), environ),
              0);
    return bob;
}

TEST(Start, TwoClientsSeeEachOther) {
    Site site;
    Client client(site.folder, "Ann");
    client.UntilHeard("EnterSpace");
    const pid_t process = StartBob(site);

    client.Until("Bob", [] { return Find("Bob") && Find("Bob")->Avatar; });
    const engine::Ref<engine::Transform> figure(&Find("Bob")->Avatar->Transform());
    const engine::Vector3 start = figure->Position();
    client.Until("Bob's jump", [] { return Find("Bob")->Avatar->IsJumping(); });
    client.Until("Bob's walk", [&] { return figure && Distance(figure->Position(), start) > 1; });

    // Bob's process ends, and his figure disappears. The process succeeds only if it has seen Ann.
    client.Until("Bob's end", [] { return !Find("Bob"); });
    EXPECT_FALSE(figure);
    int result = -1;
    waitpid(process, &result, 0);
    EXPECT_EQ(result, 0);
}

/// Adds a line to `bans` for each event about a ban. The first number in it says how often the user has been
/// banned.
void RecordBans(Client& client, Lines& bans) {
    const auto onEvent = [&bans](const engine::Message& message) {
        const auto event = message.payload.GetShared<Message::CoreEvent>();
        if (const auto ban = event->data.GetShared<Message::VoiceForbid>())
            bans.push_back(engine::Format("ban {0} {1}, {2} s left", ban->num,
                                          ban->forbid ? "begins" : "ends", ban->countdown));
    };
    client.app.bus.Subscribe("NewInternalCoreEvent", onEvent, true);
}

/// Returns what the client has done with the microphone since the last call, in the voice room for people
/// nearby. The first call only starts the recording of that.
std::string TakeMicrophoneState() {
    std::string state;
    for (const std::string& call : engine::Split(qelb_room_calls(), "\n")) {
        if (call.starts_with("rtc_nearroom_mute_microphone"))
            state = call.ends_with(" 1") ? "muted" : "unmuted";
    }
    return state;
}

TEST(Start, UserCanSpeakAgainWhenAVoiceBanEnds) {
    Site site;
    Client client(site.folder, "Ann");
    client.UntilHeard("EnterSpace");
    Lines bans;
    RecordBans(client, bans);
    client.Until("the near room", [] { return Telvo::Zuzi::QEL::Rtc::RtcClient::IsInNearRoom(); });
    client.app.bus.Post(Message::Type::EnableMic, true);
    TakeMicrophoneState();

    // The client asks the server whether the user is banned, and learns about a ban for two seconds. It
    // counts whole seconds, so don't begin at the end of one.
    NetworkManager& session = *NetworkManager::Instance();
    client.Until("a new second", [&] { return session.GetTimeStamp() % 1000 < 500; });
    const auto end = static_cast<uint32_t>(session.GetTimeStamp() / 1000 + 2);
    const std::string ban = Serialize<QELBase::Proto::SCChatForbidRes>([&](auto& reply) {
        reply.set_forbidcnt(1);
        reply.set_unforbidtime(end);
    });
    qelb_answer_next("world_chat_forbid", /*status=*/0, ban.data(), static_cast<int32_t>(ban.size()));
    session.ChatForbid("words", nullptr);

    // The client ends the ban one second later than the server.
    client.Run(2.9);
    EXPECT_EQ(bans, Lines{"ban 1 begins, 2 s left"});
    EXPECT_EQ(TakeMicrophoneState(), "muted");
    client.Run(0.2);
    EXPECT_EQ(bans, (Lines{"ban 1 begins, 2 s left", "ban 1 ends, 0 s left"}));
    EXPECT_EQ(TakeMicrophoneState(), "unmuted");

    // The user enters a space two seconds before the end of a second ban. Only its end is reported.
    bans.clear();
    const auto entry = std::make_shared<Defines::EnterWorldUpd>();
    entry->World = session.CurrentWorld;
    entry->Space = session.CurrentSpace;
    entry->ResourcesName = "Plaza";
    entry->ForbidCnt = 2;
    entry->UnForbidTime = 2;
    session.OnReceiveData(Defines::WorldEventType::ENTER_WORLD_SUCCESS, {}, 0, entry);
    client.Run(3.1);
    EXPECT_EQ(bans, Lines{"ban 2 ends, 0 s left"});
}

}  // namespace
