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

/// Fixture with an empty scene and a temporary data folder.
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

    /// Runs frames until the condition is true. Returns false after about five seconds.
    template <typename Condition>
    bool RunFramesUntil(Condition condition) {
        for (int i = 0; i < 5000; ++i) {
            if (condition()) return true;
            app.RunFrame();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return false;
    }
    /// Advances the clock with ten frames a second.
    void RunTenths(int tenths) {
        for (; tenths > 0; --tenths) app.RunFrame(0.1);
    }
    bool LogContains(const std::string& text) const {
        return std::ranges::any_of(log,
                                   [&](const std::string& line) { return line.find(text) != line.npos; });
    }

    const std::string folder = testing::TempDir() + "/scene-helpers";
};

// --- The device

using Texts = std::vector<std::string>;

// On some devices, the client runs inside another application, its host.
TEST_F(SceneHelpers, ClientAndHostExchangeMessagesWithoutLoggingThem) {
    // The host's class has two functions for tests: "heard" returns the client's messages, "say" sends one to
    // it.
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

    // The client sends a message.
    const std::string message = R"({"mtd":"onUserId","args":{"userId":"123"}})";
    engine::MessageBus::Get().Post(Type::PostMsgToFlutter, message);
    EXPECT_THAT(engine::java::CallStatic<Texts>(host, "heard"), ElementsAre(message));

    // The host has answered with a "ping", and sends two more messages. The last one is saved.
    for (const char* text : {"one", "two"}) engine::java::CallStatic(host, "say", "NativeAPI", text);
    app.RunFrame();
    EXPECT_THAT(heard,
                ElementsAre(R"(MsgFromFlutter {"mtd":"ping"})", "MsgFromFlutter one", "MsgFromFlutter two"));
    EXPECT_EQ(engine::Preferences::Get().GetText("PostMsgToOrbix"), "two");

    // No message is in the log, in either direction.
    for (const char* content : {"123", "ping", "two"}) EXPECT_FALSE(LogContains(content)) << content;

    // A message also arrives if it can't be saved, because a folder has taken the place of the file.
    const std::string preferences = engine::folders::Private() + "/preferences.json";
    std::filesystem::remove(preferences);
    engine::files::Write(preferences + "/no file", "");
    bridge->PostMsgToOrbix("three");
    EXPECT_EQ(heard.back(), "MsgFromFlutter three");

    // Without the component, the host gets no more messages.
    bridge->Owner().Destroy();
    engine::MessageBus::Get().Post(Type::PostMsgToFlutter, message);
    EXPECT_EQ(engine::java::CallStatic<Texts>(host, "heard").size(), 1u);
}

// A cloud phone is a client that runs on a server. It gets the login from the user's own phone. The Java
// class TLGameServ connects the two.

/// Provides the Java context that the client passes to TLGameServ.
void ProvideContext() {
    engine::java::RegisterClass(
        "com.telvo.ostrel.Player",
        {{"currentActivity", [](const JavaArguments&) {
              const auto context = [](const JavaArguments&) { return JavaValue(JavaObject("Context", {})); };
              return JavaValue(JavaObject("Activity", {{"getApplicationContext", context}}));
          }}});
}

TEST_F(SceneHelpers, LoginArrivesAlthoughConnectionFailsAtFirst) {
    // The connection refuses the first listener, and all requests.
    ProvideContext();
    int registrations = 0;
    JavaObject listener;
    const auto isCloudPhone = [](const JavaArguments&) { return JavaValue(true); };
    const auto registerListener = [&](const JavaArguments& arguments) {
        if (++registrations == 1) throw std::runtime_error("not yet");
        listener = arguments.At<JavaObject>(0);
        return JavaValue();
    };
    const auto send = [](const JavaArguments&) -> JavaValue { throw std::runtime_error("no line"); };
    const auto make = [&](const JavaArguments&) {
        return JavaValue(JavaObject("TLGameServ", {{"isCloudPhoneEnvironment", isCloudPhone},
                                                   {"registerActionListenerOnCreate", registerListener},
                                                   {"sendTLGCustomDataToTelvoApp", send}}));
    };
    engine::java::RegisterClass("com.telvo.tlgamesdk.TLGameServ", {{"new", make}});

    // The client registers its listener again until it's accepted. A request that fails throws nothing.
    CloudPhoneManager phone;
    for (int i = 0; i < 3; ++i) phone.Call_Init();
    EXPECT_EQ(registrations, 2);
    ASSERT_TRUE(listener);
    EXPECT_NO_THROW(phone.RequestLoginInfo());

    // The login arrives twice. The callback removes itself the first time, and uses its own data after that.
    // The text is long enough to be on the heap, so that memory checks would notice if the data were gone.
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

TEST_F(SceneHelpers, LoginFromUsersPhoneArrivesAndIsNotLogged) {
    // Functions for tests: "become" says whether the client runs on a cloud phone, "heard" returns the
    // client's requests, and "say" sends it a reply.
    const std::string sdk = "com.telvo.tlgamesdk.TLGameServ";
    ProvideContext();
    outside::ProvideCloudPhone();
    CloudPhoneManager& phone = CloudPhoneManager::Instance();
    int signIns = 0;
    phone.OnGotLoginInfo = [&] { ++signIns; };

    // The client doesn't run on a cloud phone yet, so this request isn't sent.
    phone.RequestLoginInfo();
    phone.Call_Init();
    EXPECT_FALSE(phone.IsCloudEnv);

    // Now it does. The user's phone gets the request and answers it.
    engine::java::CallStatic(sdk, "become", true);
    phone.Call_Init();
    phone.Call_Init();
    phone.RequestLoginInfo();
    EXPECT_THAT(engine::java::CallStatic<Texts>(sdk, "heard"),
                ElementsAre("{'type': 'GET_LOGIN_INFO', 'data': {}}"));
    ASSERT_TRUE(RunFramesUntil([&] { return signIns > 0; }));
    EXPECT_FALSE(LogContains(phone.sessionKavro));

    // Of these replies, the first two are damaged, and the third has a type that the client ignores. The
    // fourth is a login, the last one a picture.
    for (const char* reply :
         {R"({"type":"LOGIN_INFO","data":{"sessionKavro":"s3cret")", R"(["s3cret"])",
          R"({"type":"GET_CAMERA","data":{"sessionKavro":"s3cret"}})",
          R"({"type":"LOGIN_INFO","data":{"sessionKavro":"s3cret"}})",
          R"({"type":"IMAGE_INFO","data":"{\"imageUrl\":\"https://host/a.png?s3cret\"}"})"})
        engine::java::CallStatic(sdk, "say", reply);
    ASSERT_TRUE(RunFramesUntil([&] { return !phone.imageUrl.empty(); }));
    EXPECT_EQ(phone.sessionKavro, "s3cret");
    EXPECT_EQ(phone.imageUrl, "https://host/a.png?s3cret");

    // One sign-in from the request, and one from the fourth reply. So the second Call_Init() hasn't
    // registered a second listener.
    EXPECT_EQ(signIns, 2);
    EXPECT_FALSE(LogContains("s3cret"));
    phone.OnGotLoginInfo = nullptr;
}

// --- The desktop

/// Fixture for file dialogs. The client opens them with the program zenity, in whose place each test installs
/// a shell script.
class FileDialogs : public SceneHelpers {
protected:
    FileDialogs() {
        engine::files::Write(photo, "png");
        setenv("PATH", (folder + "/bin:" + oldPath).c_str(), 1);
    }
    ~FileDialogs() override { setenv("PATH", oldPath.c_str(), 1); }

    void InstallZenity(const std::string& script) {
        engine::files::Write(folder + "/bin/zenity", "#!/bin/sh\n" + script + "\n");
        std::filesystem::permissions(folder + "/bin/zenity", std::filesystem::perms::owner_all);
    }
    /// Opens a dialog for pictures that suggests the file `name`, and waits for the answer. Then either
    /// `existing` or `missing` has the chosen path. It's in `missing` if there is no such file. The path is
    /// empty if the user has cancelled the dialog.
    void SelectPicture(const std::string& name) {
        existing = missing = std::nullopt;
        FolderBrowserHelper::SelectFile([this](const std::string& path) { existing = path; },
                                        [this](const std::string& path) { missing = path; }, name,
                                        FolderBrowserHelper::IMAGEFILTER);
        EXPECT_FALSE(existing || missing);
        EXPECT_TRUE(RunFramesUntil([&] { return existing || missing; }));
    }

    const std::string oldPath = std::getenv("PATH");
    /// A picture whose name would do harm if a shell ran it.
    const std::string photo = folder + "/a photo; rm -r $HOME.png";
    std::optional<std::string> existing, missing;
};

TEST_F(FileDialogs, ChosenPictureIsReportedAsExistingOrMissing) {
    // This script chooses the file name that the client suggests, but only if the filter has the patterns for
    // pictures.
    InstallZenity(R"(for word; do case "$word" in --filename=*) name="${word#--filename=}";; esac; done
case "$*" in *"| *.jpg *.png *.JPG *.PNG") echo "$name";; esac)");
    SelectPicture(photo);
    EXPECT_EQ(existing, photo);
    SelectPicture(folder + "/none.png");
    EXPECT_EQ(missing, folder + "/none.png");
}

TEST_F(FileDialogs, CancelledDialogAndMissingProgramGiveEmptyPath) {
    InstallZenity("exit 1");
    SelectPicture(photo);
    EXPECT_EQ(missing, "");

    setenv("PATH", (folder + "/nothing").c_str(), 1);
    SelectPicture(photo);
    EXPECT_EQ(missing, "");
}

TEST_F(FileDialogs, FolderDialogReturnsChosenFolder) {
    InstallZenity("echo /chosen");
    EXPECT_EQ(FolderBrowserHelper::GetPathFromWindowsExplorer("Where?"), "/chosen");
}

TEST_F(FileDialogs, OneDialogIsOpenAtOnceAndEndsWithTheClient) {
    // This dialog writes its process id to a file and stays open.
    InstallZenity("echo $$ > '" + folder + "/id'; exec sleep 100");
    FolderBrowserHelper::SelectFile(nullptr, nullptr, "", FolderBrowserHelper::ALLFILTER);
    // The shell creates the file before it writes into it, so the file may be empty at first.
    const auto readId = [&] {
        return engine::files::Exists(folder + "/id") ? engine::files::Read(folder + "/id") : "";
    };
    ASSERT_TRUE(RunFramesUntil([&] { return !readId().empty(); }));
    const pid_t dialog = std::stoi(readId());
    const auto isRunning = [&] { return kill(dialog, 0) == 0; };

    // A second dialog counts as cancelled.
    SelectPicture(photo);
    EXPECT_EQ(missing, "");
    EXPECT_TRUE(isRunning());

    // The end of the client destroys all scene objects.
    engine::Scenes::Get().DestroyAll();
    EXPECT_FALSE(isRunning());
}

TEST_F(SceneHelpers, SavedBranchNameIsShortened) {
    for (const auto& [branch, shortName] : {std::pair("master2", "master"),
                                            {"release/1.2", "release"},
                                            {"feature/me/lamp", "lamp"},
                                            {"feature/lamp", "unknown feature"},
                                            {"hotfix/lamp", "unknown branch"}}) {
        BranchNameUtils::SetBranchName(branch);
        std::optional<std::string> loaded;
        BranchNameUtils::GetBranchName([&](const std::string& name) { loaded = name; });
        ASSERT_TRUE(RunFramesUntil([&] { return loaded.has_value(); })) << branch;
        EXPECT_EQ(loaded, shortName);
    }
}

// --- Components in scenes

/// Creates an object with the scripts' window component, which adds the client's own one. Returns the latter.
engine::Ref<Zuzi::QEL::UI::Protocol::BaseUI> CreateWindowWithLayer(UIMode mode, int layer) {
    SceneObject* object = SceneObject::Create("Window");
    object->SetActive(false);
    const auto window = object->AddComponent<VaskBaseUI>();
    window->uiMode = mode;
    window->windowConf.layer = layer;
    object->SetActive(true);
    return object->GetComponent<Zuzi::QEL::UI::Protocol::BaseUI>();
}

TEST_F(SceneHelpers, OnlyWindowsTakeOverTheirSettings) {
    EXPECT_EQ(CreateWindowWithLayer(UIMode::Window, 7)->windowConf.layer, 7);
    EXPECT_EQ(CreateWindowWithLayer(UIMode::Panel, 7)->windowConf.layer, 0);
}

TEST_F(SceneHelpers, SecondWindowComponentUsesTheExistingOneOfTheClient) {
    SceneObject& object = CreateWindowWithLayer(UIMode::Panel, 7)->Owner();
    object.AddComponent<VaskBaseUI>();
    EXPECT_EQ(object.GetComponents<Zuzi::QEL::UI::Protocol::BaseUI>().size(), 1u);
}

TEST_F(SceneHelpers, CurveGoesFromFirstToLastPoint) {
    EXPECT_EQ(::Bezier::N_OrderBezierLerp({}, 0.5f), Vector3());  // no points

    // Positions before the beginning and behind the end count as these.
    const std::vector<Vector3> line{{0, 0, 0}, {100, 0, 0}};
    EXPECT_EQ(::Bezier::N_OrderBezierLerp(line, -1).x, 0);
    EXPECT_EQ(::Bezier::N_OrderBezierLerp(line, 2).x, 100);

    EXPECT_EQ(::Bezier::N_OrderBezierLerp({{0, 0, 0}, {0, 8, 0}, {8, 8, 0}}, 0.5f), Vector3(2, 6, 0));
}

/// Fixture with a carousel of four items and five pictures. Its curve is a straight line from x = 0 to x =
/// 100. The items are spread from 5% to 95% of the curve. Every three seconds, each moves 6.75% towards the
/// beginning.
class CarouselTest : public SceneHelpers {
protected:
    CarouselTest() {
        SceneObject* board = SceneObject::Create("Board");
        for (int i = 0; i < 4; ++i)
            items.push_back(SceneObject::Create("Item", board)->AddComponent<Item>().Get());
        carousel = SceneObject::Create("Carousel")->AddComponent<BezierController>();
        carousel->content = &board->Transform();
        carousel->bezierPointList = {{0, 0, 0}, {100, 0, 0}};
        carousel->spriteList.resize(5);
    }
    float XOf(size_t item) const { return items[item]->Transform().LocalPosition().x; }

    std::vector<Item*> items;
    engine::Ref<BezierController> carousel;
};

TEST_F(CarouselTest, ItemsGlideAndTheFirstComesBackAtTheEnd) {
    app.RunFrame();
    EXPECT_FLOAT_EQ(carousel->space, 0.225f);  // a quarter of the 90%
    EXPECT_EQ(carousel->currentIndex, 3);      // each item has got the next picture
    EXPECT_NEAR(XOf(3), 72.5, 0.01);           // 5 + 3 * 22.5

    // The first step takes item 0 beyond the beginning, by 1.75%. It jumps to the other end, and gets the
    // picture before the last one that was given out.
    RunTenths(31);
    EXPECT_NEAR(items[0]->BezierT(), 0.95 - 0.0175, 1e-4);
    EXPECT_NEAR(XOf(0), 93.25, 0.01);
    EXPECT_EQ(carousel->currentIndex, 2);

    // The others glide for two seconds. After one, they are on their way.
    RunTenths(10);
    EXPECT_GT(XOf(3), 66);
    EXPECT_LT(XOf(3), 72.4);
    RunTenths(12);
    EXPECT_NEAR(XOf(3), 65.75, 0.01);  // 72.5 - 6.75
}

TEST_F(CarouselTest, ItemThatComesBackIsNotPulledAwayByItsOldGlide) {
    // With steps that are shorter than the two seconds of a glide, items always lag behind their position. An
    // old glide would pull an item across the whole curve.
    carousel->waitSeconds = 0.5f;
    float farthest = 0;
    for (int i = 0; i < 300; ++i) {
        RunTenths(1);
        for (size_t item = 0; item < items.size(); ++item)
            farthest = std::max(farthest, std::abs(XOf(item) - 100 * items[item]->BezierT()));
    }
    EXPECT_LT(farthest, 30);

    // A disabled carousel stands still.
    carousel->SetEnabled(false);
    const float before = items[0]->BezierT();
    RunTenths(10);
    EXPECT_EQ(items[0]->BezierT(), before);
}

/// Fixture with a robot that can idle, greet and point. It turns by 90 degrees for some gestures, which takes
/// a second.
class RobotTest : public SceneHelpers {
protected:
    RobotTest() {
        figure.SetActive(false);
        animator = figure.AddComponent<engine::Animator>();
        for (const auto& [name, seconds] : {std::pair{idle, 0.5f}, {greets, 1.5f}, {points, 1.5f}}) {
            engine::ClipData clip;
            clip.length = seconds;
            animator->states.push_back({name, engine::Asset<engine::AnimationClip>::Make(clip), 1, ""});
        }
        robot = figure.AddComponent<nollo_jiqiren_controller>();
        figure.SetActive(true);
    }
    /// Returns the robot's angle, from -180 to 180 degrees.
    float Heading() const {
        return std::remainder(figure.Transform().LocalRotation().EulerAngles().y, 360.0f);
    }

    const std::string idle = "nollo_jiqiren1_daiji", greets = "nollo_jiqiren1_dazhaohu",
                      points = "nollo_jiqiren1_zhishifangxiang";
    SceneObject& figure = *SceneObject::Create("Robot");
    engine::Ref<engine::Animator> animator;
    engine::Ref<nollo_jiqiren_controller> robot;
};

TEST_F(RobotTest, GestureIsIgnoredWhileAnotherOneRuns) {
    RunTenths(1);
    EXPECT_EQ(animator->Current().name, idle);

    // For its greeting, the robot turns to -90 degrees. After half a second, it's half way round.
    robot->Dazhaohu();
    RunTenths(5);
    EXPECT_NEAR(Heading(), -45, 15);

    // It still greets, so it doesn't point.
    robot->Zhishifangxiang();
    RunTenths(5);
    EXPECT_EQ(animator->Current().name, greets);

    // The greeting has ended after 1.5 seconds.
    RunTenths(8);
    EXPECT_EQ(animator->Current().name, idle);
    EXPECT_NEAR(Heading(), -90, 0.1);

    // Idling lasts at least half a second. After that, the robot can point, for which it turns to 0 degrees.
    RunTenths(5);
    robot->Zhishifangxiang();
    RunTenths(12);
    EXPECT_EQ(animator->Current().name, points);
    EXPECT_NEAR(Heading(), 0, 0.1);

    // The robot is hidden while it points. When it's shown again, it idles.
    figure.SetActive(false);
    figure.SetActive(true);
    RunTenths(12);
    EXPECT_EQ(animator->Current().name, idle);
}

TEST_F(SceneHelpers, EnvironmentIsChosenByTheNumberInItsEvent) {
    const auto chooser = SceneObject::Create("Chooser")->AddComponent<ChooseEnvironment>();
    SceneObject& entry = *SceneObject::Create("Entry", &chooser->Owner());
    app.RunFrame();
    std::vector<int> chosen;
    int closed = 0;
    chooser->onChooseEnvironment = [&](int number) { chosen.push_back(number); };
    chooser->onClose = [&] { ++closed; };

    // The function returns false for all events, so that no other listener gets them.
    for (const char* event : {"Env12", "Envy", "Env", "Open", "Close", "3Env"})
        EXPECT_FALSE(chooser->OnUIEventListener(event, entry)) << event;
    EXPECT_THAT(chosen, ElementsAre(12, 3));
    EXPECT_EQ(closed, 1);
}

// --- Tools

// BorderAxis converts positions between two images of different lengths, both from 0 to 1. The middle keeps
// its scale, only the borders are stretched.
TEST_F(SceneHelpers, StretchedBorderIsConvertedThereAndBack) {
    // The borders have 160 of 1600 pixels in the source, and 320 of 1920 in the target.
    const Tools::BorderAxis axis(1600, 1920, 1280);
    EXPECT_NEAR(axis.ToSource(1.0f / 6), 0.1, 1e-5);  // where the middle begins

    // In the middle of a target's border, it's only a quarter of the source's border: the stretching
    // increases towards the edge.
    EXPECT_NEAR(axis.ToSource(1.0f / 12), 0.025, 1e-5);
    EXPECT_NEAR(axis.ToSource(11.0f / 12), 0.975, 1e-5);

    // Also without stretching, and with a shorter target.
    for (const Tools::BorderAxis& each :
         {axis, Tools::BorderAxis(1920, 1920, 1280), Tools::BorderAxis(1921, 1600, 900)}) {
        for (float t = 0; t <= 1; t += 0.05f) EXPECT_NEAR(each.ToTarget(each.ToSource(t)), t, 1e-4);
    }
}

TEST_F(SceneHelpers, ImageThatIsNoWiderThanItsMiddleCannotBeWarped) {
    engine::Texture narrow(100, 50);
    EXPECT_THROW(Tools::WarpBorders(narrow, 200, 100, /*middleWidth=*/100, /*middleHeight=*/40),
                 std::exception);
}

TEST_F(SceneHelpers, StarOfCatalogueGetsItsPlaceAndColour) {
    // One star with magnitude 3, right ascension 90 degrees, declination 0 and colour index 1.
    const std::string catalogue = folder + "/content/Assets/Test_01/SKY/HIPstars/data/HIP_data.txt";
    engine::files::Write(catalogue, "number brightness ascension declination parallax tint\n1 3 90 0 0 1\n");
    const auto sky = SceneObject::Create("Sky")->AddComponent<RenderHIPStars>();
    app.RunFrame();
    ASSERT_EQ(sky->numPoints, 1);
    // The tool also writes the number of stars to this file.
    EXPECT_EQ(engine::files::Read(engine::folders::Persistent() + "/Tools/testdladla.txt"), "1");

    // The sky has the radius 2500 and is tilted by 20 degrees: y = 2500 * sin(20), z = 2500 * cos(20).
    const Vector3 position = sky->mesh->Vertices()[0];
    EXPECT_NEAR(position.x, 0, 0.1);
    EXPECT_NEAR(position.y, 855.05, 0.1);
    EXPECT_NEAR(position.z, 2349.23, 0.1);

    // With magnitude 3, the brightness is 0.6. The colour index 1 makes the star reddish.
    const engine::Colour colour = sky->mesh->Colours()[0];
    EXPECT_NEAR(colour.r, 0.72, 1e-4);
    EXPECT_NEAR(colour.g, 0.42, 1e-4);
    EXPECT_NEAR(colour.b, 0.36, 1e-4);

    // A star with a negative colour index is bluish. This one is as bright as possible.
    const engine::Colour blue = RenderHIPStars::GetStarColor(-1, -0.2f);
    EXPECT_NEAR(blue.g, 1.06, 1e-4);

    // In this catalogue, the magnitude is missing.
    engine::files::Write(catalogue, "header\n1  90 0 0 1\n");
    EXPECT_THROW(sky->CreateMesh(), std::exception);
}

}  // namespace Telvo::VR::Vask
