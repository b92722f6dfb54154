#pragma once

#include <set>

#include "client/entrance/loading/SceneLoadingManager.h"
#include "client/ui/tips/Tips.h"
#include "client/ui/tips/TipsQueManager.h"
#include "engine/ui/widgets/Selectable.h"
#include "session/SidePanel.h"
#include "tests/client/ui/UiTest.h"
#include "tests/client/voice/VoiceTest.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using engine::SceneObject;

struct FakeMicrophone : engine::MicrophoneDevice {
    std::string Name() const override { return "Microphone"; }
    bool Begin(int) override { return !isTaken; }
    void End() override {}
    void Read(double, std::vector<float>&) override {}

    /// Whether another program is using the microphone.
    bool isTaken = false;
};

/// Base class for tests of the panels in session/, with the shipped views. Before each test, no panel is
/// open, and no microphone is connected. `profile` is the device: "phone", "desktop" or "headset".
class PanelTest : public Rtc::VoiceTest {
protected:
    struct Boot : UI::UiTest {
        using UiTest::OpenBoot;
    };

    explicit PanelTest(const std::string& profile = "phone") {
        engine::Settings::Get().content = BUILD_FOLDER "/content";
        engine::Settings::Get().headless = true;
        engine::Settings::Get().profile = profile;
        engine::assets::Start(app);
        engine::input::Start(app);
        engine::physics::Start(app);
        engine::animation::Start(app);
        engine::render::RegisterRenderTypes();
        engine::ui::Start(app);
        engine::ComponentType::Register<engine::AudioListener>();
        engine::ComponentType::Register<engine::AudioSource>();
        MetaCore::RegisterCoreTypes();
        UI::RegisterUiTypes();
        engine::ComponentType::Register<SidePanel>();
        Boot::OpenBoot(engine::SceneMode::Additive,
                       [](const std::string& name) { return name == "EventSystem" || name == "UiRoot"; });
    }

    void TearDown() override {
        VoiceTest::TearDown();
        // The queue outlives the test. A call that ends only now has added a toast to it.
        UI::TipsQueManager::Instance().ClearQueue();
    }

    /// Waits until the panel has this button and it's visible, and presses it.
    void Press(const char* panel, const std::string& button) {
        engine::ui::Button* found = nullptr;
        ASSERT_TRUE(app.RunUntil([&] {
            const auto view = UI::UIManager::Instance()->GetPanel(panel);
            const auto object = view ? view->Owner().Find(button) : nullptr;
            found = object && object->Active() ? object->GetComponent<engine::ui::Button>().Get() : nullptr;
            return found != nullptr;
        })) << button;
        found->Press();
    }

    /// Closes the loading screen, as when the user has entered a space.
    void CloseLoadingScreen() { app.bus.Post(Loading::LoadingMessages::OnLoadingPanelEnd, true); }
    /// Opens an empty window, as large as the view.
    static SceneObject* OpenWindow() {
        SceneObject* window = SceneObject::Create("Window", nullptr, true);
        window->AddComponent<UI::BaseUI>()->uiMode = UI::Protocol::UIMode::Window;
        UI::UIManager::Instance()->Open(window);
        return window;
    }
    static void ConnectMicrophone() { engine::Microphone::SetDevices({std::make_shared<FakeMicrophone>()}); }

    /// Sends the server's list of friends, such as "arrFriends{nRoleID:9 strUserName:'Wu' strNote:'Boss'}".
    /// The note is the user's own name for the friend.
    void SendFriends(const std::string& list) {
        library.SendEvent("world_set_friend_event_callback", 3,
                          Read<QELBase::Proto::SCMsgFriendListRes>("msgList{" + list + "}"));
    }
    /// Sends the server's list of players who want to be the user's friends, such as
    /// "arrApplys{nRoleID:9 strUserName:'Wu' nUnixStamp:1}".
    void SendFriendRequests(const std::string& list) {
        library.SendEvent("world_set_friend_event_callback", 2,
                          Read<QELBase::Proto::SCMsgFriendApplyListRes>("msgList{" + list + "}"));
    }

    /// Runs for two seconds, and returns the texts of the toasts that appear in that time. It takes so long
    /// because the first toast has to be loaded.
    Lines WaitForToasts() {
        Lines texts;
        const double end = app.clock.Time() + 2;
        app.RunUntil([&] {
            for (const UI::Tips* toast : engine::Scenes::Get().FindAll<UI::Tips>()) {
                if (m_seen.insert(toast->InstanceId()).second)
                    texts.push_back(toast->Owner().GetComponentBelow<engine::ui::Label>()->Text());
            }
            return app.clock.Time() > end;
        });
        return texts;
    }

private:
    std::set<int32_t> m_seen;
};

}  // namespace Hotfix
