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

/// A kind of host, which is a component that adds a script to its object. The tests below run for each kind.
struct HostKind {
    const char* host;
    /// Two script classes for this host. One overrides only a few callbacks, among them none for the pointer
    /// and for images.
    const char *simpleScript, *scriptWithAllCallbacks;
    /// A script class for another kind of host, and what this host logs if it gets such a script.
    const char *otherHostsScript, *error;
};

/// Fixture for the callbacks of scripts, with everything that can cause them: rendering, physics, sound, and
/// a user interface whose pointer the test moves with `input`.
class CallbacksTest : public ScriptsTest, public testing::WithParamInterface<HostKind> {
protected:
    CallbacksTest() {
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
    ~CallbacksTest() override {
        ui::InputSource::SetCurrent(nullptr);
        audio::Stop();
        render::Stop();
        Settings::Get() = {};
    }

    /// Calls `cause` and runs a few frames. Expects that the script gets exactly these callbacks for the
    /// first time, in any order. The scripts log only the first call of each callback.
    void ExpectCallbacks(const Lines& callbacks, const std::function<void()>& cause) {
        cause();
        for (int i = 0; i < 4; ++i) app.RunFrame(0.02);
        EXPECT_THAT(TakeModuleLog(), testing::UnorderedElementsAreArray(callbacks));
    }

    /// Returns a square mesh with a width of two metres.
    static Asset<Mesh> Square() {
        auto mesh = Asset<Mesh>::Make("Square");
        mesh->SetVertices(std::vector<Vector3>{{-1, -1, 0}, {-1, 1, 0}, {1, 1, 0}, {1, -1, 0}});
        mesh->SetTriangles(std::vector<uint32_t>{0, 1, 2, 0, 2, 3});
        return mesh;
    }

    /// Opens a scene with two scripts on one object. The first one throws the exception "spilt" in this
    /// callback. Then causes the callbacks "click", "Tap" and "children changed".
    void OpenSceneWithThrowingScript(const std::string& callback) {
        const std::string script = GetParam().scriptWithAllCallbacks;
        SceneObject* pot = OpenScene(GetParam().host, {script, script}, callback);
        app.RunFrame();
        ui::PointerData data;
        ui::Send<ui::ClickHandler>(pot, data);
        pot->AddComponent<Telvo::Zuzi::QEL::UI::Protocol::BaseUIEvent>()->BubbleEvent("Tap", *pot);
        SceneObject::Create("Lid", pot);
    }

    ui::ScriptedInput input;
};

TEST_P(CallbacksTest, ScriptGetsEachCallbackThatItOverrides) {
    // `pot` is the object with the script. Each step has the callbacks that the script gets for the first
    // time, and their cause.
    SceneObject* pot = nullptr;
    ExpectCallbacks({"created", "enabled", "started", "frame", "fixed step", "after frame"},
                    [&] { pot = OpenScene(GetParam().host, GetParam().scriptWithAllCallbacks); });
    ExpectCallbacks({"focus", "pause"}, [&] { app.SetFocus(true), app.SetPaused(true); });
    ExpectCallbacks({"Tap"}, [&] {
        pot->AddComponent<Telvo::Zuzi::QEL::UI::Protocol::BaseUIEvent>()->BubbleEvent("Tap", *pot);
    });

    // Drawing. A camera first sees the object and then turns away.
    Camera* eye = SceneObject::Create("Eye")->AddComponent<Camera>();
    eye->Owner().SetTag("MainCamera");
    ExpectCallbacks({"scene drawn"}, [] {});  // the new camera draws a frame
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

/// An object that handles clicks keeps them from the objects above it, even if its script ignores them.
TEST_P(CallbacksTest, ObjectGetsNoHandlersForCallbacksThatItsScriptLacks) {
    SceneObject* pot = OpenScene(GetParam().host, GetParam().simpleScript);
    EXPECT_FALSE(ui::Handles<ui::ClickHandler>(*pot));
    EXPECT_FALSE(ui::Handles<ui::DownHandler>(*pot));
    EXPECT_FALSE(pot->GetComponent<ImageHook>());
}

TEST_P(CallbacksTest, ErrorInOneScriptIsLoggedAndTheOtherScriptContinues) {
    for (const std::string callback : {"created", "started", "click", "children changed"}) {
        log.clear();
        TakeModuleLog();
        OpenSceneWithThrowingScript(callback);
        EXPECT_THAT(log, ElementsAre(HasSubstr("spilt"))) << callback;
        EXPECT_THAT(TakeModuleLog(), testing::Contains(callback));
    }

    // Events of the user interface only reach the first script.
    log.clear();
    OpenSceneWithThrowingScript("Tap");
    EXPECT_THAT(log, ElementsAre(HasSubstr("spilt")));
}

TEST_P(CallbacksTest, UnusableScriptClassIsLoggedOnce) {
    // Open a scene with a working script first, because the first scene also logs other lines.
    OpenScene(GetParam().host, GetParam().scriptWithAllCallbacks);
    app.RunFrame();

    Lines lines;
    const Logger::Sink sink = Logger::Shared().SetSink([&](Severity, std::string_view line) {
        const bool isFromScript = line.starts_with("tea");
        if (!isFromScript) lines.emplace_back(line);
    });
    OpenScene(GetParam().host, "Hotfix.Missing");
    EXPECT_THAT(lines, ElementsAre(HasSubstr("XRBehaviourOrbix wrong type Hotfix.Missing")));

    lines.clear();
    const std::string otherHostsScript = GetParam().otherHostsScript;
    OpenScene(GetParam().host, otherHostsScript);
    EXPECT_THAT(lines, ElementsAre(HasSubstr(GetParam().error + (" " + otherHostsScript))));
    Logger::Shared().SetSink(sink);
}

INSTANTIATE_TEST_SUITE_P(
    Families, CallbacksTest,
    testing::Values(HostKind{"APPFramework.Internal.InternalXRBehaviourOrbix", "Hotfix.Kettle",
                             "Hotfix.KettleGuest", "Hotfix.Custom.Cup", "inner XRBehaviourOrbix wrong"},
                    HostKind{"VR.Vask.XRBehaviourOrbix", "Hotfix.Bowl", "Hotfix.BowlGuest", "Hotfix.Kettle",
                             "inner XRBehaviourOrbix wrong"},
                    HostKind{"APPFramework.Global.XRBehaviourOrbix", "Hotfix.Custom.Cup",
                             "Hotfix.Custom.CupGuest", "Hotfix.Kettle", "XRBehaviourOrbix okwrong"},
                    HostKind{"VR.Vask.DeveloperTool.XRBehaviourOrbix", "Hotfix.Custom.Spoon",
                             "Hotfix.Custom.SpoonGuest", "Hotfix.Bowl", "XRBehaviourOrbix okwrong"}),
    [](const auto& family) {
        const std::string script = family.param.scriptWithAllCallbacks;
        return script.substr(script.rfind(".") + 1);
    });

}  // namespace engine::test
