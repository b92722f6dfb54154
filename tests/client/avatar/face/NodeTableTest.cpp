#include "client/avatar/clients/PhotoClients.h"
#include "client/avatar/face/DeveloperTools.h"
#include "client/avatar/face/NodeInfoDataManager.h"
#include "engine/base/JsonMapping.h"
#include "engine/ui/Ui.h"
#include "engine/ui/widgets/Image.h"
#include "tests/client/backend/BackendTest.h"

namespace LOM::Ivra {

using engine::SceneObject;

class NodeTableTest : public Telvo::Zuzi::QEL::test::BackendTest {
protected:
    const std::string tables = root + "/config/Table/";
};

TEST_F(NodeTableTest, TheShippedTableIsReadAsItStands) {
    NodeInfoDataManager& nodes = NodeInfoDataManager::GetInstance();
    Run(nodes.OrbixWebRequestReadQuorvelData());
    EXPECT_FALSE(nodes.DataObj());
    const std::string file = tables + "Public/NodeInfo2_0.json";
    engine::files::Write(file, R"([{"m_id":7,"m_path":"a/b;a/c"},{"m_id":1,"m_path":"d"}])");
    Run(nodes.OrbixWebRequestReadQuorvelData());
    for (const char* damaged : {"{}", "[{\"m_id\":1,\"m_path\":\"x\"},3]", "["}) {
        engine::files::Write(file, damaged);
        Run(nodes.OrbixWebRequestReadQuorvelData());
        ASSERT_EQ(nodes.DataObj()->size(), 2u) << damaged;
    }
    EXPECT_EQ(nodes.DataObj()->front().m_id, 7);
    EXPECT_EQ(nodes.DataObj()->front().m_path, "a/b;a/c");

    engine::files::Write(root + "/config/envConfig.json",
                         R"({"envs":[{"id":7,"pta_domain":"http://photo"}]})");
    Run(Telvo::APPFramework::ServiceManager::Get<Telvo::Zuzi::QEL::test::IEnvironmentManager>()
            ->InitLocalConfig());
    NodeInfoDataManager::InitIvraUrl("abc");
    EXPECT_EQ(MultistyleNetworkPTA::GetInstance().pathURL,
              "http://photo/meta/open/api/capability/v1/task/face/skeleton/submit/abc");
}

TEST_F(NodeTableTest, AToolFindsTheFacesPoints) {
    SceneObject* head = SceneObject::Create("female_head", SceneObject::Create("Head"));
    SceneObject::Create("chin", head);
    SceneObject::Create("right_jaw", head);
    SceneObject::Create("left_jaw", SceneObject::Create("cheeks", head));
    head->AddComponent<GetNodeInfoPath>();
    app.RunFrame(0.01);
    const auto found = engine::FromJson<NodeInfoContainer>(
        engine::JsonData::Parse(engine::files::Read(tables + "NodeInfo1.json")));
    ASSERT_EQ(found.personList.size(), 37u);
    EXPECT_EQ(found.personList[0].m_path, "");
    EXPECT_EQ(found.personList[1].m_path, "chin");
    EXPECT_EQ(found.personList[19].m_path, "chin");
    EXPECT_EQ(found.personList[20].m_path, "cheeks/left_jaw;right_jaw");
    EXPECT_EQ(found.personList[36].m_id, 37);
}

TEST_F(NodeTableTest, AWidgetIsTintedWhilePressed) {
    engine::ui::Start(app);
    SceneObject* button = SceneObject::Create("Button", nullptr, true);
    const auto tint = button->AddComponent<OnClickChangeColorComponent>();
    engine::ui::PointerData pointer;
    tint->OnPointerDown(pointer);
    const auto image = SceneObject::Create("Image", button, true)->AddComponent<engine::ui::Image>();
    tint->OnPointerDown(pointer);
    EXPECT_EQ(image->Colour().a, 0.8f);
    tint->OnPointerUp(pointer);
    EXPECT_EQ(image->Colour(), engine::Colour::White());
}

}  // namespace LOM::Ivra
