#include <signal.h>

#include <cstdlib>
#include <filesystem>
#include <thread>

#include "client/core/GlobalData.h"
#include "client/facade/Assembly.h"
#include "client/facade/Interface.h"
#include "client/facade/desktop/BranchNameUtils.h"
#include "client/facade/desktop/FolderBrowserHelper.h"
#include "client/facade/device/CloudPhoneManager.h"
#include "client/facade/device/NativeAPI.h"
#include "client/facade/input/MoveTeleport.h"
#include "client/facade/scene/Carousel.h"
#include "client/facade/scene/ChooseEnvironment.h"
#include "client/facade/scene/Mascot.h"
#include "client/facade/tools/DeveloperTools.h"
#include "client/ui/BaseUI.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/device/Java.h"
#include "engine/device/Preferences.h"
#include "engine/scene/MessageBus.h"
#include "outside/sdk/Classes.h"
#include "tests/engine/scene/Recorder.h"

namespace Telvo::VR::Vask {

using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;
using engine::SceneObject;
using engine::Vector3;
using testing::ElementsAre;

class SceneHelpers : public engine::test::SceneTest {
protected:
    SceneHelpers() {
        std::filesystem::remove_all(folder);
        engine::Settings::Get().data = folder;
        engine::Settings::Get().content = folder + "/content";
        RegisterFacadeTypes();
        // Load the desktop's Java classes now. Otherwise, the first look-up would load them, and they would
        // replace the classes that the tests provide.
        engine::java::HasClass("");
    }
    ~SceneHelpers() override { engine::Settings::Get() = {}; }
    template <typename Condition>
    bool Until(Condition condition) {
        for (int i = 0; i < 5000; ++i) {
            if (condition()) return true;
            app.RunFrame();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return false;
    }
    bool LogHolds(const std::string& text) const {
        return std::ranges::any_of(log,
                                   [&](const std::string& line) { return line.find(text) != line.npos; });
    }

    const std::string folder = testing::TempDir() + "/scene-helpers";
};

// --- The device

using Texts = std::vector<std::string>;

TEST_F(SceneHelpers, TheHostApplicationAndTheClientHearEachOther) {
    const std::string host = "com.telvo.velmar.flutter.orbix.VMOrbixHelper";
    outside::ProvideHost();
    engine::test::Lines heard;
    using namespace Zuzi::QEL::MetaCore::Message;
    engine::MessageBus::Get().Subscribe(
        Type::InternalCoreEvent,
        [&](const auto& event) {
            heard.push_back(event->type + " " + *event->data.template Get<std::string>());
        },
        true);
    const auto bridge = SceneObject::Create("NativeAPI")->AddComponent<FlutterOrbix::NativeAPI>();
    app.RunFrame();
    const std::string message = R"({"mtd":"onUserId","args":{"userId":"123"}})";
    engine::MessageBus::Get().Post(Type::PostMsgToFlutter, message);
    EXPECT_THAT(engine::java::CallStatic<Texts>(host, "heard"), ElementsAre(message));
    for (const char* text : {"one", "two"}) engine::java::CallStatic(host, "say", "NativeAPI", text);
    app.RunFrame();
    EXPECT_THAT(heard,
                ElementsAre(R"(MsgFromFlutter {"mtd":"ping"})", "MsgFromFlutter one", "MsgFromFlutter two"));
    EXPECT_EQ(engine::Preferences::Get().GetText("PostMsgToOrbix"), "two");
    for (const char* carried : {"123", "ping", "two"}) EXPECT_FALSE(LogHolds(carried));
    const std::string kept = engine::folders::Private() + "/preferences.json";
    std::filesystem::remove(kept);
    engine::files::Write(kept + "/no file", "");
    bridge->PostMsgToOrbix("three");
    EXPECT_EQ(heard.back(), "MsgFromFlutter three") << "also when it can't be kept";
    bridge->Owner().Destroy();
    engine::MessageBus::Get().Post(Type::PostMsgToFlutter, message);
    EXPECT_EQ(engine::java::CallStatic<Texts>(host, "heard").size(), 1u);
}

void ProvideContext() {
    engine::java::RegisterClass(
        "com.telvo.ostrel.Player",
        {{"currentActivity", [](const JavaArguments&) {
              const auto context = [](const JavaArguments&) { return JavaValue(JavaObject("Context", {})); };
              return JavaValue(JavaObject("Activity", {{"getApplicationContext", context}}));
          }}});
}

TEST_F(SceneHelpers, ACloudPhoneThatFailsIsAskedAgain) {
    ProvideContext();
    int tries = 0;
    JavaObject listener;
    const auto listen = [&](const JavaArguments& with) {
        if (++tries == 1) throw std::runtime_error("not yet");
        listener = with.At<JavaObject>(0);
        return JavaValue();
    };
    const auto send = [](const JavaArguments&) -> JavaValue { throw std::runtime_error("no line"); };
    const auto make = [&](const JavaArguments&) {
        return JavaValue(JavaObject(
            "TLGameServ", {{"isCloudPhoneEnvironment", [](const JavaArguments&) { return JavaValue(true); }},
                           {"registerActionListenerOnCreate", listen},
                           {"sendTLGCustomDataToTelvoApp", send}}));
    };
    engine::java::RegisterClass("com.telvo.tlgamesdk.TLGameServ", {{"new", make}});
    CloudPhoneManager phone;
    for (int i = 0; i < 3; ++i) phone.Call_Init();
    EXPECT_EQ(tries, 2);
    ASSERT_TRUE(listener);
    EXPECT_NO_THROW(phone.RequestLoginInfo());

    Texts heard;
    phone.OnGotLoginInfo = [&, text = std::string(100, 'x')] {
        phone.OnGotLoginInfo = nullptr;
        heard.push_back(text);
    };
    for (int i = 0; i < 2; ++i) {
        listener.Call("onGetOpJsonFromTelvoApp",
                      std::string(R"({"type":"LOGIN_INFO","data":{"sessionKavro":"k"}})"));
        app.RunFrame();
    }
    EXPECT_THAT(heard, ElementsAre(std::string(100, 'x')));
}

TEST_F(SceneHelpers, ACloudPhonesSignInArrivesAndStaysSecret) {
    const std::string sdk = "com.telvo.tlgamesdk.TLGameServ";
    ProvideContext();
    outside::ProvideCloudPhone();
    CloudPhoneManager& phone = CloudPhoneManager::Instance();
    int signIns = 0;
    phone.OnGotLoginInfo = [&] { ++signIns; };
    phone.RequestLoginInfo();
    phone.Call_Init();
    EXPECT_FALSE(phone.IsCloudEnv);
    engine::java::CallStatic(sdk, "become", true);
    phone.Call_Init();
    phone.Call_Init();
    phone.RequestLoginInfo();
    EXPECT_THAT(engine::java::CallStatic<Texts>(sdk, "heard"),
                ElementsAre("{'type': 'GET_LOGIN_INFO', 'data': {}}"))
        << "before, nobody was there to ask";
    ASSERT_TRUE(Until([&] { return signIns > 0; }));
    EXPECT_FALSE(LogHolds(phone.sessionKavro));

    for (const char* reply :
         {R"({"type":"LOGIN_INFO","data":{"sessionKavro":"s3cret")", R"(["s3cret"])",
          R"({"type":"GET_CAMERA","data":{"sessionKavro":"s3cret"}})",
          R"({"type":"LOGIN_INFO","data":{"sessionKavro":"s3cret"}})",
          R"({"type":"IMAGE_INFO","data":"{\"imageUrl\":\"https://host/a.png?s3cret\"}"})"})
        engine::java::CallStatic(sdk, "say", reply);
    ASSERT_TRUE(Until([&] { return !phone.imageUrl.empty(); }));
    EXPECT_EQ(phone.sessionKavro, "s3cret");
    EXPECT_EQ(phone.imageUrl, "https://host/a.png?s3cret");
    EXPECT_EQ(signIns, 2) << "it listens once, and damaged replies are dropped alone";
    EXPECT_FALSE(LogHolds("s3cret"));
    phone.OnGotLoginInfo = nullptr;
}

// --- The desktop

TEST_F(SceneHelpers, TheDesktopsDialogsAnswerBesideTheFrames) {
    const std::string path = std::getenv("PATH"), photo = folder + "/a photo; rm -r $HOME.png";
    const auto install = [&](const std::string& script) {
        engine::files::Write(folder + "/bin/zenity", "#!/bin/sh\n" + script + "\n");
        std::filesystem::permissions(folder + "/bin/zenity", std::filesystem::perms::owner_all);
    };
    std::optional<std::string> found, missed;
    const auto select = [&](const std::string& name) {
        found = missed = std::nullopt;
        FolderBrowserHelper::SelectFile([&](const std::string& chosen) { found = chosen; },
                                        [&](const std::string& chosen) { missed = chosen; }, name,
                                        FolderBrowserHelper::IMAGEFILTER);
        EXPECT_FALSE(found || missed);
        EXPECT_TRUE(Until([&] { return found || missed; }));
    };
    engine::files::Write(photo, "png");
    // This fake dialog chooses the file name that the client suggests, but only if the filter has the
    // patterns for pictures.
    install(R"(for word; do case "$word" in --filename=*) name="${word#--filename=}";; esac; done
case "$*" in *"| *.jpg *.png *.JPG *.PNG") echo "$name";; esac)");
    setenv("PATH", (folder + "/bin:" + path).c_str(), 1);
    select(photo);
    EXPECT_EQ(found, photo);
    select(folder + "/none.png");
    EXPECT_EQ(missed, folder + "/none.png");
    install("exit 1");
    select(photo);
    EXPECT_EQ(missed, "");
    install("echo /chosen");
    EXPECT_EQ(FolderBrowserHelper::GetPathFromWindowsExplorer("Where?"), "/chosen");

    install("echo $$ > '" + folder + "/id'; exec sleep 100");
    FolderBrowserHelper::SelectFile(nullptr, nullptr, "", FolderBrowserHelper::ALLFILTER);
    // The shell creates the file before it writes into it, so the file may be empty at first.
    const auto id = [&] {
        return engine::files::Exists(folder + "/id") ? engine::files::Read(folder + "/id") : "";
    };
    ASSERT_TRUE(Until([&] { return !id().empty(); }));
    const pid_t dialog = std::stoi(id());
    select(photo);
    EXPECT_EQ(missed, "") << "one is open";
    EXPECT_EQ(kill(dialog, 0), 0);
    engine::Scenes::Get().DestroyAll();
    EXPECT_EQ(kill(dialog, 0), -1) << "it ends with the client";
    setenv("PATH", (folder + "/nothing").c_str(), 1);
    select(photo);
    EXPECT_EQ(missed, "") << "there is no such program";
    setenv("PATH", path.c_str(), 1);
}

TEST_F(SceneHelpers, TheBuildNotesItsBranch) {
    for (const auto& [branch, label] : {std::pair("master2", "master"),
                                        {"release/1.2", "release"},
                                        {"feature/me/lamp", "lamp"},
                                        {"feature/lamp", "unknown feature"},
                                        {"hotfix/lamp", "unknown branch"}}) {
        BranchNameUtils::SetBranchName(branch);
        std::optional<std::string> told;
        BranchNameUtils::GetBranchName([&](const std::string& name) { told = name; });
        ASSERT_TRUE(Until([&] { return told.has_value(); }));
        EXPECT_EQ(told, label);
    }
}

// --- Components in scenes

TEST_F(SceneHelpers, AnObjectBecomesAWindow) {
    const auto make = [](UIMode mode) {
        SceneObject* object = SceneObject::Create("Window");
        object->SetActive(false);
        const auto window = object->AddComponent<VaskBaseUI>();
        window->uiMode = mode;
        window->windowConf.layer = 7;
        object->SetActive(true);
        return object->GetComponent<Zuzi::QEL::UI::Protocol::BaseUI>();
    };
    EXPECT_EQ(make(UIMode::Window)->windowConf.layer, 7);
    const auto panel = make(UIMode::Panel);
    EXPECT_EQ(panel->windowConf.layer, 0);
    panel->Owner().AddComponent<VaskBaseUI>();
    EXPECT_EQ(panel->Owner().GetComponents<Zuzi::QEL::UI::Protocol::BaseUI>().size(), 1u);
}

TEST_F(SceneHelpers, PicturesGlideAlongTheirCurve) {
    EXPECT_EQ(::Bezier::N_OrderBezierLerp({}, 0.5f), Vector3());
    const std::vector<Vector3> line{{0, 0, 0}, {100, 0, 0}};
    EXPECT_EQ(::Bezier::N_OrderBezierLerp(line, -1).x, 0);
    EXPECT_EQ(::Bezier::N_OrderBezierLerp(line, 2).x, 100);
    EXPECT_EQ(::Bezier::N_OrderBezierLerp({{0, 0, 0}, {0, 8, 0}, {8, 8, 0}}, 0.5f), Vector3(2, 6, 0));

    SceneObject* board = SceneObject::Create("Board");
    std::vector<Item*> items;
    for (int i = 0; i < 4; ++i)
        items.push_back(SceneObject::Create("Item", board)->AddComponent<Item>().Get());
    const auto carousel = SceneObject::Create("Carousel")->AddComponent<BezierController>();
    carousel->content = &board->Transform();
    carousel->bezierPointList = line;
    carousel->spriteList.resize(5);
    app.RunFrame();
    EXPECT_FLOAT_EQ(carousel->space, 0.225f);
    EXPECT_EQ(carousel->currentIndex, 3);
    const auto at = [&](int i) { return items[static_cast<size_t>(i)]->Transform().LocalPosition().x; };
    EXPECT_NEAR(at(3), 72.5, 0.01);
    const auto pass = [&](int tenths) {
        for (; tenths > 0; --tenths) app.RunFrame(0.1);
    };
    pass(31);
    EXPECT_NEAR(items[0]->BezierT(), 0.95 - 0.0175, 1e-4) << "it came back at the other end";
    EXPECT_NEAR(at(0), 93.25, 0.01);
    EXPECT_EQ(carousel->currentIndex, 2) << "with the picture before the last one given out";
    pass(10);
    EXPECT_GT(at(3), 66);
    EXPECT_LT(at(3), 72.4) << "the others are under way";
    pass(12);
    EXPECT_NEAR(at(3), 65.75, 0.01);

    carousel->waitSeconds = 0.5f;
    float farthest = 0;
    for (int i = 0; i < 300; ++i) {
        pass(1);
        for (int item = 0; item < 4; ++item)
            farthest =
                std::max(farthest, std::abs(at(item) - 100 * items[static_cast<size_t>(item)]->BezierT()));
    }
    EXPECT_LT(farthest, 30) << "one that came back at the other end stays there";
    carousel->SetEnabled(false);
    const float before = items[0]->BezierT();
    pass(10);
    EXPECT_EQ(items[0]->BezierT(), before);
}

TEST_F(SceneHelpers, TheRobotMakesOneGestureAtATimeAndIdlesBetweenThem) {
    SceneObject& figure = *SceneObject::Create("Robot");
    figure.SetActive(false);
    const auto animator = figure.AddComponent<engine::Animator>();
    const std::string idle = "nollo_jiqiren1_daiji", greets = "nollo_jiqiren1_dazhaohu",
                      points = "nollo_jiqiren1_zhishifangxiang";
    for (const auto& [name, seconds] : {std::pair{idle, 0.5f}, {greets, 1.5f}, {points, 1.5f}}) {
        engine::ClipData clip;
        clip.length = seconds;
        animator->states.push_back({name, engine::Asset<engine::AnimationClip>::Make(clip), 1, ""});
    }
    const auto robot = figure.AddComponent<nollo_jiqiren_controller>();
    figure.SetActive(true);
    const auto pass = [&](int tenths) {
        for (; tenths > 0; --tenths) app.RunFrame(0.1);
    };
    const auto heading = [&] { return figure.Transform().LocalRotation().EulerAngles().y; };
    pass(1);
    EXPECT_EQ(animator->Current().name, idle);
    robot->Dazhaohu();
    pass(5);
    EXPECT_NEAR(std::remainder(heading(), 360.0f), -45, 15) << "it is half way round";
    robot->Zhishifangxiang();
    pass(5);
    EXPECT_EQ(animator->Current().name, greets) << "the other gesture came too early";
    pass(8);
    EXPECT_EQ(animator->Current().name, idle);
    EXPECT_NEAR(std::remainder(heading(), 360.0f), -90, 0.1);
    pass(5);
    robot->Zhishifangxiang();
    pass(12);
    EXPECT_EQ(animator->Current().name, points);
    EXPECT_NEAR(std::remainder(heading(), 360.0f), 0, 0.1);
    figure.SetActive(false);
    figure.SetActive(true);
    pass(12);
    EXPECT_EQ(animator->Current().name, idle) << "nobody would see the end of what it did before";
}

TEST_F(SceneHelpers, AnEnvironmentIsChosenByItsNumber) {
    const auto chooser = SceneObject::Create("Chooser")->AddComponent<ChooseEnvironment>();
    SceneObject& entry = *SceneObject::Create("Entry", &chooser->Owner());
    app.RunFrame();
    std::vector<int> chosen;
    int closed = 0;
    chooser->onChooseEnvironment = [&](int number) { chosen.push_back(number); };
    chooser->onClose = [&] { ++closed; };
    for (const char* event : {"Env12", "Envy", "Env", "Open", "Close", "3Env"})
        EXPECT_FALSE(chooser->OnUIEventListener(event, entry));
    EXPECT_THAT(chosen, ElementsAre(12, 3));
    EXPECT_EQ(closed, 1);
}

// --- Tools

TEST_F(SceneHelpers, BordersAreStretchedAndBroughtBack) {
    const Tools::BorderAxis across(1600, 1920, 1280);
    EXPECT_NEAR(across.ToSource(1.0f / 12), 0.025, 1e-5);
    EXPECT_NEAR(across.ToSource(1.0f / 6), 0.1, 1e-5);
    EXPECT_NEAR(across.ToSource(11.0f / 12), 0.975, 1e-5);
    for (const Tools::BorderAxis& axis :
         {across, Tools::BorderAxis(1920, 1920, 1280), Tools::BorderAxis(1921, 1600, 900)}) {
        for (float t = 0; t <= 1; t += 0.05f) EXPECT_NEAR(axis.ToTarget(axis.ToSource(t)), t, 1e-4);
    }
    engine::Texture narrow(100, 50);
    EXPECT_THROW(Tools::WarpBorders(narrow, 200, 100, 100, 40), std::exception);
}

TEST_F(SceneHelpers, ACatalogueBecomesASky) {
    const std::string catalogue = folder + "/content/Assets/Test_01/SKY/HIPstars/data/HIP_data.txt";
    engine::files::Write(catalogue, "number brightness ascension declination parallax tint\n1 3 90 0 0 1\n");
    const auto sky = SceneObject::Create("Sky")->AddComponent<RenderHIPStars>();
    app.RunFrame();
    ASSERT_EQ(sky->numPoints, 1);
    EXPECT_EQ(engine::files::Read(engine::folders::Persistent() + "/Tools/testdladla.txt"), "1");
    const Vector3 position = sky->mesh->Vertices()[0];
    EXPECT_NEAR(position.x, 0, 0.1);
    EXPECT_NEAR(position.y, 855.05, 0.1);
    EXPECT_NEAR(position.z, 2349.23, 0.1);
    const engine::Colour colour = sky->mesh->Colours()[0], blue = RenderHIPStars::GetStarColor(-1, -0.2f);
    EXPECT_NEAR(colour.r, 0.72, 1e-4);
    EXPECT_NEAR(colour.g, 0.42, 1e-4);
    EXPECT_NEAR(colour.b, 0.36, 1e-4);
    EXPECT_NEAR(blue.g, 1.06, 1e-4);
    engine::files::Write(catalogue, "header\n1  90 0 0 1\n");
    EXPECT_THROW(sky->CreateMesh(), std::exception);
}

}  // namespace Telvo::VR::Vask
