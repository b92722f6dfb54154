#include "client/core/GlobalData.h"
#include "client/core/Message.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/player/OtherPlayerBinder.h"
#include "client/player/PlayerBinderFactory.h"
#include "client/player/SelfPlayerBinder_MobilePhone.h"
#include "client/player/SelfPlayerBinder_VR.h"
#include "tests/client/player/PlayerTest.h"

namespace Telvo::Zuzi::QEL::MetaCore {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// Fixture with the local player in a space. `sent` gets the movements for the server, each with the number
/// of its frame.
class BinderTest : public PlayerTest {
protected:
    BinderTest() {
        const auto me = std::make_shared<NetworkPlayer>(7, "", true);
        me->Avatar = avatar.Get();
        GlobalData::Instance().Me = me;
        app.bus.Subscribe(
            Message::Type::MovePlayer,
            [this](const auto& move) {
                sent.push_back({frame, move->position, move->rotation.y, move->walkAction});
            },
            true);
        const auto note = [this](const char* what) {
            return [this, what](auto...) { heard.emplace_back(what); };
        };
        avatar->OnStartMove += note("starts");
        avatar->OnStopMove += note("stops");
        avatar->OnStartMoveSpeed += [this](float speed) { reportedSpeed = speed; };
        avatar->OnJumpEvent += [this](bool jumps) { heard.emplace_back(jumps ? "jumps" : "lands"); };
        app.bus.Post(Topics::ControlPlayerCollider, true);
    }
    ~BinderTest() override { GlobalData::Instance().Me = nullptr; }

    /// Adds the binder, which sends the local player's movements to the server, and runs half a second.
    /// Returns whether the position was sent in that time.
    bool Bind(EnumPlatformType platform) {
        binder = PlayerBinderFactory::AddSelfPlayerBinder(rig.Get(), platform);
        Run(30);
        TakeHeard();
        return !std::exchange(sent, {}).empty();
    }
    /// Adds what the avatar of a player with a headset has: an anchor that follows the head, and a BodyIK.
    BodyIK& AddHeadsetBody() {
        avatar->HeadAnchor = &SceneObject::Create("HeadAnchor", &avatar->Owner())->Transform();
        return *avatar->Owner().AddComponent<BodyIK>();
    }
    /// Runs frames at 60 per second, and counts them in `frame`.
    void Run(int frames) {
        for (int i = 0; i < frames; ++i) {
            ++frame;
            app.RunFrame(1 / 60.0);
        }
    }
    /// Returns the frames in which movements were sent, and clears `sent`.
    std::vector<int> TakeFramesOfSends() {
        std::vector<int> frames;
        for (const Sent& one : sent) frames.push_back(one.frame);
        sent.clear();
        return frames;
    }
    /// Returns the avatar's events since the last call, such as "starts" and "lands". Leaves out posted
    /// topics, whose names begin with a capital letter.
    Lines TakeAvatarEvents() {
        Lines lines = TakeHeard();
        std::erase_if(lines, [](const std::string& line) { return std::isupper(line[0]); });
        return lines;
    }

    struct Sent {
        int frame;
        Vector3 position;
        float heading;
        EWalkAction action;
    };
    int frame = 0;
    float reportedSpeed = 0;
    std::vector<Sent> sent;
    Ref<engine::Component> binder;
};

TEST_F(BinderTest, WalkIsSentEvery200MsAndOnceAfterStop) {
    Bind(EnumPlatformType::MobilePhone);
    EXPECT_EQ(avatar->Owner().Parent(), rig.Get());

    // A player who stands still sends nothing.
    Run(60);
    EXPECT_THAT(TakeFramesOfSends(), IsEmpty());

    // Walk for 60 frames, then stand for 30.
    frame = 0;
    joystick->push = {0, 1};
    Run(60);
    joystick->push = {};
    Run(30);

    // At 60 frames per second, 0.2 s are 12 frames. At the end of each interval, the delayed position and the
    // current one are sent.
    EXPECT_EQ(sent.back().position, rig->Transform().Position());
    EXPECT_THAT(TakeFramesOfSends(), ElementsAre(1, 13, 13, 25, 25, 37, 37, 49, 49, 61));
    EXPECT_THAT(TakeAvatarEvents(), ElementsAre("starts", "stops"));
    EXPECT_NEAR(reportedSpeed, 5, 1e-3f);
}

TEST_F(BinderTest, JumpIsSentAtOnceAndStopsReleasedWalkOnLanding) {
    Bind(EnumPlatformType::PC);
    joystick->push = {0, 1};
    Run(2);
    sent.clear();

    // The jump is sent at once, and only once.
    app.bus.Post(Topics::PlayerJump);
    app.bus.Post(Topics::PlayerJumpStart);
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0].action, EWalkAction::JumpStart);

    // The stick is released in the air, so the walk ends with the landing.
    Run(10);
    joystick->push = {};
    Run(60);
    EXPECT_THAT(TakeAvatarEvents(), ElementsAre("starts", "jumps", "lands", "stops"));
    EXPECT_EQ(std::count_if(sent.begin(), sent.end(),
                            [](const Sent& one) { return one.action == EWalkAction::JumpStop; }),
              1);
    EXPECT_EQ(avatar->WalkAction(), EWalkAction::None);

    // If the stick is still pushed when the player lands, the player walks on.
    joystick->push = {0, 1};
    Run(2);
    app.bus.Post(Topics::PlayerJump);
    Run(60);
    EXPECT_THAT(TakeAvatarEvents(), ElementsAre("starts", "jumps", "lands", "starts"));

    // A landing without a jump changes nothing.
    app.bus.Post(Topics::PlayerJumpEnd);
    EXPECT_THAT(TakeAvatarEvents(), IsEmpty());
}

TEST_F(BinderTest, RemovedBinderDropsUnsentMovements) {
    Bind(EnumPlatformType::PC);
    joystick->push = {0, 1};
    Run(60);

    binder->Remove();
    sent.clear();
    Run(30);
    EXPECT_THAT(TakeFramesOfSends(), IsEmpty());
}

TEST_F(BinderTest, HeadsetBinderSendsPoseOnceWhilePlayerStandsStill) {
    int poses = 0;
    app.bus.Subscribe(
        Message::Type::SyncPlayerPose, [&](const auto&) { ++poses; }, true);
    const BodyIK& body = AddHeadsetBody();
    avatar->headObject = SceneObject::Create("Hair", &avatar->Owner());

    // The position is sent at the start, too, since the server may still have an old one.
    const bool sentPosition = Bind(EnumPlatformType::VR);
    EXPECT_TRUE(sentPosition);
    EXPECT_EQ(avatar->HeadAnchor->Parent(),
              rig->GetComponent<APPFramework::InputSDK::Player>()->hmdTransform());
    EXPECT_EQ(engine::layers::Name(avatar->headObject->Layer()), "SelfHead");
    EXPECT_TRUE(body.Enabled());
    EXPECT_EQ(poses, 1);

    Run(60);
    EXPECT_THAT(TakeFramesOfSends(), IsEmpty());
    EXPECT_EQ(poses, 1);
}

TEST_F(BinderTest, HeadsetBinderFollowsSlowTurnsAndMovesOfRig) {
    const BodyIK& body = AddHeadsetBody();
    Bind(EnumPlatformType::VR);

    // The player turns so slowly that the turn in a single frame would be too small to send.
    for (int i = 0; i < 60; ++i) {
        rig->Transform().SetEuler({0, 0.05f * static_cast<float>(i + 1), 0});
        Run(1);
    }
    ASSERT_FALSE(sent.empty());
    EXPECT_GT(sent.back().heading, 0.3f);

    // The body is told how far the rig has carried it.
    rig->Transform().SetPosition({0, 0, 3});
    Run(1);
    EXPECT_EQ(body.Motion().way, (Vector3{0, 0, 3}));
}

TEST_F(BinderTest, RigFollowsHeadsetUserButViewStays) {
    const auto player = rig->GetComponent<APPFramework::InputSDK::Player>();
    const auto head = player->hmdTransform();
    SceneObject* room = SceneObject::Create("Interlining", rig.Get());
    head->Owner().SetParent(room);
    player->trackingInterliningTransform = &room->Transform();

    Bind(EnumPlatformType::VR);

    // The rig follows steps of 0.3 m or more. Less than that is only swaying.
    const Vector3 before = rig->Transform().Position();
    for (const float way : {0.2f, 1.0f}) {
        head->SetPosition(before + Vector3{way, 1.6f, 0});
        const Vector3 eyes = head->Position();
        Run(40);
        EXPECT_EQ(head->Position(), eyes);
        EXPECT_NEAR(rig->Transform().Position().x - before.x, way < 0.3f ? 0 : way, 1e-3f);
    }

    // Other players see the direction of the rig, the object that carries the user's head. The rig only
    // follows the head when the user turns by 35 degrees or more. Less than that is only looking aside.
    for (const auto& [turn, faces] : {std::pair{25.0f, 0.0f}, {115.0f, 115.0f}, {-100.0f, 260.0f}}) {
        head->SetEuler({20, turn, 0});
        const Vector3 eyes = head->Position(), sight = head->Forward();
        sent.clear();
        Run(70);
        EXPECT_EQ(head->Position(), eyes);
        EXPECT_EQ(head->Forward(), sight);
        EXPECT_NEAR(rig->Transform().Euler().y, faces, 0.1f);
        if (faces != 0) {
            ASSERT_FALSE(sent.empty());
            EXPECT_NEAR(sent.back().heading, faces, 0.1f);
        }
    }
}

TEST_F(BinderTest, OtherHeadsetUsersBodyStandsBelowHead) {
    SceneObject* figure = SceneObject::Create("Other");
    const auto theirs = figure->AddComponent<NetworkAvatar>();
    theirs->HeadAnchor = &SceneObject::Create("HeadAnchor", figure)->Transform();
    const auto body = figure->AddComponent<BodyIK>();
    body->root = &SceneObject::Create("Body", figure)->Transform();
    PlayerBinderFactory::AddOtherPlayerBinder(figure, EnumPlatformType::VR);
    Run(1);

    // The body moves below the head, and the head to the standard height of 1.6 m.
    theirs->HeadAnchor->SetLocalPosition({0.2f, 1, 0});
    Run(1);
    EXPECT_EQ(theirs->HeadAnchor->LocalPosition(), (Vector3{0.2f, 1.6f, 0}));
    EXPECT_EQ(body->root->Position(), (Vector3{0.2f, 0, 0}));

    // The other player sways 3 cm to the side and stays there. `body` must be told about this motion only
    // once.
    figure->Transform().SetPosition({0.03f, 0, 0});
    Run(1);
    EXPECT_EQ(body->Motion().way, (Vector3{0.03f, 0, 0}));
    body->AddPlatformMotion({});
    Run(5);
    EXPECT_EQ(body->Motion().way, Vector3());
}

TEST_F(BinderTest, OtherPlayersSecondJumpOutlastsFirstLanding) {
    SceneObject* figure = SceneObject::Create("Other");
    const auto theirs = figure->AddComponent<NetworkAvatar>();
    PlayerBinderFactory::AddOtherPlayerBinder(figure, EnumPlatformType::MobilePhone);
    Run(1);
    // The second jump begins while the avatar still lands from the first one. The end of that landing must
    // not end the jump.
    for (int jump = 0; jump < 2; ++jump) {
        theirs->StartJump();
        Run(40);
        EXPECT_TRUE(theirs->IsJumping());
        theirs->StopJump();
        Run(30);
    }
}

TEST_F(BinderTest, PlatformDecidesWhichBinderIsAdded) {
    using Factory = PlayerBinderFactory;
    using SelfPhone = SelfPlayerBinder_MobilePhone;
    using OtherPhone = OtherPlayerBinder_MobilePhone;
    SceneObject* self = rig.Get();
    SceneObject* other = &avatar->Owner();
    EXPECT_EQ(Factory::AddSelfPlayerBinder(nullptr, EnumPlatformType::VR), nullptr);
    EXPECT_EQ(Factory::AddOtherPlayerBinder(nullptr, EnumPlatformType::VR), nullptr);

    // Desktops have the same binders as phones.
    EXPECT_TRUE(dynamic_cast<SelfPhone*>(Factory::AddSelfPlayerBinder(self, EnumPlatformType::PC)));
    EXPECT_TRUE(dynamic_cast<OtherPhone*>(Factory::AddOtherPlayerBinder(other, EnumPlatformType::PC)));
    EXPECT_FALSE(dynamic_cast<SelfPhone*>(Factory::AddSelfPlayerBinder(self, EnumPlatformType::VR)));

    // While headsets are disabled, their users get the phone's binders, too.
    Factory::EnableVR = false;
    EXPECT_TRUE(dynamic_cast<SelfPhone*>(Factory::AddSelfPlayerBinder(self, EnumPlatformType::VR)));
    EXPECT_TRUE(dynamic_cast<OtherPhone*>(Factory::AddOtherPlayerBinder(other, EnumPlatformType::VR)));
    Factory::EnableVR = true;
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MetaCore
