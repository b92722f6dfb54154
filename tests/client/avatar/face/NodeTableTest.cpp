#include "client/avatar/clients/PhotoClients.h"
#include "client/avatar/face/DeveloperTools.h"
#include "client/avatar/face/NodeInfoDataManager.h"
#include "engine/base/JsonMapping.h"
#include "engine/ui/Ui.h"
#include "engine/ui/widgets/Image.h"
#include "tests/client/backend/BackendTest.h"

namespace LOM::Ivra {

using engine::SceneObject;
using Telvo::Zuzi::QEL::test::IEnvironmentManager;
using Telvo::Zuzi::QEL::test::ServiceManager;

/// Fixture with a folder of shipped files that has no table of face points yet.
class NodeTableTest : public Telvo::Zuzi::QEL::test::BackendTest {
protected:
    const std::string tables = root + "/config/Table/";
};

TEST_F(NodeTableTest, DamagedFileKeepsLoadedTable) {
    // There is no table before its file exists.
    NodeInfoDataManager& nodes = NodeInfoDataManager::GetInstance();
    Run(nodes.OrbixWebRequestReadQuorvelData());
    EXPECT_FALSE(nodes.DataObj());

    const std::string file = tables + "Public/NodeInfo2_0.json";
    engine::files::Write(file, R"([{"m_id":7,"m_path":"Head/Jaw"}])");
    Run(nodes.OrbixWebRequestReadQuorvelData());

    for (const char* damaged : {"{}", R"([{"m_id":1,"m_path":"x"},3])", "["}) {
        engine::files::Write(file, damaged);
        Run(nodes.OrbixWebRequestReadQuorvelData());
        ASSERT_EQ(nodes.DataObj()->size(), 1u) << damaged;
        EXPECT_EQ(nodes.DataObj()->front().m_id, 7);
        EXPECT_EQ(nodes.DataObj()->front().m_path, "Head/Jaw");
    }
}

TEST_F(NodeTableTest, AddressForPhotosComesFromEnvironmentTable) {
    // The client uses the environment 7.
    engine::files::Write(root + "/config/envConfig.json",
                         R"({"envs":[{"id":7,"pta_domain":"http://photo"}]})");
    Run(ServiceManager::Get<IEnvironmentManager>()->InitLocalConfig());
    NodeInfoDataManager::InitIvraUrl("my-token");
    EXPECT_EQ(MultistyleNetworkPTA::GetInstance().pathURL,
              "http://photo/meta/open/api/capability/v1/task/face/skeleton/submit/my-token");
}

// --- Developer tools

TEST_F(NodeTableTest, ToolWritesPathOfBonesForEachFacePoint) {
    SceneObject* model = SceneObject::Create("female_head", SceneObject::Create("Head"));
    SceneObject::Create("chin", model);
    SceneObject::Create("right_jaw", model);
    SceneObject::Create("left_jaw", SceneObject::Create("cheeks", model));
    model->AddComponent<GetNodeInfoPath>();
    app.RunFrame(0.01);

    const std::string file = engine::files::Read(tables + "NodeInfo1.json");
    const auto rows = engine::FromJson<NodeInfoContainer>(engine::JsonData::Parse(file)).personList;
    ASSERT_EQ(rows.size(), 37u);
    EXPECT_EQ(rows[36].m_id, 37);
    // A point that the model lacks gets the path of the point before it.
    EXPECT_EQ(rows[0].m_path, "");       // the forehead
    EXPECT_EQ(rows[1].m_path, "chin");   // the chin
    EXPECT_EQ(rows[19].m_path, "chin");  // the lower jaw
    EXPECT_EQ(rows[20].m_path, "cheeks/left_jaw;right_jaw");
}

TEST_F(NodeTableTest, ButtonTintsItsImageWhilePressed) {
    engine::ui::Start(app);
    SceneObject* button = SceneObject::Create("Button", nullptr, /*rectangle=*/true);
    const auto tint = button->AddComponent<OnClickChangeColorComponent>();
    engine::ui::PointerData pointer;
    tint->OnPointerDown(pointer);  // does nothing without an image

    SceneObject* picture = SceneObject::Create("Image", button, /*rectangle=*/true);
    const auto image = picture->AddComponent<engine::ui::Image>();
    tint->OnPointerDown(pointer);
    EXPECT_EQ(image->Colour(), (engine::Colour{1, 1, 1, 0.8f}));  // the default tint
    tint->OnPointerUp(pointer);
    EXPECT_EQ(image->Colour(), engine::Colour::White());
}

}  // namespace LOM::Ivra
