#include "client/facade/scripts/XRBehaviour.h"
#include "client/framework/modules/ComponentHotUpdateManager.h"
#include "client/framework/modules/XRBehaviour.h"
#include "engine/assets/AssetKinds.h"
#include "engine/base/Errors.h"
#include "tests/client/framework/modules/ScriptsTest.h"

namespace engine::test {

TEST_F(ModulesTest, OnlyVerifiedModulesRun) {
    Ship("TLHotfix.dll", Module("1"));
    Publish("1.0.0.1", {{"TLHotfix.dll", Module("2")}});
    const Lines old{"tea loaded 1", "tea main 2"}, fresh{"tea loaded 2", "tea main 2"};

    const auto manager = Internal();
    manager->UnLoadScript();
    manager->LoadScript();
    EXPECT_EQ(Said(), old);
    EXPECT_EQ(Update(), "");
    manager->LoadScript();
    EXPECT_EQ(Said(), fresh);
    manager->UnLoadScript();
    EXPECT_THAT(Said(), ElementsAre("tea unloaded"));

    // Files that the client must not load as its main module: a damaged one, an incomplete one, a module that
    // isn't the one in the version list, one that was compiled with other headers than the client, and one
    // without a checksum in the version list.
    const std::string list = files::Read(home + "/version_config.json"), good = Module("2");
    std::string damaged = good;
    damaged[damaged.size() / 2] ^= 1;
    // The mark in this module says that it was compiled with other headers than the client. Apart from that,
    // the module is undamaged, and the version list has its checksum.
    const std::string mark = "script module, interface ";
    std::string foreign = good;
    foreign[foreign.find(mark) + mark.size()] = 'x';
    const std::pair<std::string, std::string> cases[] = {
        {damaged, list},     {good.substr(0, 5000), list},
        {Module("A"), list}, {foreign, ReplaceAll(list, ToHex(Md5(good)), ToHex(Md5(foreign)))},
        {good, "{"},         {good, R"({"contents":[{"path":"TLHotfix.dll"}]})"}};
    // A folder in place of the module can't be loaded either.
    files::Remove(home + "/TLHotfix.dll");
    files::Write(home + "/TLHotfix.dll/a", "");
    manager->LoadScript();
    EXPECT_EQ(Said(), old);
    files::Remove(home + "/TLHotfix.dll");
    for (const auto& [bytes, listed] : cases) {
        files::Write(home + "/TLHotfix.dll", bytes);
        files::Write(home + "/version_config.json", listed);
        log.clear();
        manager->LoadScript();
        EXPECT_EQ(Said(), old);
        EXPECT_FALSE(log.empty());
    }
    files::Remove(folder + "/shipped/config/TLHotfix.dll");
    EXPECT_THROW(manager->LoadScript([] { FAIL(); }), ModuleError);
    files::Remove(home + "/TLHotfix.dll");
    EXPECT_THROW(manager->LoadScript([] { FAIL(); }), FileError);
    EXPECT_THROW(manager->LoadComponentScript("../TLHotfix.dll", nullptr), InvalidArgumentError);
    EXPECT_THROW(manager->SetAssets(Package("../home")), InvalidArgumentError);
}

/// The client looks up its windows in Catalog::OfSpace(). So that catalog must also find updated content of
/// the client's own package.
TEST_F(ModulesTest, PublishedContentComesWithItsCode) {
    const std::string start = R"({"format":1,"entries":[{"key":"menu","kind":"text","url":"menu.txt"})";
    files::Write(folder + "/shipped/catalog.json",
                 start + R"(,{"key":"later","kind":"text","url":"later.txt"}]})");
    files::Write(folder + "/shipped/menu.txt", "old");
    files::Write(folder + "/shipped/later.txt", "shipped");
    Ship("TLHotfix.dll", Module("1"));
    const auto text = [](const std::string& key) {
        const auto load = Catalog::OfSpace().LoadAsset<TextFile>(key);
        load->Wait();
        return load->Result() ? load->Result()->bytes : load->Error();
    };
    Catalog::OfClient().Reset();
    Catalog::OfSpace().Reset();
    EXPECT_EQ(text("menu"), "old");
    Publish("1.0.0.1", {{"TLHotfix.dll", Module("2")}, {"menu.txt", "new"}, {"catalog.json", start + "]}"}});
    EXPECT_EQ(Update(), "");
    ServiceManager::Get<IAssetsManager>()->Init("Hotfix.dll", "Hotfix.pdb", false);
    Internal()->LoadScript();
    EXPECT_EQ(text("menu"), "new");
    EXPECT_EQ(text("later"), "shipped");
    files::Write(home + "/TLHotfix.dll", "damaged");
    Internal()->LoadScript();
    EXPECT_EQ(text("menu"), "old");
}

TEST_F(ModulesTest, ComponentsLoadAfterWhatTheyNeed) {
    for (const std::string name : {"A", "B", "C", "D"}) Ship("Components/" + name + ".dll", Module(name));
    Ship(
        "Components/manifest.json",
        R"({"HotUpdate_Dlls":["A.dll"],"dependencys":{"A.dll":["B.dll","C.dll"],"B.dll":["D.dll"],"C.dll":["D.dll"],
             "E.dll":["D.dll"],"x":["y"],"y":["x"]}})");
    // First load a package whose manifest names a missing module. After this package has been deleted, the
    // client must use the shipped manifest.
    files::Write(home + "/Components/manifest.json", R"({"dependencys":{"TLHotfix.dll":["New.dll"]}})");
    EXPECT_THROW(Internal()->LoadScript(), FileError);
    files::Remove(home);
    const auto manager = Internal();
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
    EXPECT_THAT(Said(), ElementsAre("component D", "component B", "component C", "component A"));
    EXPECT_TRUE(manager->GetAssemblyType("B.dll", "TeaB.Part"));
    EXPECT_FALSE(manager->GetAssemblyType("A.dll", "TeaA.Part"));

    // Loading E.dll loads nothing new: it has the same bytes as A.dll and needs only D.dll, and both A.dll
    // and D.dll are loaded already.
    Ship("Components/E.dll", Module("A"));
    manager->LoadComponentScript("E.dll", nullptr);
    EXPECT_THAT(Said(), ElementsAre());
}

TEST_F(ModulesTest, CatalogsFollowThePackage) {
    Impl::InternalAssetsManager internal;
    internal.SetAssets(Package("home"));
    EXPECT_EQ(internal.InternalIdTransform("/x/catalog.json"), "/x/catalog.json");
    files::Write(home + "/catalog.json", "{}");
    EXPECT_EQ(internal.InternalIdTransform("/x/catalog.json"), home + "/catalog.json");
    EXPECT_EQ(internal.InternalIdTransform("/x/home/lamp"), "/x/home/lamp");

    Impl::AssetsManager worlds;
    worlds.SetAssets(Package("home"));
    EXPECT_EQ(worlds.AddressableTransform("/x/settings.json"), home + "/settings.json");
    EXPECT_EQ(worlds.AddressableTransform("https://a/home/lamp"), "https://a/home/lamp");
    worlds.SetAssets(Package("garden"));
    EXPECT_EQ(worlds.AddressableTransform("https://a/home/home/lamp"), "https://a/garden/garden/lamp");
    EXPECT_EQ(worlds.AddressableTransform("https://a/homes/home.png"), "https://a/homes/home.png");
    EXPECT_EQ(worlds.AddressableTransform(home + "/lamp"), folders::Persistent() + "/garden/lamp");
    EXPECT_EQ(worlds.AddressableTransform(home + "/catalog.json"),
              folders::Persistent() + "/garden/catalog.json");
    EXPECT_EQ(worlds.AddressableTransform(folder), folder);
}

TEST_F(ModulesTest, AWorldsCatalogCountsOnceThePackageIsComplete) {
    const auto worlds = ServiceManager::Get<IAssetsManager>();
    worlds->Init("Hotfix.dll", "Hotfix.pdb", false);
    worlds->SetAssets(Package("home"));
    const auto lamp = [&] {
        const auto load = worlds->LoadAssetAsync<TextFile>("lamp");
        load->Wait();
        return load->Result() ? load->Result()->bytes : "none";
    };
    EXPECT_EQ(lamp(), "none");
    for (const std::string version : {"1", "2"}) {
        Publish("1.0.0." + version,
                {{"Hotfix.dll", Module("1")},
                 {"lamp.txt", version},
                 {"catalog.json",
                  R"({"format":1,"entries":[{"key":"lamp","kind":"text","url":"lamp.txt"}]})"}});
        EXPECT_EQ(Update(), "");
        worlds->LoadScript();
        EXPECT_EQ(lamp(), version);
    }
}

class HostsTest : public ScriptsTest {
protected:
    template <typename Host, typename Behaviour>
    void TryWorldHost(const std::string& name, const std::string& script, const std::string& other) {
        SceneObject* pot = Open(name, script);
        EXPECT_THAT(Said(), ElementsAre("tea created with host"));
        auto host = pot->GetComponent<Host>();
        ASSERT_TRUE(host->GenClass);
        EXPECT_EQ(host->DllClass(), pot->GetComponent<Behaviour>());
        EXPECT_TRUE(host->DllClass()->OnUIEventListener("PointerClick", *pot));
        EXPECT_THAT(Said(), ElementsAre());

        // A host component doesn't attach a script with the wrong base class. The object stays active.
        pot = Open(name, other);
        EXPECT_TRUE(pot->Active());
        host = pot->GetComponent<Host>();
        EXPECT_FALSE(host->GenClass);
        Said();
        // Other code can add a script later: it sets `scriptClassName` and calls DllClass().
        host->scriptClassName = script;
        Behaviour* late = host->DllClass();
        ASSERT_TRUE(late);
        EXPECT_EQ(late, host->DllClass());
        EXPECT_THAT(Said(), ElementsAre("tea created alone", "tea init"));
    }
};

TEST_F(HostsTest, HostsOfTheMainPackageAttachThem) {
    // For each kind of host component, which attaches a script to its object: the component's type, a script
    // for it, and whether the object stays active if the script's class doesn't fit.
    const std::tuple<std::string, std::string, bool> hosts[] = {
        {"APPFramework.Internal.InternalXRBehaviourOrbix", "Hotfix.Kettle", false},
        {"VR.Vask.XRBehaviourOrbix", "Hotfix.Bowl", true}};
    for (const auto& [host, script, staysOn] : hosts) {
        EXPECT_TRUE(Open(host, script)->Active());
        EXPECT_THAT(Said(), ElementsAre("tea created with host"));
        app.RunFrame();
        EXPECT_THAT(Said(), ElementsAre("tea frame"));
        EXPECT_EQ(Open(host, "Hotfix.Custom.Cup")->Active(), staysOn);
        EXPECT_EQ(Open(host, "Hotfix.Missing")->Active(), staysOn);
        EXPECT_TRUE(Open(host, "")->Active());
        Said();
    }
}

TEST_F(HostsTest, AModulesClassIsItsOwnWhateverItsName) {
    const ScriptType* item = ServiceManager::Get<IAssetsManager>()->GetHotfixType("Item");
    ASSERT_TRUE(item);
    EXPECT_EQ(item->AsComponentType()->Fields().size(), 1u);
}

TEST_F(HostsTest, HostsOfWorldsKeepThem) {
    TryWorldHost<Global::XRBehaviourOrbix, Global::XRBehaviour>("APPFramework.Global.XRBehaviourOrbix",
                                                                "Hotfix.Custom.Cup", "Hotfix.Kettle");
    namespace Facade = Telvo::VR::Vask::DeveloperTool;
    TryWorldHost<Facade::XRBehaviourOrbix, Facade::XRBehaviour>("VR.Vask.DeveloperTool.XRBehaviourOrbix",
                                                                "Hotfix.Custom.Spoon", "Hotfix.Bowl");
}

}  // namespace engine::test
