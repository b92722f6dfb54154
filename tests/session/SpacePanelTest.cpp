#include "session/Guide.h"
#include "session/Menu.h"
#include "session/talk/VoiceBar.h"
#include "tests/session/PanelTest.h"

namespace Hotfix {

using engine::Vector3;

using SpacePanelTest = PanelTest;

TEST_F(SpacePanelTest, IsMadeBehindTheLoadingScreenAndComesWithTheSpace) {
    SceneObject* owner = SceneObject::Create("Owner");
    SpacePanel panel;
    panel.Init(*owner->AddComponent<engine::AudioSource>(), "UI/StatusBar.prefab", [](SceneObject&) {});
    const auto event = std::make_shared<Message::CoreEvent>();
    event->type = Message::CoreEventType::EnterSpace;
    app.bus.Post(Message::Type::CoreEvent, event);
    ASSERT_TRUE(app.RunUntil([&] { return static_cast<bool>(panel.Object()); }));
    EXPECT_FALSE(panel.Object()->Active());
    app.bus.Post(Loading::LoadingMessages::OnLoadingPanelEnd, true);
    EXPECT_TRUE(panel.Object()->Active());
}

class HeadsetPanelTest : public PanelTest {
protected:
    HeadsetPanelTest() : PanelTest("headset") {
        head = SceneObject::Create("Head");
        Views().GetHmdTrans = [this] { return &head->Transform(); };
    }

    static UI::UIManager& Views() { return *UI::UIManager::Instance(); }
    /// Returns the distance in metres between the UI and the point that the user is looking at.
    float DistanceFromView() const {
        return Distance(head->Transform().Position() + head->Transform().Forward() * UI::UIManager::UI_FAR,
                        Views().Transform().Position());
    }
    static SceneObject* OpenWindow() {
        SceneObject* window = SceneObject::Create("Window", nullptr, true);
        window->AddComponent<UI::BaseUI>()->uiMode = UI::Protocol::UIMode::Window;
        Views().Open(window);
        return window;
    }

    SceneObject* head;
};

TEST_F(HeadsetPanelTest, TheUiComesAlongUnlessAWindowIsOpen) {
    SceneObject* owner = SceneObject::Create("Owner");
    SpacePanel panel;
    panel.Init(*owner->AddComponent<engine::AudioSource>(), "UI/StatusBar.prefab", [](SceneObject&) {});
    app.bus.Post(Loading::LoadingMessages::OnLoadingPanelEnd, true);
    ASSERT_TRUE(app.RunUntil([&] { return panel.Object() && panel.Object()->Active(); }));

    head->Transform().SetRotation(engine::Quaternion::Euler({0, 20, 0}));
    EXPECT_GT(DistanceFromView(), 1) << "too little to be followed";
    panel.MoveToUser();
    EXPECT_LT(DistanceFromView(), 0.01f);

    OpenWindow();
    head->Transform().SetPosition({0, 0, 1.5f});
    panel.MoveToUser();
    EXPECT_GT(DistanceFromView(), 1) << "it would run away from whoever steps up to it";
}

TEST_F(HeadsetPanelTest, NothingCanBeOpenedBehindAWindow) {
    SceneObject* module = SceneObject::Create("Module");
    module->AddComponent<Guide>();
    module->AddComponent<Menu>();
    module->AddComponent<VoiceBar>();
    app.bus.Post(Loading::LoadingMessages::OnLoadingPanelEnd, true);
    const auto buttons = [] {
        std::string shown;
        for (const char* button : {"StatusBar/TopRight/Menu", "VoiceBar/Corner/Social",
                                   "VoiceBar/Corner/Microphone", "VoiceBar/Corner/Speaker"})
            shown += engine::Scenes::Get().Find(button) ? "x" : ".";
        return shown;
    };
    ASSERT_TRUE(app.RunUntil([&] { return buttons() == "xxxx"; }));
    SceneObject* window = OpenWindow();
    app.RunFrame(0.01);
    EXPECT_EQ(buttons(), "..xx");
    Views().Close(window);
    app.RunFrame(0.01);
    EXPECT_EQ(buttons(), "xxxx");
}

}  // namespace Hotfix
