#include "client/entrance/login/tessera/LoginService.h"
#include "client/ui/events/UIEvents.h"
#include "client/voice/chat/Assembly.h"
#include "engine/audio/Microphone.h"
#include "tests/client/entrance/login/LoginTest.h"

namespace Telvo::Zuzi::QEL::Login {
namespace {

class Speak : public LoginTest {
protected:
    explicit Speak(const std::string& profile = "phone") : LoginTest(profile, LoginServices()) {
        APPFramework::ServiceManager::RegisterServiceByAssembly(AIChat::AIChatServices());
        app->AddStep(engine::FrameMoment::Devices,
                     [this] { engine::Microphone::Step(app->clock.UnscaledFrameTime()); });
        engine::Microphone::SetDevices(
            {engine::MicrophoneFromClip(engine::Asset<engine::AudioClip>::Make("Silence", 100, 1, 16000))});
        Tessera::LoginService::Init();
        Utils::Service()->Login();
        app->Step();
    }
    ~Speak() override {
        Tessera::LoginService::UnInit();
        engine::Microphone::SetDevices({});
    }
    /// What the server has understood, whatever is said.
    void Understood(const std::string& text) {
        server.Run([&] {
            server.Route("POST", "/meta/open/api/capability/v1/task/standard/asr/submit",
                         [text](const outside::Request&, outside::Reply reply) {
                             reply.Send(R"({"error_code":"suc0000","data":{"result":")" + text + R"("}})");
                         });
        });
    }
    static bool Listens() { return Window()->Owner().Find("Panel/Tips/Speak")->Active(); }
    /// Presses a button, and waits until the window no longer listens.
    void Press(SceneObject& button) {
        button.GetComponent<UI::Protocol::UIClickEvent>()->BubbleEvent("speak", button);
        EXPECT_TRUE(Listens());
        EXPECT_TRUE(Until([] { return !Listens(); }));
    }
};

TEST_F(Speak, AFieldIsFilledByTheButtonBesideIt) {
    Understood("13800001234");
    Press(*Window()->Owner().Find("Panel/PhoneRow/SpeakPhone"));
    EXPECT_EQ(Phone().Text(), "13800001234");
    Understood("0012345");
    Press(*Window()->Owner().Find("Panel/CodeRow/SpeakCode"));
    EXPECT_EQ(Code().Text(), "001234") << "a code has six digits";
    Understood("");
    Press(*Window()->Owner().Find("Panel/CodeRow/SpeakCode"));
    EXPECT_EQ(Code().Text(), "001234");
    EXPECT_EQ(Tip(), "Error");
}

class SpeakInAHeadset : public Speak {
protected:
    SpeakInAHeadset() : Speak("headset") {}
};

TEST_F(SpeakInAHeadset, TheKeypadMakesRoomForTheMicrophone) {
    Understood("13800001234");
    SceneObject& keypad = *Window()->Owner().Find("Keypad");
    const auto shown = [&](const char* name) { return keypad.Find(name)->Active(); };
    engine::ui::PointerData pointer;
    Phone().GetComponent<engine::ui::PressTrigger>()->onDown.Raise(pointer);
    keypad.Find("SwitchASR")->GetComponent<Button>()->Press();
    EXPECT_TRUE(shown("Voice") && shown("Voice/Listening") && !shown("Voice/Start") && !shown("Keys"));
    EXPECT_TRUE(Until([] { return !Listens(); }));
    EXPECT_EQ(Phone().Text(), "13800001234");
    EXPECT_TRUE(shown("Voice/Start") && !shown("Voice/Listening"));
    Phone().SetText("");
    Press(*keypad.Find("Voice/Start"));
    EXPECT_EQ(Phone().Text(), "13800001234");
    keypad.Find("SwitchKeyboard")->GetComponent<Button>()->Press();
    EXPECT_TRUE(shown("Keys") && !shown("Voice"));
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Login
