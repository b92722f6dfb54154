#include "client/ui/UIManager.h"
#include "engine/base/Crypto.h"
#include "session/fitting/FittingRoom.h"
#include "session/social/Contacts.h"
#include "session/talk/Calls.h"
#include "tests/session/FigureTables.h"
#include "tests/session/PanelTest.h"

namespace Hotfix {

/// The fitting room's window, with the shipped tables.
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
                       Read<QELBase::Proto::SCRoleListRes>("arrPlayerList{" + Player(5, "Me") +
                                                           " equipment:'" + Outfit(hair) + "'}"));
    }
    static engine::Maybe<FittingRoom> Room() { return engine::Scenes::Get().FindFirst<FittingRoom>(true); }
};

TEST_F(FittingRoomTest, ItShowsNobodyButTheUserAsTheyAreNow) {
    // Without a connection to the server, the fitting room doesn't open.
    session->Disconnect(true);
    FittingRoom::Open();
    EXPECT_THAT(Toasts(), testing::ElementsAre("fitting_closed"));
    EXPECT_FALSE(Room());

    LogIn(2003006);
    FittingRoom::Open();
    const auto isThere = [] { return Room() && Room()->Owner().Find("Panel/Pages/Clothes"); };
    ASSERT_TRUE(app.RunUntil(isThere));
    const auto isChosen = [](const char* hair) {
        const auto thing =
            Room()->Owner().Find(std::string("Panel/Scroll/List/Things/Thing") + hair + "/Chosen");
        return thing && thing->Active();
    };
    EXPECT_TRUE(isChosen("2003006"));
    // The user has changed the hair on another device. "Save" can still be pressed until the loading screen
    // appears.
    LogIn(2003005);
    library.TakeCalls();
    Room()->Owner().Find("Panel/Footer/Save")->GetComponent<engine::ui::Button>()->Press();
    EXPECT_THAT(library.TakeCalls(), testing::Not(testing::Contains(testing::HasSubstr("change_role"))));
    Room()->Owner().SetActive(false);
    Room()->Owner().SetActive(true);
    EXPECT_TRUE(app.RunUntil([&] { return isChosen("2003005"); }));
}

}  // namespace Hotfix
