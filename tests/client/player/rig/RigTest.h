#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/player/Assembly.h"
#include "client/player/rig/Assembly.h"
#include "client/player/rig/InputManager.h"
#include "client/player/rig/MotionController.h"
#include "client/player/rig/Player.h"
#include "engine/assets/Content.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/input/Input.h"
#include "engine/physics/Physics.h"
#include "engine/render/Drawing.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"
#include "engine/ui/Ui.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Input;
using engine::Quaternion;
using engine::Ref;
using engine::SceneObject;
using engine::TrackedNode;
using engine::Vector3;
using GazeType = Teleport::GazeType;
using Lines = std::vector<std::string>;

inline std::string Round(Vector3 v) {
    const auto round = [](float value) { return std::round(value * 1000) / 1000 + 0.0f; };
    return engine::Format("{0} {1} {2}", round(v.x), round(v.y), round(v.z));
}

/// An object that notes in `heard` what hands do to it, such as "LeftHand touches Ball". If a hand holds
/// several objects, the latest covers the others.
class Thing : public Teleport {
public:
    Lines* heard = nullptr;

    using Teleport::OnHoverEnter;
    using Teleport::OnHoverExit;
    void OnHoverEnter(GazeType type) override { Note(type, "touches"); }
    void OnHoverExit(GazeType type) override { Note(type, "stops touching"); }
    void OnAttachedToHand(GazeType type) override { Note(type, "holds"); }
    void OnDetachedFromHand(GazeType type) override { Note(type, "releases"); }
    void OnHandFocusAcquired(GazeType type) override { Note(type, "uncovers"); }
    void OnHandFocusLost(GazeType type) override { Note(type, "covers"); }

private:
    void Note(GazeType hand, const char* action) {
        heard->push_back(engine::Format("{0} {1} {2}", engine::EnumName(hand), action, Owner().Name()));
    }
};

/// Fixture with the rig of the shipped boot scene: the object that represents the user, with head and hands.
/// Tests set the state of the devices.
class RigTest : public testing::Test {
protected:
    explicit RigTest(const std::string& profile = "headset") {
        const std::string content = BUILD_FOLDER "/content";
        engine::Settings::Get() = {};
        engine::Settings::Get().headless = true;
        engine::Settings::Get().profile = profile;
        engine::Settings::Get().content = content;
        Input::Get() = {};
        app.emplace();
        app->clock.SetManual();
        engine::assets::Start(*app);
        engine::input::Start(*app);
        engine::physics::Start(*app);
        engine::render::RegisterRenderTypes();
        engine::ui::Start(*app);
        engine::ComponentType::Register<engine::AudioListener>();
        RegisterRigTypes();
        Zuzi::QEL::MetaCore::RegisterPlayerTypes();
        engine::FieldReader::SetAssetLoader([](std::type_index, const std::string&) -> std::any {
            static const auto model = engine::Asset<engine::Template>::Make(
                engine::JsonData::Parse(R"({"name":"Controller","scale":[2,2,2]})"), "test");
            return model;
        });
        const auto boot = engine::JsonData::Parse(engine::files::Read(content + "/scenes/Boot.json"));
        engine::JsonData scene;
        for (const engine::JsonData& root : boot.At("children").Elements()) {
            const std::string name = root.At("name").AsText();
            if (name == "Player" || name == "EventSystem") scene["children"].Add(root);
        }
        engine::Scenes::Get().Open("Boot", scene, engine::SceneMode::Single);
        app->RunFrame();
    }
    ~RigTest() override { engine::FieldReader::SetAssetLoader(nullptr); }

    void Run(double seconds) {
        const double end = app->clock.Time() + seconds;
        while (app->clock.Time() < end) app->RunFrame();
    }
    /// Returns what has been noted in `heard` since the last call.
    Lines TakeEvents() { return std::exchange(heard, {}); }
    Player& Rig() { return *Player::Instance(); }
    Hand& LeftHand() { return *MotionController::Instance()->LeftHand; }
    Hand& RightHand() { return *MotionController::Instance()->RightHand; }

    /// Creates a ball that hands can touch, with a radius of 5 cm.
    Thing& AddBall(const std::string& name, Vector3 position) {
        SceneObject* object = SceneObject::Create(name);
        object->Transform().SetPosition(position);
        object->AddComponent<engine::SphereCollider>()->SetSphere({}, 0.05f);
        Thing& thing = *object->AddComponent<Thing>();
        thing.heard = &heard;
        return thing;
    }

    std::optional<engine::Application> app;
    Lines heard;
};

}  // namespace Telvo::APPFramework::InputSDK
