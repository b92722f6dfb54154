#include <gmock/gmock.h>

#include <map>
#include <set>

#include "client/config/IConfigManager.h"
#include "client/config/application/HeadIconConfig.h"
#include "client/core/GlobalData.h"
#include "client/core/assets/AssetsCenter.h"
#include "client/core/assets/AtlasManager.h"
#include "client/core/assets/GameObjectPool.h"
#include "client/core/assets/PoolManager.h"
#include "engine/base/Errors.h"
#include "engine/render/Drawing.h"
#include "engine/render/Texture.h"
#include "engine/ui/Ui.h"
#include "engine/ui/widgets/Image.h"
#include "outside/server/LocalServer.h"
#include "tests/engine/assets/CatalogFixture.h"

namespace {

using namespace Telvo::Zuzi::QEL;
using namespace Telvo::Zuzi::QEL::MetaCore;
using engine::SceneObject;
using engine::ui::Image;
using testing::ElementsAre;
using testing::HasSubstr;

// --- Icons

/// Returns the file of a picture with two pixels.
std::string CreateTwoPixels(engine::Colour left, engine::Colour right) {
    engine::Texture texture(2, 1);
    texture.SetPixel(0, 0, left);
    texture.SetPixel(1, 0, right);
    return texture.EncodePng();
}

/// Configuration tables of which the client only reads the one with the head icons. Its first icon, "head_2",
/// is the default one.
class HeadIconTable : public Config::Protocol::IConfigManager {
    const Config::Protocol::TableMap& Configs() const override { return m_tables; }
    std::shared_ptr<Config::LoadAllConfigOperation> LoadAllConfig(const std::string&,
                                                                  const std::vector<std::string>&) override {
        return nullptr;
    }
    std::shared_ptr<Config::Protocol::ZData> FindConfig(const std::string& className) override {
        EXPECT_EQ(className, "Telvo.Zuzi.QEL.Config.Define.HeadIcon.HeadIconConfig");
        const auto table = std::make_shared<Config::Define::HeadIcon::HeadIconConfig>();
        table->AllHeadIcons.push_back({.LocalPath = "head_2"});
        return table;
    }
    Config::Protocol::TableMap m_tables;
};

/// Fixture with the atlases of icons and head icons in the asset catalog. They aren't loaded yet. Both are
/// cut from one picture with a red and a blue pixel. The fallback icon is red; "user_icon" and "head_2" are
/// blue.
class IconsTest : public engine::test::CatalogTest {
protected:
    IconsTest() {
        const std::string icons = R"({"texture":{"asset":"a.png"},"sprites":[
            {"name":"icon_discountCoupon_Big1","part":{"x":0,"y":0,"width":1,"height":1}},
            {"name":"user_icon","part":{"x":1,"y":0,"width":1,"height":1}}]})";
        const std::string heads = R"({"texture":{"asset":"a.png"},"sprites":[
            {"name":"head_1"},{"name":"head_2","part":{"x":1,"y":0,"width":1,"height":1}}]})";
        Ship({{"a.png", "texture", "a.png", CreateTwoPixels(Red, Blue)},
              {"Assets/Arts/Sprites/IconSpriteAtlas.spriteatlas", "atlas", "icons.json", icons, {"a.png"}},
              {"HeadIcons.spriteatlas", "atlas", "heads.json", heads, {"a.png"}}});
        Start();
        engine::render::RegisterRenderTypes();
        engine::ui::Start(*app);
        atlases = AtlasManager::Instance();
    }
    ~IconsTest() override { GlobalData::Instance().MainConfig = nullptr; }

    void LoadIcons() {
        atlases->Init();
        ASSERT_TRUE(app->RunUntil([&] { return atlases->IconAtlas && atlases->HeadIconAtlas; }));
    }
    static std::string NameOf(const AtlasManager::Sprite& sprite) { return sprite ? sprite->name : "none"; }
    static Image* CreateImage() {
        return SceneObject::Create("Image", nullptr, true)->AddComponent<Image>().Get();
    }

    static constexpr engine::Colour Red{1, 0, 0, 1}, Green{0, 1, 0, 1}, Blue{0, 0, 1, 1};
    engine::Ref<AtlasManager> atlases;
};

TEST_F(IconsTest, UnknownIconIsLoggedAndReplacedByTheFallback) {
    // Before the atlas is loaded, there are no icons.
    EXPECT_FALSE(atlases->GetIconSprite("user_icon"));
    EXPECT_FALSE(atlases->GetIconTexture1("user_icon"));

    GlobalData::Instance().MainConfig = std::make_shared<HeadIconTable>();
    LoadIcons();
    log.clear();
    EXPECT_EQ(NameOf(atlases->GetIconSprite("user_icon")), "user_icon");
    EXPECT_EQ(NameOf(atlases->GetHeadIconSprite("head_1")), "head_1");
    EXPECT_THAT(log, ElementsAre());

    // The fallback for head icons is the first one in the table.
    EXPECT_EQ(NameOf(atlases->GetIconSprite("")), "icon_discountCoupon_Big1");
    EXPECT_EQ(NameOf(atlases->GetIconSprite("x")), "icon_discountCoupon_Big1");
    EXPECT_EQ(NameOf(atlases->GetHeadIconSprite("")), "head_2");
    EXPECT_EQ(NameOf(atlases->GetHeadIconSprite("x")), "head_2");
    EXPECT_THAT(log, ElementsAre("@AtlasManager GetIconSprite Error, name is IsNullOrEmpty!",
                                 "@AtlasManager GetIconSprite Error, x is not exist!",
                                 "@AtlasManager GetHeadIconSprite Error, name is IsNullOrEmpty!",
                                 "GetHeadIconSprite Error, x not exist"));
}

TEST_F(IconsTest, UnknownHeadIconIsMissingWithoutTheTable) {
    // The test sets no MainConfig, so there's no table that names a default head icon.
    LoadIcons();

    EXPECT_TRUE(atlases->GetHeadIconSprite("head_1"));
    EXPECT_FALSE(atlases->GetHeadIconSprite("x"));
    EXPECT_FALSE(atlases->GetDefaultHeadIconTexture());
}

TEST_F(IconsTest, IconTexturesContainOnlyTheIconsPixels) {
    GlobalData::Instance().MainConfig = std::make_shared<HeadIconTable>();
    LoadIcons();

    // GetIconTexture() returns the default head icon for each name. That is "head_2", which is blue.
    EXPECT_EQ(atlases->GetIconTexture("x")->GetPixel(0, 0), Blue);

    const auto copy = atlases->GetIconTexture1("user_icon");
    EXPECT_EQ(copy->name, "targetTex");
    EXPECT_EQ(copy->Width(), 1);
    EXPECT_EQ(copy->GetPixel(0, 0), Blue);
}

TEST_F(IconsTest, IconIsSetOnlyInAnImageThatShowsASprite) {
    LoadIcons();
    EXPECT_FALSE(atlases->SetIconSprite(nullptr, "user_icon"));

    Image* image = CreateImage();
    EXPECT_FALSE(atlases->SetIconSprite(image, "user_icon"));
    EXPECT_FALSE(image->Sprite());

    image->SetSprite(atlases->GetHeadIconSprite("head_1"));
    EXPECT_TRUE(atlases->SetIconSprite(image, "user_icon"));
    EXPECT_EQ(image->Sprite()->name, "user_icon");
}

TEST_F(IconsTest, ImageShowsTheLastPictureThatWasRequestedForIt) {
    // "fast.png" is green, "slow.png" arrives after 150 ms, and "text.png" is no picture.
    LoadIcons();
    engine::files::Write(root + "/served/slow.png", CreateTwoPixels(Red, {}));
    engine::files::Write(root + "/served/fast.png", CreateTwoPixels(Green, {}));
    engine::files::Write(root + "/served/text.png", "no picture");
    outside::LocalServer server;
    server.ServeFolder("/pictures", root + "/served");
    server.AddFault("/pictures/slow.png", {.late = std::chrono::milliseconds(150)});
    server.Start();

    // The image shows a placeholder. Request another picture while the first one is still on its way.
    Image* image = CreateImage();
    atlases->SetWWWHeadIcon(image, server.Url("/pictures/slow.png"));
    EXPECT_EQ(image->Sprite()->name, "user_icon");
    atlases->SetWWWHeadIcon(image, server.Url("/pictures/fast.png"));

    // Another image shows when the slow picture has arrived. It must not replace the fast one.
    Image* slowImage = CreateImage();
    atlases->SetWWWImage(slowImage, server.Url("/pictures/slow.png"));
    ASSERT_TRUE(app->RunUntil([&] { return bool(slowImage->Sprite()); }));
    EXPECT_EQ(image->Sprite()->texture->GetPixel(0, 0), Green);
    EXPECT_EQ(image->Sprite()->pivot, (engine::Vector2{0.5f, 0.5f}));

    // If the next download fails, the picture stays.
    log.clear();
    atlases->SetWWWImage(image, server.Url("/pictures/none.png"));
    ASSERT_TRUE(app->RunUntil([&] { return !log.empty(); }));
    EXPECT_THAT(log, ElementsAre(HasSubstr("@AtlasManager DownLoadHeadPicture")));
    EXPECT_TRUE(image->Sprite());

    // If the next file is no picture, the image is empty.
    atlases->SetWWWImage(image, server.Url("/pictures/text.png"));
    EXPECT_TRUE(app->RunUntil([&] { return !image->Sprite(); }));
}

TEST_F(IconsTest, LoadedFileIsPassedToTheCallbackEvenIfItIsMissing) {
    engine::files::Write(root + "/channel.txt", "7");
    log.clear();

    std::vector<std::string> bodies;
    const auto note = [&](const engine::HttpAnswer& answer) { bodies.push_back(answer.body); };
    for (const char* name : {"/channel.txt", "/none.txt"})
        AssetsCenter::Instance()->LoadAssetsAsync({}, "file://" + root + name, note);
    ASSERT_TRUE(app->RunUntil([&] { return bodies.size() == 2; }));

    // The missing file has no text, and its error is logged.
    EXPECT_THAT(bodies, testing::UnorderedElementsAre("7", ""));
    EXPECT_THAT(log, ElementsAre(testing::StartsWith("#####:")));
}

// --- Pools

/// Fixture with the template of a lamp. It has no pool yet.
class PoolsTest : public engine::test::CatalogTest {
protected:
    PoolsTest() {
        Ship({{"mobile/Lamp.prefab", "template", "lamp.json", R"({"name":"Lamp"})"}});
        Start();
    }
    engine::Template lamp{engine::JsonData::Parse(R"({"name":"Lamp"})"), "lamp"};
    SceneObject& prefab = lamp.Root();
};

TEST_F(PoolsTest, TemplateHasOnePoolThatGrowsIfAllObjectsAreInUse) {
    EXPECT_EQ(PoolManager::Instance()->GetUsedCount(prefab), 0);

    // This creates the template's pool, and there can't be a second one.
    SceneObject* first = PoolManager::SpawnObject(prefab, {1, 2, 3});
    EXPECT_EQ(first->Transform().Position(), (engine::Vector3{1, 2, 3}));
    EXPECT_THROW(PoolManager::WarmPool(prefab, 1), engine::InvalidArgumentError);

    SceneObject* second = PoolManager::SpawnObject(prefab);
    EXPECT_NE(first, second);
    EXPECT_EQ(PoolManager::Instance()->GetUsedCount(prefab), 2);
}

TEST_F(PoolsTest, ReleasedObjectIsInactiveUntilItIsReused) {
    SceneObject* first = PoolManager::SpawnObject(prefab);
    PoolManager::SpawnObject(prefab);

    PoolManager::ReleaseObject(first);
    EXPECT_FALSE(first->Active());

    // A second release has no effect except for a warning.
    log.clear();
    PoolManager::ReleaseObject(first);
    EXPECT_THAT(log, ElementsAre("池子删除: Lamp", "No pool contains the object: Lamp"));

    EXPECT_EQ(PoolManager::SpawnObject(prefab), first);
    EXPECT_TRUE(first->Active());
}

TEST_F(PoolsTest, StatusIsLoggedOnceAfterEachChange) {
    // Two objects are in use. One of them was released twice, and then reused.
    SceneObject* reused = PoolManager::SpawnObject(prefab);
    PoolManager::SpawnObject(prefab);
    for (int i = 0; i < 2; ++i) PoolManager::ReleaseObject(reused);
    PoolManager::SpawnObject(prefab);

    PoolManager::Instance()->logStatus = true;
    std::vector<std::string> status;
    const auto sink = engine::Logger::Shared().SetSink(
        [&](engine::Severity, std::string_view line) { status.emplace_back(line); });

    // Nothing changes between the two frames, so the second one logs nothing.
    app->RunFrame();
    app->RunFrame();

    engine::Logger::Shared().SetSink(sink);
    EXPECT_THAT(status, ElementsAre("Object Pool for Prefab: Lamp In Use: 2 Total 2"));
}

TEST_F(PoolsTest, DestroyedObjectsAreNotHandedOutAgain) {
    PoolManager::WarmPool(prefab, 3);
    const engine::Ref used = PoolManager::SpawnObject(prefab), free = PoolManager::SpawnObject(prefab);
    PoolManager::ReleaseObject(free.Get());

    // Destroy one object while it's in use, and one that has been released.
    free->Destroy();
    used->Destroy();
    EXPECT_EQ(PoolManager::Instance()->GetUsedCount(prefab), 0);

    // The pool had three objects, so it must create others for the two that are gone.
    std::set<SceneObject*> spawned;
    for (int i = 0; i < 4; ++i) spawned.insert(PoolManager::SpawnObject(prefab));
    EXPECT_EQ(spawned.size(), 4u);
    EXPECT_FALSE(spawned.contains(nullptr));
}

TEST_F(PoolsTest, ObjectThatSurvivesSceneLoadsIsReusedInTheNextScene) {
    GameObjectPool pool(&prefab);
    SceneObject* ofScene = pool.Get(/*survivesSceneLoads=*/false);
    SceneObject* surviving = pool.Get(/*survivesSceneLoads=*/true);
    pool.Release(surviving);
    pool.Release(ofScene);

    // This destroys `ofScene`, which would be the next object to hand out.
    engine::Scenes::Get().Open("Next", engine::JsonData::Object(), engine::SceneMode::Single);

    EXPECT_EQ(pool.Get(false), surviving);
    EXPECT_EQ(pool.countAll(), 2);
}

TEST_F(PoolsTest, ObjectReleasedTwiceIsHandedOutOnce) {
    std::string calls;
    GameObjectPool pool(
        &prefab, [&](SceneObject&) { calls += "get "; }, [&](SceneObject&) { calls += "release "; });
    SceneObject* first = pool.Get(false);
    SceneObject* second = pool.Get(false);
    EXPECT_EQ(pool.countActive(), 2);

    pool.Release(first);
    pool.Release(second);
    // The second release of each object only logs an error.
    pool.Release(second);
    pool.Release(first);
    EXPECT_THAT(log, testing::SizeIs(2));
    EXPECT_THAT(log, testing::Each(HasSubstr("Internal error. Trying to destroy object that is already "
                                             "released to pool.")));
    EXPECT_EQ(pool.countInactive(), 2);

    // The object that was released last comes first.
    EXPECT_EQ(pool.Get(false), second);
    EXPECT_TRUE(second->Active());
    EXPECT_EQ(pool.Get(false), first);
    EXPECT_EQ(calls, "get get release release get get ");
}

TEST_F(PoolsTest, ObjectIsCreatedFromTheTemplateWithThisName) {
    const auto root = SceneObject::Create("Root");
    PoolManager::Instance()->root = &root->Transform();

    // The catalog has a template for the lamp, but none for the other name.
    std::map<std::string, SceneObject*> created;
    for (const std::string name : {"Lamp.prefab", "None.prefab"}) {
        PoolManager::Instance()->InstantiatePrefab(
            name, [&, name](SceneObject* object) { created[name] = object; });
    }
    ASSERT_TRUE(app->RunUntil([&] { return created.size() == 2; }));

    ASSERT_TRUE(created["Lamp.prefab"]);
    EXPECT_EQ(created["Lamp.prefab"]->Parent(), root);
    EXPECT_FALSE(created["None.prefab"]);
    EXPECT_THAT(log, ElementsAre(HasSubstr("mobile/None.prefab")));
}

}  // namespace
