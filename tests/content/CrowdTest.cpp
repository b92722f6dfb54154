#include "client/effects/Assembly.h"
#include "client/facade/Assembly.h"
#include "client/venue/Assembly.h"
#include "client/venue/pool/Atlas.h"
#include "client/venue/seats/CodeBook.h"
#include "client/venue/skinning/ECS_GPUAvatar.h"
#include "engine/assets/AssetKinds.h"
#include "engine/assets/Resources.h"
#include "engine/render/Renderer.h"
#include "tests/content/ContentFixture.h"

using namespace engine;

/// The shipped content, with the components of the theatre's spectators.
class CrowdTest : public ContentTest {
protected:
    CrowdTest() {
        RegisterEffectTypes();
        RegisterVenueTypes();
        Telvo::VR::Vask::RegisterFacadeTypes();
    }
};

TEST_F(CrowdTest, SpectatorsSitUprightOnTheirChairs) {
    for (int i = 1; i <= 20; ++i) {
        const std::string key = Format("mobile/Crowd/Spectator_{0}.prefab", i);
        SCOPED_TRACE(key);
        const auto load = Catalog::OfSpace().Instantiate(key);
        load->Wait();
        app.RunUntil([&] { return load->Done(); });
        const Ref<SceneObject> person = load->Result();
        // Place the person as SeatsPool does for a seat at the origin.
        person->Transform().SetPositionAndRotation({0, 1, 0}, Quaternion::Euler({-20, 180, 0}));
        app.RunFrame(0.02);

        EXPECT_TRUE(person->GetComponent<ECS_GPUAnimator>()->Play("sit_down_2"));
        EXPECT_TRUE(person->GetComponent<ECS_GPUAnimator>()->Play("clap"));

        // The feet are on the floor, the head is about 1.4 metres above it, and the knees point to the stage.
        const auto body = person->GetComponentBelow<MeshRenderer>();
        ASSERT_TRUE(body);
        const Bounds bounds = body->WorldBounds();
        EXPECT_NEAR(bounds.centre.y - bounds.extents.y, 0, 0.02f);
        EXPECT_NEAR(bounds.centre.y + bounds.extents.y, 1.4f, 0.25f);
        EXPECT_LT(bounds.centre.z, 0);

        // From far away, a mesh with about 400 vertices is drawn. Nearer, there is only one mesh, because
        // drawing leaves out hidden parts by itself.
        const auto& levels = body->GetComponent<ECS_GPUSkinMesh>()->Lods;
        EXPECT_EQ(levels.at(1), levels.at(0));
        EXPECT_NEAR(static_cast<double>(levels.at(2)->VertexCount()), 400, 40);
        person->Destroy();
    }
}

TEST_F(CrowdTest, SpriteSheetsOfCrowdHaveSizeThatTheirAtlasesDescribe) {
    for (int group = 1; group <= 6; ++group) {
        const auto texts = Resources::List<TextFile>(Format("atlas{0}", group));
        const auto sheets = Resources::List<Texture>(Format("atlas{0}", group));
        ASSERT_EQ(texts.size(), 8u);
        ASSERT_EQ(sheets.size(), texts.size());
        for (size_t i = 0; i < texts.size(); ++i) {
            const Atlas atlas = Atlas::CreateAtlas(Resources::Load<TextFile>(texts[i])->Text());
            ASSERT_EQ(atlas.animations.size(), 5u);
            // All cells of the sheet have the same size, and a border of one pixel.
            const int cells = atlas.animations.back().end + 1, rows = (cells + atlas.nCol - 1) / atlas.nCol;
            const auto sheet = Resources::Load<Texture>(sheets[i]);
            EXPECT_EQ(sheet->Width(), atlas.nCol * (atlas.rect[2] - atlas.rect[0] + 2));
            EXPECT_EQ(sheet->Height(), rows * (atlas.rect[3] - atlas.rect[1] + 2));
        }
    }
}

TEST_F(CrowdTest, CompressedSheetsDrawAllTheirCells) {
    CodeBook::CodeBook& book = CodeBook::CodeBook::instance();
    for (const char* name : {"6A", "6B", "7A", "7B", "8A", "8B"}) {
        const std::string sheet = Format("compress/result{0}_compress", name);
        EXPECT_TRUE(Resources::Load<Texture>(sheet)) << sheet;
        int32_t rows = 0, columns = 0;
        const auto index = book.AddCompressedImg(sheet + "_t", rows, columns);
        const auto isDrawn = [&](const auto& cell) {
            return cell.rowIdx >= 0 && cell.rowIdx < rows && cell.colIdx >= 0 && cell.colIdx < columns;
        };
        EXPECT_EQ(std::ranges::count_if(*index, isDrawn), 40 * 64) << sheet;
    }

    // Sheets for the coloured seats.
    for (const char* sheet : {"colorSeatSpriteSheet", "colorSeatSpriteSheet2"})
        EXPECT_TRUE(Resources::Load<Texture>(sheet)) << sheet;
}
