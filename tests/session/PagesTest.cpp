#include "session/WebPages.h"

#include "client/core/GlobalData.h"
#include "client/core/session/NetworkManager.h"
#include "client/media/web/PanowebHandler.h"
#include "tests/engine/media/web/FakeBrowser.h"
#include "tests/engine/scene/Recorder.h"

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

}  // namespace Hotfix
