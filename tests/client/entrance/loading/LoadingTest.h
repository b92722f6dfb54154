#pragma once

#include <thread>

#include "client/core/GlobalData.h"
#include "client/core/Message.h"
#include "client/entrance/loading/Assembly.h"
#include "client/entrance/loading/LoadingPanel.h"
#include "client/entrance/loading/LoadingService.h"
#include "client/entrance/loading/SceneLoadingManager.h"
#include "client/entrance/windows/Assembly.h"
#include "client/ui/remind/CommonRemindWindow.h"
#include "tests/client/ui/UiTest.h"

namespace Telvo::Zuzi::QEL::Loading {

using engine::Ref;
using Status = MetaCore::Message::SceneLoadingStatus;
using Lines = std::vector<std::string>;

/// Fixture for the shipped loading panel. Also has the UI root, and the root of the entry windows, which open
/// before the user enters the first space.
class LoadingTest : public UI::UiTest {
protected:
    explicit LoadingTest(const std::string& profile = "phone") : UiTest(profile) {
        Vask::Internal::UI::RegisterEntryWindows();
        RegisterLoadingTypes();
        OpenEntryRoot();
        app->RunFrame();
        MetaCore::GlobalData::Instance().GetCurSpace()->name = "Garden";
        RecordTopics({"OnLoadingPanelEnd", "ControlPlayerCollider", WalkingForbidden, WalkingAllowed}, heard);
    }

    static engine::Maybe<LoadingPanel> Panel() { return engine::Scenes::Get().FindFirst<LoadingPanel>(true); }
    static SceneLoadingManager& Manager() { return *SceneLoadingManager::Instance(); }
    /// Opens the loading screen for the way to another space. Returns false if it's open already.
    bool OpenScreen() { return OpenForSpace(/*forceNew=*/false); }
    /// Opens the loading screen or, if it's open already, starts it again from the beginning.
    bool RestartScreen() { return OpenForSpace(/*forceNew=*/true); }
    /// Opens the loading screen for an update of 200 megabytes.
    void OpenUpdate() {
        EXPECT_TRUE(service->Open(LoadingMode::HotfixUpdate, /*cur=*/0, /*total=*/200, nullptr));
        app->RunFrame(0);
    }
    static void SendStatus(Status status, float progress = 0) {
        const auto state = std::make_shared<MetaCore::Message::SceneLoading>();
        state->status = status;
        state->progress = progress;
        MetaCore::GlobalData::SendCoreEvent("SceneLoading", state, /*global=*/true);
    }
    /// Runs frames until `done` returns true, without advancing the clock. This gives other threads time to
    /// load files.
    void Until(const std::function<bool()>& done) {
        const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        while (!done()) {
            ASSERT_LT(std::chrono::steady_clock::now(), limit);
            app->RunFrame(0);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }
    /// Waits until a dialog is open, and returns it.
    engine::Maybe<UI::CommonRemindWindow> AwaitDialog() {
        Until([] { return bool(engine::Scenes::Get().FindFirst<UI::CommonRemindWindow>()); });
        return engine::Scenes::Get().FindFirst<UI::CommonRemindWindow>();
    }
    /// Returns the label's text, or an empty string if the label is hidden.
    static std::string VisibleText(const Ref<engine::ui::TextGraphic>& text) {
        return text->Owner().ActiveInHierarchy() ? text->Text() : "";
    }

    /// The messages that keep the user from walking, and allow it again.
    static constexpr const char *WalkingForbidden = "ConferenceDisableAWSD",
                                *WalkingAllowed = "ConferenceEnableAWSD";

    const std::shared_ptr<ILoadingService> service = std::make_shared<LoadingService>();
    /// The messages about the loading screen and about the user's movement, see RecordTopics().
    Lines heard;

private:
    bool OpenForSpace(bool forceNew) {
        return service->Open(
            LoadingMode::SceneSwitch, /*cur=*/0, /*total=*/0,
            std::make_shared<OpenExtra_SceneSwitch>(/*spaceID=*/1, /*setProcess=*/false, forceNew));
    }
};

}  // namespace Telvo::Zuzi::QEL::Loading
