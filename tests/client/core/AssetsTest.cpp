#include <gmock/gmock.h>

#include <optional>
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

/// The client's configuration, which only contains a table of head icons. Its one icon is the default one.
class HeadIconTable : public Config::Protocol::IConfigManager {
public:
    explicit HeadIconTable(std::string defaultIcon) : m_defaultIcon(std::move(defaultIcon)) {}

private:
    const Config::Protocol::TableMap& Configs() const override { return m_tables; }
    std::shared_ptr<Config::LoadAllConfigOperation> LoadAllConfig(const std::string&,
                                                                  const std::vector<std::string>&) override {
        return nullptr;
    }
    std::shared_ptr<Config::Protocol::ZData> FindConfig(const std::string& className) override {
        EXPECT_EQ(className, "Telvo.Zuzi.QEL.Config.Define.HeadIcon.HeadIconConfig");
        const auto table = std::make_shared<Config::Define::HeadIcon::HeadIconConfig>();
        table->AllHeadIcons.push_back({.LocalPath = m_defaultIcon});
        return table;
    }
    std::string m_defaultIcon;
    Config::Protocol::TableMap m_tables;
};

/// Fixture with two atlases in the asset catalog, which aren't loaded yet. That of the icons has "user_icon",
/// a blue pixel, and "icon_discountCoupon_Big1", which stands for missing icons. That of the head icons has
/// "red_head" and "blue_head", a pixel each.
class IconsTest : public engine::test::CatalogTest {
protected:
    IconsTest() {
        const std::string icons = R"({"texture":{"asset":"a.png"},"sprites":[
            {"name":"icon_discountCoupon_Big1","part":{"x":0,"y":0,"width":1,"height":1}},
            {"name":"user_icon","part":{"x":1,"y":0,"width":1,"height":1}}]})";
        const std::string heads = R"({"texture":{"asset":"a.png"},"sprites":[
            {"name":"red_head","part":{"x":0,"y":0,"width":1,"height":1}},
            {"name":"blue_head","part":{"x":1,"y":0,"width":1,"height":1}}]})";
        Ship({{"a.png", "texture", "a.png", CreateTwoPixels(Red, Blue)},
              {"Assets/Arts/Sprites/IconSpriteAtlas.spriteatlas", "atlas", "icons.json", icons, {"a.png"}},
              {"HeadIcons.spriteatlas", "atlas", "heads.json", heads, {"a.png"}}});
        Start();
        engine::render::RegisterRenderTypes();
        engine::ui::Start(*app);
        atlases = AtlasManager::Instance();
    }
    ~IconsTest() override { GlobalData::Instance().MainConfig = nullptr; }

    /// Call this before LoadAtlases(). Otherwise, there's no default head icon.
    static void SetDefaultHeadIcon(const std::string& name) {
        GlobalData::Instance().MainConfig = std::make_shared<HeadIconTable>(name);
    }
    /// Loads both atlases. The log is empty afterwards.
    void LoadAtlases() {
        atlases->Init();
        ASSERT_TRUE(app->RunUntil([&] { return atlases->IconAtlas && atlases->HeadIconAtlas; }));
        log.clear();
    }
    static std::string NameOf(const AtlasManager::Sprite& sprite) { return sprite ? sprite->name : "none"; }
    static Image* CreateImage() {
        return SceneObject::Create("Image", nullptr, true)->AddComponent<Image>().Get();
    }

    static constexpr engine::Colour Red{1, 0, 0, 1}, Green{0, 1, 0, 1}, Blue{0, 0, 1, 1};
    engine::Ref<AtlasManager> atlases;
};

TEST_F(IconsTest, IconIsFoundAfterItsAtlasIsLoaded) {
    EXPECT_FALSE(atlases->GetIconSprite("user_icon"));
    EXPECT_FALSE(atlases->GetIconTexture1("user_icon"));

    SetDefaultHeadIcon("blue_head");
    LoadAtlases();
    EXPECT_EQ(NameOf(atlases->GetIconSprite("user_icon")), "user_icon");
    EXPECT_EQ(NameOf(atlases->GetHeadIconSprite("red_head")), "red_head");
    EXPECT_THAT(log, ElementsAre());
}

TEST_F(IconsTest, MissingIconIsLoggedAndReplacedByTheDefaultOne) {
    SetDefaultHeadIcon("blue_head");
    LoadAtlases();

    EXPECT_EQ(NameOf(atlases->GetIconSprite("")), "icon_discountCoupon_Big1");
    EXPECT_EQ(NameOf(atlases->GetIconSprite("missing")), "icon_discountCoupon_Big1");
    EXPECT_EQ(NameOf(atlases->GetHeadIconSprite("")), "blue_head");
    EXPECT_EQ(NameOf(atlases->GetHeadIconSprite("missing")), "blue_head");

    EXPECT_THAT(log, ElementsAre("@AtlasManager GetIconSprite Error, name is IsNullOrEmpty!",
                                 "@AtlasManager GetIconSprite Error, missing is not exist!",
                                 "@AtlasManager GetHeadIconSprite Error, name is IsNullOrEmpty!",
                                 "GetHeadIconSprite Error, missing not exist"));
}

TEST_F(IconsTest, MissingHeadIconIsNullIfThereIsNoDefaultOne) {
    LoadAtlases();

    EXPECT_TRUE(atlases->GetHeadIconSprite("red_head"));
    EXPECT_FALSE(atlases->GetHeadIconSprite("missing"));
    EXPECT_FALSE(atlases->GetDefaultHeadIconTexture());
}

TEST_F(IconsTest, TextureOfAnIconHasOnlyThePixelsOfTheIcon) {
    SetDefaultHeadIcon("blue_head");
    LoadAtlases();

    const auto texture = atlases->GetIconTexture1("user_icon");
    EXPECT_EQ(texture->Width(), 1);
    EXPECT_EQ(texture->GetPixel(0, 0), Blue);
    EXPECT_EQ(texture->name, "targetTex");

    // GetIconTexture() returns the default head icon for each name.
    EXPECT_EQ(atlases->GetIconTexture("red_head")->GetPixel(0, 0), Blue);
}

TEST_F(IconsTest, IconIsSetOnlyInAnImageThatHasASpriteAlready) {
    LoadAtlases();
    EXPECT_FALSE(atlases->SetIconSprite(nullptr, "user_icon"));

    Image* image = CreateImage();
    EXPECT_FALSE(atlases->SetIconSprite(image, "user_icon"));
    EXPECT_FALSE(image->Sprite());

    image->SetSprite(atlases->GetHeadIconSprite("red_head"));
    EXPECT_TRUE(atlases->SetIconSprite(image, "user_icon"));
    EXPECT_EQ(image->Sprite()->name, "user_icon");
}

/// Fixture with an image, and a server for pictures.
class DownloadedIconsTest : public IconsTest {
protected:
    DownloadedIconsTest() {
        engine::files::CreateFolder(root + "/served");
        server.ServeFolder("/pictures", root + "/served");
        server.Start();
        LoadAtlases();
    }
    /// Stores `bytes` as a file on the server and returns its URL.
    std::string Publish(const std::string& name, const std::string& bytes) {
        engine::files::Write(root + "/served/" + name, bytes);
        return server.Url("/pictures/" + name);
    }

    outside::LocalServer server;
    Image* image = CreateImage();
};

TEST_F(DownloadedIconsTest, ImageShowsTheLastPictureThatWasRequestedForIt) {
    const std::string slow = Publish("slow.png", CreateTwoPixels(Red, Red));
    const std::string fast = Publish("fast.png", CreateTwoPixels(Green, Green));
    server.AddFault("/pictures/slow.png", {.late = std::chrono::milliseconds(150)});

    atlases->SetWWWHeadIcon(image, slow);
    EXPECT_EQ(image->Sprite()->name, "user_icon");  // the placeholder
    atlases->SetWWWHeadIcon(image, fast);

    // Wait until both pictures have arrived, the slow one in another image.
    Image* other = CreateImage();
    atlases->SetWWWImage(other, slow);
    ASSERT_TRUE(app->RunUntil([&] { return other->Sprite() && NameOf(image->Sprite()) != "user_icon"; }));
    EXPECT_EQ(image->Sprite()->texture->GetPixel(0, 0), Green);
    EXPECT_EQ(image->Sprite()->pivot, (engine::Vector2{0.5f, 0.5f}));
}

TEST_F(DownloadedIconsTest, PictureStaysAfterAFailedDownloadButNotAfterAnInvalidFile) {
    image->SetSprite(atlases->GetIconSprite("user_icon"));

    atlases->SetWWWImage(image, server.Url("/pictures/missing.png"));
    ASSERT_TRUE(app->RunUntil([&] { return !log.empty(); }));
    EXPECT_THAT(log, ElementsAre(HasSubstr("@AtlasManager DownLoadHeadPicture")));
    EXPECT_EQ(NameOf(image->Sprite()), "user_icon");

    atlases->SetWWWImage(image, Publish("text.png", "no picture"));
    EXPECT_TRUE(app->RunUntil([&] { return !image->Sprite(); }));
}

// --- Files

using AssetsCenterTest = engine::test::CatalogTest;

TEST_F(AssetsCenterTest, MissingFileIsLoggedAndItsTextIsEmpty) {
    Ship({});
    Start();
    const auto loadText = [&](const std::string& path) {
        std::optional<std::string> text;
        AssetsCenter::Instance()->LoadAssetsAsync(
            /*headers=*/{}, "file://" + path, [&](const engine::HttpAnswer& answer) { text = answer.body; });
        EXPECT_TRUE(app->RunUntil([&] { return text.has_value(); }));
        return text.value_or("no callback");
    };

    engine::files::Write(root + "/note.txt", "hello");
    EXPECT_EQ(loadText(root + "/note.txt"), "hello");
    EXPECT_THAT(log, ElementsAre());

    EXPECT_EQ(loadText(root + "/missing.txt"), "");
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

    SceneObject* first = PoolManager::SpawnObject(prefab, {1, 2, 3});  // creates the pool
    EXPECT_EQ(first->Transform().Position(), (engine::Vector3{1, 2, 3}));
    EXPECT_THROW(PoolManager::WarmPool(prefab, /*size=*/1), engine::InvalidArgumentError);

    EXPECT_NE(PoolManager::SpawnObject(prefab), first);
    EXPECT_EQ(PoolManager::Instance()->GetUsedCount(prefab), 2);
}

TEST_F(PoolsTest, ReleasedObjectIsInactiveUntilItIsReused) {
    SceneObject* object = PoolManager::SpawnObject(prefab);
    PoolManager::SpawnObject(prefab);
    PoolManager::ReleaseObject(object);
    EXPECT_FALSE(object->Active());

    // A second release is only logged.
    log.clear();
    PoolManager::ReleaseObject(object);
    EXPECT_THAT(log, ElementsAre("池子删除: Lamp", "No pool contains the object: Lamp"));

    EXPECT_EQ(PoolManager::SpawnObject(prefab), object);
    EXPECT_TRUE(object->Active());
}

TEST_F(PoolsTest, StatusIsLoggedOnceAfterEachChange) {
    // Two objects are in use. One of them was released twice, and then reused.
    SceneObject* reused = PoolManager::SpawnObject(prefab);
    PoolManager::SpawnObject(prefab);
    for (int i = 0; i < 2; ++i) PoolManager::ReleaseObject(reused);
    PoolManager::SpawnObject(prefab);

    std::vector<std::string> status;
    const auto sink = engine::Logger::Shared().SetSink(
        [&](engine::Severity, std::string_view line) { status.emplace_back(line); });
    PoolManager::Instance()->logStatus = true;
    app->RunFrame();
    app->RunFrame();
    PoolManager::SpawnObject(prefab);
    app->RunFrame();
    engine::Logger::Shared().SetSink(sink);

    EXPECT_THAT(status, ElementsAre("Object Pool for Prefab: Lamp In Use: 2 Total 2",
                                    "Object Pool for Prefab: Lamp In Use: 3 Total 3"));
}

TEST_F(PoolsTest, DestroyedObjectsAreNotHandedOutAgain) {
    PoolManager::WarmPool(prefab, /*size=*/3);
    SceneObject* used = PoolManager::SpawnObject(prefab);
    SceneObject* released = PoolManager::SpawnObject(prefab);
    PoolManager::ReleaseObject(released);

    used->Destroy();
    released->Destroy();
    EXPECT_EQ(PoolManager::Instance()->GetUsedCount(prefab), 0);

    // The pool has only one object left, so it creates three others.
    std::set<SceneObject*> spawned;
    for (int i = 0; i < 4; ++i) spawned.insert(PoolManager::SpawnObject(prefab));
    EXPECT_EQ(spawned.size(), 4u);
    EXPECT_FALSE(spawned.contains(nullptr));
}

TEST_F(PoolsTest, ObjectThatSurvivesSceneLoadsIsReusedInTheNextScene) {
    GameObjectPool pool(&prefab);
    SceneObject* temporary = pool.Get(/*survivesSceneLoads=*/false);
    SceneObject* permanent = pool.Get(/*survivesSceneLoads=*/true);
    pool.Release(permanent);
    pool.Release(temporary);

    engine::Scenes::Get().Open("Next", engine::JsonData::Object(), engine::SceneMode::Single);

    EXPECT_EQ(pool.Get(/*survivesSceneLoads=*/false), permanent);
    EXPECT_EQ(pool.countAll(), 2);  // no new object was created
}

TEST_F(PoolsTest, ObjectReleasedTwiceIsHandedOutOnce) {
    std::string calls;
    GameObjectPool pool(
        &prefab, /*actionOnGet=*/[&](SceneObject&) { calls += "get "; },
        /*actionOnRelease=*/[&](SceneObject&) { calls += "release "; });
    SceneObject* first = pool.Get(/*survivesSceneLoads=*/false);
    SceneObject* second = pool.Get(/*survivesSceneLoads=*/false);
    EXPECT_EQ(pool.countActive(), 2);

    // The second release of each object is only logged.
    for (SceneObject* object : {first, second, second, first}) pool.Release(object);
    EXPECT_THAT(log, testing::SizeIs(2));
    EXPECT_THAT(log, testing::Each(HasSubstr("Internal error. Trying to destroy object that is already "
                                             "released to pool.")));
    EXPECT_EQ(pool.countInactive(), 2);

    // The object that was released last comes first.
    EXPECT_EQ(pool.Get(/*survivesSceneLoads=*/false), second);
    EXPECT_TRUE(second->Active());
    EXPECT_EQ(pool.Get(/*survivesSceneLoads=*/false), first);
    EXPECT_EQ(calls, "get get release release get get ");
}

TEST_F(PoolsTest, ObjectIsCreatedFromTheTemplateWithThisName) {
    SceneObject* parent = SceneObject::Create("Parent");
    PoolManager::Instance()->root = &parent->Transform();
    const auto createObject = [&](const std::string& templateName) {
        std::optional<SceneObject*> created;
        PoolManager::Instance()->InstantiatePrefab(templateName,
                                                   [&](SceneObject* object) { created = object; });
        EXPECT_TRUE(app->RunUntil([&] { return created.has_value(); }));
        return created.value_or(nullptr);
    };

    SceneObject* object = createObject("Lamp.prefab");
    ASSERT_TRUE(object);
    EXPECT_EQ(object->Parent(), parent);

    EXPECT_FALSE(createObject("Missing.prefab"));
    EXPECT_THAT(log, ElementsAre(HasSubstr("mobile/Missing.prefab")));
}

}  // namespace
