#include "client/avatar/shaders/PiplineShaderMngr.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "engine/assets/Catalog.h"
#include "engine/render/RenderKinds.h"
#include "engine/render/Texture.h"
#include "tests/engine/assets/CatalogFixture.h"

namespace Telvo::RenderPipelines {

using engine::Asset;
using engine::SceneObject;

/// Fixture whose catalogs have the avatars' own shader for the pipeline URP, called "Test/Urp", but not the
/// one for the standard pipeline.
class PiplineShaderMngrTest : public engine::test::CatalogTest {
protected:
    using Shaders = PiplineShaderMngr;
    /// The first argument of ChangeShader().
    static constexpr bool Urp = true, Standard = false;

    PiplineShaderMngrTest() {
        constexpr const char* Key = "Assets/Avatar/Shader/MatCapUrp.shader";
        Ship({{Key, "shader", "urp.shader", ShaderText("Test/Urp")}});
        Start();
        engine::render::RegisterAssetKinds();
    }
    ~PiplineShaderMngrTest() override {
        Shaders::FadeShader = Shaders::UrpShader = Shaders::StandardShader = nullptr;
    }

    /// Returns the text of a shader that draws nothing. `more`: further lines for it.
    static std::string ShaderText(const std::string& name, const std::string& more = "") {
        return "@shader " + name + "\n" + more +
               "@pass Forward\n@vertex\nvoid main() {}\n@fragment\nvoid main() {}\n";
    }
    static Asset<engine::Shader> CreateShader(const std::string& name, const std::string& more = "") {
        return engine::Shader::Parse(ShaderText(name, more), name);
    }
    static Asset<engine::Material> CreateMaterial(const std::string& shaderName) {
        return Asset<engine::Material>::Make(CreateShader(shaderName));
    }
    /// Creates an object that is drawn with these materials.
    static engine::Renderer* CreateAvatar(const std::vector<Asset<engine::Material>>& materials) {
        const auto renderer = SceneObject::Create("avatar")->AddComponent<engine::SkinnedMeshRenderer>();
        renderer->SetSharedMaterials(materials);
        return renderer;
    }
    void AwaitUrpShader() {
        EXPECT_TRUE(app->RunUntil([] { return bool(Shaders::UrpShader); }));
    }
};

// --- Rendering modes

TEST_F(PiplineShaderMngrTest, RenderingModeCanBeSetAndRead) {
    const auto material = CreateMaterial("Test/Skin");
    // The keyword for cutouts stays until the material is transparent.
    const std::pair<RenderingMode, bool> modesAndKeyword[] = {
        {RenderingMode::Cutout, true}, {RenderingMode::Opaque, true},       {RenderingMode::Fade, false},
        {RenderingMode::Cutout, true}, {RenderingMode::Transparent, false}, {RenderingMode::Opaque, false},
    };
    for (const auto& [mode, hasKeyword] : modesAndKeyword) {
        Shaders::SetMaterialRenderingMode(material, mode);
        EXPECT_EQ(Shaders::GetRenderMode(material), mode);
        EXPECT_EQ(material->HasKeyword("_ALPHATEST_ON"), hasKeyword);
    }
}

TEST_F(PiplineShaderMngrTest, FadedMaterialWithOtherRenderQueueCountsAsOpaque) {
    const auto material = CreateMaterial("Test/Skin");
    Shaders::SetMaterialRenderingMode(material, RenderingMode::Fade);
    EXPECT_EQ(material->RenderQueue(), 3000);
    material->SetRenderQueue(2999);
    EXPECT_EQ(Shaders::GetRenderMode(material), RenderingMode::Opaque);
}

// --- A new shader for a material

TEST_F(PiplineShaderMngrTest, NewShaderKeepsOtherSettingsOfMaterial) {
    const auto material = Asset<engine::Material>::Make(CreateShader("Test/Old", "@queue 2450\n"));
    const auto texture = Asset<engine::Texture>::Make(1, 1);
    material->SetMainTexture(texture);
    material->SetTag("RenderType", "Skin");
    material->EnableKeyword("_ALPHATEST_ON");

    // In the new shader, the main texture is called "_Base".
    const auto newShader = CreateShader("Test/New", "@value _Base texture white main\n@queue 3000\n");
    Shaders::ChangeShaderByMaterial(newShader, material);
    EXPECT_EQ(material->Shader(), newShader);
    EXPECT_EQ(material->GetTexture("_Base"), texture);
    EXPECT_EQ(material->RenderQueue(), 2450);
    EXPECT_EQ(material->Tag("RenderType"), "Skin");
    EXPECT_EQ(material->Tag("Queue"), "");  // no tag is added
    EXPECT_TRUE(material->HasKeyword("_ALPHATEST_ON"));

    // Without a new shader, the material keeps the one that it has.
    Shaders::ChangeShaderByMaterial(nullptr, material);
    EXPECT_EQ(material->Shader(), newShader);
}

TEST_F(PiplineShaderMngrTest, NewShaderKeepsItsDefaultTextureIfMaterialHasNone) {
    const auto material = CreateMaterial("Test/Old");
    const auto newShader = CreateShader("Test/New", "@value _Base texture white main\n");
    Shaders::ChangeShaderByMaterial(newShader, material);
    // The material has no value of its own, so the shader's default counts.
    EXPECT_FALSE(material->Has("_Base"));
}

// --- The avatars' own shader

TEST_F(PiplineShaderMngrTest, AvatarGetsItsShaderOnceItIsLoadedExceptForEyebrows) {
    const auto skin = CreateMaterial("Test/Skin"), eyebrows = CreateMaterial("Telvo/Avatar/EyebrowStandard");
    engine::Renderer *avatar = CreateAvatar({skin, eyebrows, nullptr}), *other = CreateAvatar({skin});
    Shaders::ChangeShader(Urp, {avatar});
    EXPECT_EQ(avatar->SharedMaterial(), skin);

    AwaitUrpShader();
    EXPECT_EQ(avatar->OwnMaterials()[0]->Shader()->Name(), "Test/Urp");
    EXPECT_EQ(avatar->OwnMaterials()[1]->Shader()->Name(), "Telvo/Avatar/EyebrowStandard");
    EXPECT_EQ(other->SharedMaterial()->Shader()->Name(), "Test/Skin");

    // Now that the shader is loaded, materials get it at once.
    Shaders::ChangeShader(Urp, skin);
    EXPECT_EQ(skin->Shader(), Shaders::UrpShader);
}

TEST_F(PiplineShaderMngrTest, AvatarAndMaterialMayBeDestroyedWhileShaderIsLoading) {
    auto skin = CreateMaterial("Test/Skin"), destroyedMaterial = CreateMaterial("Test/Skin");
    engine::Renderer *destroyed = CreateAvatar({skin}), *remaining = CreateAvatar({skin});
    Shaders::ChangeShader(Urp, {destroyed, remaining});
    Shaders::ChangeShader(Urp, destroyedMaterial);
    destroyed->Owner().Destroy();
    destroyedMaterial.Destroy();
    AwaitUrpShader();
    EXPECT_EQ(remaining->OwnMaterial()->Shader()->Name(), "Test/Urp");
}

TEST_F(PiplineShaderMngrTest, MissingShaderIsNotReportedAsLoaded) {
    bool isLoaded = false;
    Shaders::LoadUrpShaderNormal(Standard, [&] { isLoaded = true; });
    const auto isFailure = [](const std::string& line) { return line.starts_with("Can't load the shader"); };
    EXPECT_TRUE(app->RunUntil([&] { return std::ranges::any_of(log, isFailure); }));
    EXPECT_FALSE(isLoaded);
}

// --- Faded avatars

TEST_F(PiplineShaderMngrTest, FadedAvatarIsMadeOpaqueAgainEvenIfHidden) {
    engine::Shader::Add(CreateShader("Standard"));
    engine::Shader::Add(CreateShader("CustomShader/AlphaBlendWithBothSide"));
    for (const bool isActive : {true, false}) {
        engine::Renderer* avatar = CreateAvatar({CreateMaterial("Test/Skin"), nullptr});
        avatar->Owner().SetActive(isActive);
        Shaders::SetFadeByCustomShader(avatar->Owner(), 0.25f);
        EXPECT_EQ(avatar->OwnMaterial()->Shader()->Name(), "CustomShader/AlphaBlendWithBothSide");
        EXPECT_EQ(avatar->OwnMaterial()->FloatOrDefault("_AlphaScale"), 0.25f);

        Shaders::SetStandard(avatar->Owner());
        EXPECT_EQ(avatar->OwnMaterial()->Shader()->Name(), "Standard");
        EXPECT_EQ(Shaders::GetRenderMode(avatar->OwnMaterial()), RenderingMode::Opaque);
    }

    // From now on, ChangeShader() uses the shader that SetStandard() has found. A single material changes
    // even if it's for eyebrows.
    const auto eyebrows = CreateMaterial("Telvo/Avatar/EyebrowStandard");
    Shaders::ChangeShader(Standard, eyebrows);
    EXPECT_EQ(eyebrows->Shader()->Name(), "Standard");
}

}  // namespace Telvo::RenderPipelines
