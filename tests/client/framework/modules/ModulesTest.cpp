#include "client/facade/scripts/XRBehaviour.h"
#include "client/framework/modules/ComponentHotUpdateManager.h"
#include "client/framework/modules/XRBehaviour.h"
#include "engine/assets/AssetKinds.h"
#include "engine/base/Errors.h"
#include "tests/client/framework/modules/ScriptsTest.h"

namespace engine::test {

TEST_F(ModulesTest, DownloadedMainModuleReplacesTheShippedOneOnlyIfItIsIntact) {
    Ship("TLHotfix.dll", ModuleBytes("1"));
    Publish("1.0.0.1", {{"TLHotfix.dll", ModuleBytes("2")}});
    const Lines shippedLoads{"tea loaded 1", "tea main 2"};

    const auto manager = SetUpClientPackage();
    manager->UnLoadScript();
    manager->LoadScript();
    EXPECT_EQ(TakeModuleLog(), shippedLoads);

    EXPECT_EQ(CheckAndUpdate(), "");
    manager->LoadScript();
    EXPECT_THAT(TakeModuleLog(), ElementsAre("tea loaded 2", "tea main 2"));
    manager->UnLoadScript();
    EXPECT_THAT(TakeModuleLog(), ElementsAre("tea unloaded"));

    // The shipped module is loaded if the downloaded one is unusable: first with a folder in its place.
    files::Remove(home + "/TLHotfix.dll");
    files::Write(home + "/TLHotfix.dll/a", "");
    manager->LoadScript();
    EXPECT_EQ(TakeModuleLog(), shippedLoads);
    files::Remove(home + "/TLHotfix.dll");

    const std::string list = files::Read(home + "/version_config.json"), good = ModuleBytes("2");
    std::string damaged = good;
    damaged[damaged.size() / 2] ^= 1;
    // The mark in this module says that it was compiled with other headers than the client. Apart from that,
    // the module is undamaged, and the version list has its checksum.
    const std::string mark = "script module, interface ";
    std::string foreign = good;
    foreign[foreign.find(mark) + mark.size()] = 'x';
    const struct {
        const char* what;
        std::string module, versionList;
    } cases[] = {
        {"damaged", damaged, list},
        {"incomplete", good.substr(0, 5000), list},
        {"another module than in the version list", ModuleBytes("A"), list},
        {"compiled with other headers", foreign, ReplaceAll(list, ToHex(Md5(good)), ToHex(Md5(foreign)))},
        {"damaged version list", good, "{"},
        {"no checksum in the version list", good, R"({"contents":[{"path":"TLHotfix.dll"}]})"}};
    for (const auto& one : cases) {
        files::Write(home + "/TLHotfix.dll", one.module);
        files::Write(home + "/version_config.json", one.versionList);
        log.clear();
        manager->LoadScript();
        EXPECT_EQ(TakeModuleLog(), shippedLoads) << one.what;
        EXPECT_FALSE(log.empty()) << one.what;
    }

    // Without a shipped module, nothing is loaded: neither the last one of the cases, nor a missing one.
    files::Remove(folder + "/shipped/config/TLHotfix.dll");
    EXPECT_THROW(manager->LoadScript([] { FAIL(); }), ModuleError);
    files::Remove(home + "/TLHotfix.dll");
    EXPECT_THROW(manager->LoadScript([] { FAIL(); }), FileError);
}

TEST_F(ModulesTest, PathOutsideThePackageIsRefused) {
    Ship("TLHotfix.dll", ModuleBytes("1"));
    const auto manager = SetUpClientPackage();
    EXPECT_THROW(manager->LoadComponentScript("../TLHotfix.dll", nullptr), InvalidArgumentError);
    EXPECT_THROW(manager->SetAssets(PackageAt("../home")), InvalidArgumentError);
}

/// The client looks up its windows in Catalog::OfSpace(). So that catalog must also find updated content of
/// the client's own package.
TEST_F(ModulesTest, PublishedContentIsUsedOnlyWithAnIntactModule) {
    // The shipped catalog has the texts "menu" and "later", the published one only "menu".
    const std::string start = R"({"format":1,"entries":[{"key":"menu","kind":"text","url":"menu.txt"})";
    files::Write(folder + "/shipped/catalog.json",
                 start + R"(,{"key":"later","kind":"text","url":"later.txt"}]})");
    files::Write(folder + "/shipped/menu.txt", "old");
    files::Write(folder + "/shipped/later.txt", "shipped");
    Ship("TLHotfix.dll", ModuleBytes("1"));
    const auto loadText = [](const std::string& key) {
        const auto load = Catalog::OfSpace().LoadAsset<TextFile>(key);
        load->Wait();
        return load->Result() ? load->Result()->bytes : load->Error();
    };
    Catalog::OfClient().Reset();
    Catalog::OfSpace().Reset();
    EXPECT_EQ(loadText("menu"), "old");

    // After an update, published texts replace the shipped ones. The others stay.
    Publish("1.0.0.1",
            {{"TLHotfix.dll", ModuleBytes("2")}, {"menu.txt", "new"}, {"catalog.json", start + "]}"}});
    EXPECT_EQ(CheckAndUpdate(), "");
    ServiceManager::Get<IAssetsManager>()->Init("Hotfix.dll", "Hotfix.pdb", false);
    SetUpClientPackage()->LoadScript();
    EXPECT_EQ(loadText("menu"), "new");
    EXPECT_EQ(loadText("later"), "shipped");

    // With a damaged module, the client goes back to the shipped module and its texts.
    files::Write(home + "/TLHotfix.dll", "damaged");
    SetUpClientPackage()->LoadScript();
    EXPECT_EQ(loadText("menu"), "old");
}

TEST_F(ModulesTest, ComponentsLoadAfterTheirDependencies) {
    for (const std::string name : {"A", "B", "C", "D"})
        Ship("Components/" + name + ".dll", ModuleBytes(name));
    Ship(
        "Components/manifest.json",
        R"({"HotUpdate_Dlls":["A.dll"],"dependencys":{"A.dll":["B.dll","C.dll"],"B.dll":["D.dll"],"C.dll":["D.dll"],
             "E.dll":["D.dll"],"x":["y"],"y":["x"]}})");

    // First load a package whose manifest names a missing module. After this package has been deleted, the
    // client must use the shipped manifest.
    files::Write(home + "/Components/manifest.json", R"({"dependencys":{"TLHotfix.dll":["New.dll"]}})");
    EXPECT_THROW(SetUpClientPackage()->LoadScript(), FileError);
    files::Remove(home);

    // The manifest's dependencies, in the order in which they must be loaded.
    const auto manager = SetUpClientPackage();
    const auto manifest = ServiceManager::Get<Protocol::IComponentHotUpdateManager>();
    EXPECT_THAT(manifest->GetDependencyByName("A.dll"), ElementsAre("D.dll", "B.dll", "C.dll"));
    EXPECT_THAT(manifest->GetDependencyByName("x"), ElementsAre("y"));
    EXPECT_THAT(manifest->GetDependencyByName("D.dll"), ElementsAre());
    EXPECT_THAT(manifest->GetAllDependency(),
                ElementsAre("D.dll", "B.dll", "C.dll", "A.dll", "E.dll", "y", "x"));
    EXPECT_THAT(*manifest->GetHotUpdateAssemblies(), ElementsAre("A.dll"));

    // Each module logs a line when it's loaded.
    std::string loaded;
    manager->LoadComponentScript("A.dll", [&](ScriptModule& module) { loaded = module.Name(); });
    EXPECT_EQ(loaded, "A");
    EXPECT_THAT(TakeModuleLog(), ElementsAre("component D", "component B", "component C", "component A"));
    // Types are only found in modules that were loaded as dependencies of others.
    EXPECT_TRUE(manager->GetAssemblyType("B.dll", "TeaB.Part"));
    EXPECT_FALSE(manager->GetAssemblyType("A.dll", "TeaA.Part"));

    // Loading E.dll loads nothing new: it has the same bytes as A.dll and needs only D.dll, and both A.dll
    // and D.dll are loaded already.
    Ship("Components/E.dll", ModuleBytes("A"));
    manager->LoadComponentScript("E.dll", nullptr);
    EXPECT_THAT(TakeModuleLog(), ElementsAre());
}

TEST_F(ModulesTest, ClientUsesItsDownloadedCatalogIfThereIsOne) {
    Impl::InternalAssetsManager client;
    client.SetAssets(PackageAt("home"));
    EXPECT_EQ(client.InternalIdTransform("/x/catalog.json"), "/x/catalog.json");

    files::Write(home + "/catalog.json", "{}");
    EXPECT_EQ(client.InternalIdTransform("/x/catalog.json"), home + "/catalog.json");
    EXPECT_EQ(client.InternalIdTransform("/x/home/lamp"), "/x/home/lamp");
}

TEST_F(ModulesTest, WorldPathsLeadToTheCurrentPackage) {
    Impl::AssetsManager worlds;
    worlds.SetAssets(PackageAt("home"));
    EXPECT_EQ(worlds.AddressableTransform("/x/settings.json"), home + "/settings.json");
    EXPECT_EQ(worlds.AddressableTransform("https://a/home/lamp"), "https://a/home/lamp");

    // In another package, its folder replaces that of the first one.
    worlds.SetAssets(PackageAt("garden"));
    EXPECT_EQ(worlds.AddressableTransform("https://a/home/home/lamp"), "https://a/garden/garden/lamp");
    EXPECT_EQ(worlds.AddressableTransform("https://a/homes/home.png"), "https://a/homes/home.png");
    EXPECT_EQ(worlds.AddressableTransform(home + "/lamp"), folders::Persistent() + "/garden/lamp");
    EXPECT_EQ(worlds.AddressableTransform(home + "/catalog.json"),
              folders::Persistent() + "/garden/catalog.json");
    // An existing path stays as it is.
    EXPECT_EQ(worlds.AddressableTransform(folder), folder);
}

TEST_F(ModulesTest, WorldCatalogIsReadAgainAfterEachUpdate) {
    const auto worlds = ServiceManager::Get<IAssetsManager>();
    worlds->Init("Hotfix.dll", "Hotfix.pdb", false);
    worlds->SetAssets(PackageAt("home"));
    const auto loadLamp = [&] {
        const auto load = worlds->LoadAssetAsync<TextFile>("lamp");
        load->Wait();
        return load->Result() ? load->Result()->bytes : "none";
    };
    EXPECT_EQ(loadLamp(), "none");
    for (const std::string version : {"1", "2"}) {
        Publish(
            "1.0.0." + version,
            {{"Hotfix.dll", ModuleBytes("1")},
             {"lamp.txt", version},
             {"catalog.json", R"({"format":1,"entries":[{"key":"lamp","kind":"text","url":"lamp.txt"}]})"}});
        EXPECT_EQ(CheckAndUpdate(), "");
        worlds->LoadScript();
        EXPECT_EQ(loadLamp(), version);
    }
}

/// Fixture for host components and the scripts that they attach to their objects.
class HostsTest : public ScriptsTest {
protected:
    /// Tests a host component for worlds' scripts. `Behaviour`: base class of these scripts. `name`: the
    /// host's type. `script`: a fitting script. `other`: a script with another base class.
    template <typename Host, typename Behaviour>
    void ExpectHostAttachesScript(const std::string& name, const std::string& script,
                                  const std::string& other) {
        SceneObject* pot = OpenScene(name, script);
        EXPECT_THAT(TakeModuleLog(), ElementsAre("tea created with host"));
        // DllClass() returns the attached script.
        auto host = pot->GetComponent<Host>();
        ASSERT_TRUE(host->GenClass);
        EXPECT_EQ(host->DllClass(), pot->GetComponent<Behaviour>());
        EXPECT_TRUE(host->DllClass()->OnUIEventListener("PointerClick", *pot));
        EXPECT_THAT(TakeModuleLog(), ElementsAre());

        // A host component doesn't attach a script with the wrong base class. The object stays active.
        pot = OpenScene(name, other);
        EXPECT_TRUE(pot->Active());
        host = pot->GetComponent<Host>();
        EXPECT_FALSE(host->GenClass);
        TakeModuleLog();

        // Other code can add a script later: it sets `scriptClassName` and calls DllClass().
        host->scriptClassName = script;
        Behaviour* late = host->DllClass();
        ASSERT_TRUE(late);
        EXPECT_EQ(late, host->DllClass());
        EXPECT_THAT(TakeModuleLog(), ElementsAre("tea created alone", "tea init"));
    }
};

TEST_F(HostsTest, HostAttachesOnlyAFittingClientScript) {
    const struct {
        /// The host component's type, and a script for it.
        std::string host, script;
        /// Whether the object stays active if the script's class doesn't fit.
        bool staysActive;
    } cases[] = {{"APPFramework.Internal.InternalXRBehaviourOrbix", "Hotfix.Kettle", false},
                 {"VR.Vask.XRBehaviourOrbix", "Hotfix.Bowl", true}};
    for (const auto& [host, script, staysActive] : cases) {
        EXPECT_TRUE(OpenScene(host, script)->Active());
        EXPECT_THAT(TakeModuleLog(), ElementsAre("tea created with host"));
        app.RunFrame();
        EXPECT_THAT(TakeModuleLog(), ElementsAre("tea frame"));

        // A script with another base class, a missing one, and none.
        EXPECT_EQ(OpenScene(host, "Hotfix.Custom.Cup")->Active(), staysActive);
        EXPECT_EQ(OpenScene(host, "Hotfix.Missing")->Active(), staysActive);
        EXPECT_TRUE(OpenScene(host, "")->Active());
        TakeModuleLog();
    }
}

TEST_F(HostsTest, ModuleClassIsFoundDespiteClientClassWithTheSameName) {
    // The module's class "Item" has one field, "title".
    const ScriptType* item = ServiceManager::Get<IAssetsManager>()->GetHotfixType("Item");
    ASSERT_TRUE(item);
    EXPECT_EQ(item->AsComponentType()->Fields().size(), 1u);
}

TEST_F(HostsTest, HostAttachesWorldScriptAndReturnsIt) {
    ExpectHostAttachesScript<Global::XRBehaviourOrbix, Global::XRBehaviour>(
        "APPFramework.Global.XRBehaviourOrbix", "Hotfix.Custom.Cup", "Hotfix.Kettle");
    namespace Facade = Telvo::VR::Vask::DeveloperTool;
    ExpectHostAttachesScript<Facade::XRBehaviourOrbix, Facade::XRBehaviour>(
        "VR.Vask.DeveloperTool.XRBehaviourOrbix", "Hotfix.Custom.Spoon", "Hotfix.Bowl");
}

}  // namespace engine::test
