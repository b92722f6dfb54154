#pragma once

#include "client/core/Assembly.h"
#include "client/player/Assembly.h"
#include "client/player/rig/Assembly.h"
#include "client/ui/Assembly.h"
#include "client/ui/UIManager.h"
#include "engine/assets/Content.h"
#include "engine/audio/AudioSource.h"
#include "engine/device/Files.h"
#include "engine/input/Input.h"
#include "engine/physics/Physics.h"
#include "engine/render/Drawing.h"
#include "engine/render/animation/Animator.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"
#include "engine/ui/Ui.h"
#include "tests/engine/device/OwnFolders.h"

namespace Telvo::Zuzi::QEL::UI {

using engine::Ref;
using engine::SceneObject;
using engine::Vector3;
using Protocol::UIMode;
using Protocol::VRUILocationType;
using Lines = std::vector<std::string>;

/// Fixture with the shipped boot scene, which has the UI root, and the rig with the user's head and hands.
/// Leaves out the client's start-up and the root of the entry windows.
class UiTest : public engine::test::OwnFolders {
protected:
    explicit UiTest(const std::string& profile = "phone") {
        engine::Settings& settings = engine::Settings::Get();
        settings.headless = true;
        settings.profile = profile;
        settings.content = BUILD_FOLDER "/content";
        engine::Input::Get() = {};
        app.emplace();
        app->clock.SetManual();
        engine::assets::Start(*app);
        engine::input::Start(*app);
        engine::physics::Start(*app);
        engine::animation::Start(*app);
        engine::render::RegisterRenderTypes();
        engine::ui::Start(*app);
        engine::ComponentType::Register<engine::AudioListener>();
        MetaCore::RegisterCoreTypes();
        APPFramework::InputSDK::RegisterRigTypes();
        MetaCore::RegisterPlayerTypes();
        RegisterUiTypes();
        OpenBoot(engine::SceneMode::Single,
                 [](const std::string& name) { return name != "Client" && name != "VaskUI"; });
        app->RunFrame();
        log.clear();
    }

    /// Opens the root of the entry windows, which open before the user enters the first space. Register the
    /// types of these windows first.
    static void OpenEntryRoot() {
        OpenBoot(engine::SceneMode::Additive, [](const std::string& name) { return name == "VaskUI"; });
    }
    /// Opens the shipped boot scene, but only the root objects for whose names `wanted` returns true.
    static void OpenBoot(engine::SceneMode mode, bool (*wanted)(const std::string& name)) {
        const std::string file = engine::Settings::Get().content + "/scenes/Boot.json";
        const auto boot = engine::JsonData::Parse(engine::files::Read(file));
        engine::JsonData scene;
        for (const engine::JsonData& root : boot.At("children").Elements()) {
            if (wanted(root.At("name").AsText())) scene["children"].Add(root);
        }
        engine::Scenes::Get().Open("Boot", scene, mode);
    }

    void Run(double seconds) {
        const double end = app->clock.Time() + seconds;
        while (app->clock.Time() < end) app->RunFrame();
    }

    /// Subscribes to these topics. `heard` gets a line for each message: the topic and, if the message is a
    /// bool, 1 or 0.
    void RecordTopics(std::initializer_list<const char*> topics, Lines& heard) {
        const auto write = [&heard](const engine::Message& message) {
            const bool* flag = message.payload.Get<bool>();
            heard.push_back(message.topic + (flag ? *flag ? " 1" : " 0" : ""));
        };
        for (const char* topic : topics) app->bus.Subscribe(topic, write, true);
    }

    static UIManager& Root() { return *UIManager::Instance(); }
    static SceneObject& Layer(const std::string& name) { return *Root().Owner().Find(name); }
    /// Returns the names of the visible views on a layer, from the back to the front.
    static Lines VisibleViews(const std::string& layer) {
        Lines names;
        for (size_t i = 0; i < Layer(layer).ChildCount(); ++i) {
            const SceneObject& view = Layer(layer).Child(i);
            if (view.Active()) names.push_back(view.Name());
        }
        return names;
    }
    static BaseUI& CreateView(const std::string& name, UIMode mode = UIMode::Window) {
        SceneObject* object = SceneObject::Create(name, nullptr, true);
        BaseUI& view = *object->AddComponent<BaseUI>();
        view.uiMode = mode;
        return view;
    }

    std::optional<engine::Application> app;
};

}  // namespace Telvo::Zuzi::QEL::UI
