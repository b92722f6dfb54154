#include <signal.h>

#include <cmath>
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
    /// Runs ten frames per second.
    void Run(double seconds) {
        for (long frames = std::lround(seconds * 10); frames > 0; --frames) app.RunFrame(0.1);
    }
    bool LogContains(const std::string& text) const {
        return std::ranges::any_of(log,
                                   [&](const std::string& line) { return line.find(text) != line.npos; });
    }

    const std::string folder = testing::TempDir() + "/scene-helpers";
};

using Texts = std::vector<std::string>;

// --- The host: on some devices, the client runs inside another application

/// Fixture with a stand-in for the host, and the component with which the client talks to it.
class HostTest : public SceneHelpers {
protected:
    using Topic = Zuzi::QEL::MetaCore::Message::Type;

    HostTest() {
        outside::ProvideHost();
        m_earlierMessages = AllMessagesAtHost().size();
        engine::MessageBus::Get().Subscribe(
            Topic::InternalCoreEvent,
            [this](const auto& event) {
                eventTypes.push_back(event->type);
                messagesAtClient.push_back(*event->data.template Get<std::string>());
            },
            /*immediate=*/true);
        app.RunFrame();
    }
    void SendToHost(const std::string& message) {
        engine::MessageBus::Get().Post(Topic::PostMsgToFlutter, message);
        app.RunFrame();
    }
    void SendToClient(const std::string& message) {
        engine::java::CallStatic(HostClass, "say", "NativeAPI", message);
        app.RunFrame();
    }
    Texts MessagesAtHost() const {
        const Texts all = AllMessagesAtHost();
        return {all.begin() + static_cast<std::ptrdiff_t>(m_earlierMessages), all.end()};
    }

    /// The events with which the client reports the host's messages: their types and the messages.
    Texts eventTypes, messagesAtClient;
    const engine::Ref<FlutterOrbix::NativeAPI> connection =
        SceneObject::Create("NativeAPI")->AddComponent<FlutterOrbix::NativeAPI>();

private:
    /// The stand-in's class. It has two functions for tests: "heard" returns the client's messages, "say"
    /// sends one to the client.
    static constexpr const char* HostClass = "com.telvo.velmar.flutter.orbix.VMOrbixHelper";
    /// The stand-in also remembers the messages of earlier tests.
    static Texts AllMessagesAtHost() { return engine::java::CallStatic<Texts>(HostClass, "heard"); }
    size_t m_earlierMessages;
};

TEST_F(HostTest, ClientAndHostExchangeMessagesWithoutLoggingThem) {
    const std::string userId = R"({"mtd":"onUserId","args":{"userId":"123"}})";
    SendToHost(userId);  // the host answers this message with a ping
    EXPECT_THAT(MessagesAtHost(), ElementsAre(userId));
    SendToClient("one");
    SendToClient("two");
    EXPECT_THAT(eventTypes, ElementsAre("MsgFromFlutter", "MsgFromFlutter", "MsgFromFlutter"));
    EXPECT_THAT(messagesAtClient, ElementsAre(R"({"mtd":"ping"})", "one", "two"));
    EXPECT_EQ(engine::Preferences::Get().GetText("PostMsgToOrbix"), "two");  // saves the last message
    for (const char* content : {"123", "ping", "two"}) EXPECT_FALSE(LogContains(content)) << content;

    // Without the component, the host gets no more messages.
    connection->Owner().Destroy();
    SendToHost("hello");
    EXPECT_THAT(MessagesAtHost(), ElementsAre(userId));
}

TEST_F(HostTest, MessageOfHostArrivesEvenIfItCannotBeSaved) {
    SendToClient("saved");
    // Put a folder in the place of the file.
    const std::string preferences = engine::folders::Private() + "/preferences.json";
    std::filesystem::remove(preferences);
    std::filesystem::create_directories(preferences + "/folder");
    SendToClient("not saved");
    EXPECT_THAT(messagesAtClient, ElementsAre("saved", "not saved"));
}

// --- The cloud phone: a client that runs on a server, and gets the login from the user's own phone

/// Provides the Java context that the client passes to the connection with the user's phone.
void ProvideContext() {
    engine::java::RegisterClass(
        "com.telvo.ostrel.Player",
        {{"currentActivity", [](const JavaArguments&) {
              const auto context = [](const JavaArguments&) { return JavaValue(JavaObject("Context", {})); };
              return JavaValue(JavaObject("Activity", {{"getApplicationContext", context}}));
          }}});
}

/// Java class that connects the client with the user's phone.
constexpr const char* PhoneConnection = "com.telvo.tlgamesdk.TLGameServ";

/// Fixture with a fake connection to the user's phone. At first, it accepts the client's listener, and passes
/// on all requests.
class CloudPhoneTest : public SceneHelpers {
protected:
    CloudPhoneTest() {
        ProvideContext();
        const auto isCloudPhone = [this](const JavaArguments&) { return JavaValue(isClientInCloud); };
        const auto registerListener = [this](const JavaArguments& arguments) {
            ++registrations;
            if (registrations <= refusedRegistrations) throw std::runtime_error("not yet");
            listener = arguments.At<JavaObject>(0);
            return JavaValue();
        };
        const auto sendRequest = [this](const JavaArguments& arguments) {
            if (isConnectionLost) throw std::runtime_error("no connection");
            requests.push_back(arguments.At<std::string>(0));
            return JavaValue();
        };
        const auto connect = [=](const JavaArguments&) {
            return JavaValue(
                JavaObject(PhoneConnection, {{"isCloudPhoneEnvironment", isCloudPhone},
                                             {"registerActionListenerOnCreate", registerListener},
                                             {"sendTLGCustomDataToTelvoApp", sendRequest}}));
        };
        engine::java::RegisterClass(PhoneConnection, {{"new", connect}});
        client.OnGotLoginInfo = [this] { ++logins; };
    }
    /// Sends a reply from the user's phone to the client.
    void Reply(const std::string& text) {
        listener.Call("onGetOpJsonFromTelvoApp", text);
        app.RunFrame();
    }
    void ReplyWithLogin() { Reply(R"({"type":"LOGIN_INFO","data":{"sessionKavro":"s3cret"}})"); }

    bool isClientInCloud = true, isConnectionLost = false;
    int refusedRegistrations = 0, registrations = 0;
    JavaObject listener;
    Texts requests;
    CloudPhoneManager client;
    /// Number of logins that the client has received.
    int logins = 0;
};

TEST_F(CloudPhoneTest, ListenerIsRegisteredInTheCloudUntilItIsAccepted) {
    isClientInCloud = false;
    client.Call_Init();
    EXPECT_FALSE(client.IsCloudEnv);
    EXPECT_EQ(registrations, 0);

    isClientInCloud = true;
    refusedRegistrations = 1;
    for (int i = 0; i < 3; ++i) client.Call_Init();
    EXPECT_EQ(registrations, 2);
    EXPECT_TRUE(listener);
}

TEST_F(CloudPhoneTest, LoginIsRequestedOnlyAfterInit) {
    client.RequestLoginInfo();
    EXPECT_THAT(requests, testing::IsEmpty());
    client.Call_Init();
    client.RequestLoginInfo();
    EXPECT_THAT(requests, ElementsAre("{'type': 'GET_LOGIN_INFO', 'data': {}}"));

    isConnectionLost = true;
    EXPECT_NO_THROW(client.RequestLoginInfo());
}

TEST_F(CloudPhoneTest, LoginAndPictureArriveAndAreNotLogged) {
    client.Call_Init();
    const std::string damaged = R"({"type":"LOGIN_INFO","data":{"sessionKavro":"s3cret")",
                      noObject = R"(["s3cret"])",
                      otherType = R"({"type":"GET_CAMERA","data":{"sessionKavro":"s3cret"}})";
    for (const std::string& reply : {damaged, noObject, otherType}) Reply(reply);
    EXPECT_EQ(logins, 0);
    EXPECT_EQ(client.sessionKavro, "");

    ReplyWithLogin();
    EXPECT_EQ(logins, 1);
    EXPECT_EQ(client.sessionKavro, "s3cret");
    Reply(R"({"type":"IMAGE_INFO","data":"{\"imageUrl\":\"https://host/a.png?s3cret\"}"})");
    EXPECT_EQ(client.imageUrl, "https://host/a.png?s3cret");
    EXPECT_FALSE(LogContains("s3cret"));
}

TEST_F(CloudPhoneTest, CallbackCanRemoveItselfWhileItRuns) {
    client.Call_Init();
    Texts received;
    // The callback still uses its text after it has removed itself. Memory checks notice if that was freed.
    client.OnGotLoginInfo = [this, &received, text = std::string(100, 'x')] {
        client.OnGotLoginInfo = nullptr;
        received.push_back(text);
    };
    ReplyWithLogin();
    ReplyWithLogin();
    EXPECT_THAT(received, ElementsAre(std::string(100, 'x')));
}

TEST_F(SceneHelpers, LoginArrivesFromStandInForUsersPhone) {
    ProvideContext();
    outside::ProvideCloudPhone();
    engine::java::CallStatic(PhoneConnection, "become", /*isClientInCloud=*/true);
    CloudPhoneManager& client = CloudPhoneManager::Instance();
    int logins = 0;
    client.OnGotLoginInfo = [&] { ++logins; };

    client.Call_Init();
    client.RequestLoginInfo();
    ASSERT_TRUE(RunFramesUntil([&] { return logins > 0; }));
    EXPECT_FALSE(LogContains(client.sessionKavro));
    client.OnGotLoginInfo = nullptr;
}

// --- The desktop

/// Fixture for file dialogs. The client opens them with the program zenity, in whose place each test installs
/// a shell script. What the script writes is the chosen path.
class FileDialogs : public SceneHelpers {
protected:
    FileDialogs() { setenv("PATH", (folder + "/bin:" + oldPath).c_str(), 1); }
    ~FileDialogs() override { setenv("PATH", oldPath.c_str(), 1); }

    void InstallDialog(const std::string& script) {
        engine::files::Write(folder + "/bin/zenity", "#!/bin/sh\n" + script + "\n");
        std::filesystem::permissions(folder + "/bin/zenity", std::filesystem::perms::owner_all);
    }
    struct Choice {
        bool exists;
        std::string path;
    };
    /// Opens a dialog for pictures, and waits until the user has chosen one or cancelled the dialog.
    Choice SelectPicture(const std::string& suggestion) {
        m_choice = std::nullopt;
        FolderBrowserHelper::SelectFile(
            [this](const std::string& path) { m_choice = Choice{.exists = true, .path = path}; },
            [this](const std::string& path) { m_choice = Choice{.exists = false, .path = path}; }, suggestion,
            FolderBrowserHelper::IMAGEFILTER);
        EXPECT_FALSE(m_choice);
        EXPECT_TRUE(RunFramesUntil([&] { return m_choice.has_value(); }));
        return m_choice.value_or(Choice{.exists = false, .path = "no choice"});
    }

    const std::string oldPath = std::getenv("PATH");

private:
    std::optional<Choice> m_choice;
};

TEST_F(FileDialogs, ChosenPictureIsReportedAsExistingOrMissing) {
    // This dialog chooses the file name that the client suggests, but only if the client asks for pictures.
    InstallDialog(R"(for word; do case "$word" in --filename=*) name="${word#--filename=}";; esac; done
case "$*" in *"| *.jpg *.png *.JPG *.PNG") echo "$name";; esac)");
    const std::string photo = folder + "/a photo; rm -r $HOME.png";  // no shell may run this name
    engine::files::Write(photo, "png");
    const Choice existing = SelectPicture(photo);
    EXPECT_EQ(existing.path, photo);
    EXPECT_TRUE(existing.exists);
    const Choice missing = SelectPicture(folder + "/missing.png");
    EXPECT_EQ(missing.path, folder + "/missing.png");
    EXPECT_FALSE(missing.exists);
}

TEST_F(FileDialogs, CancelledDialogAndMissingProgramGiveEmptyPath) {
    InstallDialog("exit 1");
    const Choice cancelled = SelectPicture("photo.png");
    EXPECT_EQ(cancelled.path, "");
    EXPECT_FALSE(cancelled.exists);

    setenv("PATH", (folder + "/empty").c_str(), 1);
    const Choice noProgram = SelectPicture("photo.png");
    EXPECT_EQ(noProgram.path, "");
    EXPECT_FALSE(noProgram.exists);
}

TEST_F(FileDialogs, OneDialogIsOpenAtOnceAndEndsWithTheClient) {
    InstallDialog("echo $$ > '" + folder + "/id'; exec sleep 100");
    FolderBrowserHelper::SelectFile(nullptr, nullptr, "", FolderBrowserHelper::ALLFILTER);
    // The shell creates the file before it writes into it, so the file may be empty at first.
    const auto readId = [&] {
        return engine::files::Exists(folder + "/id") ? engine::files::Read(folder + "/id") : "";
    };
    ASSERT_TRUE(RunFramesUntil([&] { return !readId().empty(); }));
    const pid_t dialog = std::stoi(readId());
    const auto isRunning = [&] { return kill(dialog, 0) == 0; };

    EXPECT_EQ(SelectPicture("photo.png").path, "");  // a second dialog counts as cancelled
    EXPECT_TRUE(isRunning());
    engine::Scenes::Get().DestroyAll();  // happens when the client ends
    EXPECT_FALSE(isRunning());
}

TEST_F(FileDialogs, FolderDialogReturnsChosenFolder) {
    InstallDialog("echo /chosen");
    EXPECT_EQ(FolderBrowserHelper::GetPathFromWindowsExplorer("Choose a folder"), "/chosen");
}

TEST_F(SceneHelpers, BranchNameIsSavedInShortForm) {
    for (const auto& [branch, shortName] : {std::pair("master2", "master"),
                                            {"release/1.2", "release"},
                                            {"feature/Ann/lamp", "lamp"},
                                            {"feature/lamp", "unknown feature"},
                                            {"hotfix/lamp", "unknown branch"}}) {
        BranchNameUtils::SetBranchName(branch);
        std::optional<std::string> saved;
        BranchNameUtils::GetBranchName([&](const std::string& name) { saved = name; });
        ASSERT_TRUE(RunFramesUntil([&] { return saved.has_value(); })) << branch;
        EXPECT_EQ(saved, shortName);
    }
}

// --- Windows

/// Creates an object with the scripts' component for windows, VaskBaseUI. Returns the client's own component,
/// which the first one adds.
engine::Ref<Zuzi::QEL::UI::Protocol::BaseUI> CreateView(UIMode mode, int layer) {
    SceneObject* object = SceneObject::Create("View");
    object->SetActive(false);
    const auto view = object->AddComponent<VaskBaseUI>();
    view->uiMode = mode;
    view->windowConf.layer = layer;
    object->SetActive(true);
    return object->GetComponent<Zuzi::QEL::UI::Protocol::BaseUI>();
}

TEST_F(SceneHelpers, OnlyWindowsHaveALayer) {
    EXPECT_EQ(CreateView(UIMode::Window, /*layer=*/7)->windowConf.layer, 7);
    EXPECT_EQ(CreateView(UIMode::Panel, /*layer=*/7)->windowConf.layer, 0);
}

TEST_F(SceneHelpers, SecondVaskBaseUIAddsNoSecondBaseUI) {
    SceneObject* object = SceneObject::Create("Window");
    object->AddComponent<VaskBaseUI>();
    object->AddComponent<VaskBaseUI>();
    EXPECT_EQ(object->GetComponents<Zuzi::QEL::UI::Protocol::BaseUI>().size(), 1u);
}

// --- The carousel

TEST_F(SceneHelpers, CurveGoesFromFirstToLastPoint) {
    const std::vector<Vector3> line{{0, 0, 0}, {100, 0, 0}};
    EXPECT_EQ(::Bezier::N_OrderBezierLerp(line, 0).x, 0);
    EXPECT_EQ(::Bezier::N_OrderBezierLerp(line, 1).x, 100);

    const float beforeBeginning = -1, behindEnd = 2;
    EXPECT_EQ(::Bezier::N_OrderBezierLerp(line, beforeBeginning).x, 0);
    EXPECT_EQ(::Bezier::N_OrderBezierLerp(line, behindEnd).x, 100);

    // A point in the middle attracts the curve. Without points, the curve is at zero.
    EXPECT_EQ(::Bezier::N_OrderBezierLerp({{0, 0, 0}, {0, 8, 0}, {8, 8, 0}}, 0.5f), Vector3(2, 6, 0));
    EXPECT_EQ(::Bezier::N_OrderBezierLerp({}, 0.5f), Vector3());
}

/// Fixture with a carousel of four items and five pictures. Its curve is a straight line from x = 0 to x =
/// 100. The items start at 5, 27.5, 50 and 72.5. Every three seconds, each moves by 6.75 towards 0.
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
    static float XOf(const Item& item) { return item.Transform().LocalPosition().x; }

    std::vector<Item*> items;
    engine::Ref<BezierController> carousel;
};

TEST_F(CarouselTest, ItemsGlideAndTheFirstJumpsToTheEnd) {
    const Item &first = *items[0], &last = *items[3];
    app.RunFrame();
    EXPECT_FLOAT_EQ(carousel->space, 0.225f);
    EXPECT_NEAR(XOf(last), 72.5, 0.01);
    EXPECT_EQ(carousel->currentIndex, 3);  // the four items have the pictures 0 to 3

    // The first step begins after three seconds. It would lead the first item from 5 to -1.75.
    Run(3.1);
    EXPECT_NEAR(XOf(first), 95 - 1.75, 0.01);
    EXPECT_NEAR(first.BezierT(), 0.95 - 0.0175, 1e-4);
    EXPECT_EQ(carousel->currentIndex, 2);  // the item has got the picture before picture 3

    // The other items glide for two seconds.
    Run(1);
    EXPECT_GT(XOf(last), 66);
    EXPECT_LT(XOf(last), 72.4);
    Run(1.2);
    EXPECT_NEAR(XOf(last), 65.75, 0.01);
}

TEST_F(CarouselTest, ItemNeverGlidesAcrossTheWholeCurve) {
    // With such short steps, an item still glides when it jumps to the end. The glide must stop then.
    carousel->waitSeconds = 0.5f;
    float longestWay = 0;
    for (int i = 0; i < 300; ++i) {
        Run(0.1);
        for (const Item* item : items) {
            const float target = 100 * item->BezierT();
            longestWay = std::max(longestWay, std::abs(XOf(*item) - target));
        }
    }
    EXPECT_LT(longestWay, 30);
}

TEST_F(CarouselTest, DisabledCarouselStandsStill) {
    Run(4);
    carousel->SetEnabled(false);
    const float position = items[0]->BezierT();
    Run(4);
    EXPECT_EQ(items[0]->BezierT(), position);
}

// --- The robot

/// Fixture with a robot that can idle, greet and point. The greeting and the pointing take 1.5 seconds.
class RobotTest : public SceneHelpers {
protected:
    RobotTest() {
        figure.SetActive(false);
        animator = figure.AddComponent<engine::Animator>();
        for (const auto& [name, seconds] : {std::pair{Idles, 0.5f}, {Greets, 1.5f}, {Points, 1.5f}}) {
            engine::ClipData clip;
            clip.length = seconds;
            animator->states.push_back({name, engine::Asset<engine::AnimationClip>::Make(clip), 1, ""});
        }
        robot = figure.AddComponent<nollo_jiqiren_controller>();
        figure.SetActive(true);
        Run(0.1);
    }
    void Greet() { robot->Dazhaohu(); }
    void Point() { robot->Zhishifangxiang(); }
    /// Returns what the robot does: `Idles`, `Greets` or `Points`.
    std::string Animation() const { return animator->Current().name; }
    /// Returns the robot's angle, from -180 to 180 degrees.
    float Heading() const {
        return std::remainder(figure.Transform().LocalRotation().EulerAngles().y, 360.0f);
    }

    static constexpr const char *Idles = "nollo_jiqiren1_daiji", *Greets = "nollo_jiqiren1_dazhaohu",
                                *Points = "nollo_jiqiren1_zhishifangxiang";
    SceneObject& figure = *SceneObject::Create("Robot");
    engine::Ref<engine::Animator> animator;
    engine::Ref<nollo_jiqiren_controller> robot;
};

TEST_F(RobotTest, RobotIgnoresOtherGesturesWhileItGreets) {
    EXPECT_EQ(Animation(), Idles);
    // For its greeting, the robot turns to -90 degrees within a second.
    Greet();
    Run(0.5);
    EXPECT_NEAR(Heading(), -45, 15);
    Point();
    Run(0.5);
    EXPECT_EQ(Animation(), Greets);
    Run(0.8);
    EXPECT_EQ(Animation(), Idles);
    EXPECT_NEAR(Heading(), -90, 0.1);
}

TEST_F(RobotTest, RobotTurnsBackToPointAndIdlesWhenItIsShownAgain) {
    Greet();
    Run(2.3);  // the greeting, and half a second of idling
    Point();
    Run(1.2);
    EXPECT_EQ(Animation(), Points);
    EXPECT_NEAR(Heading(), 0, 0.1);

    figure.SetActive(false);
    figure.SetActive(true);
    Run(1.2);
    EXPECT_EQ(Animation(), Idles);
}

// --- The panel with environments

TEST_F(SceneHelpers, EnvironmentIsChosenByTheNumberInItsEvent) {
    const auto panel = SceneObject::Create("Panel")->AddComponent<ChooseEnvironment>();
    SceneObject& button = *SceneObject::Create("Button");
    app.RunFrame();
    std::vector<int> chosen;
    int closed = 0;
    panel->onChooseEnvironment = [&](int number) { chosen.push_back(number); };
    panel->onClose = [&] { ++closed; };

    // The function returns false, so that no other listener gets the event.
    for (const char* event : {"Env12", "Envy", "Env", "Open", "Close", "3Env"})
        EXPECT_FALSE(panel->OnUIEventListener(event, button)) << event;
    EXPECT_THAT(chosen, ElementsAre(12, 3));
    EXPECT_EQ(closed, 1);
}

// --- Images with stretched borders, whose middle keeps its scale

TEST(BorderAxis, StretchingIncreasesTowardsTheEdge) {
    // Each border has 160 pixels in the source, and 320 in the target.
    const Tools::BorderAxis axis(/*source=*/1600, /*target=*/1920, /*middle=*/1280);
    const auto toSourcePixel = [&](float targetPixel) { return 1600 * axis.ToSource(targetPixel / 1920); };
    EXPECT_NEAR(toSourcePixel(160), 40, 0.01);
    EXPECT_NEAR(toSourcePixel(320), 160, 0.01);
    EXPECT_NEAR(toSourcePixel(1920 - 160), 1600 - 40, 0.01);
}

TEST(BorderAxis, PositionsAreConvertedThereAndBack) {
    const Tools::BorderAxis longer(/*source=*/1600, /*target=*/1920, /*middle=*/1280),
        equal(1920, 1920, 1280), shorter(1921, 1600, 900);
    for (const Tools::BorderAxis& axis : {longer, equal, shorter}) {
        for (float t = 0; t <= 1; t += 0.05f) EXPECT_NEAR(axis.ToTarget(axis.ToSource(t)), t, 1e-4);
    }
}

TEST_F(SceneHelpers, ImageMustBeWiderThanItsMiddle) {
    const engine::Texture image(/*width=*/100, /*height=*/50);
    EXPECT_THROW(Tools::WarpBorders(image, 200, 100, /*middleWidth=*/100, /*middleHeight=*/40),
                 std::exception);
}

// --- The stars

/// Fixture for the sky, which shows the stars of a catalogue.
class StarsTest : public SceneHelpers {
protected:
    /// Writes a catalogue with one star. Its columns are the number, the magnitude, the right ascension and
    /// the declination in degrees, an unused value and the colour index.
    void WriteCatalogue(const std::string& star) {
        engine::files::Write(folder + "/content/Assets/Test_01/SKY/HIPstars/data/HIP_data.txt",
                             "titles of the columns\n" + star + "\n");
    }
    engine::Ref<RenderHIPStars> sky = SceneObject::Create("Sky")->AddComponent<RenderHIPStars>();
};

TEST_F(StarsTest, StarOfCatalogueGetsItsPlaceAndColour) {
    WriteCatalogue("1 3 90 0 0 1");
    app.RunFrame();
    EXPECT_EQ(sky->numPoints, 1);
    // The number of stars is also written to this file.
    EXPECT_EQ(engine::files::Read(engine::folders::Persistent() + "/Tools/testdladla.txt"), "1");

    // The sky is tilted by 20 degrees. Without the tilt, this star would be at (0, 0, 2500).
    const Vector3 position = sky->mesh->Vertices()[0];
    EXPECT_NEAR(position.x, 0, 0.1);
    EXPECT_NEAR(position.y, 855.05, 0.1);   // 2500 * sin(20 degrees)
    EXPECT_NEAR(position.z, 2349.23, 0.1);  // 2500 * cos(20 degrees)

    // A positive colour index makes the star reddish, a negative one bluish.
    const engine::Colour colour = sky->mesh->Colours()[0];
    EXPECT_NEAR(colour.r, 0.72, 1e-4);
    EXPECT_NEAR(colour.g, 0.42, 1e-4);
    EXPECT_NEAR(colour.b, 0.36, 1e-4);
    const engine::Colour blue = RenderHIPStars::GetStarColor(/*magnitude=*/-1, /*colourIndex=*/-0.2f);
    EXPECT_NEAR(blue.g, 1.06, 1e-4);
    EXPECT_GT(blue.b, blue.r);
}

TEST_F(StarsTest, CatalogueWithoutMagnitudeIsRefused) {
    WriteCatalogue("1  90 0 0 1");
    EXPECT_THROW(sky->CreateMesh(), std::exception);
}

}  // namespace Telvo::VR::Vask
