#pragma once

#include <thread>

#include "client/backend/Assembly.h"
#include "client/backend/IEnvironmentManager.h"
#include "client/backend/IRestApiManager.h"
#include "client/core/Message.h"
#include "client/entrance/login/Assembly.h"
#include "client/entrance/login/Utils.h"
#include "client/entrance/login/windows/Login.h"
#include "client/entrance/windows/Assembly.h"
#include "client/entrance/windows/VaskUI.h"
#include "client/framework/App.h"
#include "client/framework/Loom.h"
#include "outside/server/ClientFiles.h"
#include "outside/server/LocalServer.h"
#include "outside/server/routes/Routes.h"
#include "tests/client/ui/UiTest.h"
#include "tests/engine/media/web/FakeBrowser.h"

namespace Telvo::Zuzi::QEL::Login {

using engine::Ref;
using engine::SceneObject;
using engine::ui::Button;
using engine::ui::InputField;
using Lines = std::vector<std::string>;

/// Fixture with a login service, a local server, and the entry windows, which open before the user enters the
/// first space.
class LoginTest : public UI::UiTest {
protected:
    LoginTest(const std::string& profile, const APPFramework::Assembly& provider,
              const outside::ServerOptions& options = {})
        : UiTest(profile), server(options) {
        m_sink = engine::Logger::Shared().SetSink(
            [this](engine::Severity, std::string_view line) { m_log += std::string(line) + "\n"; });
        // Begin at the real time, because the signatures of requests contain it.
        app->clock.SetManual(std::time(nullptr) * 1000);
        engine::web::Start(*app);
        Vask::Internal::UI::RegisterEntryWindows();
        RegisterLoginWindows();
        engine::Settings& settings = engine::Settings::Get();
        OpenEntryRoot();
        VR::Loom::Current();

        using APPFramework::ServiceManager;
        ServiceManager::RegisterServiceByAssembly(RestApi::BackendServices());
        ServiceManager::RegisterServiceByAssembly(provider);
        AddRoutes(server);
        server.Start();
        using RestApi::Protocol::RestApiManager;
        RestApiManager::SetAppId(server.Options().accessKey);
        RestApiManager::SetAppSecretId(server.Options().secretKey);
        outside::WriteClientFiles(settings.data + "/site/config", server.Options());
        ReadEnvironment();
        Center().AddLisnter({this, &LoginTest::Hear});
    }
    ~LoginTest() override {
        for (const std::string& secret : secrets) EXPECT_EQ(m_log.find(secret), std::string::npos) << secret;
        engine::Logger::Shared().SetSink(m_sink);
        engine::Scenes::Get().DestroyAll();
        APPFramework::ServiceManager::ClearService();
    }

    /// Reads the servers' addresses from the folder "site" in the data folder.
    void ReadEnvironment() {
        engine::Settings& settings = engine::Settings::Get();
        const std::string content = std::exchange(settings.content, settings.data + "/site");
        using namespace Environment::Protocol;
        const auto environments = APPFramework::ServiceManager::Get<IEnvironmentManager>();
        environments->SetEnvironment(ONLINE_ENVIRONMENT);
        const auto reading =
            APPFramework::Utility::App::Instance()->StartTask(environments->InitLocalConfig());
        Until([&] { return !reading.Running(); });
        settings.content = content;
    }

    static EventCenter& Center() { return Utils::Service()->EventCenter(); }
    void Hear(EventType type, const engine::Payload& payload) {
        heard.push_back(engine::EnumName(type));
        if (const auto error = payload.GetShared<MetaCore::Message::SMSErrorInfo>())
            heard.back() += " " + engine::ToText(error->resultCode);
        lastPayload = payload;
    }
    /// Runs frames until `done` returns true, with pauses that give the server and the device's threads time
    /// to work. Returns false after about five seconds.
    bool Until(const std::function<bool()>& done) {
        for (int i = 0; i < 5000 && !done(); ++i) {
            app->RunFrame();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return done();
    }
    /// Waits for one of these login events. Returns all events since the last call, in order. An OnSMSError
    /// comes with its code.
    Lines TakeEventsUntil(const Lines& events) {
        const auto isOneOf = [&](const std::string& line) {
            const std::string event = line.substr(0, line.find(' '));
            return std::ranges::find(events, event) != events.end();
        };
        Until([&] { return std::ranges::any_of(heard, isOneOf); });
        return std::exchange(heard, {});
    }
    Lines TakeEventsUntil(const std::string& event) { return TakeEventsUntil(Lines{event}); }
    /// Does the same, until a login has succeeded or failed.
    Lines TakeEventsUntilLoginEnds() { return TakeEventsUntil(Lines{"OnLoginSucceed", "OnLoginFail"}); }

    static SceneObject& Windows() { return Vask::Internal::UI::VaskUI::Instance()->MobileTrans->Owner(); }
    /// Returns the login window; null if it's hidden or closed.
    static engine::Maybe<LoginWindow> Window() { return Windows().GetComponentBelow<LoginWindow>(); }
    template <typename T>
    static T& Get(const std::string& path) {
        return *Window()->Owner().Find("Panel/" + path)->GetComponent<T>();
    }
    static InputField& PhoneField() { return Get<InputField>("PhoneRow/Phone"); }
    static InputField& CodeField() { return Get<InputField>("CodeRow/Code"); }
    static Button& GetCodeButton() { return Get<Button>("CodeRow/GetCode"); }
    static Button& LogInButton() { return Get<Button>("Buttons/TwoButtons/Right/Login"); }
    static Button& VisitorButton() { return Get<Button>("Buttons/TwoButtons/Left/Visitor"); }
    static std::string TextOf(const std::string& path) {
        return Window()
            ->Owner()
            .Find("Panel/" + path)
            ->GetComponentBelow<engine::ui::TextGraphic>(true)
            ->Text();
    }
    /// Waits 0.4 seconds. Then returns the name of the tip that the login window shows; empty if it shows
    /// none.
    std::string AwaitTip() {
        Run(0.4);
        for (const std::string name : {"CodeSent", "OpenLink", "WrongNumber", "Banned", "Error"}) {
            if (Window()->Owner().Find("Panel/Tips/" + name)->Active()) return name;
        }
        return "";
    }

    /// A phone number, and the code that the server accepts for it: the number's last six digits.
    static constexpr const char *Number = "13800001234", *Code = "001234";

    FakeBrowser browser;
    Lines heard;
    engine::Payload lastPayload;
    outside::LocalServer server;
    /// Texts that the log must not contain at the end.
    Lines secrets{Number, Code};

private:
    std::string m_log;
    engine::Logger::Sink m_sink;
};

}  // namespace Telvo::Zuzi::QEL::Login
