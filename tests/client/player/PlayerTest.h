#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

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

/// Pushed by the test.
class Stick : public AbstractJoystick {
public:
    Vector2 push;
    float Horizontal() const override { return push.x; }
    float Vertical() const override { return push.y; }
};

/// The own player on a wide floor at 30 frames a second, looked at from behind: forward is north (z).
class PlayerTest : public testing::Test {
protected:
    PlayerTest() {
        app.clock.SetManual();
        Input::Get() = {};
        engine::assets::Start(app);
        engine::input::Start(app);
        engine::physics::Start(app);
        Box("Ground", {0, -0.5f, 0}, {40, 1, 40});
        rig = SceneObject::Create("Player");
        SceneObject* head = SceneObject::Create("Head", rig.Get());
        head->Transform().SetLocalPosition({0, 1.6f, 0});
        head->AddComponent<engine::Camera>();
        rig->AddComponent<APPFramework::InputSDK::Player>()->hmdTransforms = {&head->Transform()};
        camera = rig->AddComponent<PlayerThirdCamera>();
        walk = rig->AddComponent<PlayerJoystickController>();
        walk->moveJoystick = stick = rig->AddComponent<Stick>();
        avatar = SceneObject::Create("Avatar", rig.Get())->AddComponent<NetworkAvatar>();
        for (const auto& topic : {Topics::UserJoyStickMove, Topics::UserJoyStickStop, Topics::PlayerJumpStart,
                                  Topics::PlayerJumpEnd}) {
            app.bus.Subscribe(
                topic, [this, topic] { heard.emplace_back(topic.name); }, true);
        }
        Frames(1);
    }

    static SceneObject* Box(const char* layer, Vector3 middle, Vector3 size, float turn = 0) {
        SceneObject* box = SceneObject::Create(layer);
        box->SetLayer(engine::layers::ByName(layer));
        box->Transform().SetPosition(middle);
        box->Transform().SetEuler({0, turn, 0});
        box->AddComponent<engine::BoxCollider>()->SetBox({}, size);
        return box;
    }
    void Frames(int count) {
        for (int i = 0; i < count; ++i) app.Step(1 / 30.0);
    }
    /// How far the rig gets in one frame.
    Vector3 Step(Vector2 push) {
        const Vector3 before = rig->Transform().Position();
        stick->push = push;
        Frames(1);
        stick->push = {};
        return rig->Transform().Position() - before;
    }
    float Height() const { return rig->Transform().Position().y; }
    Lines Take() { return std::exchange(heard, {}); }

    engine::Application app;
    Ref<SceneObject> rig;
    Ref<PlayerThirdCamera> camera;
    Ref<PlayerJoystickController> walk;
    Ref<Stick> stick;
    Ref<NetworkAvatar> avatar;
    /// The topics that it posted.
    Lines heard;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
