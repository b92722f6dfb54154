#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "client/player/PlayerControlMessages.h"
#include "client/player/control/PlayerJoystickController.h"
#include "engine/assets/Content.h"
#include "engine/input/Input.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::Input;
using engine::Quaternion;
using engine::Ref;
using engine::SceneObject;
using engine::Vector2;
using engine::Vector3;
using Topics = PlayerControlMessages;
using Lines = std::vector<std::string>;

/// Joystick that the test pushes.
class FakeJoystick : public AbstractJoystick {
public:
    Vector2 push;
    float Horizontal() const override { return push.x; }
    float Vertical() const override { return push.y; }
};

/// Fixture with the local player on a wide floor, at 30 frames per second. The camera looks at the player
/// from behind, so forward is along the z axis.
class PlayerTest : public testing::Test {
protected:
    PlayerTest() {
        app.clock.SetManual();
        Input::Get() = {};
        engine::assets::Start(app);
        engine::input::Start(app);
        engine::physics::Start(app);
        AddFloor(/*middle=*/{0, -0.5f, 0}, /*size=*/{40, 1, 40});
        rig = SceneObject::Create("Player");
        SceneObject* head = SceneObject::Create("Head", rig.Get());
        head->Transform().SetLocalPosition({0, 1.6f, 0});
        head->AddComponent<engine::Camera>();
        rig->AddComponent<APPFramework::InputSDK::Player>()->hmdTransforms = {&head->Transform()};
        camera = rig->AddComponent<PlayerThirdCamera>();
        walk = rig->AddComponent<PlayerJoystickController>();
        walk->moveJoystick = joystick = rig->AddComponent<FakeJoystick>();
        avatar = SceneObject::Create("Avatar", rig.Get())->AddComponent<NetworkAvatar>();
        for (const auto& topic : {Topics::UserJoyStickMove, Topics::UserJoyStickStop, Topics::PlayerJumpStart,
                                  Topics::PlayerJumpEnd}) {
            app.bus.Subscribe(
                topic, [this, topic] { topics.emplace_back(topic.name); }, true);
        }
        RunFrames(1);
    }

    /// Adds a box on which the player can stand.
    static void AddFloor(Vector3 middle, Vector3 size) { AddBox("Ground", middle, size); }
    /// Adds a box that stops the player.
    static void AddWall(Vector3 middle, Vector3 size) { AddBox("Wall", middle, size); }
    void RunFrames(int count) {
        for (int i = 0; i < count; ++i) app.RunFrame(1 / 30.0);
    }
    /// Tells the player that the space's floor is there. Until then, they can neither jump nor fall.
    void ConfirmFloor() {
        app.bus.Post(Topics::ControlPlayerCollider, true);
        RunFrames(2);
        TakeTopics();
    }
    /// Pushes the joystick for one frame. Returns how far the player has moved.
    Vector3 WalkOneFrame(Vector2 push) {
        const Vector3 before = rig->Transform().Position();
        joystick->push = push;
        RunFrames(1);
        joystick->push = {};
        return rig->Transform().Position() - before;
    }
    /// Runs frames. Returns the greatest height above the floor that the player has reached meanwhile.
    float RunAndGetGreatestHeight(int frames) {
        float greatest = 0;
        for (int i = 0; i < frames; ++i) {
            RunFrames(1);
            greatest = std::max(greatest, Height());
        }
        return greatest;
    }
    float Height() const { return rig->Transform().Position().y; }
    /// Returns the topics that the player has posted since the last call.
    Lines TakeTopics() { return std::exchange(topics, {}); }

    engine::Application app;
    Ref<SceneObject> rig;
    Ref<PlayerThirdCamera> camera;
    Ref<PlayerJoystickController> walk;
    Ref<FakeJoystick> joystick;
    Ref<NetworkAvatar> avatar;
    /// Names of the topics that the player has posted.
    Lines topics;

private:
    static void AddBox(const char* layer, Vector3 middle, Vector3 size) {
        SceneObject* box = SceneObject::Create(layer);
        box->SetLayer(engine::layers::ByName(layer));
        box->Transform().SetPosition(middle);
        box->AddComponent<engine::BoxCollider>()->SetBox({}, size);
    }
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
