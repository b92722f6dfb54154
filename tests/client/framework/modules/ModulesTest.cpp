#include "client/facade/scripts/XRBehaviour.h"
#include "client/framework/modules/ComponentHotUpdateManager.h"
#include "client/framework/modules/XRBehaviour.h"
#include "engine/assets/AssetKinds.h"
#include "engine/base/Errors.h"
#include "tests/client/framework/modules/ScriptsTest.h"

namespace engine::test {

namespace {

/// Returns a catalog that contains these texts. Each text is in a file: "tea" in "tea.txt".
std::string CatalogWithTexts(const Lines& keys) {
    Lines entries;
    for (const std::string& key : keys)
        entries.push_back(R"({"key":")" + key + R"(","kind":"text","url":")" + key + R"(.txt"})");
    return R"({"format":1,"entries":[)" + Join(entries, ",") + "]}";
}

/// Waits until the text is loaded, and returns it. Returns "none" if that fails.
std::string AwaitText(const std::shared_ptr<AssetLoad<TextFile>>& load) {
    load->Wait();
    return load->Result() ? load->Result()->bytes : "none";
}

}  // namespace

// --- The main module of the client's own package

TEST_F(ModulesTest, DownloadedMainModuleReplacesTheShippedOne) {
    Ship("TLHotfix.dll", MainModule(1));
    const auto manager = SetUpClientPackage();
    manager->UnLoadScript();  // does nothing yet
    manager->LoadScript();
    EXPECT_THAT(TakeModuleLog(), ElementsAre("loaded 1", ClientMainCalled));

    Publish("1.0.0.1", {{"TLHotfix.dll", MainModule(2)}});
    EXPECT_EQ(CheckAndUpdate(), "");
    manager->LoadScript();
    EXPECT_THAT(TakeModuleLog(), ElementsAre("loaded 2", ClientMainCalled));
    manager->UnLoadScript();
    EXPECT_THAT(TakeModuleLog(), ElementsAre("unloaded"));
}

TEST_F(ModulesTest, ShippedMainModuleReplacesAnUnusableOne) {
    const std::string good = MainModule(2);
    Ship("TLHotfix.dll", MainModule(1));
    Publish("1.0.0.1", {{"TLHotfix.dll", good}});
    ASSERT_EQ(CheckAndUpdate(), "");
    const auto manager = SetUpClientPackage();

    std::string damaged = good;
    damaged[damaged.size() / 2] ^= 1;
    // Change the mark that tells with which of the client's headers a module was compiled.
    const std::string mark = "script module, interface ";
    std::string otherHeaders = good;
    otherHeaders[good.find(mark) + mark.size()] = 'x';

    const std::string list = PublishedList();
    const struct {
        const char* what;
        std::string module, versionList;
    } cases[] = {{"damaged", damaged, list},
                 {"incomplete", good.substr(0, 5000), list},
                 {"another module than in the version list", ComponentModule("A"), list},
                 {"compiled with other headers", otherHeaders,
                  ReplaceAll(list, ToHex(Md5(good)), ToHex(Md5(otherHeaders)))},
                 {"damaged version list", good, "{"},
                 {"no checksum in the version list", good, R"({"contents":[{"path":"TLHotfix.dll"}]})"}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        files::Write(home + "/TLHotfix.dll", one.module);
        files::Write(home + "/version_config.json", one.versionList);
        log.clear();
        manager->LoadScript();
        EXPECT_THAT(TakeModuleLog(), ElementsAre("loaded 1", ClientMainCalled));
        EXPECT_FALSE(log.empty());
    }

    // A folder with the module's name.
    files::Remove(home + "/TLHotfix.dll");
    files::Write(home + "/TLHotfix.dll/a.txt", "");
    files::Write(home + "/version_config.json", list);
    manager->LoadScript();
    EXPECT_THAT(TakeModuleLog(), ElementsAre("loaded 1", ClientMainCalled));
}

TEST_F(ModulesTest, LoadScriptThrowsWithoutAUsableMainModule) {
    const auto manager = SetUpClientPackage();
    const auto onLoaded = [] { FAIL(); };
    EXPECT_THROW(manager->LoadScript(onLoaded), FileError);

    // The package has a module, but no checksum for it.
    files::Write(home + "/TLHotfix.dll", MainModule(2));
    files::Write(home + "/version_config.json", R"({"contents":[{"path":"TLHotfix.dll"}]})");
    EXPECT_THROW(manager->LoadScript(onLoaded), ModuleError);
}

TEST_F(ModulesTest, PathOutsideThePackageIsRefused) {
    Ship("TLHotfix.dll", MainModule(1));
    const auto manager = SetUpClientPackage();
    EXPECT_THROW(manager->LoadComponentScript("../TLHotfix.dll", nullptr), InvalidArgumentError);
    EXPECT_THROW(manager->SetAssets(PackageAt("../home")), InvalidArgumentError);
}

// --- Catalogs, which tell where a package's assets are

TEST_F(ModulesTest, DownloadedTextsAreUsedOnlyWithAnIntactMainModule) {
    files::Write(folder + "/shipped/catalog.json", CatalogWithTexts({"welcome", "goodbye"}));
    files::Write(folder + "/shipped/welcome.txt", "shipped");
    files::Write(folder + "/shipped/goodbye.txt", "shipped");
    Ship("TLHotfix.dll", MainModule(1));
    Catalog::OfClient().Reset();
    Catalog::OfSpace().Reset();
    // Use the catalog of worlds' packages. It must also find the client's own texts.
    const auto loadText = [](const std::string& key) {
        return AwaitText(Catalog::OfSpace().LoadAsset<TextFile>(key));
    };
    EXPECT_EQ(loadText("welcome"), "shipped");

    // Only one of the two texts is published.
    Publish("1.0.0.1", {{"TLHotfix.dll", MainModule(2)},
                        {"welcome.txt", "downloaded"},
                        {"catalog.json", CatalogWithTexts({"welcome"})}});
    EXPECT_EQ(CheckAndUpdate(), "");
    SetUpWorldPackages();
    SetUpClientPackage()->LoadScript();
    EXPECT_EQ(loadText("welcome"), "downloaded");
    EXPECT_EQ(loadText("goodbye"), "shipped");

    files::Write(home + "/TLHotfix.dll", "damaged");
    SetUpClientPackage()->LoadScript();
    EXPECT_EQ(loadText("welcome"), "shipped");
}

TEST_F(ModulesTest, WorldCatalogIsReadAgainAfterEachUpdate) {
    const auto worlds = SetUpWorldPackages();
    worlds->SetAssets(PackageAt("home"));
    EXPECT_EQ(AwaitText(worlds->LoadAssetAsync<TextFile>("weather")), "none");

    for (const std::string weather : {"sun", "rain"}) {
        PublishNextVersion({{"Hotfix.dll", MainModule(1)},
                            {"weather.txt", weather},
                            {"catalog.json", CatalogWithTexts({"weather"})}});
        EXPECT_EQ(CheckAndUpdate(), "");
        worlds->LoadScript();
        EXPECT_EQ(AwaitText(worlds->LoadAssetAsync<TextFile>("weather")), weather);
    }
}

// The next two tests call the functions that tell a catalog which path to read in place of another one.

TEST_F(ModulesTest, ClientReadsItsDownloadedCatalogIfThereIsOne) {
    Impl::InternalAssetsManager client;
    client.SetAssets(PackageAt("home"));
    EXPECT_EQ(client.InternalIdTransform("/shipped/catalog.json"), "/shipped/catalog.json");

    files::Write(home + "/catalog.json", "{}");
    EXPECT_EQ(client.InternalIdTransform("/shipped/catalog.json"), home + "/catalog.json");
    // Other files stay where they are.
    EXPECT_EQ(client.InternalIdTransform("/shipped/home/lamp"), "/shipped/home/lamp");
}

TEST_F(ModulesTest, WorldPathsLeadToTheCurrentPackage) {
    Impl::AssetsManager worlds;
    worlds.SetAssets(PackageAt("home"));
    EXPECT_EQ(worlds.AddressableTransform("/shipped/settings.json"), home + "/settings.json");
    EXPECT_EQ(worlds.AddressableTransform("https://a/home/lamp"), "https://a/home/lamp");

    // In another package, its folder replaces that of the first one.
    worlds.SetAssets(PackageAt("garden"));
    const std::string garden = folders::Persistent() + "/garden";
    EXPECT_EQ(worlds.AddressableTransform("https://a/home/home/lamp"), "https://a/garden/garden/lamp");
    EXPECT_EQ(worlds.AddressableTransform(home + "/lamp"), garden + "/lamp");
    EXPECT_EQ(worlds.AddressableTransform(home + "/catalog.json"), garden + "/catalog.json");
    // Neither "homes" nor "home.png" is the package's name.
    EXPECT_EQ(worlds.AddressableTransform("https://a/homes/home.png"), "https://a/homes/home.png");

    // The path of an existing file stays as it is.
    files::Write(home + "/sofa", "");
    EXPECT_EQ(worlds.AddressableTransform(home + "/sofa"), home + "/sofa");
}

// --- Component modules, and the manifest that tells which modules each of them needs

TEST_F(ModulesTest, ComponentIsLoadedAfterTheModulesThatItNeeds) {
    for (const std::string name : {"A", "B", "C", "D"})
        Ship("Components/" + name + ".dll", ComponentModule(name));
    // The modules x and y need each other. E.dll doesn't exist yet.
    Ship("Components/manifest.json", R"({"HotUpdate_Dlls":["A.dll"],"dependencys":{
        "A.dll":["B.dll","C.dll"],"B.dll":["D.dll"],"C.dll":["D.dll"],"E.dll":["D.dll"],
        "x":["y"],"y":["x"]}})");
    const auto manager = SetUpClientPackage();
    const auto manifest = ServiceManager::Get<Protocol::IComponentHotUpdateManager>();
    EXPECT_THAT(manifest->GetDependencyByName("A.dll"), ElementsAre("D.dll", "B.dll", "C.dll"));
    EXPECT_THAT(manifest->GetDependencyByName("x"), ElementsAre("y"));
    EXPECT_THAT(manifest->GetDependencyByName("D.dll"), ElementsAre());
    EXPECT_THAT(manifest->GetAllDependency(),
                ElementsAre("D.dll", "B.dll", "C.dll", "A.dll", "E.dll", "y", "x"));
    EXPECT_THAT(*manifest->GetHotUpdateAssemblies(), ElementsAre("A.dll"));

    std::string loaded;
    manager->LoadComponentScript("A.dll", [&](ScriptModule& module) { loaded = module.Name(); });
    EXPECT_EQ(loaded, "A");
    EXPECT_THAT(TakeModuleLog(), ElementsAre("component D", "component B", "component C", "component A"));

    // GetAssemblyType() only knows modules that another one needs.
    EXPECT_TRUE(manager->GetAssemblyType("B.dll", "TeaB.Part"));
    EXPECT_FALSE(manager->GetAssemblyType("A.dll", "TeaA.Part"));

    // E.dll is a copy of A.dll, which isn't loaded again.
    Ship("Components/E.dll", ComponentModule("A"));
    manager->LoadComponentScript("E.dll", nullptr);
    EXPECT_THAT(TakeModuleLog(), ElementsAre());
}

TEST_F(ModulesTest, ManifestOfADeletedPackageIsForgotten) {
    Ship("TLHotfix.dll", MainModule(1));
    Ship("Components/manifest.json", R"({"dependencys":{}})");
    // According to the downloaded manifest, the main module needs a file that doesn't exist.
    files::Write(home + "/Components/manifest.json", R"({"dependencys":{"TLHotfix.dll":["Missing.dll"]}})");
    EXPECT_THROW(SetUpClientPackage()->LoadScript(), FileError);

    files::Remove(home);
    SetUpClientPackage()->LoadScript();
    EXPECT_THAT(TakeModuleLog(), ElementsAre("loaded 1", ClientMainCalled));
}

// --- Hosts: components in a scene that attach a script to their object

TEST_F(ScriptsTest, ClientHostAttachesOnlyAFittingScript) {
    const struct {
        const char *host, *script;
        /// Whether the object stays active if its script is unusable.
        bool staysActive;
    } cases[] = {{"APPFramework.Internal.InternalXRBehaviourOrbix", "Hotfix.Kettle", false},
                 {"VR.Vask.XRBehaviourOrbix", "Hotfix.Bowl", true}};
    for (const auto& [host, script, staysActive] : cases) {
        SCOPED_TRACE(host);
        EXPECT_TRUE(OpenScene(host, script)->Active());
        EXPECT_THAT(TakeModuleLog(), ElementsAre("created with host"));
        app.RunFrame();
        EXPECT_THAT(TakeModuleLog(), ElementsAre("frame"));

        // A script that is for worlds, one that doesn't exist, and none.
        EXPECT_EQ(OpenScene(host, "Hotfix.Custom.Cup")->Active(), staysActive);
        EXPECT_EQ(OpenScene(host, "Hotfix.Missing")->Active(), staysActive);
        EXPECT_TRUE(OpenScene(host, "")->Active());
        TakeModuleLog();
    }
}

TEST_F(ScriptsTest, ModuleClassIsFoundDespiteClientClassWithTheSameName) {
    // The module's class "Item" has one field. The client's class has none.
    const ScriptType* item = ServiceManager::Get<IAssetsManager>()->GetHotfixType("Item");
    ASSERT_TRUE(item);
    EXPECT_EQ(item->AsComponentType()->Fields().size(), 1u);
}

/// Fixture for the hosts of worlds' scripts.
class WorldHostTest : public ScriptsTest {
protected:
    /// Tests a host with a script for it, and with one of the client's own package. `ScriptBase` is the base
    /// class of the host's scripts.
    template <typename Host, typename ScriptBase>
    void ExpectHostAttachesScript(const char* hostName, const char* script, const char* clientScript) {
        SCOPED_TRACE(hostName);
        SceneObject* pot = OpenScene(hostName, script);
        EXPECT_THAT(TakeModuleLog(), ElementsAre("created with host"));
        auto host = pot->GetComponent<Host>();
        ASSERT_TRUE(host->GenClass);
        // DllClass() returns the script that is attached already.
        EXPECT_EQ(host->DllClass(), pot->GetComponent<ScriptBase>());
        EXPECT_TRUE(host->DllClass()->OnUIEventListener("PointerClick", *pot));
        EXPECT_THAT(TakeModuleLog(), ElementsAre());

        // The host doesn't attach the client's script. Its object becomes active all the same.
        pot = OpenScene(hostName, clientScript);
        EXPECT_TRUE(pot->Active());
        host = pot->GetComponent<Host>();
        EXPECT_FALSE(host->GenClass);
        TakeModuleLog();

        // Other code can add a script later.
        host->scriptClassName = script;
        ScriptBase* const added = host->DllClass();
        ASSERT_TRUE(added);
        EXPECT_EQ(host->DllClass(), added);
        EXPECT_THAT(TakeModuleLog(), ElementsAre("created alone", "init"));
    }
};

TEST_F(WorldHostTest, WorldHostAttachesOnlyAFittingScript) {
    ExpectHostAttachesScript<Global::XRBehaviourOrbix, Global::XRBehaviour>(
        "APPFramework.Global.XRBehaviourOrbix", "Hotfix.Custom.Cup", "Hotfix.Kettle");
    namespace Facade = Telvo::VR::Vask::DeveloperTool;
    ExpectHostAttachesScript<Facade::XRBehaviourOrbix, Facade::XRBehaviour>(
        "VR.Vask.DeveloperTool.XRBehaviourOrbix", "Hotfix.Custom.Spoon", "Hotfix.Bowl");
}

}  // namespace engine::test
