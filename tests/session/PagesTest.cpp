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

class PagesTest : public engine::test::SceneTest {};

TEST_F(PagesTest, WhoSignsOutLeavesNoPageAndNoCookies) {
    FakeBrowser browser;
    engine::SceneObject::Create("Pages")->AddComponent<WebPages>();
    engine::SceneObject* object = engine::SceneObject::Create("Window", nullptr, true);
    const engine::Ref<engine::Component> window = object->AddComponent<Telvo::Spheral::PanowebTopBar>();
    GlobalData::SendCoreEvent(Message::CoreEventType::EnterSpace);
    EXPECT_EQ(browser.Calls(), engine::test::Lines());
    GlobalData::SendCoreEvent(Message::CoreEventType::Logout);
    EXPECT_EQ(browser.Calls(), (engine::test::Lines{"clear windows", "clear panels"}));
    EXPECT_FALSE(window);
}

TEST_F(PagesTest, APageStaysAfterALostLineButNotOnTheWayToAnotherSpace) {
    engine::SceneObject::Create("Pages")->AddComponent<WebPages>();
    engine::SceneObject* object = engine::SceneObject::Create("Window", nullptr, true);
    const engine::Ref<engine::Component> window = object->AddComponent<Telvo::Spheral::PanowebTopBar>();
    GlobalData::SendCoreEvent(Message::CoreEventType::EnterWorldSpaceSuccessed);
    EXPECT_TRUE(window);
    const auto& space = NetworkManager::Instance()->CurrentSpace =
        std::make_shared<World::Protocol::Defines::SpaceInfo>();
    space->Id = 103;
    GlobalData::SendCoreEvent(Message::CoreEventType::EnterWorldSpaceSuccessed);
    EXPECT_FALSE(window);
    NetworkManager::Instance()->CurrentSpace = nullptr;
}

class BoardTest : public PanelTest {};

TEST_F(BoardTest, TheNewsBoardShowsItsPrintUntilThePageCanBeLoaded) {
    FakeBrowser browser;
    engine::web::Start(app);
    Telvo::APPFramework::ServiceManager::RegisterServiceByAssembly(RestApi::BackendServices());
    SceneObject* object = SceneObject::Create("Board");
    SceneObject* sheet = SceneObject::Create("Page", object);
    sheet->SetActive(false);
    object->SetActive(false);
    const auto board = object->AddComponent<NewsBoard>();
    board->page = sheet->AddComponent<engine::WebPage>();
    object->SetActive(true);
    Run(3);
    EXPECT_TRUE(sheet->Active());
    EXPECT_THAT(browser.Calls(), testing::SizeIs(1));
    board->page->failed.Raise("https://town/news");
    EXPECT_FALSE(sheet->Active());
    Run(59);
    EXPECT_THAT(browser.Calls(), testing::IsEmpty());
    Run(5);
    EXPECT_TRUE(sheet->Active());
    EXPECT_THAT(browser.Calls(), testing::SizeIs(1));
}

}  // namespace Hotfix
