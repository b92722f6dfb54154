#include "client/ui/events/BaseUIEvent.h"
#include "engine/audio/AudioSource.h"
#include "engine/physics/Physics.h"
#include "engine/render/Camera.h"
#include "engine/render/Drawing.h"
#include "engine/render/Renderer.h"
#include "engine/ui/CanvasPart.h"
#include "engine/ui/Ui.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/InputSource.h"
#include "engine/ui/events/PhysicsRayCaster.h"
#include "tests/client/framework/modules/ScriptsTest.h"

namespace engine::test {

using testing::HasSubstr;

/// What the tests below run with. `host`: a kind of host component, which adds a script to its object.
/// `plain` and `listener`: two script classes for this host, of which `plain` overrides few callbacks and
/// `listener` all. `complaint`: what this host logs if it gets a script that is meant for another kind of
/// host. The last word is that script's class.
struct HostKind {
    const char *host, *plain, *listener, *complaint;
};

/// Fixture for the callbacks of scripts, with everything that can cause them: rendering, physics, sound, and
/// a user interface whose pointer the test moves with `input`.
class NoticesTest : public ScriptsTest, public testing::WithParamInterface<HostKind> {
protected:
    NoticesTest() {
        const std::string here = TEST_DATA;
        Settings::Get().content = here.substr(0, here.rfind("/tests/")) + "/content";
        Settings::Get().headless = true;
        Settings::Get().width = Settings::Get().height = 200;
        render::Start(app);
        render::DrawEveryFrame(true);
        physics::Start(app);
        audio::Start(app);
        ui::RegisterUiTypes();
        app.AddStep(FrameMoment::Devices, [this] { input.BeginFrame(); });
        app.AddStep(FrameMoment::Input, [] {
            if (const auto events = ui::EventSystem::Current()) events->ProcessInput();
        });
        ui::InputSource::SetCurrent(&input);
    }
    ~NoticesTest() override {
        ui::InputSource::SetCurrent(nullptr);
        audio::Stop();
        render::Stop();
        Settings::Get() = {};
    }

    /// Calls `cause` and runs a few frames. Expects that the script gets the callbacks in `callbacks` and no
    /// others, each once and in any order.
    void ExpectCallbacks(const Lines& callbacks, const std::function<void()>& cause) {
        cause();
        for (int i = 0; i < 4; ++i) app.RunFrame(0.02);
        Lines lines;
        for (const std::string& line : callbacks) lines.push_back("tea " + line);
        EXPECT_THAT(TakeModuleLog(), testing::UnorderedElementsAreArray(lines));
    }

    /// Returns a square mesh with a width of two metres.
    static Asset<Mesh> Square() {
        auto mesh = Asset<Mesh>::Make("Square");
        mesh->SetVertices(std::vector<Vector3>{{-1, -1, 0}, {-1, 1, 0}, {1, 1, 0}, {1, -1, 0}});
        mesh->SetTriangles(std::vector<uint32_t>{0, 1, 2, 0, 2, 3});
        return mesh;
    }

    ui::ScriptedInput input;
};

TEST_P(NoticesTest, ScriptGetsEachCallbackThatItOverrides) {
    // Life of the script, and messages from the user interface.
    SceneObject* pot = nullptr;
    ExpectCallbacks({"created", "enabled", "started", "frame", "fixed step", "after frame"},
                    [&] { pot = OpenScene(GetParam().host, GetParam().listener); });
    ExpectCallbacks({"focus", "pause"}, [&] { app.SetFocus(true), app.SetPaused(true); });
    ExpectCallbacks({"Tap"}, [&] {
        pot->AddComponent<Telvo::Zuzi::QEL::UI::Protocol::BaseUIEvent>()->BubbleEvent("Tap", *pot);
    });

    // Drawing. The camera first sees the object and then turns away.
    Camera* eye = SceneObject::Create("Eye")->AddComponent<Camera>();
    eye->Owner().SetTag("MainCamera");
    ExpectCallbacks({"scene drawn"}, [] {});
    ExpectCallbacks({"visible", "before drawn"}, [&] {
        pot->AddComponent<MeshRenderer>()->SetMesh(Square());
        pot->Transform().SetPosition({0, 0, 5});
    });
    ExpectCallbacks({"invisible"}, [&] { eye->Transform().SetEuler({0, 180, 0}); });
    ExpectCallbacks({"before culling", "before drawing", "after drawing", "image"},
                    [&] { pot->AddComponent<Camera>(); });
    eye->Transform().SetEuler({});

    // Physics: another object touches this one.
    SceneObject* spoon = SceneObject::Create("Spoon");
    spoon->Transform().SetPosition({0, 0, 5});
    const auto collider = spoon->AddComponent<BoxCollider>();
    ExpectCallbacks({"contact enter", "contact stay"}, [&] {
        pot->AddComponent<BoxCollider>()->SetBox({}, {2, 2, 0.1f});
        pot->AddComponent<Rigidbody>();
    });
    ExpectCallbacks({"contact exit"}, [&] { spoon->Transform().SetPosition({}); });
    collider->SetTrigger(true);
    ExpectCallbacks({"trigger enter", "trigger stay"}, [&] { spoon->Transform().SetPosition({0, 0, 5}); });
    ExpectCallbacks({"trigger exit"}, [&] { spoon->Transform().SetPosition({0, -9, 0}); });

    // The pointer. The object is in the middle of the picture, which is 200 pixels wide and high.
    ExpectCallbacks({"pointer enter", "pointer over"}, [&] {
        eye->Owner().AddComponent<PhysicsRayCaster>();
        SceneObject* events = SceneObject::Create("Events");
        events->AddComponent<ui::EventSystem>();
        events->AddComponent<ui::StandardInputModule>();
        input.MoveMouse({100, 100});
    });
    ExpectCallbacks({"pointer down"}, [&] { input.PressButton(); });
    ExpectCallbacks({"drag"}, [&] { input.MoveMouse({120, 100}); });
    ExpectCallbacks({"pointer up", "click"}, [&] { input.ReleaseButton(); });
    ExpectCallbacks({"pointer exit"}, [&] { input.MoveMouse({1, 1}); });

    ExpectCallbacks({"sound"}, [&] {
        const auto source = pot->AddComponent<AudioSource>();
        source->SetClip(Asset<AudioClip>::Make("Clip", 48000, 1, 48000));
        source->Play();
    });

    // Changes of the object's place in the scene.
    SceneObject* table = SceneObject::Create("Table", nullptr, true);
    ExpectCallbacks({"parent changing", "parent changed"}, [&] { pot->SetParent(table); });
    ExpectCallbacks({"children changed"}, [&] { SceneObject::Create("Lid", pot); });
    ExpectCallbacks({"rectangle resized"}, [&] { RectangleTransform::Of(*pot)->SetSize({7, 7}); });
    ExpectCallbacks({"group changed"}, [&] { table->AddComponent<ui::CanvasGroup>()->SetAlpha(0.5f); });

    ExpectCallbacks({"quit"}, [&] { app.Quit(); });
    ExpectCallbacks({"disabled", "destroyed"}, [&] { pot->Destroy(); });
}

/// Some components have side effects because they implement one of the engine's listener interfaces: they
/// take clicks from the objects above them, or have to draw a camera's image. So a script's object must only
/// get such components for callbacks that the script overrides.
TEST_P(NoticesTest, ScriptGetsNoListenersForCallbacksItDoesntOverride) {
    SceneObject* pot = OpenScene(GetParam().host, GetParam().plain);
    EXPECT_FALSE(ui::Handles<ui::ClickHandler>(*pot));
    EXPECT_FALSE(ui::Handles<ui::DownHandler>(*pot));
    EXPECT_FALSE(pot->GetComponent<ImageHook>());
}

TEST_P(NoticesTest, ScriptThatThrowsIsLoggedOnceAndOthersContinue) {
    const std::string listener = GetParam().listener;
    for (const std::string callback : {"created", "started", "Tap", "click", "children changed"}) {
        TakeModuleLog();
        log.clear();
        // Two scripts on one object. The first one throws the exception "spilt" in this callback.
        SceneObject* pot = OpenScene(GetParam().host, {listener, listener}, callback);
        app.RunFrame();
        ui::PointerData data;
        ui::Send<ui::ClickHandler>(pot, data);
        pot->AddComponent<Telvo::Zuzi::QEL::UI::Protocol::BaseUIEvent>()->BubbleEvent("Tap", *pot);
        SceneObject::Create("Lid", pot);

        EXPECT_THAT(log, ElementsAre(HasSubstr("spilt"))) << callback;
        // UI events only reach one listener of each object: here the script that fails.
        if (callback != "Tap") {
            EXPECT_THAT(TakeModuleLog(), testing::Contains("tea " + callback));
        }
    }
}

TEST_P(NoticesTest, UnusableScriptClassIsLoggedOnce) {
    // A first scene with a working script, since some other lines are logged only for the first scene.
    OpenScene(GetParam().host, GetParam().listener);
    app.RunFrame();

    Lines lines;
    const Logger::Sink sink = Logger::Shared().SetSink([&](Severity, std::string_view line) {
        if (!line.starts_with("tea")) lines.emplace_back(line);
    });
    const std::string complaint = GetParam().complaint;
    const std::string scriptForAnotherHost = complaint.substr(complaint.rfind(' ') + 1);
    const std::pair<std::string, std::string> cases[] = {
        {"Hotfix.Missing", "XRBehaviourOrbix wrong type Hotfix.Missing"}, {scriptForAnotherHost, complaint}};
    for (const auto& [script, line] : cases) {
        lines.clear();
        OpenScene(GetParam().host, script);
        EXPECT_THAT(lines, ElementsAre(HasSubstr(line)));
    }
    Logger::Shared().SetSink(sink);
}

INSTANTIATE_TEST_SUITE_P(
    Families, NoticesTest,
    testing::Values(HostKind{"APPFramework.Internal.InternalXRBehaviourOrbix", "Hotfix.Kettle",
                             "Hotfix.KettleGuest", "inner XRBehaviourOrbix wrong Hotfix.Custom.Cup"},
                    HostKind{"VR.Vask.XRBehaviourOrbix", "Hotfix.Bowl", "Hotfix.BowlGuest",
                             "inner XRBehaviourOrbix wrong Hotfix.Kettle"},
                    HostKind{"APPFramework.Global.XRBehaviourOrbix", "Hotfix.Custom.Cup",
                             "Hotfix.Custom.CupGuest", "XRBehaviourOrbix okwrong Hotfix.Kettle"},
                    HostKind{"VR.Vask.DeveloperTool.XRBehaviourOrbix", "Hotfix.Custom.Spoon",
                             "Hotfix.Custom.SpoonGuest", "XRBehaviourOrbix okwrong Hotfix.Bowl"}),
    [](const auto& family) {
        return std::string(family.param.listener).substr(std::string(family.param.listener).rfind(".") + 1);
    });

}  // namespace engine::test
