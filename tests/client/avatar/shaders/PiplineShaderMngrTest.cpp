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

TEST_F(PiplineShaderMngrTest, EveryModeReadsBack) {
    const auto material = Asset<engine::Material>::Make(Make("Test/Skin"));
    for (const auto mode :
         {RenderingMode::Cutout, RenderingMode::Opaque, RenderingMode::Fade, RenderingMode::Transparent}) {
        Shaders::SetMaterialRenderingMode(material, mode);
        EXPECT_EQ(Shaders::GetRenderMode(material), mode);
        EXPECT_EQ(material->HasKeyword("_ALPHATEST_ON"), mode < RenderingMode::Fade) << "opaque keeps it on";
    }
    Shaders::SetMaterialRenderingMode(material, RenderingMode::Fade);
    material->SetRenderQueue(2999);
    EXPECT_EQ(Shaders::GetRenderMode(material), RenderingMode::Opaque);
}

TEST_F(PiplineShaderMngrTest, AnotherShaderChangesNothingElse) {
    const auto texture = Asset<engine::Texture>::Make(1, 1);
    const auto material = Asset<engine::Material>::Make(Make("Test/Skin", "@queue 2450\n"));
    material->SetMainTexture(texture);
    material->SetTag("RenderType", "Skin");
    material->EnableKeyword("_ALPHATEST_ON");
    const auto other = Make("Test/Other", "@value _Base texture white main\n@queue 3000\n");
    Shaders::ChangeShaderByMaterial(other, material);
    EXPECT_EQ(material->Shader(), other);
    EXPECT_EQ(material->GetTexture("_Base"), texture);
    EXPECT_EQ(material->RenderQueue(), 2450);
    EXPECT_EQ(material->Tag("RenderType"), "Skin");
    EXPECT_EQ(material->Tag("Queue"), "");
    EXPECT_TRUE(material->HasKeyword("_ALPHATEST_ON"));
    Shaders::ChangeShaderByMaterial(nullptr, material);
    EXPECT_EQ(material->Shader(), other);
    const auto plain = Asset<engine::Material>::Make(Make("Test/Skin"));
    Shaders::ChangeShaderByMaterial(other, plain);
    EXPECT_FALSE(plain->Has("_Base")) << "the shader's white would turn black";
}

TEST_F(PiplineShaderMngrTest, AvatarsChangeOnceTheirShaderIsThere) {
    Start();
    const auto skin = Asset<engine::Material>::Make(Make("Test/Skin")),
               brow = Asset<engine::Material>::Make(Make("Telvo/Avatar/EyebrowStandard"));
    SceneObject& first = *SceneObject::Create("first");
    engine::Renderer *one = Add(first, {skin, brow, nullptr}),
                     *other = Add(*SceneObject::Create("other"), {skin}),
                     *gone = Add(*SceneObject::Create("gone"), {skin});
    auto lost = Asset<engine::Material>::Make(skin->Shader());
    Shaders::ChangeShader(true, {one, gone});
    Shaders::ChangeShader(true, lost);
    gone->Owner().Destroy();
    lost.Destroy();
    EXPECT_EQ(one->SharedMaterial(), skin);
    EXPECT_TRUE(app->RunUntil([] { return bool(Shaders::UrpShader); }));
    EXPECT_EQ(one->OwnMaterials()[0]->Shader()->Name(), "Test/Urp");
    EXPECT_EQ(one->OwnMaterials()[1]->Shader(), brow->Shader());
    EXPECT_EQ(other->SharedMaterial()->Shader()->Name(), "Test/Skin");
    Shaders::ChangeShader(true, skin);
    EXPECT_EQ(skin->Shader(), Shaders::UrpShader) << "from now on inside the call";

    // The catalogs don't have the avatars' shader for the standard pipeline. So ChangeShader() changes
    // nothing until SetStandard() has set StandardShader.
    const auto late = Asset<engine::Material>::Make(brow->Shader());
    bool called = false;
    Shaders::LoadUrpShaderNormal(false, [&] { called = true; });
    const auto end = engine::Catalog::OfSpace().LoadAsset<engine::Shader>("nowhere");
    EXPECT_TRUE(app->RunUntil([&] { return end->IsOver(); }));
    EXPECT_FALSE(called);
    engine::Shader::Add(Make("Standard"));
    engine::Shader::Add(Make("CustomShader/AlphaBlendWithBothSide"));
    first.SetActive(false);
    Shaders::SetFadeByCustomShader(first, 0.25f);
    EXPECT_EQ(one->OwnMaterial()->Shader()->Name(), "CustomShader/AlphaBlendWithBothSide");
    EXPECT_EQ(one->OwnMaterial()->FloatOrDefault("_AlphaScale"), 0.25f);
    Shaders::SetStandard(first);
    EXPECT_EQ(one->OwnMaterial()->Shader()->Name(), "Standard");
    EXPECT_EQ(Shaders::GetRenderMode(one->OwnMaterial()), RenderingMode::Opaque);
    Shaders::ChangeShader(false, late);
    EXPECT_EQ(late->Shader()->Name(), "Standard");
}

}  // namespace Telvo::RenderPipelines
