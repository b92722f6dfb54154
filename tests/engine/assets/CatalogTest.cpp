#include "engine/assets/Catalog.h"

#include <atomic>
#include <thread>

#include "tests/engine/assets/CatalogFixture.h"

namespace engine::test {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

/// Whether a request succeeds or fails, and whether the caller waits for it or not, its handlers are called
/// once, and never in the frame in which the request or the handler was added.
TEST_F(CatalogTest, RequestCallsItsHandlersOnceInALaterFrame) {
    Ship({{"text", "text", "a.txt", "hello"},
          {"lamp", "template", "lamp.json", R"({"name":"Lamp"})"},
          {"Street", "scene", "street.json", "{}"},
          {"broken", "template", "broken.json", "{"}});
    Start();
    Catalog& catalog = Catalog::OfSpace();
    const std::string path = folders::Content() + "/catalog.json";
    const struct {
        const char* what;
        std::function<std::shared_ptr<LoadRequest>()> begin;
        LoadStatus result;
    } cases[] = {
        {"text", [&] { return catalog.LoadAsset<TextFile>("text"); }, LoadStatus::Succeeded},
        {"template", [&] { return catalog.LoadAsset<Template>("lamp"); }, LoadStatus::Succeeded},
        {"instance", [&] { return catalog.Instantiate("lamp"); }, LoadStatus::Succeeded},
        {"scene", [&] { return catalog.LoadScene("Street", SceneMode::Additive); }, LoadStatus::Succeeded},
        {"download", [&] { return catalog.Download("lamp"); }, LoadStatus::Succeeded},
        {"catalog file", [&] { return catalog.LoadCatalog(path); }, LoadStatus::Succeeded},
        {"unknown key", [&] { return catalog.LoadAsset<TextFile>("absent"); }, LoadStatus::Failed},
        {"wrong type", [&] { return catalog.LoadAsset<Template>("text"); }, LoadStatus::Failed},
        {"damaged file", [&] { return catalog.LoadAsset<Template>("broken"); }, LoadStatus::Failed},
        {"download of an unknown key", [&] { return catalog.Download("absent"); }, LoadStatus::Failed},
        {"missing catalog file", [&] { return catalog.LoadCatalog(path + "x"); }, LoadStatus::Failed},
    };
    for (const auto& expected : cases) {
        for (const bool waits : {false, true}) {
            SCOPED_TRACE(std::string(expected.what) + (waits ? ", with Wait()" : ""));
            int calls = 0;
            const auto countCall = [&](LoadRequest&) { ++calls; };
            std::shared_ptr<LoadRequest> load;

            // Begin the request in the middle of a frame. The rest of this frame mustn't complete it.
            app->queue.Queue([&] {
                load = expected.begin();
                load->Then(countCall);
                if (waits) {
                    load->Wait();
                    EXPECT_TRUE(load->Done());
                }
            });
            app->RunFrame();
            EXPECT_EQ(calls, 0);
            EXPECT_TRUE(load->KeepWaiting());

            // It completes in a later frame.
            ASSERT_TRUE(app->RunUntil([&] { return calls > 0; }, 100000));
            EXPECT_EQ(load->Status(), expected.result) << load->Error();
            EXPECT_EQ(load->Error().empty(), expected.result == LoadStatus::Succeeded);
            EXPECT_FALSE(load->KeepWaiting());
            app->RunFrame();
            EXPECT_EQ(calls, 1);

            // A handler that is added after that is called once, too, in the next frame.
            load->Then(countCall);
            EXPECT_EQ(calls, 1);
            app->RunFrame();
            app->RunFrame();
            EXPECT_EQ(calls, 2);
        }
    }
}

/// The client's catalog has the template `Key`: an object at (1, 0, 0), with a Sign that refers to the text
/// "words". In the scene there is an object "Wall" at (5, 0, 0).
class SignInstancesTest : public CatalogTest {
protected:
    static constexpr const char* Key = "mobile/Sign.prefab";

    SignInstancesTest() {
        Ship(
            {{Key,
              "template",
              "sign.json",
              R"({"name":"Sign","position":[1,0,0],"components":[{"type":"engine.test.Sign","fields":{"text":{"asset":"words"}}}]})",
              {"words"}},
             {"words", "text", "words.txt", "\xEF\xBB\xBFWelcome"}});  // begins with a byte order mark
        Start();
        wall = SceneObject::Create("Wall");
        wall->Transform().SetPosition({5, 0, 0});
    }

    /// Creates an object from the template, and blocks until it's there.
    static std::shared_ptr<InstanceLoad> CreateSign(SceneObject* parent = nullptr) {
        const auto load = Catalog::OfClient().Instantiate(Key, parent);
        load->Wait();
        return load;
    }

    SceneObject* wall;
};

TEST_F(SignInstancesTest, InstancesShareTheAssetsOfTheirTemplate) {
    // Both are requested before the template is loaded.
    const auto first = Catalog::OfClient().Instantiate(Key, wall),
               second = Catalog::OfClient().Instantiate(Key);
    first->Wait();
    second->Wait();

    // The position is relative to the parent.
    EXPECT_EQ(first->Result()->Transform().Position(), Vector3(6, 0, 0));
    EXPECT_EQ(second->Result()->Parent(), nullptr);

    const Asset<TextFile> text = first->Result()->GetComponent<Sign>()->text;
    EXPECT_EQ(text->Text(), "Welcome");  // without the byte order mark
    EXPECT_EQ(second->Result()->GetComponent<Sign>()->text, text);
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(SignInstancesTest, ChangesToTheTemplateLastAsLongAsSomethingUsesIt) {
    Catalog& catalog = Catalog::OfClient();
    const auto first = CreateSign(wall), second = CreateSign();

    // Code may change the template from which all instances are made.
    const auto load = catalog.LoadAsset<Template>(Key);
    load->Wait();
    load->Result()->Root().SetTag("new");

    // The request and the first instance still use it.
    catalog.ReleaseInstance(second->Result().Get());
    EXPECT_FALSE(second->Result());
    const auto third = CreateSign();
    EXPECT_EQ(third->Result()->Tag(), "new");

    // Nothing uses it any more, so it's loaded from its file again.
    load->Release();
    catalog.ReleaseInstance(third->Result().Get());
    catalog.ReleaseInstance(first->Result().Get());
    app->RunFrame();
    EXPECT_EQ(CreateSign()->Result()->Tag(), "");
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(SignInstancesTest, InstantiateFailsIfTheParentIsDestroyedMeanwhile) {
    const auto load = Catalog::OfClient().Instantiate(Key, wall);

    wall->Destroy();
    app->RunUntil([&] { return !load->KeepWaiting(); }, 100000);

    EXPECT_EQ(load->Status(), LoadStatus::Failed);
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(SignInstancesTest, HandlerIsNotCalledOnceItsOwnerIsDestroyed) {
    std::vector<std::string> calls;
    const auto load = CreateSign();
    load->Then([&](auto& load) { calls.push_back(load.Result()->Name()); });
    load->Then({&wall->Transform(), [&](auto&) { calls.push_back("gone"); }});

    wall->Destroy();
    app->RunUntil([&] { return !load->KeepWaiting(); });
    app->RunFrame();

    EXPECT_THAT(calls, ElementsAre("Sign"));  // only the handler without an owner
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(CatalogTest, InvalidEntriesOfACatalogAreLoggedAndLeftOut) {
    // The checksum isn't one, the second entry has no address, and the third isn't an object.
    files::Write(root + "/content/catalog.json", R"({"format":1,"entries":[
        {"key":"path","kind":"text","url":"good.txt","sha256":"../../escape"},
        {"key":"homeless","kind":"text"}, 5,
        {"key":"good","kind":"text","url":"good.txt"}]})");
    files::Write(root + "/content/good.txt", "good");

    Start();

    EXPECT_THAT(log, testing::Each(StartsWith(root + "/content/catalog.json")));
    EXPECT_THAT(log, testing::Contains(HasSubstr("\"path\": sha256")));
    EXPECT_EQ(log.size(), 6u);  // three entries, in each of the two catalogs
    EXPECT_THAT(TextOf(Catalog::OfClient(), "path"), HasSubstr("No catalog has"));
    EXPECT_EQ(TextOf(Catalog::OfClient(), "good"), "good");
}

TEST_F(CatalogTest, AssetLoadsWithoutADependencyThatNoCatalogHas) {
    Ship({{"good", "text", "good.txt", "good", {"ghost"}}});
    Start();

    EXPECT_EQ(TextOf(Catalog::OfClient(), "good"), "good");
    EXPECT_THAT(log, ElementsAre(HasSubstr("\"good\" needs \"ghost\"")));
}

TEST_F(CatalogTest, MissingOrChangedFileIsRefusedAndLogged) {
    files::Write(root + "/content/catalog.json", R"({"format":1,"entries":[
        {"key":"nowhere","kind":"text","url":"nowhere.txt"},
        {"key":"changed","kind":"text","url":"good.txt","size":4,"sha256":")" +
                                                     ToHex(Sha256("food")) + R"("},
        {"key":"short","kind":"text","url":"good.txt","size":9}]})");
    files::Write(root + "/content/good.txt", "good");
    Start();

    EXPECT_THAT(TextOf(Catalog::OfClient(), "nowhere"), HasSubstr("missing"));
    EXPECT_THAT(TextOf(Catalog::OfClient(), "changed"), HasSubstr("checksum"));
    EXPECT_THAT(TextOf(Catalog::OfClient(), "short"), HasSubstr("4 bytes instead of 9"));
    EXPECT_EQ(log.size(), 3u);  // one line for each file
}

TEST_F(CatalogTest, DownloadedPackageReplacesShippedFilesUntilReset) {
    Ship({{"name", "text", "name.txt", "shipped"},
          {"old", "text", "old.txt", "unchanged"},
          {"own", "text", "own.txt", "the client's"}});
    // The package has other content for "name". It lists "old", too, but lacks its file.
    const std::string package = folders::Persistent() + "/world";
    Write(package + "/catalog.json",
          {{"name", "text", "name.txt", "downloaded"}, {"old", "text", "old.txt", "unchanged"}});
    files::Remove(package + "/old.txt");
    Start();

    // Replaces the paths of the catalog and of its settings by those in the package.
    std::vector<std::string> askedFiles;
    const Catalog::LocationTransform toPackage([&](const std::string& location) {
        const std::string file = location.substr(location.rfind('/') + 1);
        askedFiles.push_back(file);
        return file == "settings.json" || file == "catalog.json" ? package + "/" + file : location;
    });

    // The catalog keeps its entries until it's cleared, so the transform has no effect yet.
    Catalog& space = Catalog::OfSpace();
    space.AddLocationTransform(toPackage);
    EXPECT_EQ(TextOf(space, "name"), "shipped");

    askedFiles.clear();
    space.Clear();
    space.SetPackage("world", false);
    EXPECT_EQ(TextOf(space, "name"), "downloaded");
    EXPECT_THAT(askedFiles, ElementsAre("settings.json", "catalog.json", "name.txt"));

    // What the package lacks comes from the shipped content. The client's own catalog doesn't use the
    // package.
    EXPECT_EQ(TextOf(space, "old"), "unchanged");
    EXPECT_EQ(TextOf(space, "own"), "the client's");
    EXPECT_EQ(TextOf(Catalog::OfClient(), "name"), "shipped");

    // Reset() reads the shipped catalog at once, so a transform that is added later doesn't change that.
    space.RemoveLocationTransform(toPackage);
    space.Reset();
    space.AddLocationTransform(toPackage);
    EXPECT_EQ(TextOf(space, "name"), "shipped");
}

TEST_F(CatalogTest, KeyIsLookedUpInTheNamedFileThenInTheShippedOneThenInTheNewest) {
    Ship({{"lamp", "text", "lamp.txt", "shipped"}});
    const std::string one = root + "/one/catalog_sc.json", two = root + "/two/catalog_sc.json";
    Write(one, {{"lamp", "text", "a.txt", "one"}, {"own", "text", "b.txt", "own one"}});
    Write(two, {{"lamp", "text", "a.txt", "two"}, {"own", "text", "b.txt", "own two"}});
    Start();
    Catalog& catalog = Catalog::OfSpace();
    for (const std::string& path : {one, two}) catalog.LoadCatalog(path);
    EXPECT_EQ(TextOf(catalog, "lamp", one), "one");
    EXPECT_EQ(TextOf(catalog, "lamp"), "shipped");
    EXPECT_EQ(TextOf(catalog, "own"), "own two");

    // A file that is loaded again replaces all of its keys. This one no longer has "own".
    Write(one, {{"lamp", "text", "a.txt", "newer"}});
    catalog.LoadCatalog(one);
    EXPECT_EQ(TextOf(catalog, "lamp", one), "newer");
    EXPECT_EQ(TextOf(catalog, "own", one), "own two");

    // Only the shipped file is left.
    catalog.Clear();
    EXPECT_EQ(TextOf(catalog, "lamp", one), "shipped");
}

/// Opens two scenes, one after the other.
class Guide : public Component {
public:
    /// The name of the active scene after each step
    std::vector<std::string> activeScenes;

    Task<> OpenScenes() {
        co_await LoadScene("Welcome", SceneMode::Single);
        activeScenes.push_back(Scenes::Get().ActiveScene().Name());
        const auto load = LoadScene("Initialize", SceneMode::Additive);
        co_await load;
        activeScenes.push_back(Scenes::Get().ActiveScene().Name());
    }
};

/// The client ships two scenes: "Welcome" with the object "Canvas", and "Initialize" with the object "Main".
/// Main has a Sign that refers to a text.
class ShippedScenesTest : public CatalogTest {
protected:
    ShippedScenesTest() {
        Ship({{"Welcome", "scene", "w.json", R"({"children":[{"name":"Canvas"}]})"},
              {"Initialize", "scene", "i.json", R"({"children":[{"name":"Main","components":[
                  {"type":"engine.test.Sign","fields":{"text":{"asset":"words"}}}]}]})"},
              {"words", "text", "words.txt", "Welcome"}});
        Start();
    }
};

TEST_F(ShippedScenesTest, TaskCanAwaitTheOpeningOfScenes) {
    SceneObject* object = SceneObject::Create("Guide");
    object->SurviveSceneLoads();
    Guide& guide = *object->AddComponent<Guide>();

    guide.StartTask(guide.OpenScenes());
    app->RunUntil([&] { return guide.activeScenes.size() == 2; }, 100000);

    // An additive scene doesn't become the active one.
    EXPECT_THAT(guide.activeScenes, ElementsAre("Welcome", "Welcome"));
    // Welcome, Initialize, and the scene of the objects that survive
    EXPECT_EQ(app->GetScenes().LoadedScenes().size(), 3u);
    EXPECT_EQ(app->GetScenes().FindFirst<Sign>()->text->bytes, "Welcome");
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(ShippedScenesTest, SceneThatIsLoadedWithoutActivationOpensWithActivate) {
    LoadScene("Initialize", SceneMode::Single)->Wait();

    const auto load = Catalog::OfClient().LoadScene("Welcome", SceneMode::Single, /*activate=*/false);
    app->RunUntil([&] { return !load->KeepWaiting(); }, 100000);
    EXPECT_TRUE(app->GetScenes().Find("Main"));

    load->Activate();
    EXPECT_FALSE(app->GetScenes().Find("Main"));
    EXPECT_TRUE(app->GetScenes().Find("Canvas"));
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(ShippedScenesTest, VariantForAProfileInAnotherCatalogFileIsNotUsed) {
    const std::string other = root + "/other/catalog.json";
    Write(other, {{"Welcome@phone", "scene", "p.json", R"({"children":[{"name":"Sample"}]})"}});
    Catalog::OfSpace().LoadCatalog(other);

    // The profile is "phone". But the variant belongs to another scene, which only has the same name.
    Catalog::OfSpace().LoadScene("Welcome", SceneMode::Single)->Wait();

    EXPECT_TRUE(app->RunUntil([&] { return bool(app->GetScenes().Find("Canvas")); }, 100000));
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(ShippedScenesTest, UnknownSceneIsLogged) {
    LoadScene("Nowhere", SceneMode::Single);

    EXPECT_THAT(log, ElementsAre(HasSubstr("Nowhere")));
}

/// An asset that is made from a text.
struct Poster {
    Asset<TextFile> text;
};

/// Registers the kind "counted": texts, and Posters made from them. Counts how often such a file is read.
class CountedFilesTest : public CatalogTest {
protected:
    CountedFilesTest() {
        reads = 0;
        AssetKinds::Register<TextFile>("counted", [](std::string bytes, const std::string&) {
            ++reads;
            reader = std::this_thread::get_id();
            return Asset<TextFile>::Make(TextFile{std::move(bytes)});
        });
        AssetKinds::RegisterConversion<Poster, TextFile>(
            "counted", [](const Asset<TextFile>& text) { return Asset<Poster>::Make(Poster{text}); });
    }

    void RunUntilComplete(const std::shared_ptr<LoadRequest>& load) {
        app->RunUntil([&] { return !load->KeepWaiting(); }, 100000);
    }

    inline static std::atomic<int> reads;
    inline static std::thread::id reader;  // the thread that has read the last file
};

TEST_F(CountedFilesTest, FileOfASceneIsReadOnceAndNotOnTheMainThread) {
    Ship({{"words", "counted", "words.txt", "Welcome"},
          {"Wall",
           "scene",
           "wall.json",
           R"({"children":[{"components":[
              {"type":"engine.test.Sign","fields":{"text":{"asset":"words"}}}]}]})",
           {"words"}}});
    Start();

    // The file is read when the scene is loaded.
    const auto scene = Catalog::OfClient().LoadScene("Wall", SceneMode::Single, /*activate=*/false);
    RunUntilComplete(scene);
    EXPECT_NE(reader, std::this_thread::get_id());

    // It isn't read again when the scene is opened, nor when another asset is made from it after that.
    scene->Activate();
    const Asset<TextFile> text = app->GetScenes().FindFirst<Sign>()->text;
    const auto poster = Catalog::OfClient().LoadAsset<Poster>("words");
    RunUntilComplete(poster);
    EXPECT_EQ(poster->Result()->text, text);
    EXPECT_EQ(reads, 1);
}

TEST_F(CountedFilesTest, PreloadedFileIsNotReadAgainAfterAPackageThatDoesNotReplaceIt) {
    Ship({{"Cellar", "scene", "cellar.json", "{}", {"rules"}},
          {"rules", "counted", "rules.txt", "No lights"}});
    Start();
    const auto preloaded = Catalog::OfClient().Preload("Cellar");
    RunUntilComplete(preloaded);

    Catalog::OfClient().Clear();
    Catalog::OfClient().SetPackage("package", false);  // has no files
    RunUntilComplete(Catalog::OfClient().LoadScene("Cellar", SceneMode::Single));

    EXPECT_EQ(reads, 1);
}

TEST_F(CatalogTest, AssetLoadsWithAVeryLongCycleOfDependencies) {
    constexpr int Length = 60000;
    JsonData catalog;
    catalog["format"] = 1;
    for (int i = 0; i < Length; ++i) {
        JsonData& entry = catalog["entries"].Add(JsonData::Object());
        entry["key"] = std::to_string(i);
        entry["kind"] = "text";
        entry["url"] = "a.txt";
        // Each entry needs the next one, and the last entry needs the first.
        entry["deps"].Add(std::to_string((i + 1) % Length));
    }
    files::Write(root + "/content/catalog.json", catalog.Write());
    files::Write(root + "/content/a.txt", "there");
    Start();

    EXPECT_EQ(TextOf(Catalog::OfClient(), "0"), "there");
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(CatalogTest, ResourcesLoadWithoutACatalogInTheVariantForTheProfile) {
    Write(root + "/content/resources.json",
          {{"mobile/UI/Login", "template", "login.json", R"({"name":"Phone"})"},
           {"mobile/UI/Login@headset", "template", "vr.json", R"({"name":"Headset"})"},
           {"mobile/UI/Broken", "template", "broken.json", "{"}});
    Start();        // registers the kinds of assets
    app = nullptr;  // the catalogs end with the application
    EXPECT_EQ(Resources::Load<Template>("mobile/UI/Login")->Root().Name(), "Phone");
    Settings::Get().profile = "headset";
    EXPECT_EQ(Resources::Load<Template>("mobile/UI/Login")->Root().Name(), "Headset");

    // An unknown path or a wrong type gives null. Only a damaged file is also logged.
    EXPECT_FALSE(Resources::Load<Template>("mobile/UI/Absent"));
    EXPECT_FALSE(Resources::Load<TextFile>("mobile/UI/Login"));
    EXPECT_TRUE(log.empty());
    EXPECT_FALSE(Resources::Load<Template>("mobile/UI/Broken"));
    EXPECT_THAT(log, ElementsAre(HasSubstr("mobile/UI/Broken")));
}

}  // namespace engine::test
