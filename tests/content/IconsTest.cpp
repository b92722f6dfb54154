#include "engine/ui/SpriteAtlas.h"
#include "engine/ui/Ui.h"
#include "tests/content/ContentFixture.h"

namespace {

using namespace engine;

TEST_F(ContentTest, IconsInAtlasesHaveOpaqueMiddleAndTransparentCorner) {
    ui::Start(app);
    const std::pair<const char*, std::vector<std::string>> atlases[] = {
        {"Assets/Arts/Sprites/IconSpriteAtlas.spriteatlas", {"icon_discountCoupon_Big1", "user_icon"}},
        {"HeadIcons.spriteatlas",
         {"head_1", "head_2", "head_3", "head_4", "head_5", "head_6", "head_7", "head_8"}}};
    for (const auto& [key, names] : atlases) {
        const auto load = Catalog::OfClient().LoadAsset<ui::SpriteAtlas>(key);
        load->Wait();
        ASSERT_TRUE(load->Result()) << load->Error();
        for (const std::string& name : names) {
            const Asset<ui::Sprite> sprite = load->Result()->Find(name);
            ASSERT_TRUE(sprite) << name;

            const Asset<Texture> picture = sprite->CopyPixels();
            const Colour middle = picture->GetPixel(picture->Width() / 2, picture->Height() / 2),
                         corner = picture->GetPixel(0, 0);
            EXPECT_EQ(middle.a, 1) << name;
            EXPECT_EQ(corner.a, 0) << name;
        }
    }
}

}  // namespace
