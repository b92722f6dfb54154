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

TEST_F(CrowdTest, SpectatorsSitUprightCanClapAndHaveSimplerMeshForDistance) {
    for (int i = 1; i <= 20; ++i) {
        const std::string key = Format("mobile/Crowd/Spectator_{0}.prefab", i);
        SCOPED_TRACE(key);
        const auto load = Catalog::OfSpace().Instantiate(key);
        load->Wait();
        app.RunUntil([&] { return load->Done(); });
        const Ref<SceneObject> person = load->Result();
        // Place the person as SeatsPool does. The stage is in the direction of -z.
        constexpr float LeaningBack = -20, ToStage = 180;
        person->Transform().SetPositionAndRotation({0, 1, 0}, Quaternion::Euler({LeaningBack, ToStage, 0}));
        app.RunFrame(0.02);
        for (const char* animation : {"sit_down_2", "clap"})
            EXPECT_TRUE(person->GetComponent<ECS_GPUAnimator>()->Play(animation)) << animation;

        // The feet are on the floor, the head is above them, and the knees point to the stage.
        const auto body = person->GetComponentBelow<MeshRenderer>();
        ASSERT_TRUE(body);
        const Bounds bounds = body->WorldBounds();
        EXPECT_NEAR(bounds.centre.y - bounds.extents.y, 0, 0.02f);
        EXPECT_NEAR(bounds.centre.y + bounds.extents.y, 1.4f, 0.25f);
        EXPECT_LT(bounds.centre.z, 0);

        // The mesh is simpler from 20 metres on.
        const auto& meshes = body->GetComponent<ECS_GPUSkinMesh>()->Lods;
        EXPECT_EQ(meshes.at(1), meshes.at(0));
        EXPECT_NEAR(static_cast<double>(meshes.at(2)->VertexCount()), 400, 40);
        person->Destroy();
    }
}

TEST_F(CrowdTest, SpriteSheetsHaveSizeThatTheirAtlasesDescribe) {
    for (int group = 1; group <= 6; ++group) {
        const std::string folder = Format("atlas{0}", group);
        const auto sheets = Resources::List<Texture>(folder);
        const auto atlases = Resources::List<TextFile>(folder);
        ASSERT_EQ(sheets.size(), 8u);
        ASSERT_EQ(atlases.size(), 8u);
        for (size_t i = 0; i < sheets.size(); ++i) {
            const Atlas atlas = Atlas::CreateAtlas(Resources::Load<TextFile>(atlases[i])->Text());
            ASSERT_EQ(atlas.animations.size(), 5u);
            const int pictures = atlas.animations.back().end + 1,
                      rows = (pictures + atlas.nCol - 1) / atlas.nCol;
            const int left = atlas.rect[0], top = atlas.rect[1], right = atlas.rect[2],
                      bottom = atlas.rect[3];
            // Each picture has a border of one pixel on all sides.
            const auto sheet = Resources::Load<Texture>(sheets[i]);
            EXPECT_EQ(sheet->Width(), atlas.nCol * (right - left + 2));
            EXPECT_EQ(sheet->Height(), rows * (bottom - top + 2));
        }
    }

    // These sheets have no atlas.
    for (const char* sheet : {"colorSeatSpriteSheet", "colorSeatSpriteSheet2"})
        EXPECT_TRUE(Resources::Load<Texture>(sheet)) << sheet;
}

TEST_F(CrowdTest, CompressedSpriteSheetsContainEachPicture) {
    // There is a picture for each frame of an animation, each direction of view and each action.
    constexpr int Frames = 80, Directions = 8, Actions = 4;
    for (const char* name : {"6A", "6B", "7A", "7B", "8A", "8B"}) {
        const std::string sheet = Format("compress/result{0}_compress", name);
        EXPECT_TRUE(Resources::Load<Texture>(sheet)) << sheet;
        // The index says where each picture is.
        int32_t rows = 0, columns = 0;
        const auto index = CodeBook::CodeBook::instance().AddCompressedImg(sheet + "_t", rows, columns);
        const auto isInSheet = [&](const auto& picture) {
            return picture.rowIdx >= 0 && picture.rowIdx < rows && picture.colIdx >= 0 &&
                   picture.colIdx < columns;
        };
        EXPECT_EQ(std::ranges::count_if(*index, isInSheet), Frames * Directions * Actions) << sheet;
    }
}
