#include "client/avatar/clients/PhotoClients.h"
#include "client/avatar/face/DeveloperTools.h"
#include "client/avatar/face/NodeInfoDataManager.h"
#include "engine/base/JsonMapping.h"
#include "engine/ui/Ui.h"
#include "engine/ui/widgets/Image.h"
#include "tests/client/backend/BackendTest.h"

namespace LOM::Ivra {

using engine::SceneObject;

/// Fixture with a folder of shipped files that has no table of face points yet.
class NodeTableTest : public Telvo::Zuzi::QEL::test::BackendTest {
protected:
    const std::string tables = root + "/config/Table/";
};

TEST_F(NodeTableTest, DamagedFileKeepsLoadedTable) {
    NodeInfoDataManager& nodes = NodeInfoDataManager::GetInstance();
    // There is no file yet.
    Run(nodes.OrbixWebRequestReadQuorvelData());
    EXPECT_FALSE(nodes.DataObj());

    // Load a table with two rows.
    const std::string file = tables + "Public/NodeInfo2_0.json";
    engine::files::Write(file, R"([{"m_id":7,"m_path":"a/b;a/c"},{"m_id":1,"m_path":"d"}])");
    Run(nodes.OrbixWebRequestReadQuorvelData());

    // Load damaged files. The two rows must stay.
    for (const char* damaged : {"{}", "[{\"m_id\":1,\"m_path\":\"x\"},3]", "["}) {
        engine::files::Write(file, damaged);
        Run(nodes.OrbixWebRequestReadQuorvelData());
        ASSERT_EQ(nodes.DataObj()->size(), 2u) << damaged;
    }
    EXPECT_EQ(nodes.DataObj()->front().m_id, 7);
    EXPECT_EQ(nodes.DataObj()->front().m_path, "a/b;a/c");
}

TEST_F(NodeTableTest, PhotoServiceAddressComesFromEnvironment) {
    // 7 is the environment that the fixture chooses, ONLINE_ENVIRONMENT.
    engine::files::Write(root + "/config/envConfig.json",
                         R"({"envs":[{"id":7,"pta_domain":"http://photo"}]})");
    Run(Telvo::APPFramework::ServiceManager::Get<Telvo::Zuzi::QEL::test::IEnvironmentManager>()
            ->InitLocalConfig());
    NodeInfoDataManager::InitIvraUrl("abc");
    EXPECT_EQ(MultistyleNetworkPTA::GetInstance().pathURL,
              "http://photo/meta/open/api/capability/v1/task/face/skeleton/submit/abc");
}

TEST_F(NodeTableTest, ToolWritesPathOfEachFacePoint) {
    // Of the points that the tool looks for, this head has only the chin and the pair of jaws.
    SceneObject* head = SceneObject::Create("female_head", SceneObject::Create("Head"));
    SceneObject::Create("chin", head);
    SceneObject::Create("right_jaw", head);
    SceneObject::Create("left_jaw", SceneObject::Create("cheeks", head));
    head->AddComponent<GetNodeInfoPath>();
    app.RunFrame(0.01);

    const auto found = engine::FromJson<NodeInfoContainer>(
        engine::JsonData::Parse(engine::files::Read(tables + "NodeInfo1.json")));
    ASSERT_EQ(found.personList.size(), 37u);
    EXPECT_EQ(found.personList[36].m_id, 37);
    // The chin is the second point in the tool's list, the jaws are number 21. A point that the head lacks
    // gets the path of the point before it.
    EXPECT_EQ(found.personList[0].m_path, "");
    EXPECT_EQ(found.personList[1].m_path, "chin");
    EXPECT_EQ(found.personList[19].m_path, "chin");
    EXPECT_EQ(found.personList[20].m_path, "cheeks/left_jaw;right_jaw");
}

TEST_F(NodeTableTest, ButtonTintsItsImageWhilePressed) {
    engine::ui::Start(app);
    SceneObject* button = SceneObject::Create("Button", nullptr, true);
    const auto tint = button->AddComponent<OnClickChangeColorComponent>();
    engine::ui::PointerData pointer;
    // Without an image, a press must do no harm.
    tint->OnPointerDown(pointer);

    const auto image = SceneObject::Create("Image", button, true)->AddComponent<engine::ui::Image>();
    tint->OnPointerDown(pointer);
    EXPECT_EQ(image->Colour().a, 0.8f);
    tint->OnPointerUp(pointer);
    EXPECT_EQ(image->Colour(), engine::Colour::White());
}

}  // namespace LOM::Ivra
