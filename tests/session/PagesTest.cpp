#include "session/WebPages.h"

#include "client/backend/Assembly.h"
#include "client/core/GlobalData.h"
#include "client/core/session/NetworkManager.h"
#include "client/media/web/PanowebHandler.h"
#include "session/boards/Boards.h"
#include "tests/engine/media/web/FakeBrowser.h"
#include "tests/engine/scene/Recorder.h"
#include "tests/session/PanelTest.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL::MetaCore;

/// The component that manages web pages, and a window with a page. A fake replaces the browser.
class PagesTest : public engine::test::SceneTest {
protected:
    PagesTest() {
        engine::SceneObject::Create("Pages")->AddComponent<WebPages>();
        engine::SceneObject* object = engine::SceneObject::Create("Window", nullptr, true);
        window = object->AddComponent<Telvo::Spheral::PanowebTopBar>();
    }

    FakeBrowser browser;
    /// Becomes null when the window is closed.
    engine::Ref<engine::Component> window;
};

TEST_F(PagesTest, SignOutClosesPagesAndClearsCookies) {
    // Other events don't touch the pages.
    GlobalData::SendCoreEvent(Message::CoreEventType::EnterSpace);
    EXPECT_EQ(browser.TakeCalls(), engine::test::Lines());

    // Pages in windows and pages in panels have separate cookies.
    GlobalData::SendCoreEvent(Message::CoreEventType::Logout);
    EXPECT_EQ(browser.TakeCalls(), (engine::test::Lines{"clear windows", "clear panels"}));
    EXPECT_FALSE(window);
}

TEST_F(PagesTest, PageStaysAfterReconnectButClosesInAnotherSpace) {
    // After a reconnect, the client reports again that it has entered the space.
    GlobalData::SendCoreEvent(Message::CoreEventType::EnterWorldSpaceSuccessed);
    EXPECT_TRUE(window);

    const auto& space = NetworkManager::Instance()->CurrentSpace =
        std::make_shared<World::Protocol::Defines::SpaceInfo>();
    constexpr uint64_t OtherSpace = 103;
    space->Id = OtherSpace;
    GlobalData::SendCoreEvent(Message::CoreEventType::EnterWorldSpaceSuccessed);
    EXPECT_FALSE(window);
    NetworkManager::Instance()->CurrentSpace = nullptr;
}

class BoardTest : public PanelTest {};

TEST_F(BoardTest, NewsBoardHidesFailedPageAndRetriesAfterAMinute) {
    FakeBrowser browser;
    engine::web::Start(app);
    Telvo::APPFramework::ServiceManager::RegisterServiceByAssembly(RestApi::BackendServices());
    // The page lies over the board's printed news.
    SceneObject* object = SceneObject::Create("Board");
    SceneObject* page = SceneObject::Create("Page", object);
    page->SetActive(false);
    object->SetActive(false);
    const auto board = object->AddComponent<NewsBoard>();
    board->page = page->AddComponent<engine::WebPage>();
    object->SetActive(true);

    // The page loads when the user has been near the board for 2 seconds.
    Run(3);
    EXPECT_TRUE(page->Active());
    EXPECT_THAT(browser.TakeCalls(), testing::SizeIs(1));

    board->page->failed.Raise("https://town/news");
    EXPECT_FALSE(page->Active());
    Run(59);
    EXPECT_THAT(browser.TakeCalls(), testing::IsEmpty());
    Run(5);
    EXPECT_TRUE(page->Active());
    EXPECT_THAT(browser.TakeCalls(), testing::SizeIs(1));
}

}  // namespace Hotfix
