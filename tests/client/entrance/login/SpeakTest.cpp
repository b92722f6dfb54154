#include "client/entrance/login/tessera/LoginService.h"
#include "client/ui/events/UIEvents.h"
#include "client/voice/chat/Assembly.h"
#include "engine/audio/Microphone.h"
#include "tests/client/entrance/login/LoginTest.h"

namespace Telvo::Zuzi::QEL::Login {
namespace {

/// Fixture with the open login window and a silent microphone. What the server recognises in a recording is
/// set with SetRecognised().
class Speak : public LoginTest {
protected:
    explicit Speak(const std::string& profile = "phone") : LoginTest(profile, LoginServices()) {
        APPFramework::ServiceManager::RegisterServiceByAssembly(AIChat::AIChatServices());
        app->AddStep(engine::FrameMoment::Devices,
                     [this] { engine::Microphone::Update(app->clock.UnscaledFrameTime()); });
        engine::Microphone::SetDevices(
            {engine::MicrophoneFromClip(engine::Asset<engine::AudioClip>::Make("Silence", 100, 1, 16000))});
        Tessera::LoginService::Init();
        Utils::Service()->Login();
        app->RunFrame();
    }
    ~Speak() override {
        Tessera::LoginService::UnInit();
        engine::Microphone::SetDevices({});
    }
    /// Makes the server recognise this text in every recording.
    void SetRecognised(const std::string& text) {
        server.Run([&] {
            server.Route("POST", "/meta/open/api/capability/v1/task/standard/asr/submit",
                         [text](const outside::Request&, outside::Reply reply) {
                             reply.Send(R"({"error_code":"suc0000","data":{"result":")" + text + R"("}})");
                         });
        });
    }
    static bool Listens() { return Window()->Owner().Find("Panel/Tips/Speak")->Active(); }
    /// Presses a microphone button, and waits until the window has stopped listening.
    void Press(SceneObject& button) {
        button.GetComponent<UI::Protocol::UIClickEvent>()->BubbleEvent("speak", button);
        EXPECT_TRUE(Listens());
        EXPECT_TRUE(Until([] { return !Listens(); }));
    }
};

TEST_F(Speak, SpokenDigitsFillTheFieldBesideTheButton) {
    SetRecognised("13800001234");
    Press(*Window()->Owner().Find("Panel/PhoneRow/SpeakPhone"));
    EXPECT_EQ(PhoneField().Text(), "13800001234");
    SetRecognised("0012345");
    Press(*Window()->Owner().Find("Panel/CodeRow/SpeakCode"));
    EXPECT_EQ(CodeField().Text(), "001234");  // a code has six digits

    // If nothing was recognised, the field stays as it is.
    SetRecognised("");
    Press(*Window()->Owner().Find("Panel/CodeRow/SpeakCode"));
    EXPECT_EQ(CodeField().Text(), "001234");
    EXPECT_EQ(AwaitTip(), "Error");
}

TEST_F(Speak, TypingStopsTheRecording) {
    SetRecognised("What others say");
    SceneObject& button = *Window()->Owner().Find("Panel/PhoneRow/SpeakPhone");
    PhoneField().SetText("13");
    button.GetComponent<UI::Protocol::UIClickEvent>()->BubbleEvent("speak", button);

    // Erasing digits doesn't stop it.
    for (const char* rest : {"1", ""}) PhoneField().SetText(rest);
    for (int i = 0; i < 10; ++i) app->RunFrame(0.1);
    EXPECT_TRUE(Listens());

    PhoneField().SetText("1380");
    for (int i = 0; i < 50; ++i) app->RunFrame(0.1);
    EXPECT_FALSE(Listens());
    EXPECT_EQ(PhoneField().Text(), "1380");
}

TEST_F(Speak, SecondRecordingKeepsTheResultOfTheFirst) {
    SetRecognised("13800001234");
    const std::string path = "/meta/open/api/capability/v1/task/standard/asr/submit";
    server.AddFault(path, {.times = 1, .late = std::chrono::milliseconds(300)});
    SceneObject& button = *Window()->Owner().Find("Panel/PhoneRow/SpeakPhone");
    const auto press = [&] {
        button.GetComponent<UI::Protocol::UIClickEvent>()->BubbleEvent("speak", button);
    };

    // Press the button again while the server is still working on the first recording.
    press();
    EXPECT_TRUE(Until([&] { return !server.Requests().empty() && server.Requests().back().path == path; }));
    press();
    // Run very short frames, so that the first response arrives before the second recording ends.
    for (int i = 0; i < 2000 && PhoneField().Text().empty(); ++i) {
        app->RunFrame(0.001);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_EQ(PhoneField().Text(), "13800001234");

    // The result of the second recording replaces it.
    SetRecognised("13900005678");
    EXPECT_TRUE(Until([] { return PhoneField().Text() == "13900005678"; }));
}

class SpeakInAHeadset : public Speak {
protected:
    SpeakInAHeadset() : Speak("headset") {}
};

TEST_F(SpeakInAHeadset, MicrophoneReplacesTheKeysUntilTheUserSwitchesBack) {
    SetRecognised("13800001234");
    SceneObject& keypad = *Window()->Owner().Find("Keypad");
    const auto shown = [&](const char* name) { return keypad.Find(name)->Active(); };
    engine::ui::PointerData pointer;
    PhoneField().GetComponent<engine::ui::PressTrigger>()->onDown.Raise(pointer);

    // Switching to the microphone starts a recording.
    keypad.Find("SwitchASR")->GetComponent<Button>()->Press();
    EXPECT_TRUE(shown("Voice"));
    EXPECT_TRUE(shown("Voice/Listening"));
    EXPECT_FALSE(shown("Voice/Start"));
    EXPECT_FALSE(shown("Keys"));
    EXPECT_TRUE(Until([] { return !Listens(); }));
    EXPECT_EQ(PhoneField().Text(), "13800001234");
    EXPECT_TRUE(shown("Voice/Start"));
    EXPECT_FALSE(shown("Voice/Listening"));

    // The user can start another one.
    PhoneField().SetText("");
    Press(*keypad.Find("Voice/Start"));
    EXPECT_EQ(PhoneField().Text(), "13800001234");

    keypad.Find("SwitchKeyboard")->GetComponent<Button>()->Press();
    EXPECT_TRUE(shown("Keys"));
    EXPECT_FALSE(shown("Voice"));
}

TEST_F(SpeakInAHeadset, SpokenNumberArrivesAfterSwitchingBackToTheKeys) {
    SceneObject& keypad = *Window()->Owner().Find("Keypad");
    const auto press = [&](const char* name) { keypad.Find(name)->GetComponent<Button>()->Press(); };
    engine::ui::PointerData pointer;
    PhoneField().GetComponent<engine::ui::PressTrigger>()->onDown.Raise(pointer);
    for (const std::string said : {"", "13800001234"}) {
        SetRecognised(said);
        press("SwitchASR");
        press("SwitchKeyboard");
        EXPECT_TRUE(Until([] { return !Listens(); }));
        EXPECT_EQ(PhoneField().Text(), said);
        EXPECT_EQ(AwaitTip(), said.empty() ? "Error" : "");

        // The key hides the tip, even if there is nothing to erase.
        press("Keys/Backspace");
        EXPECT_EQ(AwaitTip(), "");
    }
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Login
