#include "client/player/camera/TransparentControl.h"
#include "engine/assets/Catalog.h"
#include "engine/assets/Content.h"
#include "engine/render/RenderKinds.h"
#include "tests/engine/render/Stage.h"

namespace {

using namespace engine;

/// A camera that looks at the point (0, 0), with the shipped materials.
class FadingTest : public Stage {
protected:
    FadingTest() {
        Settings::Get().content = BUILD_FOLDER "/content";
        assets::Start(app);
        render::RegisterAssetKinds();
    }
    ~FadingTest() override { Settings::Get() = {}; }

    template <typename Kind>
    Asset<Kind> Load(const std::string& key) {
        const auto load = Catalog::OfClient().LoadAsset<Kind>(key);
        app.RunUntil([&] { return load->Done(); });
        return load->Result();
    }
    /// Creates an object that fills the picture.
    static MeshRenderer* FillPicture(const Asset<Material>& material, float distance = 2) {
        return Put(Quad(/*half=*/3), material, {0, 0, distance});
    }
    /// Draws the scene. Returns how red the middle of the picture is: near 0 for grey, near 1 for pure red.
    static float DrawAndMeasureRedness() {
        const Colour seen = PixelAt(0, 0);
        return seen.r - seen.g;
    }
};

TEST_F(FadingTest, FadedMaterialsShowWhatIsBehindThem) {
    camera->background = Red;
    const auto shader = Load<Shader>("Assets/UrpShader/URPBase/OstrelTransparentUrp.shader");
    ASSERT_TRUE(shader);
    for (const char* name : {"Rough", "Smooth", "Flat", "Soft", "Paving"}) {
        SCOPED_TRACE(name);
        const auto shipped = Load<Material>(std::string("Materials/") + name + ".mat");
        ASSERT_TRUE(shipped);
        const auto material = Asset<Material>::Make(*shipped);
        MeshRenderer* wall = FillPicture(material);
        EXPECT_LT(DrawAndMeasureRedness(), 0.1f);

        // Fade the material as TransparentControl does.
        constexpr int RenderQueueOfShader = -1;
        constexpr float Opacity = 0.2f;
        material->SetShader(shader);
        material->SetRenderQueue(RenderQueueOfShader);
        material->SetColour("_Color", {1, 1, 1, Opacity});

        // Two faded walls behind each other are transparent, too.
        MeshRenderer* secondWall = FillPicture(material, /*distance=*/2.1f);
        EXPECT_GT(DrawAndMeasureRedness(), 0.7f);

        // So are two faded objects around the camera, such as the leaves of a tree.
        secondWall->Transform().SetPosition({0, 0, 1.9f});
        for (const MeshRenderer* leaf : {wall, secondWall})
            leaf->Mesh()->SetBounds({/*centre=*/{0, 0, -2}, /*extents=*/{3, 3, 3}});
        EXPECT_GT(DrawAndMeasureRedness(), 0.7f);
        wall->Owner().Destroy();
        secondWall->Owner().Destroy();
    }
}

TEST_F(FadingTest, FadedLanternKeepsItsColourAndWhatChangesMeanwhile) {
    const auto material = Asset<Material>::Make(*Load<Material>("Materials/Light.mat"));
    material->SetColour("_Color", {1, 0.5f, 0.2f, 1});
    MeshRenderer* lantern = FillPicture(material);
    const Colour before = PixelAt(0, 0);
    const auto fader =
        SceneObject::Create("Fader")->AddComponent<Telvo::Zuzi::QEL::MetaCore::TransparentControl>();
    const auto fadeLantern = [&] { fader->AddTransparent(*lantern); };
    const auto isFaded = [&] { return lantern->SharedMaterial()->Shader()->Name() != "Unlit"; };

    // The lantern can fade as soon as the shader for that has loaded.
    fadeLantern();
    EXPECT_FALSE(isFaded());
    ASSERT_TRUE(app.RunUntil([&] {
        fadeLantern();
        return isFaded();
    }));
    const Colour after = PixelAt(0, 0);
    EXPECT_NEAR(after.r, before.r, 0.02f);
    EXPECT_NEAR(after.g, before.g, 0.02f);
    EXPECT_NEAR(after.b, before.b, 0.02f);

    // Meanwhile, its colour becomes dark blue. A disabled fader restores the lantern.
    lantern->OwnMaterial()->SetColour("_Color", {0, 0, 0.5f, 1});
    fader->SetEnabled(false);
    EXPECT_FALSE(isFaded());
    const Colour restored = PixelAt(0, 0);
    EXPECT_LT(restored.r, 0.02f);
    EXPECT_GT(restored.b, 0.3f);

    // The lantern fades again, and gets a texture meanwhile.
    fader->SetEnabled(true);
    fadeLantern();
    EXPECT_TRUE(isFaded());
    const auto texture = Asset<Texture>::Make(2, 2);
    lantern->OwnMaterial()->SetMainTexture(texture);
    fader->SetEnabled(false);
    EXPECT_FALSE(isFaded());
    EXPECT_EQ(lantern->SharedMaterial()->MainTexture(), texture);
}

}  // namespace
