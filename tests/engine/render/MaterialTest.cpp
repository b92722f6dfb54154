#include "engine/render/Material.h"

#include "Stage.h"
#include "engine/base/Errors.h"
#include "engine/base/JsonData.h"
#include "engine/base/Log.h"

using namespace engine;

namespace {

Asset<Shader> Make(const std::string& text) { return Shader::Parse(text, "Test.shader"); }

/// Draws one colour: `_Tint`.
const char* const TintShader = R"(
@shader Test/Tint
@value _Tint colour 0 0 0 1
@include Common.glsl
@pass Forward
@vertex
void main() { gl_Position = viewProjection * vec4(WorldPosition(), 1.0); }
@fragment
uniform vec4 _Tint;
out vec4 result;
void main() { result = _Tint; }
)";

}  // namespace

TEST(Material, KeepsValuesTagsAndKeywordsThroughAChangeOfTheShader) {
    Material material(Shader::Find("Standard"), "Coat");
    material.SetInteger("_SrcBlend", 5);
    material.SetColour("_Color", {0.1f, 0.2f, 0.3f, 0.4f});
    material.SetRenderQueue(2450);
    material.SetTag("RenderType", "Fade");
    material.EnableKeyword("_CUTOFF");

    material.SetShader(Shader::Find("Ostrel/Transparent"));

    EXPECT_EQ(material.IntegerOrDefault("_SrcBlend"), 5);
    EXPECT_EQ(material.FloatOrDefault("_SrcBlend"), 5.0f);
    EXPECT_EQ(material.ColourOrDefault("_Color"), (Colour{0.1f, 0.2f, 0.3f, 0.4f}));
    EXPECT_TRUE(material.HasKeyword("_CUTOFF"));
    EXPECT_EQ(material.Tag("RenderType"), "Fade");
    EXPECT_EQ(material.RenderQueue(), 3000) << "the new shader's own";

    material.SetTag("RenderType", "");
    EXPECT_EQ(material.Tag("RenderType"), "") << "the shader's tag isn't the material's";
    EXPECT_EQ(material.IntegerOrDefault("_Mode"), 0) << "a value that nobody has";
    EXPECT_TRUE(material.HasProperty("_ZWrite")) << "declared by the shader";
    EXPECT_FALSE(material.HasProperty("Grow_"));
    material.SetTextureScale("_MainTex", {1, -1});
    material.SetTextureOffset("_MainTex", {0, 1});
    EXPECT_EQ(material.TextureScale("_MainTex"), (Vector2{1, -1}));
}

TEST(Material, ReadsItsFileAndRefusesADamagedOne) {
    const auto wood = Asset<Texture>::Make(1, 1);
    const auto textures = [&](const std::string& key) { return key == "wood" ? wood : nullptr; };
    const auto material = Material::Load(
        R"({"name":"Bench","shader":"Standard","keywords":["_NORMAL"],"queue":2100,"tags":{"Area":"Park"},
            "values":{"_Color":[1,0.5,0,1],"_Roughness":0.5,"_Cull":0,"_MainTex":{"asset":"wood"},"_NormalTex":{"asset":"gone"}}})",
        textures);

    EXPECT_EQ(material->name, "Bench");
    EXPECT_EQ(material->Shader(), Shader::Find("Standard.shader")) << "also found by its file";
    EXPECT_EQ(material->MainTexture(), wood);
    EXPECT_EQ(material->FloatOrDefault("_Roughness"), 0.5f);
    EXPECT_EQ(material->IntegerOrDefault("_Cull"), 0);
    EXPECT_EQ(material->RenderQueue(), 2100);
    EXPECT_EQ(material->Tag("Area"), "Park");
    for (const char* damaged :
         {"", "[]", R"({"shader":5})", R"({"shader":"Standard","values":{"_Color":[1,2,3,4,5]}})",
          R"({"shader":"Standard","values":{"_Color":"red"}})"}) {
        EXPECT_THROW(Material::Load(damaged, textures), JsonError) << damaged;
    }
}

TEST(Shader, SaysWhereItsFileIsWrong) {
    const struct {
        const char* text;
        const char* reason;
    } cases[] = {{"@pass Forward\n", "@shader"},
                 {"@shader A\n@queue many\n", "Test.shader:2"},
                 {"@shader A\n\n@value _X colours 1\n", "Test.shader:3"},
                 {"@shader A\n@value _X texture plaid\n", "plaid"},
                 {"@shader A\n@vertex\n", "Test.shader:2"},
                 {"@shader A\n@include Nowhere.glsl\n", "Nowhere.glsl"},
                 {"@shader A\n@pass B\n@state blend=1\n", "Test.shader:3"}};
    for (const auto& [text, reason] : cases) {
        try {
            Make(text);
            ADD_FAILURE() << text;
        } catch (const InvalidArgumentError& error) {
            EXPECT_NE(std::string(error.what()).find(reason), std::string::npos) << error.what();
        }
    }
    EXPECT_FALSE(Shader::Find("Telvo/NotInThisBuild"));
}

class MaterialPicture : public Stage {};

TEST_F(MaterialPicture, AValueComesFromTheBlockThenTheMaterialThenTheGlobalsThenTheShader) {
    const auto material = Asset<Material>::Make(Make(TintShader), "Tint");
    MeshRenderer* thing = Put(Quad(), material);
    EXPECT_EQ(Seen(), 'k') << "the shader's own";
    ShaderGlobals().SetColour("_Tint", Red);
    EXPECT_EQ(Seen(), 'r') << "a value that was never set on the material hides no global";
    material->SetColour("_Tint", Green);
    EXPECT_EQ(Seen(), 'g');
    PropertyBlock block;
    block.SetColour("_Tint", Blue);
    thing->SetPropertyBlock(block);
    block.SetColour("_Tint", Red);
    EXPECT_EQ(Seen(), 'b') << "blocks are applied by copy";
    thing->SetPropertyBlock({});
    EXPECT_EQ(Seen(), 'g');
    ShaderGlobals().Remove("_Tint");
}

TEST_F(MaterialPicture, BlocksOfNeighboursDontMix) {
    const auto material = Plain(Red);
    PropertyBlock block;
    for (int i = 0; i < 4; ++i) {
        MeshRenderer* thing = Put(Quad(0.4f), material, {-1.5f + static_cast<float>(i), 0, 2});
        block.SetColour("_Color", i == 1 ? Green : Blue);
        if (i % 2 == 1) thing->SetPropertyBlock(block);
    }
    std::string row;
    for (int i = 0; i < 4; ++i) row += Seen(-0.75f + 0.5f * static_cast<float>(i), 0);
    EXPECT_EQ(row, "rgrb");
}

TEST_F(MaterialPicture, NeighboursWithTheSameShaderKeepTheirOwnValues) {
    const auto shader = Make(TintShader);
    for (int i = 0; i < 4; ++i) {
        const auto material = Asset<Material>::Make(shader, "Tint");
        if (i % 3 == 0) material->SetColour("_Tint", i == 0 ? Green : Blue);
        Put(Quad(0.4f), material, {-1.5f + static_cast<float>(i), 0, 2});
    }
    const auto row = [] {
        std::string seen;
        for (int i = 0; i < 4; ++i) seen += Seen(-0.75f + 0.5f * static_cast<float>(i), 0);
        return seen;
    };
    EXPECT_EQ(row(), "gkkb");
    for (const Colour colour : {Red, Colour::White()}) {
        ShaderGlobals().SetColour("_Tint", colour);
        EXPECT_EQ(row(), colour == Red ? "grrb" : "gwwb");
    }
    ShaderGlobals().Remove("_Tint");
}

TEST_F(MaterialPicture, ARendererGetsItsOwnCopiesOnFirstAccess) {
    const auto shared = Plain(Red);
    MeshRenderer* left = Put(Quad(0.4f), shared, {-1, 0, 2});
    Put(Quad(0.4f), shared, {1, 0, 2});

    const Asset<Material> own = left->OwnMaterial();
    own->SetColour("_Color", Green);
    EXPECT_EQ(own->name, "Plain (Instance)");
    EXPECT_EQ(left->OwnMaterial(), own) << "made once";
    EXPECT_EQ(left->SharedMaterial(), own);
    EXPECT_EQ(Seen(-0.5f), 'g');
    EXPECT_EQ(Seen(0.5f), 'r');

    shared->SetColour("_Color", Blue);
    EXPECT_EQ(Seen(0.5f), 'b') << "every user of a shared one sees the change";
    SceneObject* twin = Instantiate(left->Owner());
    EXPECT_EQ(twin->GetComponent<MeshRenderer>()->OwnMaterial()->name, "Plain (Instance)");
    EXPECT_NE(twin->GetComponent<MeshRenderer>()->OwnMaterial(), own);
}

TEST_F(MaterialPicture, StateComesFromValues) {
    Put(Quad(), Plain(Blue), {0, 0, 3});
    const auto front = Plain({1, 0, 0, 0.5f});
    MeshRenderer* thing = Put(Quad(), front);
    EXPECT_EQ(Seen(), 'r') << "alpha means nothing without blending";
    front->SetInteger("_SrcBlend", 5);
    front->SetInteger("_DstBlend", 10);
    front->SetRenderQueue(3000);
    const Colour mixed = PixelAt(0, 0);
    EXPECT_NEAR(mixed.r, 0.5f, 0.02f);
    EXPECT_NEAR(mixed.b, 0.5f, 0.02f);
    front->SetInteger("_SrcBlend", 1);
    front->SetInteger("_DstBlend", 0);
    thing->Transform().SetPosition({0, 0, 4});
    EXPECT_EQ(Seen(), 'b') << "hidden behind the other";
    front->SetInteger("_ZTest", 5);
    EXPECT_EQ(Seen(), 'r') << "drawn only where it is hidden";
    front->SetInteger("_ZTest", 8);
    thing->Transform().SetEuler({0, 180, 0});
    EXPECT_EQ(Seen(), 'b') << "its back";
    front->SetInteger("_Cull", 0);
    EXPECT_EQ(Seen(), 'r');
}

TEST_F(MaterialPicture, KeywordsPickAVariant) {
    const auto material = Asset<Material>::Make(Make(R"(
@shader Test/Keyword
@keywords _A _B
@include Common.glsl
@pass Forward
@vertex
void main() { gl_Position = viewProjection * vec4(WorldPosition(), 1.0); }
@fragment
out vec4 result;
void main() {
    result = vec4(0.0, 0.0, 1.0, 1.0);
#ifdef _B
    result = vec4(0.0, 1.0, 0.0, 1.0);
#endif
}
)"));
    Put(Quad(), material);
    EXPECT_EQ(Seen(), 'b');
    material->EnableKeyword("_B");
    material->EnableKeyword("_UNKNOWN");
    EXPECT_EQ(Seen(), 'g');
    material->DisableKeyword("_B");
    EXPECT_EQ(Seen(), 'b');
}

TEST_F(MaterialPicture, ArraysReachTheShaderWhole) {
    const auto material = Asset<Material>::Make(Make(R"(
@shader Test/Arrays
@include Common.glsl
@pass Forward
@vertex
void main() { gl_Position = viewProjection * vec4(WorldPosition(), 1.0); }
@fragment
uniform vec4 _Rows[3];
uniform mat4 _Places[2];
uniform int _Number;
out vec4 result;
void main() { result = _Number == 7 ? _Rows[2] + _Places[1][3] : vec4(0.0); }
)"));
    material->SetVectors("_Rows", std::vector<Vector4>{{}, {}, {1, 0, 0, 1}});
    std::vector<Matrix> places(2);
    places[1].m[13] = 1;
    material->SetMatrices("_Places", places);
    material->SetFloat("_Number", 7);
    Put(Quad(), material);
    EXPECT_EQ(Seen(), 'y');
    EXPECT_EQ(material->GetVectors("_Rows").size(), 3u);
}

TEST_F(MaterialPicture, AShaderThatDoesntCompileIsLoggedAndLoud) {
    std::string log;
    const auto before = Logger::Shared().SetSink([&](Severity, std::string_view line) { log += line; });
    const Asset<Shader> broken = Make(R"(
@shader Test/Broken
@include Common.glsl
@pass Forward
@vertex
void main() { gl_Position = viewProjection * vec4(WorldPosition(), 1.0); }
@fragment
out vec4 result;
void main() {
    result = nonsense;
}
)");
    EXPECT_TRUE(broken->Supported());
    Put(Quad(0.4f), Asset<Material>::Make(broken), {-1, 0, 2});
    Put(Quad(0.4f), Asset<Material>::Make(nullptr), {1, 0, 2});

    EXPECT_EQ(Seen(-0.5f), 'm');
    EXPECT_EQ(Seen(0.5f), 'm') << "without a shader";
    Logger::Shared().SetSink(before);
    EXPECT_FALSE(broken->Supported());
    EXPECT_NE(log.find("Test.shader:10"), std::string::npos) << log;
    EXPECT_EQ(log.find("Test.shader:10"), log.rfind("Test.shader:10")) << "said once: " << log;
}
