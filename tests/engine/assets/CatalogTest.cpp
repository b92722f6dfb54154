#include "engine/assets/Catalog.h"

#include <atomic>
#include <thread>

#include "tests/engine/assets/CatalogFixture.h"

namespace engine::test {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

TEST_F(CatalogTest, EveryRequestCompletesOnceInALaterFrame) {
    Ship({{"text", "text", "a.txt", "hello"},
          {"lamp", "template", "lamp.json", R"({"name":"Lamp"})"},
          {"Street", "scene", "street.json", "{}"},
          {"broken", "template", "broken.json", "{"}});
    Start();
    Catalog& catalog = Catalog::OfSpace();
    const std::string path = folders::Content() + "/catalog.json";
    const std::function<std::shared_ptr<LoadRequest>()> requests[] = {
        [&] { return catalog.LoadAsset<TextFile>("text"); },
        [&] { return catalog.LoadAsset<Template>("lamp"); },
        [&] { return catalog.Instantiate("lamp"); },
        [&] { return catalog.LoadScene("Street", SceneMode::Additive); },
        [&] { return catalog.Download("lamp"); },
        [&] { return catalog.LoadCatalog(path); },
        [&] { return catalog.LoadAsset<TextFile>("absent"); },
        [&] { return catalog.LoadAsset<Template>("text"); },
        [&] { return catalog.LoadAsset<Template>("broken"); },
        [&] { return catalog.Download("absent"); },
        [&] { return catalog.LoadCatalog(path + "x"); },
    };
    for (size_t i = 0; i < std::size(requests); ++i) {
        for (const bool waits : {false, true}) {
            int completions = 0;
            std::shared_ptr<LoadRequest> load;
            const auto count = [&](LoadRequest&) { ++completions; };
            // Start loading in the middle of a frame. The load mustn't complete in the rest of this frame.
            app->queue.Queue([&] {
                load = requests[i]();
                load->Then(count);
                if (waits) load->Wait();
                EXPECT_TRUE(load->Done() || !waits) << i;
            });
            app->RunFrame();
            EXPECT_EQ(completions, 0) << i;
            EXPECT_TRUE(load->KeepWaiting()) << i;
            ASSERT_TRUE(app->RunUntil([&] { return completions > 0; }, 100000)) << i;
            EXPECT_EQ(load->Status(), i < 6 ? LoadStatus::Succeeded : LoadStatus::Failed)
                << i << load->Error();
            EXPECT_EQ(load->Error().empty(), i < 6) << i;
            EXPECT_FALSE(load->KeepWaiting()) << i;
            app->RunFrame();
            EXPECT_EQ(completions, 1) << i;
            load->Then(count);
            EXPECT_EQ(completions, 1) << i;
            app->RunFrame();
            app->RunFrame();
            EXPECT_EQ(completions, 2) << i;
        }
    }
}

TEST_F(CatalogTest, TemplatesComeWithTheirAssets) {
    Ship(
        {{"mobile/Sign.prefab",
          "template",
          "sign.json",
          R"({"name":"Sign","position":[1,0,0],"components":[{"type":"engine.test.Sign","fields":{"text":{"asset":"words"}}}]})",
          {"words"}},
         {"words", "text", "words.txt", "\xEF\xBB\xBFWelcome"}});
    Start();
    Catalog& catalog = Catalog::OfClient();
    SceneObject* wall = SceneObject::Create("Wall");
    wall->Transform().SetPosition({5, 0, 0});
    const auto hung = catalog.Instantiate("mobile/Sign.prefab", wall),
               free = catalog.Instantiate("mobile/Sign.prefab");
    hung->Wait();
    free->Wait();
    EXPECT_EQ(hung->Result()->Transform().Position(), Vector3(6, 0, 0));
    EXPECT_EQ(free->Result()->Parent(), nullptr);
    const Asset<TextFile> text = hung->Result()->GetComponent<Sign>()->text;
    EXPECT_EQ(text->Text(), "Welcome") << "without its byte order mark";
    EXPECT_EQ(free->Result()->GetComponent<Sign>()->text, text);

    // All instances come from one template, which code may change. The changes last as long as something uses
    // the template.
    const auto load = catalog.LoadAsset<Template>("mobile/Sign.prefab");
    load->Wait();
    load->Result()->Root().SetTag("new");
    catalog.ReleaseInstance(free->Result().Get());
    EXPECT_FALSE(free->Result());
    const auto third = catalog.Instantiate("mobile/Sign.prefab");
    third->Wait();
    EXPECT_EQ(third->Result()->Tag(), "new");
    load->Release();
    catalog.ReleaseInstance(third->Result().Get());
    catalog.ReleaseInstance(hung->Result().Get());
    app->RunFrame();
    const auto fresh = catalog.Instantiate("mobile/Sign.prefab");
    fresh->Wait();
    EXPECT_EQ(fresh->Result()->Tag(), "");

    std::vector<std::string> told;
    const auto late = catalog.Instantiate("mobile/Sign.prefab", wall);
    fresh->Then([&](auto& load) { told.push_back(load.Result()->Name()); });
    fresh->Then({&wall->Transform(), [&](auto&) { told.push_back("gone"); }});
    wall->Destroy();
    app->RunUntil([&] { return !late->KeepWaiting(); });
    EXPECT_EQ(late->Status(), LoadStatus::Failed);
    EXPECT_THAT(told, ElementsAre("Sign"));
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(CatalogTest, DamageIsNamedAndTheRestLoads) {
    files::Write(root + "/content/catalog.json", R"({"format":1,"entries":[
        {"key":"good","kind":"text","url":"good.txt","deps":["ghost"]},
        {"key":"nowhere","kind":"text","url":"nowhere.txt"},
        {"key":"changed","kind":"text","url":"good.txt","size":4,"sha256":")" +
                                                     ToHex(Sha256("food")) + R"("},
        {"key":"short","kind":"text","url":"good.txt","size":9},
        {"key":"path","kind":"text","url":"good.txt","sha256":"../../escape"},
        {"key":"homeless","kind":"text"}, 5]})");
    files::Write(root + "/content/good.txt", "good");
    Start();
    EXPECT_THAT(log, testing::Each(StartsWith(root + "/content/catalog.json")));
    EXPECT_THAT(log, testing::Contains(HasSubstr("\"path\": sha256")));
    EXPECT_EQ(log.size(), 6u);  // three entries, in each of the two catalogs
    log.clear();

    EXPECT_EQ(TextOf(Catalog::OfClient(), "good"), "good");
    EXPECT_THAT(log, ElementsAre(HasSubstr("\"good\" needs \"ghost\"")));
    log.clear();
    EXPECT_THAT(TextOf(Catalog::OfClient(), "nowhere"), HasSubstr("missing"));
    EXPECT_THAT(TextOf(Catalog::OfClient(), "changed"), HasSubstr("checksum"));
    EXPECT_THAT(TextOf(Catalog::OfClient(), "short"), HasSubstr("4 bytes instead of 9"));
    EXPECT_EQ(log.size(), 3u);
    EXPECT_THAT(TextOf(Catalog::OfClient(), "path"), HasSubstr("No catalog has"));
}

TEST_F(CatalogTest, TransformsLeadToAnotherPackage) {
    Ship({{"name", "text", "name.txt", "shipped"},
          {"old", "text", "old.txt", "unchanged"},
          {"own", "text", "own.txt", "the client's"}});
    const std::string package = folders::Persistent() + "/world";
    Write(package + "/catalog.json",
          {{"name", "text", "name.txt", "downloaded"}, {"old", "text", "old.txt", "unchanged"}});
    files::Remove(package + "/old.txt");
    Start();
    std::vector<std::string> asked;
    const Catalog::LocationTransform transform([&](const std::string& location) {
        const std::string file = location.substr(location.rfind('/') + 1);
        asked.push_back(file);
        return file == "settings.json" || file == "catalog.json" ? package + "/" + file : location;
    });
    Catalog& shared = Catalog::OfSpace();
    shared.AddLocationTransform(transform);
    // The catalog keeps its entries until it's cleared, so `transform` has no effect yet.
    EXPECT_EQ(TextOf(shared, "name"), "shipped");
    asked.clear();
    shared.Clear();
    shared.SetPackage("world", false);
    EXPECT_EQ(TextOf(shared, "name"), "downloaded");
    EXPECT_THAT(asked, ElementsAre("settings.json", "catalog.json", "name.txt"));
    EXPECT_EQ(TextOf(shared, "old"), "unchanged");
    // What the package doesn't contain comes from the client's own content.
    EXPECT_EQ(TextOf(shared, "own"), "the client's");
    EXPECT_EQ(TextOf(Catalog::OfClient(), "name"), "shipped");

    shared.RemoveLocationTransform(transform);
    shared.Reset();
    shared.AddLocationTransform(transform);
    EXPECT_EQ(TextOf(shared, "name"), "shipped");
}

TEST_F(CatalogTest, AKeyIsLookedUpInTheNamedFileFirst) {
    Ship({{"lamp", "text", "lamp.txt", "shipped"}});
    const std::string one = root + "/one/catalog_sc.json", two = root + "/two/catalog_sc.json";
    Write(one, {{"lamp", "text", "a.txt", "one"}, {"own", "text", "b.txt", "own one"}});
    Write(two, {{"lamp", "text", "a.txt", "two"}, {"own", "text", "b.txt", "own two"}});
    Start();
    Catalog& catalog = Catalog::OfSpace();
    for (const std::string& path : {one, two}) catalog.LoadCatalog(path);
    EXPECT_EQ(TextOf(catalog, "lamp"), "shipped");
    EXPECT_EQ(TextOf(catalog, "lamp", one), "one");
    EXPECT_EQ(TextOf(catalog, "own"), "own two");

    Write(one, {{"lamp", "text", "a.txt", "newer"}});
    catalog.LoadCatalog(one);
    EXPECT_EQ(TextOf(catalog, "lamp", one), "newer");
    EXPECT_EQ(TextOf(catalog, "own", one), "own two");
    catalog.Clear();
    EXPECT_EQ(TextOf(catalog, "lamp", one), "shipped");
}

class Guide : public Component {
public:
    std::vector<std::string> seen;

    Task<> Walk() {
        co_await LoadScene("Welcome", SceneMode::Single);
        seen.push_back(Scenes::Get().ActiveScene().Name());
        const auto load = LoadScene("Initialize", SceneMode::Additive);
        co_await load;
        seen.push_back(Scenes::Get().ActiveScene().Name() +
                       std::to_string(Scenes::Get().LoadedScenes().size()));
    }
};

TEST_F(CatalogTest, ScenesOpenByName) {
    Ship({{"Welcome", "scene", "w.json", R"({"children":[{"name":"Canvas"}]})"},
          {"Initialize", "scene", "i.json", R"({"children":[{"name":"Main","components":[
              {"type":"engine.test.Sign","fields":{"text":{"asset":"words"}}}]}]})"},
          {"words", "text", "words.txt", "Welcome"}});
    Start();
    SceneObject* object = SceneObject::Create("Guide");
    object->SurviveSceneLoads();
    Guide& guide = *object->AddComponent<Guide>();
    guide.StartTask(guide.Walk());
    app->RunUntil([&] { return guide.seen.size() == 2; }, 100000);
    EXPECT_THAT(guide.seen, ElementsAre("Welcome", "Welcome3"));
    EXPECT_EQ(app->GetScenes().FindFirst<Sign>()->text->bytes, "Welcome");

    const auto later = Catalog::OfClient().LoadScene("Welcome", SceneMode::Single, false);
    app->RunUntil([&] { return !later->KeepWaiting(); }, 100000);
    EXPECT_TRUE(app->GetScenes().Find("Main"));
    later->Activate();
    EXPECT_FALSE(app->GetScenes().Find("Main"));
    EXPECT_TRUE(app->GetScenes().Find("Canvas"));

    const std::string other = root + "/other/catalog.json";
    Write(other, {{"Welcome@phone", "scene", "p.json", R"({"children":[{"name":"Sample"}]})"}});
    Catalog::OfSpace().LoadCatalog(other);
    Catalog::OfSpace().LoadScene("Welcome", SceneMode::Single)->Wait();
    EXPECT_TRUE(app->RunUntil([&] { return bool(app->GetScenes().Find("Canvas")); }, 100000))
        << "the form for phones is another scene's";

    LoadScene("Nowhere", SceneMode::Single);
    EXPECT_THAT(log, ElementsAre(HasSubstr("Nowhere")));
}

struct Poster {
    Asset<TextFile> text;
};

TEST_F(CatalogTest, AFileIsReadOnceAndBesideTheMainThread) {
    static std::atomic<int> reads;
    static std::thread::id reader;
    reads = 0;
    AssetKinds::Register<TextFile>("counted", [](std::string bytes, const std::string&) {
        ++reads;
        reader = std::this_thread::get_id();
        return Asset<TextFile>::Make(TextFile{std::move(bytes)});
    });
    AssetKinds::RegisterConversion<Poster, TextFile>(
        "counted", [](const Asset<TextFile>& text) { return Asset<Poster>::Make(Poster{text}); });
    Ship({{"words", "counted", "words.txt", "Welcome"},
          {"Wall",
           "scene",
           "wall.json",
           R"({"children":[{"components":[
              {"type":"engine.test.Sign","fields":{"text":{"asset":"words"}}}]}]})",
           {"words"}},
          {"Cellar", "scene", "cellar.json", "{}", {"rules"}},
          {"rules", "counted", "rules.txt", "No lights"}});
    Start();
    const auto run = [&](const std::shared_ptr<LoadRequest>& load) {
        app->RunUntil([&] { return !load->KeepWaiting(); }, 100000);
    };
    // The assets of a scene are read when it's loaded. They aren't read again when the scene is activated,
    // nor when something else requests them while the scene is open.
    const auto scene = Catalog::OfClient().LoadScene("Wall", SceneMode::Single, false);
    run(scene);
    EXPECT_NE(reader, std::this_thread::get_id());
    scene->Activate();
    const Asset<TextFile> text = app->GetScenes().FindFirst<Sign>()->text;
    const auto poster = Catalog::OfClient().LoadAsset<Poster>("words");
    run(poster);
    EXPECT_EQ(poster->Result()->text, text);
    EXPECT_EQ(reads, 1);

    // Prepared assets are also used after another package has been added, if that package doesn't replace
    // them.
    const auto preloaded = Catalog::OfClient().Preload("Cellar");
    run(preloaded);
    Catalog::OfClient().Clear();
    Catalog::OfClient().SetPackage("package", false);
    run(Catalog::OfClient().LoadScene("Cellar", SceneMode::Single));
    EXPECT_EQ(reads, 2);
}

TEST_F(CatalogTest, AChainOfNeedsMayBeLong) {
    constexpr int Length = 60000;
    JsonData catalog;
    catalog["format"] = 1;
    for (int i = 0; i < Length; ++i) {
        JsonData& entry = catalog["entries"].Add(JsonData::Object());
        entry["key"] = std::to_string(i);
        entry["kind"] = "text";
        entry["url"] = "a.txt";
        // The last entry depends on the first one, which makes a cycle.
        entry["deps"].Add(std::to_string((i + 1) % Length));
    }
    files::Write(root + "/content/catalog.json", catalog.Write());
    files::Write(root + "/content/a.txt", "there");
    Start();
    EXPECT_EQ(TextOf(Catalog::OfClient(), "0"), "there");
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(CatalogTest, ResourcesAreThereBeforeAnyCatalog) {
    Write(root + "/content/resources.json",
          {{"mobile/UI/Login", "template", "login.json", R"({"name":"Phone"})"},
           {"mobile/UI/Login@headset", "template", "vr.json", R"({"name":"Headset"})"},
           {"mobile/UI/Broken", "template", "broken.json", "{"}});
    Start();  // registers the kinds of assets
    app = nullptr;
    EXPECT_EQ(Resources::Load<Template>("mobile/UI/Login")->Root().Name(), "Phone");
    Settings::Get().profile = "headset";
    EXPECT_EQ(Resources::Load<Template>("mobile/UI/Login")->Root().Name(), "Headset");
    EXPECT_FALSE(Resources::Load<Template>("mobile/UI/Absent"));
    EXPECT_FALSE(Resources::Load<TextFile>("mobile/UI/Login"));
    EXPECT_TRUE(log.empty());
    EXPECT_FALSE(Resources::Load<Template>("mobile/UI/Broken"));
    EXPECT_THAT(log, ElementsAre(HasSubstr("mobile/UI/Broken")));
}

}  // namespace engine::test
