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
    /// Draws a picture. Returns how red its middle is: near 0 for grey, near 1 for pure red.
    static float RednessInMiddle() {
        const Colour seen = PixelAt(0, 0);
        return seen.r - seen.g;
    }
};

TEST_F(FadingTest, FadedMaterialsShowWhatIsBehindThem) {
    const auto faded = Load<Shader>("Assets/UrpShader/URPBase/OstrelTransparentUrp.shader");
    ASSERT_TRUE(faded);
    // The background is red, so a wall is transparent if the picture is red.
    camera->background = {1, 0, 0, 1};
    for (const char* name : {"Rough", "Smooth", "Flat", "Soft", "Paving"}) {
        const auto material = Load<Material>(std::string("Materials/") + name + ".mat");
        ASSERT_TRUE(material) << name;
        MeshRenderer* wall = Put(Quad(3), Asset<Material>::Make(*material));
        EXPECT_LT(RednessInMiddle(), 0.1f) << name;

        // Fade the wall, as the client does when something is in the camera's way.
        const Asset<Material>& own = wall->SharedMaterial();
        own->SetShader(faded);
        own->SetRenderQueue(-1);
        own->SetColour("_Color", {1, 1, 1, 0.2f});

        // Faded objects behind each other must stay transparent, for example strands of hair.
        MeshRenderer* behind = Put(Quad(3), own, {0, 0, 2.1f});
        EXPECT_GT(RednessInMiddle(), 0.7f) << name;
        behind->Owner().Destroy();

        // An object must also be transparent if the camera is inside it, beyond its centre, for example in a
        // tree.
        const Asset<Mesh> large = Quad(3);
        large->SetBounds({{0, 0, -2}, {3, 3, 3}});
        wall->SetMesh(large);
        MeshRenderer* before = Put(large, own, {0, 0, 1.9f});
        EXPECT_GT(RednessInMiddle(), 0.7f) << name;
        before->Owner().Destroy();
        wall->Owner().Destroy();
    }
}

TEST_F(FadingTest, FadedLanternKeepsItsColourAndLaterChanges) {
    const auto material = Load<Material>("Materials/Light.mat");
    MeshRenderer* lantern = Put(Quad(3), Asset<Material>::Make(*material));
    lantern->SharedMaterial()->SetColour("_Color", {1, 0.5f, 0.2f, 1});
    const Colour before = PixelAt(0, 0);
    const auto control =
        SceneObject::Create("Control")->AddComponent<Telvo::Zuzi::QEL::MetaCore::TransparentControl>();
    // Tries to fade the lantern, as if it were in the camera's way. Returns whether it fades: at first it
    // can't, because the shader is still loading.
    const auto fadeLantern = [&] {
        control->UpdateTransparentObject();
        control->AddTransparent(*lantern);
        control->RemoveUnuseTransparent();
        return lantern->SharedMaterial()->Shader()->Name() != "Unlit";
    };

    // The lantern fades once the shader is loaded, and has the same colour as before.
    EXPECT_FALSE(fadeLantern());
    ASSERT_TRUE(app.RunUntil(fadeLantern));
    const Colour after = PixelAt(0, 0);
    EXPECT_NEAR(after.r, before.r, 0.02f);
    EXPECT_NEAR(after.g, before.g, 0.02f);
    EXPECT_NEAR(after.b, before.b, 0.02f);

    // Switch the lantern off while it's faded: its colour becomes dark blue. It must keep that
    // colour when it's no longer faded.
    lantern->OwnMaterial()->SetColour("_Color", {0, 0, 0.5f, 1});
    control->SetEnabled(false);
    EXPECT_EQ(lantern->SharedMaterial()->Shader()->Name(), "Unlit");
    const Colour out = PixelAt(0, 0);
    EXPECT_LT(out.r, 0.02f);
    EXPECT_GT(out.b, 0.3f);

    // Give the lantern a texture while it's faded. It must keep the texture, too.
    control->AddTransparent(*lantern);
    const auto picture = Asset<Texture>::Make(2, 2);
    lantern->SharedMaterial()->SetMainTexture(picture);
    control->SetEnabled(true);
    control->SetEnabled(false);
    EXPECT_EQ(lantern->SharedMaterial()->Shader()->Name(), "Unlit");
    EXPECT_EQ(lantern->SharedMaterial()->MainTexture(), picture);
}

}  // namespace
