#include "client/avatar/shaders/PiplineShaderMngr.h"

#include <gmock/gmock.h>

#include "engine/assets/Catalog.h"
#include "engine/render/RenderKinds.h"
#include "engine/render/Texture.h"
#include "tests/engine/assets/CatalogFixture.h"

namespace Telvo::RenderPipelines {

using engine::Asset;
using engine::SceneObject;

class PiplineShaderMngrTest : public engine::test::CatalogTest {
protected:
    using Shaders = PiplineShaderMngr;

    ~PiplineShaderMngrTest() override {
        Shaders::FadeShader = Shaders::UrpShader = Shaders::StandardShader = nullptr;
    }

    /// Returns the text of a shader that draws nothing. `more`: further lines for it.
    static std::string Source(const std::string& name, const std::string& more = "") {
        return "@shader " + name + "\n" + more +
               "@pass Forward\n@vertex\nvoid main() {}\n@fragment\nvoid main() {}\n";
    }
    static Asset<engine::Shader> Make(const std::string& name, const std::string& more = "") {
        return engine::Shader::Parse(Source(name, more), name);
    }
    /// Starts the catalogs. They contain the avatars' shader for the scriptable pipeline, but not the one for
    /// the standard pipeline.
    void Start() {
        constexpr const char* Urp = "Assets/Avatar/Shader/MatCapUrp.shader";
        Ship({{Urp, "shader", "urp.shader", Source("Test/Urp")}});
        CatalogTest::Start();
        engine::render::RegisterAssetKinds();
    }
    static engine::Renderer* Add(SceneObject& object, const std::vector<Asset<engine::Material>>& materials) {
        const auto renderer = object.AddComponent<engine::SkinnedMeshRenderer>();
        renderer->SetSharedMaterials(materials);
        return renderer;
    }
};

TEST_F(PiplineShaderMngrTest, RenderingModeOfMaterialIsRecognised) {
    const auto material = Asset<engine::Material>::Make(Make("Test/Skin"));
    for (const auto mode :
         {RenderingMode::Cutout, RenderingMode::Opaque, RenderingMode::Fade, RenderingMode::Transparent}) {
        Shaders::SetMaterialRenderingMode(material, mode);
        EXPECT_EQ(Shaders::GetRenderMode(material), mode);
        // Cutout turns the keyword on, and Opaque leaves it as it is. The other two turn it off.
        EXPECT_EQ(material->HasKeyword("_ALPHATEST_ON"), mode < RenderingMode::Fade);
    }
}

TEST_F(PiplineShaderMngrTest, MaterialWithUnusualRenderQueueCountsAsOpaque) {
    const auto material = Asset<engine::Material>::Make(Make("Test/Skin"));
    Shaders::SetMaterialRenderingMode(material, RenderingMode::Fade);
    material->SetRenderQueue(2999);  // Fade uses 3000
    EXPECT_EQ(Shaders::GetRenderMode(material), RenderingMode::Opaque);
}

TEST_F(PiplineShaderMngrTest, NewShaderKeepsOtherSettingsOfMaterial) {
    const auto texture = Asset<engine::Texture>::Make(1, 1);
    const auto material = Asset<engine::Material>::Make(Make("Test/Skin", "@queue 2450\n"));
    material->SetMainTexture(texture);
    material->SetTag("RenderType", "Skin");
    material->EnableKeyword("_ALPHATEST_ON");

    // The new shader has another render queue, and another name for its main texture.
    const auto other = Make("Test/Other", "@value _Base texture white main\n@queue 3000\n");
    Shaders::ChangeShaderByMaterial(other, material);
    EXPECT_EQ(material->Shader(), other);
    EXPECT_EQ(material->GetTexture("_Base"), texture);
    EXPECT_EQ(material->RenderQueue(), 2450);
    EXPECT_EQ(material->Tag("RenderType"), "Skin");
    EXPECT_EQ(material->Tag("Queue"), "");
    EXPECT_TRUE(material->HasKeyword("_ALPHATEST_ON"));

    // Without a new shader, the material keeps the one that it has.
    Shaders::ChangeShaderByMaterial(nullptr, material);
    EXPECT_EQ(material->Shader(), other);
}

TEST_F(PiplineShaderMngrTest, MaterialWithoutTextureKeepsDefaultTextureOfNewShader) {
    const auto other = Make("Test/Other", "@value _Base texture white main\n@queue 3000\n");
    const auto plain = Asset<engine::Material>::Make(Make("Test/Skin"));
    Shaders::ChangeShaderByMaterial(other, plain);
    // If the material had a value of its own, an empty one would replace the shader's white by black.
    EXPECT_FALSE(plain->Has("_Base"));
}

TEST_F(PiplineShaderMngrTest, AvatarsGetTheirShaderOnceItIsLoaded) {
    Start();
    const auto skin = Asset<engine::Material>::Make(Make("Test/Skin")),
               brow = Asset<engine::Material>::Make(Make("Telvo/Avatar/EyebrowStandard"));
    engine::Renderer *one = Add(*SceneObject::Create("first"), {skin, brow, nullptr}),
                     *other = Add(*SceneObject::Create("other"), {skin}),
                     *gone = Add(*SceneObject::Create("gone"), {skin});
    auto lost = Asset<engine::Material>::Make(skin->Shader());

    // Ask for the shader of the scriptable pipeline. While it's loading, a renderer and a material vanish.
    Shaders::ChangeShader(true, {one, gone});
    Shaders::ChangeShader(true, lost);
    gone->Owner().Destroy();
    lost.Destroy();
    EXPECT_EQ(one->SharedMaterial(), skin);

    // Only the skin of the chosen renderer changes, not its eyebrows, nor another renderer with that skin.
    EXPECT_TRUE(app->RunUntil([] { return bool(Shaders::UrpShader); }));
    EXPECT_EQ(one->OwnMaterials()[0]->Shader()->Name(), "Test/Urp");
    EXPECT_EQ(one->OwnMaterials()[1]->Shader(), brow->Shader());
    EXPECT_EQ(other->SharedMaterial()->Shader()->Name(), "Test/Skin");

    // Now that the shader is loaded, materials change at once.
    Shaders::ChangeShader(true, skin);
    EXPECT_EQ(skin->Shader(), Shaders::UrpShader);
}

TEST_F(PiplineShaderMngrTest, FadedAvatarIsMadeOpaqueAgainWithoutShippedShader) {
    // The catalogs don't have the avatars' shader for the standard pipeline, so it's never reported as
    // loaded.
    Start();
    bool called = false;
    Shaders::LoadUrpShaderNormal(false, [&] { called = true; });
    // When this later request is over, the first one is over, too.
    const auto end = engine::Catalog::OfSpace().LoadAsset<engine::Shader>("nowhere");
    EXPECT_TRUE(app->RunUntil([&] { return end->IsOver(); }));
    EXPECT_FALSE(called);

    engine::Shader::Add(Make("Standard"));
    engine::Shader::Add(Make("CustomShader/AlphaBlendWithBothSide"));
    const auto skin = Asset<engine::Material>::Make(Make("Test/Skin"));
    SceneObject& avatar = *SceneObject::Create("avatar");
    engine::Renderer* renderer = Add(avatar, {skin, nullptr});
    // Hidden avatars change, too.
    avatar.SetActive(false);

    Shaders::SetFadeByCustomShader(avatar, 0.25f);
    EXPECT_EQ(renderer->OwnMaterial()->Shader()->Name(), "CustomShader/AlphaBlendWithBothSide");
    EXPECT_EQ(renderer->OwnMaterial()->FloatOrDefault("_AlphaScale"), 0.25f);

    Shaders::SetStandard(avatar);
    EXPECT_EQ(renderer->OwnMaterial()->Shader()->Name(), "Standard");
    EXPECT_EQ(Shaders::GetRenderMode(renderer->OwnMaterial()), RenderingMode::Opaque);

    // SetStandard() has found the shader "Standard", which ChangeShader() now uses for the standard pipeline.
    const auto late = Asset<engine::Material>::Make(Make("Telvo/Avatar/EyebrowStandard"));
    Shaders::ChangeShader(false, late);
    EXPECT_EQ(late->Shader()->Name(), "Standard");
}

}  // namespace Telvo::RenderPipelines
