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
    // The buttons that start a recording for each field.

    static SceneObject& PhoneMicrophone() { return *Window()->Owner().Find("Panel/PhoneRow/SpeakPhone"); }
    static SceneObject& CodeMicrophone() { return *Window()->Owner().Find("Panel/CodeRow/SpeakCode"); }
    static bool IsListening() { return Window()->Owner().Find("Panel/Tips/Speak")->Active(); }
    static void PressMicrophone(SceneObject& button) {
        button.GetComponent<UI::Protocol::UIClickEvent>()->BubbleEvent("speak", button);
    }
    /// Presses a microphone button, and waits until the recording has ended.
    void RecordWith(SceneObject& button) {
        PressMicrophone(button);
        EXPECT_TRUE(IsListening());
        EXPECT_TRUE(Until([] { return !IsListening(); }));
    }
};

TEST_F(Speak, SpokenDigitsFillTheFieldBesideTheButton) {
    SetRecognised("13800001234");
    RecordWith(PhoneMicrophone());
    EXPECT_EQ(PhoneField().Text(), "13800001234");
    SetRecognised("0012345");
    RecordWith(CodeMicrophone());
    EXPECT_EQ(CodeField().Text(), "001234");  // a code has six digits

    // If nothing is recognised, the field keeps its text.
    SetRecognised("");
    RecordWith(CodeMicrophone());
    EXPECT_EQ(CodeField().Text(), "001234");
    EXPECT_EQ(AwaitTip(), "Error");
}

TEST_F(Speak, TypingStopsTheRecordingButErasingDoesNot) {
    SetRecognised("13800001234");
    PhoneField().SetText("13");
    PressMicrophone(PhoneMicrophone());
    for (const char* rest : {"1", ""}) PhoneField().SetText(rest);
    Run(1);
    EXPECT_TRUE(IsListening());

    // After typing, the spoken number doesn't arrive any more.
    PhoneField().SetText("1380");
    Run(5);
    EXPECT_FALSE(IsListening());
    EXPECT_EQ(PhoneField().Text(), "1380");
}

TEST_F(Speak, SecondRecordingDoesNotCancelTheFirst) {
    SetRecognised("13800001234");
    const std::string path = "/meta/open/api/capability/v1/task/standard/asr/submit";
    server.AddFault(path, {.times = 1, .late = std::chrono::milliseconds(300)});

    // The second recording begins while the server is still working on the first one.
    PressMicrophone(PhoneMicrophone());
    EXPECT_TRUE(Until([&] { return !server.Requests().empty() && server.Requests().back().path == path; }));
    PressMicrophone(PhoneMicrophone());
    // Very short frames let the server respond before the second recording ends.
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
    /// Opens the keypad, which then writes into this field.
    static void SelectPhoneField() {
        engine::ui::PointerData pointer;
        PhoneField().GetComponent<engine::ui::PressTrigger>()->onDown.Raise(pointer);
    }
    static SceneObject& Keypad(const std::string& part) { return *Window()->Owner().Find("Keypad/" + part); }
    static bool Shows(const std::string& part) { return Keypad(part).Active(); }
    static void Press(const std::string& button) { Keypad(button).GetComponent<Button>()->Press(); }
};

TEST_F(SpeakInAHeadset, MicrophoneReplacesTheKeysUntilTheUserSwitchesBack) {
    SetRecognised("13800001234");
    SelectPhoneField();
    Press("SwitchASR");  // to the microphone, which starts a recording
    EXPECT_TRUE(Shows("Voice"));
    EXPECT_TRUE(Shows("Voice/Listening"));
    EXPECT_FALSE(Shows("Voice/Start"));
    EXPECT_FALSE(Shows("Keys"));

    // At its end, the user can start another one.
    EXPECT_TRUE(Until([] { return !IsListening(); }));
    EXPECT_EQ(PhoneField().Text(), "13800001234");
    EXPECT_FALSE(Shows("Voice/Listening"));
    EXPECT_TRUE(Shows("Voice/Start"));
    PhoneField().SetText("");
    RecordWith(Keypad("Voice/Start"));
    EXPECT_EQ(PhoneField().Text(), "13800001234");

    Press("SwitchKeyboard");
    EXPECT_TRUE(Shows("Keys"));
    EXPECT_FALSE(Shows("Voice"));
}

TEST_F(SpeakInAHeadset, SpokenNumberArrivesAfterSwitchingBackToTheKeys) {
    SelectPhoneField();
    const auto recordAndSwitchBack = [this](const std::string& spokenText) {
        SetRecognised(spokenText);
        Press("SwitchASR");  // to the microphone, which starts a recording
        Press("SwitchKeyboard");
        EXPECT_TRUE(Until([] { return !IsListening(); }));
    };
    recordAndSwitchBack("");
    EXPECT_EQ(PhoneField().Text(), "");
    EXPECT_EQ(AwaitTip(), "Error");
    Press("Keys/Backspace");  // hides the tip, although there's nothing to erase
    EXPECT_EQ(AwaitTip(), "");

    recordAndSwitchBack("13800001234");
    EXPECT_EQ(PhoneField().Text(), "13800001234");
    EXPECT_EQ(AwaitTip(), "");
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Login
