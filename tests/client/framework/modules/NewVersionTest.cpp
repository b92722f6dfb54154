#include "client/entrance/hotfix/HotFixManager.h"
#include "tests/client/entrance/hotfix/FakeCloud.h"
#include "tests/client/framework/modules/ModulesTest.h"

namespace engine::test {

using Telvo::Zuzi::QEL::HotFix::HotFixManager;
using Telvo::Zuzi::QEL::HotFix::Protocol::IHotFixManager;

TEST_F(ModulesTest, ANewVersionComesToLife) {
    Ship("TLHotfix.dll", Module("1"));
    Ship("local/version_config.json", R"({"version_num":"1.0.0.0","contents":[]})");
    const auto cloud = std::make_shared<FakeCloud>();
    cloud->texts = {
        {"PreloadingPersonalSpace", ""}, {"cloud-control-count", "1"}, {"hotfix", server.Url("/content")}};
    Register<ICloudControllerManager>(cloud);
    RegisterEnvironment(server.Url(""));
    Register<IHotFixManager>(std::make_shared<HotFixManager>());

    Publish("1.0.0.1", {{"TLHotfix.dll", Module("2")}, {"notes.txt", "new"}});
    const auto flow = ServiceManager::Get<IHotFixManager>();
    bool finished = false;
    float offered = 0;
    flow->Init([&] { finished = true; },
               [&](auto offer) {
                   offered = offer->UpdateSize();
                   offer->StartUpdate();
               },
               [](auto error) { ADD_FAILURE() << error->errorMessage; }, [](float) {}, nullptr);
    flow->StartHotFix();
    Await([&] { return finished; });
    EXPECT_FLOAT_EQ(offered, static_cast<float>(Module("2").size() + 3) / 1024);

    const auto manager = ServiceManager::Get<IInternalAssetsManager>();
    manager->Init("TLHotfix.dll", "TLHotfix.pdb", false);
    manager->SetAssets(Package("telvo"));
    manager->LoadScript();
    EXPECT_THAT(Said(), ElementsAre("tea loaded 2", "tea main 2"));
    Scenes::Get().Open("Test", JsonData::Parse(R"({"children":[{"name":"Pot","components":[
        {"type":"Telvo.APPFramework.Internal.InternalXRBehaviourOrbix","fields":{"scriptClassName":"Hotfix.Kettle"}}
        ]}]})"),
                       SceneMode::Single);
    EXPECT_THAT(Said(), ElementsAre("tea created with host"));
}

}  // namespace engine::test
