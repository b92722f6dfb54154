#include "engine/ui/SpriteAtlas.h"

#include "engine/base/Errors.h"
#include "engine/render/Shader.h"
#include "engine/render/Texture.h"
#include "engine/ui/Ui.h"
#include "tests/engine/assets/CatalogFixture.h"

namespace engine::test {

/// Each test starts with these files: a picture of 4 x 2 pixels, an atlas with two sprites from it, an atlas
/// without a picture, and a shader.
class SpriteTest : public CatalogTest {
protected:
    SpriteTest() {
        Texture icons(4, 2);
        icons.SetPixel(2, 1, {1, 0, 0, 1});
        Ship(
            {{"Icons.png", "texture", "icons.png", icons.EncodePng()},
             {"Icons.spriteatlas",
              "atlas",
              "icons.json",
              R"({"texture":{"asset":"Icons.png"},"sprites":[{"name":"user","part":{"x":2,"y":0,"width":2,"height":2}},
               {"name":"all","border":[1,0,1,0]}]})",
              {"Icons.png"}},
             {"Broken.spriteatlas", "atlas", "broken.json", R"({"sprites":[{"name":"user"}]})"},
             {"Glow.shader", "shader", "glow.shader", "@shader Test/Glow\n@queue 3000\n"}});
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
    const Asset<Texture> texture = Load<Texture>("Icons.png");
    const Asset<ui::Sprite> whole = Load<ui::Sprite>("Icons.png");
    ASSERT_TRUE(texture && whole);
    EXPECT_EQ(whole->texture, texture);
    EXPECT_EQ(whole->CopyPixels()->Width(), 4);  // as wide as the picture
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(SpriteTest, AtlasHasSpritesThatShowPartsOfItsPicture) {
    const Asset<Texture> texture = Load<Texture>("Icons.png");
    const Asset<ui::SpriteAtlas> atlas = Load<ui::SpriteAtlas>("Icons.spriteatlas");
    ASSERT_TRUE(texture && atlas);
    EXPECT_EQ(atlas->sprites.Count(), 2u);
    EXPECT_EQ(atlas->Find("all")->border.x, 1);
    EXPECT_FALSE(atlas->Find("ghost"));  // there is no such sprite

    // This sprite shows the picture's right half, where one pixel is red.
    const Asset<ui::Sprite> user = atlas->Find("user");
    EXPECT_EQ(user->texture, texture);
    const Asset<Texture> copy = user->CopyPixels();
    EXPECT_EQ(copy->Width(), 2);
    EXPECT_EQ(copy->GetPixel(0, 1), (Colour{1, 0, 0, 1}));
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(SpriteTest, AtlasWithoutPictureIsNotLoaded) {
    // This atlas has a sprite, but doesn't say which picture the sprite is from.
    EXPECT_FALSE(Load<ui::SpriteAtlas>("Broken.spriteatlas"));
    EXPECT_THAT(log, testing::ElementsAre(testing::HasSubstr("no texture")));
}

TEST_F(SpriteTest, ShaderIsLoadedWithNameFromItsText) {
    // The file begins with "@shader Test/Glow".
    EXPECT_EQ(Load<Shader>("Glow.shader")->Name(), "Test/Glow");
    EXPECT_TRUE(log.empty()) << log.front();
}

}  // namespace engine::test
