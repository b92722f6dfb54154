#include "engine/ui/SpriteAtlas.h"

#include "engine/base/Errors.h"
#include "engine/render/Shader.h"
#include "engine/render/Texture.h"
#include "engine/ui/Ui.h"
#include "tests/engine/assets/CatalogFixture.h"

namespace engine::test {

class SpriteTest : public CatalogTest {
protected:
    void StartWithFiles(const std::vector<Thing>& files) {
        Ship(files);
        Start();
        ui::RegisterUiTypes();
    }
    template <typename T>
    Asset<T> Load(const std::string& key) {
        const auto load = Catalog::OfSpace().LoadAsset<T>(key);
        load->Wait();
        return load->Result();
    }
};

TEST_F(SpriteTest, PictureCanBeLoadedAsTextureAndAsSprite) {
    StartWithFiles({{"Icons.png", "texture", "icons.png", Texture(4, 2).EncodePng()}});
    const Asset<Texture> texture = Load<Texture>("Icons.png");
    const Asset<ui::Sprite> sprite = Load<ui::Sprite>("Icons.png");
    ASSERT_TRUE(texture && sprite);
    EXPECT_EQ(sprite->texture, texture);
    EXPECT_EQ(sprite->CopyPixels()->Width(), 4);
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(SpriteTest, AtlasHasSpritesThatShowPartsOfItsPicture) {
    Texture picture(4, 2);
    picture.SetPixel(2, 1, {1, 0, 0, 1});
    StartWithFiles({{"Icons.png", "texture", "icons.png", picture.EncodePng()},
                    {"Icons.spriteatlas",
                     "atlas",
                     "icons.json",
                     R"({"texture":{"asset":"Icons.png"},"sprites":[
                        {"name":"right half","part":{"x":2,"y":0,"width":2,"height":2}},
                        {"name":"all","border":[1,0,1,0]}]})",
                     {"Icons.png"}}});
    const Asset<Texture> texture = Load<Texture>("Icons.png");
    const Asset<ui::SpriteAtlas> atlas = Load<ui::SpriteAtlas>("Icons.spriteatlas");
    ASSERT_TRUE(texture && atlas);
    EXPECT_EQ(atlas->sprites.Count(), 2u);
    EXPECT_EQ(atlas->Find("all")->border.x, 1);
    EXPECT_FALSE(atlas->Find("unknown"));

    const Asset<ui::Sprite> half = atlas->Find("right half");
    EXPECT_EQ(half->texture, texture);
    EXPECT_EQ(half->CopyPixels()->Width(), 2);
    EXPECT_EQ(half->CopyPixels()->GetPixel(0, 1), (Colour{1, 0, 0, 1}));
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(SpriteTest, AtlasWithoutPictureIsNotLoaded) {
    StartWithFiles({{"Icons.spriteatlas", "atlas", "icons.json", R"({"sprites":[{"name":"user"}]})"}});
    EXPECT_FALSE(Load<ui::SpriteAtlas>("Icons.spriteatlas"));
    EXPECT_THAT(log, testing::ElementsAre(testing::HasSubstr("no texture")));
}

TEST_F(SpriteTest, ShaderIsLoadedWithNameFromItsText) {
    StartWithFiles({{"Glow.shader", "shader", "glow.shader", "@shader Test/Glow\n@queue 3000\n"}});
    EXPECT_EQ(Load<Shader>("Glow.shader")->Name(), "Test/Glow");
    EXPECT_TRUE(log.empty()) << log.front();
}

}  // namespace engine::test
