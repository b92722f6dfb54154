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

std::string Picture(engine::Colour left, engine::Colour right) {
    engine::Texture texture(2, 1);
    texture.SetPixel(0, 0, left);
    texture.SetPixel(1, 0, right);
    return texture.EncodePng();
}

class Heads : public Config::Protocol::IConfigManager {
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

class IconsTest : public engine::test::CatalogTest {
protected:
    IconsTest() {
        const std::string icons = R"({"texture":{"asset":"a.png"},"sprites":[
            {"name":"icon_discountCoupon_Big1","part":{"x":0,"y":0,"width":1,"height":1}},
            {"name":"user_icon","part":{"x":1,"y":0,"width":1,"height":1}}]})";
        const std::string heads = R"({"texture":{"asset":"a.png"},"sprites":[
            {"name":"head_1"},{"name":"head_2","part":{"x":1,"y":0,"width":1,"height":1}}]})";
        Ship({{"a.png", "texture", "a.png", Picture({1, 0, 0, 1}, {0, 0, 1, 1})},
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
    static Image* NewImage() {
        return SceneObject::Create("Image", nullptr, true)->AddComponent<Image>().Get();
    }

    engine::Ref<AtlasManager> atlases;
};

TEST_F(IconsTest, UnknownNamesAreLoggedAndGiveTheFallback) {
    EXPECT_FALSE(atlases->GetIconSprite("user_icon"));
    EXPECT_FALSE(atlases->GetIconTexture1("user_icon"));
    GlobalData::Instance().MainConfig = std::make_shared<Heads>();
    LoadIcons();
    log.clear();

    const auto named = [](const AtlasManager::Sprite& sprite) { return sprite ? sprite->name : "none"; };
    EXPECT_EQ(named(atlases->GetIconSprite("user_icon")), "user_icon");
    EXPECT_EQ(named(atlases->GetHeadIconSprite("head_1")), "head_1");
    EXPECT_THAT(log, ElementsAre());
    EXPECT_EQ(named(atlases->GetIconSprite("")), "icon_discountCoupon_Big1");
    EXPECT_EQ(named(atlases->GetIconSprite("x")), "icon_discountCoupon_Big1");
    EXPECT_EQ(named(atlases->GetHeadIconSprite("")), "head_2");
    EXPECT_EQ(named(atlases->GetHeadIconSprite("x")), "head_2");
    EXPECT_THAT(log, ElementsAre("@AtlasManager GetIconSprite Error, name is IsNullOrEmpty!",
                                 "@AtlasManager GetIconSprite Error, x is not exist!",
                                 "@AtlasManager GetHeadIconSprite Error, name is IsNullOrEmpty!",
                                 "GetHeadIconSprite Error, x not exist"));

    EXPECT_EQ(atlases->GetIconTexture("x")->GetPixel(0, 0), (engine::Colour{0, 0, 1, 1}));
    const auto copy = atlases->GetIconTexture1("user_icon");
    EXPECT_EQ(copy->name, "targetTex");
    EXPECT_EQ(copy->Width(), 1);
    EXPECT_EQ(copy->GetPixel(0, 0), (engine::Colour{0, 0, 1, 1}));
}

TEST_F(IconsTest, WithoutTheirTableNoHeadIsTheDefault) {
    LoadIcons();
    EXPECT_TRUE(atlases->GetHeadIconSprite("head_1"));
    EXPECT_FALSE(atlases->GetHeadIconSprite("x"));
    EXPECT_FALSE(atlases->GetDefaultHeadIconTexture());
}

TEST_F(IconsTest, AnIconOnlyReplacesASprite) {
    LoadIcons();
    Image* image = NewImage();
    EXPECT_FALSE(atlases->SetIconSprite(image, "user_icon"));
    EXPECT_FALSE(image->Sprite());
    EXPECT_FALSE(atlases->SetIconSprite(nullptr, "user_icon"));
    image->SetSprite(atlases->GetHeadIconSprite("head_1"));
    EXPECT_TRUE(atlases->SetIconSprite(image, "user_icon"));
    EXPECT_EQ(image->Sprite()->name, "user_icon");
}

TEST_F(IconsTest, TheDownloadAskedForLastCounts) {
    LoadIcons();
    engine::files::Write(root + "/served/slow.png", Picture({1, 0, 0, 1}, {}));
    engine::files::Write(root + "/served/fast.png", Picture({0, 1, 0, 1}, {}));
    engine::files::Write(root + "/served/text.png", "no picture");
    outside::LocalServer server;
    server.ServeFolder("/pictures", root + "/served");
    server.AddFault("/pictures/slow.png", {.late = std::chrono::milliseconds(150)});
    server.Start();
    const std::string at = "http://127.0.0.1:" + std::to_string(server.Options().port) + "/pictures/";

    Image* image = NewImage();
    Image* other = NewImage();
    atlases->SetWWWHeadIcon(image, at + "slow.png");
    EXPECT_EQ(image->Sprite()->name, "user_icon");
    atlases->SetWWWImage(other, at + "slow.png");
    atlases->SetWWWHeadIcon(image, at + "fast.png");
    ASSERT_TRUE(app->RunUntil([&] { return bool(other->Sprite()); }));
    EXPECT_EQ(image->Sprite()->texture->GetPixel(0, 0), (engine::Colour{0, 1, 0, 1}));
    EXPECT_EQ(image->Sprite()->pivot, (engine::Vector2{0.5f, 0.5f}));

    log.clear();
    atlases->SetWWWImage(image, at + "none.png");
    ASSERT_TRUE(app->RunUntil([&] { return !log.empty(); }));
    EXPECT_THAT(log, ElementsAre(HasSubstr("@AtlasManager DownLoadHeadPicture")));
    EXPECT_TRUE(image->Sprite());
    atlases->SetWWWImage(image, at + "text.png");
    EXPECT_TRUE(app->RunUntil([&] { return !image->Sprite(); }));
}

TEST_F(IconsTest, ADownloadCallsBackInAnyCase) {
    engine::files::Write(root + "/channel.txt", "7");
    log.clear();
    std::vector<std::string> bodies;
    const auto note = [&](const engine::HttpAnswer& answer) { bodies.push_back(answer.body); };
    for (const char* name : {"/channel.txt", "/none.txt"})
        AssetsCenter::Instance()->LoadAssetsAsync({}, "file://" + root + name, note);
    ASSERT_TRUE(app->RunUntil([&] { return bodies.size() == 2; }));
    EXPECT_THAT(bodies, testing::UnorderedElementsAre("7", ""));
    EXPECT_THAT(log, ElementsAre(testing::StartsWith("#####:")));
}

// --- Pools

class PoolsTest : public engine::test::CatalogTest {
protected:
    PoolsTest() {
        Ship({{"mobile/Lamp.prefab", "template", "lamp.json", R"({"name":"Lamp"})"}});
        Start();
    }
    engine::Template lamp{engine::JsonData::Parse(R"({"name":"Lamp"})"), "lamp"};
};

TEST_F(PoolsTest, EachTemplateHasAPoolThatGrowsAndTakesBack) {
    SceneObject& prefab = lamp.Root();
    EXPECT_EQ(PoolManager::Instance()->GetUsedCount(prefab), 0);
    SceneObject* first = PoolManager::SpawnObject(prefab, {1, 2, 3});
    EXPECT_EQ(first->Transform().Position(), (engine::Vector3{1, 2, 3}));
    EXPECT_THROW(PoolManager::WarmPool(prefab, 1), engine::InvalidArgumentError);
    SceneObject* second = PoolManager::SpawnObject(prefab);
    EXPECT_NE(first, second);
    EXPECT_EQ(PoolManager::Instance()->GetUsedCount(prefab), 2);

    PoolManager::ReleaseObject(first);
    EXPECT_FALSE(first->Active());
    log.clear();
    PoolManager::ReleaseObject(first);
    EXPECT_THAT(log, ElementsAre("池子删除: Lamp", "No pool contains the object: Lamp"));
    EXPECT_EQ(PoolManager::SpawnObject(prefab), first);
    EXPECT_TRUE(first->Active());

    PoolManager::Instance()->logStatus = true;
    std::vector<std::string> status;
    const auto sink = engine::Logger::Shared().SetSink(
        [&](engine::Severity, std::string_view line) { status.emplace_back(line); });
    app->RunFrame();
    app->RunFrame();
    engine::Logger::Shared().SetSink(sink);
    EXPECT_THAT(status, ElementsAre("Object Pool for Prefab: Lamp In Use: 2 Total 2"));
}

TEST_F(PoolsTest, WhatWasDestroyedIsNeverHandedOut) {
    SceneObject& prefab = lamp.Root();
    PoolManager::WarmPool(prefab, 3);
    const engine::Ref used = PoolManager::SpawnObject(prefab), free = PoolManager::SpawnObject(prefab);
    PoolManager::ReleaseObject(free.Get());
    free->Destroy();
    used->Destroy();
    EXPECT_EQ(PoolManager::Instance()->GetUsedCount(prefab), 0);
    std::set<SceneObject*> out;
    for (int i = 0; i < 4; ++i) out.insert(PoolManager::SpawnObject(prefab));
    EXPECT_EQ(out.size(), 4u);
    EXPECT_FALSE(out.contains(nullptr));

    GameObjectPool pool(&prefab);
    SceneObject* one = pool.Get(false);
    SceneObject* kept = pool.Get(true);
    pool.Release(kept);
    pool.Release(one);
    engine::Scenes::Get().Open("Next", engine::JsonData::Object(), engine::SceneMode::Single);
    EXPECT_EQ(pool.Get(false), kept);
    EXPECT_EQ(pool.countAll(), 2);
}

TEST_F(PoolsTest, AnObjectReleasedTwiceHasOneOwner) {
    std::string calls;
    GameObjectPool pool(
        &lamp.Root(), [&](SceneObject&) { calls += "get "; }, [&](SceneObject&) { calls += "release "; });
    SceneObject* first = pool.Get(false);
    SceneObject* second = pool.Get(false);
    EXPECT_EQ(pool.countActive(), 2);
    pool.Release(first);
    pool.Release(second);
    pool.Release(second);
    pool.Release(first);
    EXPECT_THAT(log, testing::SizeIs(2));
    EXPECT_THAT(log, testing::Each(HasSubstr("Internal error. Trying to destroy object that is already "
                                             "released to pool.")));
    EXPECT_EQ(pool.countInactive(), 2);
    EXPECT_EQ(pool.Get(false), second);
    EXPECT_TRUE(second->Active());
    EXPECT_EQ(pool.Get(false), first);
    EXPECT_EQ(calls, "get get release release get get ");
}

TEST_F(PoolsTest, ATemplateIsMadeByItsName) {
    const auto root = SceneObject::Create("Root");
    PoolManager::Instance()->root = &root->Transform();
    std::map<std::string, SceneObject*> made;
    for (const std::string name : {"Lamp.prefab", "None.prefab"}) {
        PoolManager::Instance()->InstantiatePrefab(name, [&, name](SceneObject* one) { made[name] = one; });
    }
    ASSERT_TRUE(app->RunUntil([&] { return made.size() == 2; }));
    ASSERT_TRUE(made["Lamp.prefab"]);
    EXPECT_EQ(made["Lamp.prefab"]->Parent(), root);
    EXPECT_FALSE(made["None.prefab"]);
    EXPECT_THAT(log, ElementsAre(HasSubstr("mobile/None.prefab")));
}

}  // namespace
