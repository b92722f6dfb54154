#include "engine/assets/Catalog.h"

#include <atomic>
#include <thread>

#include "tests/engine/assets/CatalogFixture.h"

namespace engine::test {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

/// This also holds for requests that fail, and for those that the caller has waited for.
TEST_F(CatalogTest, RequestCallsItsHandlersOnceInALaterFrame) {
    // The key, the kind, the file and the content of each asset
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

            // Begin the request in the middle of a frame.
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
            RunUntilComplete(load);
            ASSERT_FALSE(load->KeepWaiting());
            EXPECT_EQ(load->Status(), expected.result) << load->Error();
            EXPECT_EQ(load->Error().empty(), expected.result == LoadStatus::Succeeded);
            app->RunFrame();
            EXPECT_EQ(calls, 1);

            // A handler that is added now is called in the next frame, and only once.
            load->Then(countCall);
            EXPECT_EQ(calls, 1);
            app->RunFrame();
            app->RunFrame();
            EXPECT_EQ(calls, 2);
        }
    }
}

/// The client's catalog has the template `Key`: an object at (1, 0, 0), with a Sign that refers to the text
/// "words". In the scene there is an object "Wall".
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
             {"words", "text", "words.txt", "Welcome"}});
        Start();
        wall = SceneObject::Create("Wall");
    }

    /// Creates an object from the template, and blocks until it's there.
    static std::shared_ptr<InstanceLoad> CreateSign() {
        const auto load = Catalog::OfClient().Instantiate(Key);
        load->Wait();
        return load;
    }

    SceneObject* wall;
};

TEST_F(SignInstancesTest, InstancesHaveTheirOwnParentsAndShareTheirAssets) {
    wall->Transform().SetPosition({5, 0, 0});

    // Both are requested before the template is loaded.
    const auto onWall = Catalog::OfClient().Instantiate(Key, wall),
               alone = Catalog::OfClient().Instantiate(Key);
    onWall->Wait();
    alone->Wait();

    // The template is at (1, 0, 0), relative to the parent.
    EXPECT_EQ(onWall->Result()->Transform().Position(), Vector3(6, 0, 0));
    EXPECT_EQ(alone->Result()->Parent(), nullptr);

    const Asset<TextFile> text = onWall->Result()->GetComponent<Sign>()->text;
    EXPECT_EQ(text->bytes, "Welcome");
    EXPECT_EQ(alone->Result()->GetComponent<Sign>()->text, text);
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST(TextFile, TextLeavesOutTheByteOrderMark) {
    EXPECT_EQ(TextFile{"\xEF\xBB\xBFWelcome"}.Text(), "Welcome");
}

TEST_F(SignInstancesTest, ChangedTemplateIsUsedUntilItsLastInstanceIsReleased) {
    Catalog& catalog = Catalog::OfClient();
    const auto first = CreateSign(), second = CreateSign();
    const auto load = catalog.LoadAsset<Template>(Key);
    load->Wait();
    load->Result()->Root().SetTag("changed");
    load->Release();

    catalog.ReleaseInstance(second->Result().Get());
    EXPECT_FALSE(second->Result());
    const auto third = CreateSign();
    EXPECT_EQ(third->Result()->Tag(), "changed");

    // After the last release, the template is loaded from its file again.
    catalog.ReleaseInstance(third->Result().Get());
    catalog.ReleaseInstance(first->Result().Get());
    EXPECT_EQ(CreateSign()->Result()->Tag(), "");
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(SignInstancesTest, InstantiateFailsIfTheParentIsDestroyedMeanwhile) {
    const auto load = Catalog::OfClient().Instantiate(Key, wall);

    wall->Destroy();
    RunUntilComplete(load);

    EXPECT_EQ(load->Status(), LoadStatus::Failed);
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(SignInstancesTest, HandlerOfADestroyedOwnerIsNotCalled) {
    const auto load = CreateSign();
    std::vector<std::string> calls;
    load->Then([&](auto& created) { calls.push_back("without owner: " + created.Result()->Name()); });
    load->Then({wall, [&](auto&) { calls.push_back("owned by the wall"); }});

    wall->Destroy();
    RunUntilComplete(load);
    app->RunFrame();

    EXPECT_THAT(calls, ElementsAre("without owner: Sign"));
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(CatalogTest, InvalidEntriesOfACatalogAreLoggedAndLeftOut) {
    files::Write(root + "/content/catalog.json", R"({"format":1,"entries":[
        {"key":"bad checksum","kind":"text","url":"good.txt","sha256":"../../escape"},
        {"key":"no address","kind":"text"},
        "no object",
        {"key":"good","kind":"text","url":"good.txt"}]})");
    files::Write(root + "/content/good.txt", "good");

    Start();

    // Both catalogs read this file, and each logs the three invalid entries.
    EXPECT_EQ(log.size(), 6u);
    EXPECT_THAT(log, testing::Each(StartsWith(root + "/content/catalog.json")));
    EXPECT_THAT(log, testing::Contains(HasSubstr("\"bad checksum\": sha256")));
    EXPECT_THAT(TextOf(Catalog::OfClient(), "bad checksum"), HasSubstr("No catalog has"));
    EXPECT_EQ(TextOf(Catalog::OfClient(), "good"), "good");
}

TEST_F(CatalogTest, AssetLoadsWithoutADependencyThatNoCatalogHas) {
    const std::vector<std::string> dependencies = {"ghost"};
    Ship({{"good", "text", "good.txt", "good", dependencies}});
    Start();

    EXPECT_EQ(TextOf(Catalog::OfClient(), "good"), "good");
    EXPECT_THAT(log, ElementsAre(HasSubstr("\"good\" needs \"ghost\"")));
}

TEST_F(CatalogTest, MissingOrChangedFileIsRefusedAndLogged) {
    // The key, the kind, the file and the content of each asset
    Ship({{"deleted", "text", "deleted.txt", "good"},
          {"changed", "text", "changed.txt", "good"},
          {"cut", "text", "cut.txt", "good"}});
    files::Remove(root + "/content/deleted.txt");
    files::Write(root + "/content/changed.txt", "food");
    files::Write(root + "/content/cut.txt", "goo");
    Start();

    EXPECT_THAT(TextOf(Catalog::OfClient(), "deleted"), HasSubstr("missing"));
    EXPECT_THAT(TextOf(Catalog::OfClient(), "changed"), HasSubstr("checksum"));
    EXPECT_THAT(TextOf(Catalog::OfClient(), "cut"), HasSubstr("3 bytes instead of 4"));
    EXPECT_EQ(log.size(), 3u);  // one line for each file
}

TEST_F(CatalogTest, DownloadedPackageReplacesShippedFilesUntilReset) {
    // The key, the kind, the file and the content of each asset
    Ship({{"lamp", "text", "lamp.txt", "shipped lamp"},
          {"wall", "text", "wall.txt", "shipped wall"},
          {"menu", "text", "menu.txt", "shipped menu"}});
    // The package has a new lamp. Its catalog also lists the wall, but not the menu.
    const std::string package = folders::Persistent() + "/world";
    Write(package + "/catalog.json",
          {{"lamp", "text", "lamp.txt", "new lamp"}, {"wall", "text", "wall.txt", "shipped wall"}});
    files::Remove(package + "/wall.txt");
    Start();

    // Makes a catalog read its settings and its list of assets from the package.
    std::vector<std::string> askedFiles;
    const Catalog::LocationTransform toPackage([&](const std::string& location) {
        const std::string file = location.substr(location.rfind('/') + 1);
        askedFiles.push_back(file);
        return file == "settings.json" || file == "catalog.json" ? package + "/" + file : location;
    });

    // The catalog has read its list already, and keeps it until Clear().
    Catalog& space = Catalog::OfSpace();
    space.AddLocationTransform(toPackage);
    EXPECT_EQ(TextOf(space, "lamp"), "shipped lamp");

    askedFiles.clear();
    space.Clear();
    space.SetPackage("world", /*useLocal=*/false);
    EXPECT_EQ(TextOf(space, "lamp"), "new lamp");
    EXPECT_THAT(askedFiles, ElementsAre("settings.json", "catalog.json", "lamp.txt"));

    // What the package lacks comes from the shipped files.
    EXPECT_EQ(TextOf(space, "wall"), "shipped wall");
    EXPECT_EQ(TextOf(space, "menu"), "shipped menu");
    // The client's own catalog doesn't use the package.
    EXPECT_EQ(TextOf(Catalog::OfClient(), "lamp"), "shipped lamp");

    // Reset() reads the shipped list at once, so the second transform comes too late to change it.
    space.RemoveLocationTransform(toPackage);
    space.Reset();
    space.AddLocationTransform(toPackage);
    EXPECT_EQ(TextOf(space, "lamp"), "shipped lamp");
}

TEST_F(CatalogTest, KeyIsLookedUpInTheNamedFileThenInTheShippedOneThenInTheNewest) {
    Ship({{"lamp", "text", "lamp.txt", "shipped lamp"}});
    const std::string older = root + "/older/catalog.json", newer = root + "/newer/catalog.json";
    Write(older, {{"lamp", "text", "a.txt", "older lamp"}, {"sofa", "text", "b.txt", "older sofa"}});
    Write(newer, {{"lamp", "text", "a.txt", "newer lamp"}, {"sofa", "text", "b.txt", "newer sofa"}});
    Start();
    Catalog& catalog = Catalog::OfSpace();
    catalog.LoadCatalog(older);
    catalog.LoadCatalog(newer);

    EXPECT_EQ(TextOf(catalog, "lamp", older), "older lamp");
    EXPECT_EQ(TextOf(catalog, "lamp"), "shipped lamp");
    EXPECT_EQ(TextOf(catalog, "sofa"), "newer sofa");

    // A file that is loaded again replaces all of its keys. This one no longer has a sofa.
    Write(older, {{"lamp", "text", "a.txt", "repainted lamp"}});
    catalog.LoadCatalog(older);
    EXPECT_EQ(TextOf(catalog, "lamp", older), "repainted lamp");
    EXPECT_EQ(TextOf(catalog, "sofa", older), "newer sofa");

    // Only the shipped file is left.
    catalog.Clear();
    EXPECT_EQ(TextOf(catalog, "lamp", older), "shipped lamp");
}

/// The client ships two scenes: "Hall" with the object "HallSofa", and "Yard" with the object "YardSign",
/// whose Sign refers to a text.
class ShippedScenesTest : public CatalogTest {
protected:
    ShippedScenesTest() {
        Ship({{"Hall", "scene", "hall.json", R"({"children":[{"name":"HallSofa"}]})"},
              {"Yard", "scene", "yard.json", R"({"children":[{"name":"YardSign","components":[
                  {"type":"engine.test.Sign","fields":{"text":{"asset":"words"}}}]}]})"},
              {"words", "text", "words.txt", "Keep out"}});
        Start();
    }
};

TEST_F(ShippedScenesTest, TaskCanAwaitTheOpeningOfScenes) {
    struct Guide : Component {
        std::vector<std::string> activeScenes;
        Task<> OpenScenes() {
            co_await LoadScene("Hall", SceneMode::Single);
            activeScenes.push_back(Scenes::Get().ActiveScene().Name());
            co_await LoadScene("Yard", SceneMode::Additive);
            activeScenes.push_back(Scenes::Get().ActiveScene().Name());
        }
    };
    SceneObject* object = SceneObject::Create("Guide");
    object->SurviveSceneLoads();
    Guide& guide = *object->AddComponent<Guide>();

    const TaskHandle task = guide.StartTask(guide.OpenScenes());
    app->RunUntil([&] { return !task.Running(); }, /*frames=*/100000);

    // An additive scene doesn't become the active one.
    EXPECT_THAT(guide.activeScenes, ElementsAre("Hall", "Hall"));
    // "Hall", "Yard", and the scene of the objects that survive
    EXPECT_EQ(app->GetScenes().LoadedScenes().size(), 3u);
    EXPECT_EQ(app->GetScenes().FindFirst<Sign>()->text->bytes, "Keep out");
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(ShippedScenesTest, SceneThatIsLoadedWithoutActivationOpensWithActivate) {
    LoadScene("Yard", SceneMode::Single)->Wait();

    const auto load = Catalog::OfClient().LoadScene("Hall", SceneMode::Single, /*activate=*/false);
    RunUntilComplete(load);
    EXPECT_TRUE(app->GetScenes().Find("YardSign"));  // still open

    load->Activate();
    EXPECT_FALSE(app->GetScenes().Find("YardSign"));
    EXPECT_TRUE(app->GetScenes().Find("HallSofa"));
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(ShippedScenesTest, SceneIgnoresAProfilesVariantInAnotherCatalogFile) {
    // "phone" is the current profile.
    const std::string other = root + "/other/catalog.json";
    Write(other, {{"Hall@phone", "scene", "phone.json", R"({"children":[{"name":"PhoneSofa"}]})"}});
    Catalog::OfSpace().LoadCatalog(other);

    Catalog::OfSpace().LoadScene("Hall", SceneMode::Single)->Wait();

    EXPECT_TRUE(app->GetScenes().Find("HallSofa"));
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
        readCount = 0;
        AssetKinds::Register<TextFile>("counted", [](std::string bytes, const std::string&) {
            ++readCount;
            readingThread = std::this_thread::get_id();
            return Asset<TextFile>::Make(TextFile{std::move(bytes)});
        });
        AssetKinds::RegisterConversion<Poster, TextFile>(
            "counted", [](const Asset<TextFile>& text) { return Asset<Poster>::Make(Poster{text}); });
    }

    inline static std::atomic<int> readCount;
    inline static std::thread::id readingThread;  // of the last file
};

TEST_F(CountedFilesTest, FileOfASceneIsReadOnceAndNotOnTheMainThread) {
    // `readCount` and `readingThread` are about files of the kind "counted".
    Ship({{"words", "counted", "words.txt", "Keep out"},
          {"Yard",
           "scene",
           "yard.json",
           R"({"children":[{"components":[
              {"type":"engine.test.Sign","fields":{"text":{"asset":"words"}}}]}]})",
           {"words"}}});
    Start();

    const auto scene = Catalog::OfClient().LoadScene("Yard", SceneMode::Single, /*activate=*/false);
    RunUntilComplete(scene);
    EXPECT_NE(readingThread, std::this_thread::get_id());

    // Opening the scene doesn't read the file again, nor does making a Poster from it.
    scene->Activate();
    const Asset<TextFile> text = app->GetScenes().FindFirst<Sign>()->text;
    const auto poster = Catalog::OfClient().LoadAsset<Poster>("words");
    RunUntilComplete(poster);
    EXPECT_EQ(poster->Result()->text, text);
    EXPECT_EQ(readCount, 1);
}

TEST_F(CountedFilesTest, PreloadedFileIsNotReadAgainForAPackageWithoutIt) {
    // `readCount` counts how often a file of the kind "counted" is read.
    Ship({{"Cellar", "scene", "cellar.json", "{}", {"rules"}},
          {"rules", "counted", "rules.txt", "No lights"}});
    Start();
    const auto preloaded = Catalog::OfClient().Preload("Cellar");
    RunUntilComplete(preloaded);

    Catalog::OfClient().Clear();
    Catalog::OfClient().SetPackage("empty package", /*useLocal=*/false);
    RunUntilComplete(Catalog::OfClient().LoadScene("Cellar", SceneMode::Single));

    EXPECT_EQ(readCount, 1);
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

TEST_F(CatalogTest, ResourcesNeedNoCatalogAndFollowTheProfile) {
    Write(root + "/content/resources.json",
          {{"mobile/UI/Login", "template", "login.json", R"({"name":"Phone"})"},
           {"mobile/UI/Login@headset", "template", "vr.json", R"({"name":"Headset"})"},
           {"mobile/UI/Broken", "template", "broken.json", "{"}});
    Start();        // registers the kinds of assets
    app = nullptr;  // destroys the catalogs
    EXPECT_EQ(Resources::Load<Template>("mobile/UI/Login")->Root().Name(), "Phone");
    Settings::Get().profile = "headset";
    EXPECT_EQ(Resources::Load<Template>("mobile/UI/Login")->Root().Name(), "Headset");

    // An unknown path and a wrong type give null. So does a damaged file, which is also logged.
    EXPECT_FALSE(Resources::Load<Template>("mobile/UI/Absent"));
    EXPECT_FALSE(Resources::Load<TextFile>("mobile/UI/Login"));
    EXPECT_TRUE(log.empty());
    EXPECT_FALSE(Resources::Load<Template>("mobile/UI/Broken"));
    EXPECT_THAT(log, ElementsAre(HasSubstr("mobile/UI/Broken")));
}

}  // namespace engine::test
