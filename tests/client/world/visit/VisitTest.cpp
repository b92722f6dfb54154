#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>

#include <algorithm>
#include <thread>

#include "client/world/Assembly.h"
#include "client/world/native/HostHandles.h"
#include "client/world/protocol/IFrameService.h"
#include "client/world/protocol/IFriendService.h"
#include "client/world/protocol/IMessageService.h"
#include "client/world/protocol/IPhoneService.h"
#include "client/world/protocol/IWorldService.h"
#include "client/world/records/WorldRecords.h"
#include "client/world/replica/PlayerInfo.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"
#include "outside/libs/include/qelb_test.h"
#include "outside/server/LocalServer.h"
#include "outside/server/routes/Routes.h"
#include "outside/server/speech/Samples.h"
#include "tests/outside/libs/BreakConnections.h"

// A test in which two users meet on the town square. Each user is a process of its own, with the services and
// the native libraries, but without the rest of the client. Both use the local server.

using namespace Telvo::Zuzi::QEL::World::Protocol;
using Telvo::APPFramework::ServiceManager;

namespace {

constexpr const char* ServerVariable = "VISIT_SERVER";

/// A user. The constructor signs in, creates a character and enters the town square. Until() waits for
/// events, which are noted as lines.
class User {
    auto ExpectResponse(bool success) {
        ++m_requests;
        return [this, success](int32_t status, const auto&...) {
            EXPECT_EQ(status == 0, success) << status;
            ++m_answers;
        };
    }

public:
    /// Returns a handler that expects the request to succeed, or to fail.
    auto ExpectSuccess() { return ExpectResponse(/*success=*/true); }
    auto ExpectFailure() { return ExpectResponse(/*success=*/false); }

    User(const std::string& server, const std::string& name) {
        ServiceManager::RegisterServiceByAssembly(Telvo::Zuzi::QEL::World::WorldServices());
        frame = ServiceManager::Get<Telvo::Zuzi::QEL::Frame::Protocol::IFrameService>();
        world = ServiceManager::Get<IWorldService>();
        friends = ServiceManager::Get<IFriendService>();
        messages = ServiceManager::Get<IMessageService>();
        phone = ServiceManager::Get<IPhoneService>();
        frame->Init({.business_domain = server},
                    [this](int32_t code) { Hear("started " + engine::ToText(code)); });
        Until("started 0");
        world->Init();
        friends->Init();
        messages->Init();
        phone->Init();
        Listen();
        Enter(name);
    }
    ~User() {
        world->Logout(ExpectSuccess());
        UntilAnswered();
        world->Uninit();
        friends->Uninit();
        messages->Uninit();
        phone->Uninit();
        frame->Uninit();
        ServiceManager::ClearService();
        EXPECT_EQ(m_answers, m_requests);
        EXPECT_EQ(qelb_open_requests(), 0);
        EXPECT_EQ(qelb_live_buffers(), 0);
        EXPECT_EQ(Telvo::Zuzi::QEL::Frame::Common::HostHandles::Count(), 0u);
    }

    /// Runs frames until the event `line` has come. Each event counts only once.
    void Until(const std::string& line) {
        Until(
            [&] {
                const auto found = std::find(m_heard.begin(), m_heard.end(), line);
                if (found == m_heard.end()) return false;
                m_heard.erase(found);
                return true;
            },
            line);
    }

    void UntilEvent(WorldEventType type) { Until("event " + engine::ToText(type)); }

    /// Runs frames until all requests have been answered.
    void UntilAnswered() {
        Until([&] { return m_answers == m_requests; }, "answers");
    }

    /// Returns the id of the nearby player with this name, or 0 if there is none.
    uint64_t Find(const std::string& name) {
        for (const auto& [id, player] : world->GetNearbyPlayerDictionary()) {
            if (player->Name == name) return id;
        }
        return 0;
    }

    std::shared_ptr<Telvo::Zuzi::QEL::Frame::Protocol::IFrameService> frame;
    std::shared_ptr<IWorldService> world;
    std::shared_ptr<IFriendService> friends;
    std::shared_ptr<IMessageService> messages;
    std::shared_ptr<IPhoneService> phone;

private:
    void Hear(std::string line) { m_heard.push_back(std::move(line)); }

    template <typename Condition>
    void Until(Condition done, const std::string& what) {
        const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        while (!done()) {
            if (std::chrono::steady_clock::now() > limit) {
                std::string heard;
                for (const auto& line : m_heard) heard += "\n  " + line;
                throw std::runtime_error("waited in vain for: " + what + ", but heard" + heard);
            }
            frame->Update();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }

    void Listen() {
        world->WorldEvent() +=
            [this](WorldEventType type, WorldErrorCode, int32_t, const engine::Payload& data) {
                const auto player = data.GetShared<PlayerInfo>();
                if (type == WorldEventType::NEARBY_PLAYER_ENTER) {
                    Hear("enter " + *player->Name);
                    player->OnMove += [this, name = *player->Name](const auto& move) {
                        Hear((move->WalkAction == EWalkAction::JumpStart ? "jump " : "move ") + name);
                    };
                } else if (type == WorldEventType::NEARBY_PLAYER_LEAVE && player) {
                    Hear("leave " + *player->Name);
                } else {
                    Hear("event " + engine::ToText(type));
                }
            };
        friends->FriendRequestListChangedEvent() += [this](std::shared_ptr<FriendRequestList> list) {
            if (list->Applys) Hear("asked by " + list->Applys->front()->UserName);
        };
        friends->FriendListChangedEvent() += [this](std::shared_ptr<FriendList> list) {
            if (list->Friends) Hear("friend " + list->Friends->front()->UserName);
        };
        friends->FriendRoleNameChangedEvent() += [this](std::shared_ptr<ChangeRoleNameNotifyUpd> names) {
            Hear("friend is called " + names->Infos->front()->NewRoleName);
        };
        friends->FriendOnLineOrOffLineEvent() += [this](std::shared_ptr<RoleOnOrOffLineUpd> presence) {
            Hear(presence->OnlineRoleIds.empty() ? "friend left" : "friend came");
        };
        messages->MessageReceiveEvent() += [this](std::shared_ptr<ChatMessageList> list) {
            for (const auto& message : *list->Messages) {
                const bool isVoice = message->ContentType == Defines::MessageContentType::Voic;
                Hear(message->FromRoleName +
                     (isVoice ? " speaks for " + message->RichText + " s" : ": " + message->SimpleText));
            }
        };
        phone->PhoneCallEvent() += [this](std::shared_ptr<PhoneCallUpd>) { Hear("ringing"); };
        phone->PhoneAnsweredEvent() += [this](std::shared_ptr<PhoneAnswerUpd> answer) {
            // The names of PhoneAnswerStatus.
            constexpr const char* Names[] = {"None", "Accept", "Refuse", "Timeout", "Oncalling"};
            Hear(std::string("answered ") + Names[int(answer->AnswerStatus)]);
        };
        phone->PhoneHangUpEvent() += [this](std::shared_ptr<PhoneHangUpUpd>) { Hear("hung up"); };
    }

    void Enter(const std::string& name) {
        world->Login(name, "token of " + name, false, std::nullopt);
        UntilEvent(WorldEventType::LOGIN_SUCCESS);
        world->CreateRole(name, 1, 1, 0, {}, "", std::nullopt, ExpectSuccess());
        world->GetRoleList(ExpectSuccess());
        UntilAnswered();
        uint64_t worldId = 0, spaceId = 0;
        world->GetWorldList([&](int32_t, const auto& list) { worldId = list->List->at(0)->Id; });
        Until([&] { return worldId != 0; }, "worlds");
        world->GetSpaceList(worldId, [&](int32_t, const auto& list) { spaceId = list->List->at(0)->Id; });
        Until([&] { return spaceId != 0; }, "spaces");
        world->EnterWorld(worldId, spaceId, 0, std::nullopt, ExpectSuccess());
        UntilEvent(WorldEventType::ENTER_WORLD_SUCCESS);
        UntilEvent(WorldEventType::SPACE_CHANGE_UPD);
        EXPECT_EQ(world->GetCurrentPlayer()->Name, name);
        world->ActiveRole(ExpectSuccess());
    }

    std::vector<std::string> m_heard;
    int m_requests = 0, m_answers = 0;
};

/// Not a test by itself: the next test runs this as the second user, Bob, in a process of its own.
TEST(Visit, DISABLED_Bob) {
    User bob(std::getenv(ServerVariable), "Bob");
    bob.Until("enter Ann");
    const uint64_t ann = bob.Find("Ann");

    for (const auto action : {EWalkAction::None, EWalkAction::JumpStart})
        bob.world->PlayerWalk(1, 0, 2, 0, 90, 0, int(action), bob.ExpectSuccess());
    bob.friends->SendFriendRequest(ann, "Ann", bob.ExpectSuccess());
    bob.Until("friend Ann");
    EXPECT_TRUE(bob.friends->CachedSendoutRequestsDic().Empty());

    bob.Until("Ann: welcome");
    // This message is too long for the connection to the server.
    bob.messages->SendC2CTextMessage(ann, std::string(20 << 20, 'x'), bob.ExpectFailure());
    bob.messages->SendC2CTextMessage(ann, "thanks", bob.ExpectSuccess());

    // Ann changes her name and loses her connection. Meanwhile, Bob goes to another space.
    bob.Until("friend is called Anne");
    bob.Until("friend left");
    constexpr uint64_t Theatre = 103;
    bob.world->TransferScene(Theatre, bob.ExpectSuccess());
    EXPECT_FALSE(bob.friends->CachedFriendsDic().At(ann)->IsOnline);
    bob.Until("friend came");
    EXPECT_EQ(bob.friends->CachedFriendsDic().At(ann)->UserName, "Anne");
    bob.messages->SendC2CTextMessage(ann, "you are back", bob.ExpectSuccess());

    // A voice message can be sent only while its recording exists.
    const std::string recording = testing::TempDir() + "visit-" + std::to_string(getpid()) + ".wav";
    engine::files::Write(recording, outside::speech::ToWav(outside::speech::Samples(160)));
    bob.messages->SendC2CVoiceMessage(ann, recording, /*duration=*/3, bob.ExpectSuccess());
    engine::files::Remove(recording);
    bob.messages->SendC2CVoiceMessage(ann, recording, /*duration=*/3, bob.ExpectFailure());

    // Bob refuses three calls, each for another reason, and accepts the fourth one.
    using enum PhoneAnswerStatus;
    for (const auto reason : {Timeout, Oncalling, Accept}) {
        bob.Until("ringing");
        bob.phone->Answer(ann, /*accept=*/false, reason, bob.ExpectSuccess());
    }
    bob.Until("ringing");
    bob.phone->Answer(ann, /*accept=*/true, Accept, bob.ExpectSuccess());
    bob.Until("hung up");
}

TEST(Visit, TwoUsersMeetTalkAndPart) {
    outside::LocalServer server({.residents = 3});
    for (const std::string name : {"Ann", "Bob"}) server.Options().accounts->Set(name, "token of " + name);
    outside::AddRoutes(server);
    server.Start();
    setenv(ServerVariable, server.Url("").c_str(), 1);

    User ann(server.Url(""), "Ann");
    // Start this program again for the other user. There, it runs only the test "Bob".
    const char* arguments[] = {"bob", "--gtest_also_run_disabled_tests", "--gtest_filter=*Bob",
                               "--gtest_brief=1", nullptr};
    pid_t bob = 0;
    ASSERT_EQ(posix_spawn(&bob, "/proc/self/exe", nullptr, nullptr, const_cast<char**>(arguments), environ),
              0);

    // Bob comes, walks about, and becomes Ann's friend.
    ann.Until("enter Bob");
    const uint64_t id = ann.Find("Bob");
    ann.Until("move Bob");
    ann.Until("jump Bob");
    ann.Until("asked by Bob");
    ann.friends->AnswerFriendRequest(id, /*isAccept=*/true, ann.ExpectSuccess());
    ann.Until("friend Bob");
    ann.messages->SendC2CTextMessage(id, "welcome", ann.ExpectSuccess());
    ann.Until("Bob: thanks");

    // Ann changes her name, loses her connection, and gets it back.
    constexpr bool Unchanged = false;
    ann.world->ChangeRole("Anne", Unchanged, 0, Unchanged, 0, Unchanged, 0, {}, std::nullopt, std::nullopt,
                          ann.ExpectSuccess());
    ann.UntilAnswered();
    BreakConnections(server.Options().port);
    ann.UntilEvent(WorldEventType::WORLD_RECONNECT_SUCCESS);
    // Bob has gone to the theatre meanwhile.
    ann.Until("leave Bob");
    ann.messages->SendChannelTextMessage("world", "still here", ann.ExpectSuccess());
    // Ann also gets what has happened while she was disconnected.
    ann.Until("friend Bob");
    ann.Until("Bob: you are back");
    ann.Until("Bob speaks for 3 s");

    // Bob refuses three calls and accepts the fourth one. His third reason, "Accept", makes no sense for a
    // refusal, so Ann gets Refuse.
    for (const char* answer :
         {"answered Timeout", "answered Oncalling", "answered Refuse", "answered Accept"}) {
        ann.phone->Call(id, ann.ExpectSuccess());
        ann.Until(answer);
    }
    ann.phone->HangUp();
    ann.Until("friend left");

    int result = -1;
    waitpid(bob, &result, 0);
    EXPECT_EQ(result, 0);
}

}  // namespace
