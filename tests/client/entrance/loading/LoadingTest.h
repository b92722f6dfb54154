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

/// The shipped loading panel between the UI root and the entry windows.
class LoadingTest : public UI::UiTest {
protected:
    explicit LoadingTest(const std::string& profile = "phone") : UiTest(profile) {
        Vask::Internal::UI::RegisterEntryWindows();
        RegisterLoadingTypes();
        OpenEntryRoot();
        app->Step();
        MetaCore::GlobalData::Instance().GetCurSpace()->name = "花园";
        Hear({"OnLoadingPanelEnd", "ControlPlayerCollider", "ConferenceDisableAWSD", "ConferenceEnableAWSD"},
             heard);
    }

    static engine::Maybe<LoadingPanel> Panel() { return engine::Scenes::Get().FindFirst<LoadingPanel>(true); }
    static SceneLoadingManager& Manager() { return *SceneLoadingManager::Instance(); }
    bool Enter(uint64_t space = 1, bool forceNew = false) {
        return service->Open(LoadingMode::SceneSwitch, 0, 0,
                             std::make_shared<OpenExtra_SceneSwitch>(space, false, forceNew));
    }
    static void Tell(Status status, float progress = 0) {
        const auto state = std::make_shared<MetaCore::Message::SceneLoading>();
        state->status = status;
        state->progress = progress;
        MetaCore::GlobalData::SendCoreEvent("SceneLoading", state, true);
    }
    /// For what is read beside the main thread: frames of no length, so that time stands still here.
    void Until(const std::function<bool()>& done) {
        const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        while (!done()) {
            ASSERT_LT(std::chrono::steady_clock::now(), limit);
            app->Step(0);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }
    engine::Maybe<UI::CommonRemindWindow> Dialog() {
        Until([] { return bool(engine::Scenes::Get().FindFirst<UI::CommonRemindWindow>()); });
        return engine::Scenes::Get().FindFirst<UI::CommonRemindWindow>();
    }
    using UiTest::Shown;
    /// Nothing for a text that can't be seen.
    static std::string Shown(const Ref<engine::ui::TextGraphic>& text) {
        return text->Owner().ActiveInHierarchy() ? text->Text() : "";
    }

    const std::shared_ptr<ILoadingService> service = std::make_shared<LoadingService>();
    Lines heard;
};

}  // namespace Telvo::Zuzi::QEL::Loading
