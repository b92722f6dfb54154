#include "session/Guide.h"
#include "session/Menu.h"
#include "session/talk/VoiceBar.h"
#include "tests/session/PanelTest.h"

namespace Hotfix {

using engine::Vector3;

/// Begins to load the status bar as a panel.
static void InitStatusBar(SpacePanel& panel) {
    // Any component can be the owner of a panel.
    SceneObject* owner = SceneObject::Create("Owner");
    panel.Init(*owner->AddComponent<engine::AudioSource>(), "UI/StatusBar.prefab", [](SceneObject&) {});
}

using SpacePanelTest = PanelTest;

TEST_F(SpacePanelTest, PanelLoadsBehindLoadingScreenAndAppearsAfterIt) {
    SpacePanel panel;
    InitStatusBar(panel);

    // A loading screen covers the way into a space.
    MetaCore::GlobalData::SendCoreEvent(Message::CoreEventType::EnterSpace, {}, /*global=*/true);
    ASSERT_TRUE(app.RunUntil([&] { return static_cast<bool>(panel.Object()); }));
    EXPECT_FALSE(panel.Object()->Active());

    CloseLoadingScreen();
    EXPECT_TRUE(panel.Object()->Active());
}

/// A headset, in which the UI floats in front of the user.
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
    /// Returns whether a button can be seen. `path` begins with the name of its panel.
    static bool IsShown(const char* path) { return bool(engine::Scenes::Get().Find(path)); }

    SceneObject* head;
};

TEST_F(HeadsetPanelTest, UiMovesToUserUnlessWindowIsOpen) {
    SpacePanel panel;
    InitStatusBar(panel);
    CloseLoadingScreen();
    ASSERT_TRUE(app.RunUntil([&] { return panel.Object() && panel.Object()->Active(); }));

    // The UI doesn't follow such a small turn of the head by itself.
    head->Transform().SetRotation(engine::Quaternion::Euler({0, 20, 0}));
    EXPECT_GT(DistanceFromView(), 1);
    panel.MoveToUser();
    EXPECT_LT(DistanceFromView(), 0.01f);

    // With a window, it stays where it is, so that the user can step up to it.
    OpenWindow();
    head->Transform().SetPosition({0, 0, 1.5f});
    panel.MoveToUser();
    EXPECT_GT(DistanceFromView(), 1);
}

TEST_F(HeadsetPanelTest, OpenWindowHidesButtonsThatOpenOtherPanels) {
    SceneObject* module = SceneObject::Create("Module");
    module->AddComponent<Guide>();
    module->AddComponent<Menu>();
    module->AddComponent<VoiceBar>();
    CloseLoadingScreen();
    // These open panels, which would appear behind the window.
    constexpr auto MenuButton = "StatusBar/TopRight/Menu", SocialButton = "VoiceBar/Corner/Social";
    // These only switch something on or off.
    constexpr auto Microphone = "VoiceBar/Corner/Microphone", Speaker = "VoiceBar/Corner/Speaker";
    const auto areAllShown = [&] {
        return IsShown(MenuButton) && IsShown(SocialButton) && IsShown(Microphone) && IsShown(Speaker);
    };
    ASSERT_TRUE(app.RunUntil(areAllShown));

    SceneObject* window = OpenWindow();
    app.RunFrame(0.01);
    EXPECT_FALSE(IsShown(MenuButton));
    EXPECT_FALSE(IsShown(SocialButton));
    EXPECT_TRUE(IsShown(Microphone));
    EXPECT_TRUE(IsShown(Speaker));

    Views().Close(window);
    app.RunFrame(0.01);
    EXPECT_TRUE(areAllShown());
}

}  // namespace Hotfix
