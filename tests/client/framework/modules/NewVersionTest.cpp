#include "client/entrance/hotfix/HotFixManager.h"
#include "tests/client/entrance/hotfix/FakeCloud.h"
#include "tests/client/framework/modules/ModulesTest.h"

namespace engine::test {

using Telvo::Zuzi::QEL::HotFix::HotFixManager;
using Telvo::Zuzi::QEL::HotFix::Protocol::IHotFixManager;

/// Fixture with the update flow that runs at the client's start. It updates the client's own package from
/// this test's server. Version 1.0.0.0 is shipped, with edition 1 of the main module.
class NewVersionTest : public ModulesTest {
protected:
    NewVersionTest() {
        Ship("TLHotfix.dll", MainModule(1));
        Ship("local/version_config.json", R"({"version_num":"1.0.0.0","contents":[]})");

        // The client gets the package's address from its remote configuration.
        const auto cloud = std::make_shared<FakeCloud>();
        cloud->texts = {{"PreloadingPersonalSpace", ""},
                        {"cloud-control-count", "1"},
                        {"hotfix", server.Url("/content")}};
        Register<ICloudControllerManager>(cloud);
        RegisterEnvironment(server.Url(""));
        Register<IHotFixManager>(std::make_shared<HotFixManager>());
    }
};

TEST_F(NewVersionTest, AcceptedUpdateInstallsAndRunsNewScripts) {
    Publish("1.0.0.1", {{"TLHotfix.dll", MainModule(2)}, {"notes.txt", "new"}});

    // Accept the update when it's offered.
    float kilobytes = 0;
    const auto accept = [&](const auto& offer) {
        kilobytes = offer->UpdateSize();
        offer->StartUpdate();
    };
    const auto fail = [](const auto& error) { ADD_FAILURE() << error->errorMessage; };
    bool finished = false;
    const auto flow = ServiceManager::Get<IHotFixManager>();
    flow->Init([&] { finished = true; }, accept, fail, /*process=*/[](float) {}, /*startUpdate=*/nullptr);
    flow->StartHotFix();
    RunFramesUntil([&] { return finished; });
    const size_t bytes = MainModule(2).size() + std::string("new").size();
    EXPECT_FLOAT_EQ(kilobytes, static_cast<float>(bytes) / 1024);

    // The new main module runs, and scenes can use its scripts.
    const auto manager = ServiceManager::Get<IInternalAssetsManager>();
    manager->Init("TLHotfix.dll", "TLHotfix.pdb", /*onlyShipped=*/false);
    manager->SetAssets(PackageAt("telvo"));
    manager->LoadScript();
    EXPECT_THAT(TakeModuleLog(), ElementsAre("loaded 2", ClientMainCalled));
    Scenes::Get().Open("Test", JsonData::Parse(R"({"children":[{"name":"Pot","components":[
        {"type":"Telvo.APPFramework.Internal.InternalXRBehaviourOrbix","fields":{"scriptClassName":"Hotfix.Kettle"}}
        ]}]})"),
                       SceneMode::Single);
    EXPECT_THAT(TakeModuleLog(), ElementsAre("created with host"));
}

}  // namespace engine::test
