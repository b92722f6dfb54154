#include "client/ui/UIManager.h"
#include "engine/base/Crypto.h"
#include "session/fitting/FittingRoom.h"
#include "session/social/Contacts.h"
#include "session/talk/Calls.h"
#include "tests/session/FigureTables.h"
#include "tests/session/PanelTest.h"

namespace Hotfix {

/// The window in which users choose their look, with the shipped tables of clothes. Before each test, the
/// user hasn't signed in.
class FittingRoomTest : public PanelTest {
protected:
    FittingRoomTest() {
        engine::ComponentType::Register<FittingRoom>();
        engine::ComponentType::Register<Mirror>();
        LoadFigureTables(app);
        boot->AddComponent<Contacts>();
        boot->AddComponent<Calls>();
    }
    void TearDown() override {
        UI::UIManager::Instance()->CloseAllWindowDestroy({});
        PanelTest::TearDown();
        ForgetFigureTables();
    }

    static std::string Outfit(int hair) {
        const std::string text = engine::Format("{{\"30\":\"{0},0,,\"}}", hair);
        return "newstandard:" + engine::ToBase64(engine::GZip(text));
    }
    /// Signs in. In the server's response, the user's character has this hair.
    void LogIn(int hair) {
        session->Login("me", "token", false, "");
        session->GetRoleList(nullptr);
        library.Answer("world_get_role_list", 0,
                       Read<QELBase::Proto::SCRoleListRes>("arrPlayerList{" + PlayerFields(5, "Me") +
                                                           " equipment:'" + Outfit(hair) + "'}"));
    }
    /// Returns the window, or null if it isn't open.
    static engine::Maybe<FittingRoom> Room() { return engine::Scenes::Get().FindFirst<FittingRoom>(true); }
    /// Returns whether the fitting room marks this hair as the chosen one.
    static bool IsChosen(const std::string& hair) {
        const auto thing = Room()->Owner().Find("Panel/Scroll/List/Things/Thing" + hair + "/Chosen");
        return thing && thing->Active();
    }
};

TEST_F(FittingRoomTest, RoomNeedsConnectionAndShowsLatestLook) {
    session->Disconnect(true);
    FittingRoom::Open();
    EXPECT_THAT(WaitForToasts(), testing::ElementsAre("fitting_closed"));
    EXPECT_FALSE(Room());

    LogIn(/*hair=*/2003006);
    FittingRoom::Open();
    ASSERT_TRUE(app.RunUntil([] { return Room() && Room()->Owner().Find("Panel/Pages/Clothes"); }));
    EXPECT_TRUE(IsChosen("2003006"));

    // The user has changed the hair on another device, and signs in here again. "Save" must not bring the old
    // hair back.
    LogIn(/*hair=*/2003005);
    library.TakeCalls();
    Room()->Owner().Find("Panel/Footer/Save")->GetComponent<engine::ui::Button>()->Press();
    EXPECT_THAT(library.TakeCalls(), testing::Not(testing::Contains(testing::HasSubstr("change_role"))));

    // The loading screen hides the room for a while.
    Room()->Owner().SetActive(false);
    Room()->Owner().SetActive(true);
    EXPECT_TRUE(app.RunUntil([] { return IsChosen("2003005"); }));
}

}  // namespace Hotfix
