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
        const auto note = [this](const char* event) {
            return [this, event](auto...) { avatarEvents.emplace_back(event); };
        };
        avatar->OnStartMove += note("walks");
        avatar->OnStopMove += note("stops");
        avatar->OnStartMoveSpeed += [this](float speed) { reportedSpeed = speed; };
        avatar->OnJumpEvent += [this](bool jumps) { avatarEvents.emplace_back(jumps ? "jumps" : "lands"); };
        app.bus.Post(Topics::ControlPlayerCollider, true);
    }
    ~BinderTest() override { GlobalData::Instance().Me = nullptr; }

    /// Adds the binder, which sends the local player's movements to the server, and runs half a second.
    /// Returns whether the position was sent in that time.
    bool AddSelfBinder(EnumPlatformType platform) {
        binder = PlayerBinderFactory::AddSelfPlayerBinder(rig.Get(), platform);
        Run(30);
        avatarEvents.clear();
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
    /// Returns the avatar's events since the last call: "walks", "stops", "jumps" and "lands".
    Lines TakeAvatarEvents() { return std::exchange(avatarEvents, {}); }

    struct Sent {
        int frame;
        Vector3 position;
        float heading;
        EWalkAction action;
    };
    int frame = 0;
    float reportedSpeed = 0;
    std::vector<Sent> sent;
    Lines avatarEvents;
    Ref<engine::Component> binder;
};

TEST_F(BinderTest, WalkIsSentEvery200MsAndOnceAfterStop) {
    avatar->Owner().SetParent(nullptr);
    AddSelfBinder(EnumPlatformType::MobilePhone);
    EXPECT_EQ(avatar->Owner().Parent(), rig.Get());

    // A player who stands still sends nothing.
    Run(60);
    EXPECT_THAT(sent, IsEmpty());

    frame = 0;
    joystick->push = {0, 1};
    Run(60);
    joystick->push = {};
    Run(30);

    // 200 ms are 12 frames. Each interval ends with two messages: a delayed one, and one for the new
    // position.
    EXPECT_EQ(sent.back().position, rig->Transform().Position());
    EXPECT_THAT(TakeFramesOfSends(), ElementsAre(1, 13, 13, 25, 25, 37, 37, 49, 49, 61));
    EXPECT_THAT(TakeAvatarEvents(), ElementsAre("walks", "stops"));
    EXPECT_NEAR(reportedSpeed, 5, 1e-3f);  // metres per second
}

TEST_F(BinderTest, JumpIsSentAtOnceAndStopsReleasedWalkOnLanding) {
    AddSelfBinder(EnumPlatformType::PC);
    joystick->push = {0, 1};
    Run(2);
    ASSERT_FALSE(sent.empty());
    sent.clear();

    // The jump is sent right after a position, and only once.
    app.bus.Post(Topics::PlayerJump);
    app.bus.Post(Topics::PlayerJumpStart);
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0].action, EWalkAction::JumpStart);

    // The stick is released in the air, so the walk ends with the landing.
    Run(10);
    joystick->push = {};
    Run(60);
    EXPECT_THAT(TakeAvatarEvents(), ElementsAre("walks", "jumps", "lands", "stops"));
    EXPECT_EQ(avatar->WalkAction(), EWalkAction::None);
    EXPECT_EQ(std::ranges::count(sent, EWalkAction::JumpStop, &Sent::action), 1);

    // If the stick is still pushed when the player lands, the player walks on.
    joystick->push = {0, 1};
    Run(2);
    app.bus.Post(Topics::PlayerJump);
    Run(60);
    EXPECT_THAT(TakeAvatarEvents(), ElementsAre("walks", "jumps", "lands", "walks"));

    // A landing without a jump changes nothing.
    app.bus.Post(Topics::PlayerJumpEnd);
    EXPECT_THAT(TakeAvatarEvents(), IsEmpty());
}

TEST_F(BinderTest, RemovedBinderDropsUnsentMovements) {
    AddSelfBinder(EnumPlatformType::PC);
    joystick->push = {0, 1};
    Run(60);
    sent.clear();

    // The player still walks, so a movement is waiting to be sent.
    binder->Remove();
    Run(30);
    EXPECT_THAT(sent, IsEmpty());
}

TEST_F(BinderTest, HeadsetBinderSendsPoseOnceWhilePlayerStandsStill) {
    int poses = 0;
    app.bus.Subscribe(
        Message::Type::SyncPlayerPose, [&](const auto&) { ++poses; }, true);
    const BodyIK& body = AddHeadsetBody();
    avatar->headObject = SceneObject::Create("Hair", &avatar->Owner());

    // At the start, the position is sent, too, since the server may still have an old one.
    const bool sentPosition = AddSelfBinder(EnumPlatformType::VR);
    EXPECT_TRUE(sentPosition);
    EXPECT_EQ(poses, 1);
    EXPECT_EQ(avatar->HeadAnchor->Parent(),
              rig->GetComponent<APPFramework::InputSDK::Player>()->hmdTransform());
    EXPECT_TRUE(body.Enabled());
    // The user's own cameras don't draw this layer.
    EXPECT_EQ(engine::layers::Name(avatar->headObject->Layer()), "SelfHead");

    Run(60);
    EXPECT_THAT(sent, IsEmpty());
    EXPECT_EQ(poses, 1);
}

TEST_F(BinderTest, HeadsetBinderFollowsSlowTurnsAndMovesOfRig) {
    const BodyIK& body = AddHeadsetBody();
    AddSelfBinder(EnumPlatformType::VR);
    // Turn by 3 degrees in one second. The turn in a single frame would be too small to send.
    for (int i = 1; i <= 60; ++i) {
        rig->Transform().SetEuler({0, 0.05f * static_cast<float>(i), 0});
        Run(1);
    }
    // The direction is sent every half second.
    ASSERT_FALSE(sent.empty());
    EXPECT_GT(sent.back().heading, 1);

    // The body is told how far the rig has carried it.
    rig->Transform().SetPosition({0, 0, 3});
    Run(1);
    EXPECT_EQ(body.Motion().way, (Vector3{0, 0, 3}));
}

/// Fixture with a user who wears a headset. The rig is at the origin, and the user can move the head in it.
class HeadsetUserTest : public BinderTest {
protected:
    HeadsetUserTest() {
        // The head is in an object of its own, so that the rig can move without the head.
        SceneObject* room = SceneObject::Create("Room", rig.Get());
        head->Owner().SetParent(room);
        rig->GetComponent<APPFramework::InputSDK::Player>()->trackingInterliningTransform =
            &room->Transform();
        AddSelfBinder(EnumPlatformType::VR);
    }
    /// Gives the rig enough time to follow the head. The user's view must stay the same meanwhile.
    void WaitForRig() {
        const Vector3 eyes = head->Position(), sight = head->Forward();
        Run(70);
        EXPECT_EQ(head->Position(), eyes);
        EXPECT_EQ(head->Forward(), sight);
    }

    engine::Transform* const head = rig->GetComponent<APPFramework::InputSDK::Player>()->hmdTransform();
};

TEST_F(HeadsetUserTest, RigFollowsStepsButNotSwaying) {
    head->SetPosition({0.2f, 1.6f, 0});
    WaitForRig();
    EXPECT_NEAR(rig->Transform().Position().x, 0, 1e-3f);

    head->SetPosition({1, 1.6f, 0});
    WaitForRig();
    EXPECT_NEAR(rig->Transform().Position().x, 1, 1e-3f);
}

TEST_F(HeadsetUserTest, RigFollowsTurnsButNotLookingAside) {
    // The user also looks down by 20 degrees, which has no effect.
    head->SetEuler({20, 25, 0});
    WaitForRig();
    EXPECT_NEAR(rig->Transform().Euler().y, 0, 0.1f);

    for (const float turn : {115.0f, 260.0f}) {
        head->SetEuler({20, turn, 0});
        WaitForRig();
        EXPECT_NEAR(rig->Transform().Euler().y, turn, 0.1f);
        // Other players see this direction.
        ASSERT_FALSE(sent.empty());
        EXPECT_NEAR(sent.back().heading, turn, 0.1f);
    }
}

TEST_F(BinderTest, BodyOfOtherHeadsetUserStandsUprightBelowHead) {
    SceneObject* other = SceneObject::Create("Other");
    engine::Transform& head = SceneObject::Create("Head", other)->Transform();
    other->AddComponent<NetworkAvatar>()->HeadAnchor = &head;
    const auto body = other->AddComponent<BodyIK>();
    body->root = &SceneObject::Create("Body", other)->Transform();
    PlayerBinderFactory::AddOtherPlayerBinder(other, EnumPlatformType::VR);
    Run(1);

    // The player crouches.
    head.SetLocalPosition({0.2f, 1, 0});
    Run(1);
    EXPECT_EQ(head.LocalPosition(), (Vector3{0.2f, 1.6f, 0}));
    EXPECT_EQ(body->root->Position(), (Vector3{0.2f, 0, 0}));

    // The player sways by 3 cm. The body is told about this motion only once.
    other->Transform().SetPosition({0.03f, 0, 0});
    Run(1);
    EXPECT_EQ(body->Motion().way, (Vector3{0.03f, 0, 0}));
    body->AddPlatformMotion({});
    Run(5);
    EXPECT_EQ(body->Motion().way, Vector3());
}

TEST_F(BinderTest, NewJumpOfOtherPlayerIsntEndedByLastLanding) {
    SceneObject* other = SceneObject::Create("Other");
    const auto theirAvatar = other->AddComponent<NetworkAvatar>();
    PlayerBinderFactory::AddOtherPlayerBinder(other, EnumPlatformType::MobilePhone);
    Run(1);

    // A landing takes 48 frames. The next jump begins before that.
    theirAvatar->StartJump();
    Run(40);
    theirAvatar->StopJump();
    Run(30);
    theirAvatar->StartJump();
    Run(40);
    EXPECT_TRUE(theirAvatar->IsJumping());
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
