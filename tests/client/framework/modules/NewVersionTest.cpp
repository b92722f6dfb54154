#include "client/entrance/hotfix/HotFixManager.h"
#include "tests/client/entrance/hotfix/FakeCloud.h"
#include "tests/client/framework/modules/ModulesTest.h"

namespace engine::test {

using Telvo::Zuzi::QEL::HotFix::HotFixManager;
using Telvo::Zuzi::QEL::HotFix::Protocol::IHotFixManager;

TEST_F(ModulesTest, AcceptedUpdateInstallsAndRunsNewScripts) {
    Ship("TLHotfix.dll", ModuleBytes("1"));
    Ship("local/version_config.json", R"({"version_num":"1.0.0.0","contents":[]})");
    // The cloud settings lead to the package "telvo" on the test's server.
    const auto cloud = std::make_shared<FakeCloud>();
    cloud->texts = {
        {"PreloadingPersonalSpace", ""}, {"cloud-control-count", "1"}, {"hotfix", server.Url("/content")}};
    Register<ICloudControllerManager>(cloud);
    RegisterEnvironment(server.Url(""));
    Register<IHotFixManager>(std::make_shared<HotFixManager>());

    Publish("1.0.0.1", {{"TLHotfix.dll", ModuleBytes("2")}, {"notes.txt", "new"}});

    // The update flow offers the new version. The test accepts.
    const auto flow = ServiceManager::Get<IHotFixManager>();
    bool finished = false;
    float offeredSize = 0;
    flow->Init([&] { finished = true; },
               [&](auto offer) {
                   offeredSize = offer->UpdateSize();
                   offer->StartUpdate();
               },
               [](auto error) { ADD_FAILURE() << error->errorMessage; }, [](float) {}, nullptr);
    flow->StartHotFix();
    RunFramesUntil([&] { return finished; });
    // The size in kilobytes: the module, and three bytes of notes.
    EXPECT_FLOAT_EQ(offeredSize, static_cast<float>(ModuleBytes("2").size() + 3) / 1024);

    // The new main module runs, and scenes can use its scripts.
    const auto manager = ServiceManager::Get<IInternalAssetsManager>();
    manager->Init("TLHotfix.dll", "TLHotfix.pdb", false);
    manager->SetAssets(PackageAt("telvo"));
    manager->LoadScript();
    EXPECT_THAT(TakeModuleLog(), ElementsAre("tea loaded 2", "tea main 2"));
    Scenes::Get().Open("Test", JsonData::Parse(R"({"children":[{"name":"Pot","components":[
        {"type":"Telvo.APPFramework.Internal.InternalXRBehaviourOrbix","fields":{"scriptClassName":"Hotfix.Kettle"}}
        ]}]})"),
                       SceneMode::Single);
    EXPECT_THAT(TakeModuleLog(), ElementsAre("tea created with host"));
}

}  // namespace engine::test
