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
        avatar->OnStartMoveSpeed += [this](float speed) { told = speed; };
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
    /// Runs frames at 60 per second, and counts them in `frame`.
    void Run(int frames) {
        for (int i = 0; i < frames; ++i) {
            ++frame;
            app.RunFrame(1 / 60.0);
        }
    }
    std::vector<int> FramesOfSends() {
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
    float told = 0;
    std::vector<Sent> sent;
    Ref<engine::Component> binder;
};

TEST_F(BinderTest, SendsTwiceInEachIntervalAndTheLastPlaceAfterTheStop) {
    Bind(EnumPlatformType::MobilePhone);
    EXPECT_EQ(avatar->Owner().Parent(), rig.Get());
    Run(60);
    EXPECT_THAT(FramesOfSends(), IsEmpty()) << "it stands still";

    frame = 0;
    joystick->push = {0, 1};
    Run(60);
    joystick->push = {};
    Run(30);
    EXPECT_EQ(sent.back().position, rig->Transform().Position());
    EXPECT_THAT(FramesOfSends(), ElementsAre(1, 13, 13, 25, 25, 37, 37, 49, 49, 61));
    EXPECT_THAT(TakeAvatarEvents(), ElementsAre("starts", "stops"));
    EXPECT_NEAR(told, 5, 1e-3f);
}

TEST_F(BinderTest, JumpsGoOutAtOnceAndEndTheWalkOfAStickLetGo) {
    Bind(EnumPlatformType::PC);
    joystick->push = {0, 1};
    Run(2);
    sent.clear();
    app.bus.Post(Topics::PlayerJump);
    app.bus.Post(Topics::PlayerJumpStart);
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0].action, EWalkAction::JumpStart);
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
    app.bus.Post(Topics::PlayerJumpEnd);
    EXPECT_THAT(TakeAvatarEvents(), IsEmpty()) << "there was no jump";

    // When the binder is removed, it drops the movements that it hasn't sent yet.
    binder->Remove();
    sent.clear();
    Run(30);
    EXPECT_THAT(FramesOfSends(), IsEmpty());
}

TEST_F(BinderTest, WithAHeadsetPosesGoOutInEvenSteps) {
    int poses = 0;
    app.bus.Subscribe(
        Message::Type::SyncPlayerPose, [&](const auto&) { ++poses; }, true);
    avatar->HeadAnchor = &SceneObject::Create("HeadAnchor", &avatar->Owner())->Transform();
    avatar->headObject = SceneObject::Create("Hair", &avatar->Owner());
    const auto body = avatar->Owner().AddComponent<BodyIK>();
    EXPECT_TRUE(Bind(EnumPlatformType::VR)) << "who comes back stands somewhere else than the world says";
    EXPECT_EQ(avatar->HeadAnchor->Parent(),
              rig->GetComponent<APPFramework::InputSDK::Player>()->hmdTransform());
    EXPECT_EQ(engine::layers::Name(avatar->headObject->Layer()), "SelfHead");
    EXPECT_TRUE(body->Enabled());
    EXPECT_EQ(poses, 1);
    Run(60);
    EXPECT_THAT(FramesOfSends(), IsEmpty());
    EXPECT_EQ(poses, 1);

    // The player turns so slowly that the turn in a single frame would be too small to send.
    for (int i = 0; i < 60; ++i) {
        rig->Transform().SetEuler({0, 0.05f * static_cast<float>(i + 1), 0});
        Run(1);
    }
    ASSERT_FALSE(sent.empty());
    EXPECT_GT(sent.back().heading, 0.3f);
    rig->Transform().SetPosition({0, 0, 3});
    Run(1);
    EXPECT_EQ(body->Motion().way, (Vector3{0, 0, 3}));
}

TEST_F(BinderTest, WhoWalksAboutOrTurnsInTheRoomTakesTheRigAlong) {
    const auto player = rig->GetComponent<APPFramework::InputSDK::Player>();
    const auto head = player->hmdTransform();
    SceneObject* room = SceneObject::Create("Interlining", rig.Get());
    head->Owner().SetParent(room);
    player->trackingInterliningTransform = &room->Transform();
    Bind(EnumPlatformType::VR);
    const Vector3 before = rig->Transform().Position();
    for (const float way : {0.2f, 1.0f}) {
        head->SetPosition(before + Vector3{way, 1.6f, 0});
        const Vector3 eyes = head->Position();
        Run(40);
        EXPECT_EQ(head->Position(), eyes) << "the view stays";
        EXPECT_NEAR(rig->Transform().Position().x - before.x, way < 0.3f ? 0 : way, 1e-3f);
    }

    // Other players see the direction of the rig, the object that carries the user's head. The rig only
    // follows the head when the user turns around, not when they look aside.
    for (const auto& [turn, faces] : {std::pair{25.0f, 0.0f}, {115.0f, 115.0f}, {-100.0f, 260.0f}}) {
        head->SetEuler({20, turn, 0});
        const Vector3 eyes = head->Position(), sight = head->Forward();
        sent.clear();
        Run(70);
        EXPECT_EQ(head->Position(), eyes);
        EXPECT_EQ(head->Forward(), sight) << "the view stays";
        EXPECT_NEAR(rig->Transform().Euler().y, faces, 0.1f);
        if (faces != 0) {
            ASSERT_FALSE(sent.empty());
            EXPECT_NEAR(sent.back().heading, faces, 0.1f);
        }
    }
}

TEST_F(BinderTest, OthersWithAHeadsetStandWhereverTheirHeadsAre) {
    SceneObject* figure = SceneObject::Create("Other");
    const auto theirs = figure->AddComponent<NetworkAvatar>();
    theirs->HeadAnchor = &SceneObject::Create("HeadAnchor", figure)->Transform();
    const auto body = figure->AddComponent<BodyIK>();
    body->root = &SceneObject::Create("Body", figure)->Transform();
    PlayerBinderFactory::AddOtherPlayerBinder(figure, EnumPlatformType::VR);
    Run(1);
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

TEST_F(BinderTest, OthersWhoJumpAgainAreInTheAirUntilTheyLand) {
    SceneObject* figure = SceneObject::Create("Other");
    const auto theirs = figure->AddComponent<NetworkAvatar>();
    PlayerBinderFactory::AddOtherPlayerBinder(figure, EnumPlatformType::MobilePhone);
    Run(1);
    for (int jump = 0; jump < 2; ++jump) {
        theirs->StartJump();
        Run(40);
        EXPECT_TRUE(theirs->IsJumping());
        theirs->StopJump();
        Run(30);
    }
}

TEST_F(BinderTest, TheDeviceDecidesWhichOneItIs) {
    using Factory = PlayerBinderFactory;
    SceneObject* figure = &avatar->Owner();
    EXPECT_EQ(Factory::AddSelfPlayerBinder(nullptr, EnumPlatformType::VR), nullptr);
    EXPECT_EQ(Factory::AddOtherPlayerBinder(nullptr, EnumPlatformType::VR), nullptr);
    const auto is = [](engine::Component* component, const auto* type) {
        return dynamic_cast<std::remove_reference_t<decltype(*type)>*>(component) != nullptr;
    };
    const SelfPlayerBinder_MobilePhone* phone = nullptr;
    const OtherPlayerBinder_MobilePhone* others = nullptr;
    EXPECT_TRUE(is(Factory::AddSelfPlayerBinder(rig.Get(), EnumPlatformType::PC), phone));
    EXPECT_TRUE(is(Factory::AddOtherPlayerBinder(figure, EnumPlatformType::PC), others));
    EXPECT_FALSE(is(Factory::AddSelfPlayerBinder(rig.Get(), EnumPlatformType::VR), phone));
    Factory::EnableVR = false;
    EXPECT_TRUE(is(Factory::AddSelfPlayerBinder(rig.Get(), EnumPlatformType::VR), phone));
    EXPECT_TRUE(is(Factory::AddOtherPlayerBinder(figure, EnumPlatformType::VR), others));
    Factory::EnableVR = true;
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::MetaCore
