#include "engine/render/Material.h"

#include "Stage.h"
#include "engine/base/Errors.h"
#include "engine/base/JsonData.h"
#include "engine/base/Log.h"

using namespace engine;

namespace {

Asset<Shader> Make(const std::string& text) { return Shader::Parse(text, "Test.shader"); }

/// Draws one colour: `_Tint`. Its default is black.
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

/// Blend factors, depth tests and culling, as the numbers that shaders use
constexpr int Zero = 0, One = 1, SourceAlpha = 5, OneMinusSourceAlpha = 10;
constexpr int Greater = 5, Always = 8;
constexpr int CullNone = 0;

}  // namespace

TEST(Material, NewShaderReplacesOnlyTheRenderQueueAndTheDeclaredValues) {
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
    EXPECT_EQ(material.RenderQueue(), 3000) << "the queue of transparent objects, from the new shader";

    // The new shader has a tag of this name, too, but that isn't the material's.
    material.SetTag("RenderType", "");
    EXPECT_EQ(material.Tag("RenderType"), "");

    EXPECT_TRUE(material.HasProperty("_ZWrite")) << "declared by the new shader";
    EXPECT_FALSE(material.HasProperty("Grow_"));
    EXPECT_EQ(material.IntegerOrDefault("_Mode"), 0) << "neither the material nor the shader has this value";
}

TEST(Material, TextureScaleIsKeptWhenTheOffsetChanges) {
    Material material(Shader::Find("Ostrel/Transparent"), "Coat");
    material.SetTextureScale("_MainTex", {1, -1});
    material.SetTextureOffset("_MainTex", {0, 1});
    EXPECT_EQ(material.TextureScale("_MainTex"), (Vector2{1, -1}));
}

TEST(Material, IsLoadedFromItsFile) {
    // The file refers to two textures, but only "wood" exists.
    const auto wood = Asset<Texture>::Make(1, 1);
    const auto textures = [&](const std::string& key) { return key == "wood" ? wood : nullptr; };
    const auto material = Material::Load(
        R"({"name":"Bench","shader":"Standard","keywords":["_NORMAL"],"queue":2100,"tags":{"Area":"Park"},
            "values":{"_Color":[1,0.5,0,1],"_Roughness":0.5,"_Cull":0,"_MainTex":{"asset":"wood"},"_NormalTex":{"asset":"gone"}}})",
        textures);

    EXPECT_EQ(material->name, "Bench");
    EXPECT_EQ(material->Shader(), Shader::Find("Standard.shader"));
    EXPECT_EQ(material->MainTexture(), wood);
    EXPECT_EQ(material->FloatOrDefault("_Roughness"), 0.5f);
    EXPECT_EQ(material->IntegerOrDefault("_Cull"), 0);
    EXPECT_EQ(material->RenderQueue(), 2100);
    EXPECT_EQ(material->Tag("Area"), "Park");
}

TEST(Material, DamagedFileIsRefused) {
    const auto noTextures = [](const std::string&) { return Asset<Texture>(); };
    const struct {
        const char* fault;
        const char* file;
    } cases[] = {
        {"empty", ""},
        {"a list", "[]"},
        {"the shader is a number", R"({"shader":5})"},
        {"a colour with five parts", R"({"shader":"Standard","values":{"_Color":[1,2,3,4,5]}})"},
        {"a text as value", R"({"shader":"Standard","values":{"_Color":"red"}})"},
    };
    for (const auto& [fault, file] : cases)
        EXPECT_THROW(Material::Load(file, noTextures), JsonError) << fault;
}

TEST(Shader, ErrorInItsFileNamesTheLineOrTheWord) {
    const struct {
        const char* fault;
        const char* text;
        const char* message;
    } cases[] = {{"no name", "@pass Forward\n", "@shader"},
                 {"the queue isn't a number", "@shader A\n@queue many\n", "Test.shader:2"},
                 {"unknown type of value", "@shader A\n\n@value _X colours 1\n", "Test.shader:3"},
                 {"unknown default texture", "@shader A\n@value _X texture plaid\n", "plaid"},
                 {"code outside a pass", "@shader A\n@vertex\n", "Test.shader:2"},
                 {"missing include file", "@shader A\n@include Nowhere.glsl\n", "Nowhere.glsl"},
                 {"unknown state", "@shader A\n@pass B\n@state blend=1\n", "Test.shader:3"}};
    for (const auto& [fault, text, message] : cases) {
        try {
            Make(text);
            ADD_FAILURE() << "no error: " << fault;
        } catch (const InvalidArgumentError& error) {
            EXPECT_NE(std::string(error.what()).find(message), std::string::npos)
                << fault << ": " << error.what();
        }
    }
}

TEST(Shader, UnknownNameIsNotFound) { EXPECT_FALSE(Shader::Find("Telvo/NotInThisBuild")); }

class MaterialPicture : public Stage {};

TEST_F(MaterialPicture, PropertyBlockComesBeforeMaterialThenGlobalsThenShaderDefault) {
    const auto material = Asset<Material>::Make(Make(TintShader), "Tint");
    MeshRenderer* thing = Put(Quad(), material);
    EXPECT_EQ(Seen(), 'k') << "the shader's default";

    // Add the other sources, from the weakest to the strongest.
    ShaderGlobals().SetColour("_Tint", Red);
    EXPECT_EQ(Seen(), 'r');
    material->SetColour("_Tint", Green);
    EXPECT_EQ(Seen(), 'g');
    PropertyBlock block;
    block.SetColour("_Tint", Blue);
    thing->SetPropertyBlock(block);
    // The renderer has a copy of the block, so changing the block has no effect.
    block.SetColour("_Tint", Red);
    EXPECT_EQ(Seen(), 'b');

    // Without its block, the renderer shows the material's value again.
    thing->SetPropertyBlock({});
    EXPECT_EQ(Seen(), 'g');

    ShaderGlobals().Remove("_Tint");
}

TEST_F(MaterialPicture, PropertyBlockChangesOnlyItsOwnRenderer) {
    // Four red squares in a row. The second and the fourth have a block, with green and with blue.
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

TEST_F(MaterialPicture, MaterialsWithTheSameShaderKeepTheirOwnValues) {
    // Four squares in a row. Only the first and the last material have a tint of their own.
    const auto shader = Make(TintShader);
    for (int i = 0; i < 4; ++i) {
        const auto material = Asset<Material>::Make(shader, "Tint");
        if (i % 3 == 0) material->SetColour("_Tint", i == 0 ? Green : Blue);
        Put(Quad(0.4f), material, {-1.5f + static_cast<float>(i), 0, 2});
    }

    const auto lookAtRow = [] {
        std::string seen;
        for (int i = 0; i < 4; ++i) seen += Seen(-0.75f + 0.5f * static_cast<float>(i), 0);
        return seen;
    };
    EXPECT_EQ(lookAtRow(), "gkkb") << "the shader's default is black";

    // The others follow the global value.
    for (const Colour colour : {Red, Colour::White()}) {
        ShaderGlobals().SetColour("_Tint", colour);
        EXPECT_EQ(lookAtRow(), colour == Red ? "grrb" : "gwwb");
    }

    ShaderGlobals().Remove("_Tint");
}

TEST_F(MaterialPicture, OwnMaterialIsACopyOfTheSharedOne) {
    const auto shared = Plain(Red);
    MeshRenderer* left = Put(Quad(0.4f), shared, {-1, 0, 2});
    Put(Quad(0.4f), shared, {1, 0, 2});

    // The first access makes the copy. Changing it leaves the other renderer as it was.
    const Asset<Material> own = left->OwnMaterial();
    own->SetColour("_Color", Green);
    EXPECT_EQ(own->name, "Plain (Instance)");
    EXPECT_EQ(left->OwnMaterial(), own);
    EXPECT_EQ(left->SharedMaterial(), own);
    EXPECT_EQ(Seen(-0.5f), 'g');
    EXPECT_EQ(Seen(0.5f), 'r');

    // The other renderer still uses the shared material.
    shared->SetColour("_Color", Blue);
    EXPECT_EQ(Seen(0.5f), 'b');

    // A copy of the object gets another copy.
    SceneObject* twin = Instantiate(left->Owner());
    EXPECT_EQ(twin->GetComponent<MeshRenderer>()->OwnMaterial()->name, "Plain (Instance)");
    EXPECT_NE(twin->GetComponent<MeshRenderer>()->OwnMaterial(), own);
}

TEST_F(MaterialPicture, BlendingDepthTestAndCullingComeFromValuesOfTheMaterial) {
    // A half transparent red square in front of a blue one. Without blending, alpha has no effect.
    Put(Quad(), Plain(Blue), {0, 0, 3});
    const auto red = Plain({1, 0, 0, 0.5f});
    MeshRenderer* thing = Put(Quad(), red);
    EXPECT_EQ(Seen(), 'r');
    red->SetInteger("_SrcBlend", SourceAlpha);
    red->SetInteger("_DstBlend", OneMinusSourceAlpha);
    red->SetRenderQueue(3000);  // transparent objects are drawn after the others
    const Colour mixed = PixelAt(0, 0);
    EXPECT_NEAR(mixed.r, 0.5f, 0.02f);
    EXPECT_NEAR(mixed.b, 0.5f, 0.02f);

    // Turn blending off again, and put the red square behind the blue one. Then draw it only where it's
    // hidden.
    red->SetInteger("_SrcBlend", One);
    red->SetInteger("_DstBlend", Zero);
    thing->Transform().SetPosition({0, 0, 4});
    EXPECT_EQ(Seen(), 'b');
    red->SetInteger("_ZTest", Greater);
    EXPECT_EQ(Seen(), 'r');

    // Draw it everywhere, but turn its back to the camera. Backs are left out, unless culling is off.
    red->SetInteger("_ZTest", Always);
    thing->Transform().SetEuler({0, 180, 0});
    EXPECT_EQ(Seen(), 'b');
    red->SetInteger("_Cull", CullNone);
    EXPECT_EQ(Seen(), 'r');
}

TEST_F(MaterialPicture, EnabledKeywordSelectsItsVariantOfTheShader) {
    // Draws green if _B is enabled, or else blue.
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
    material->EnableKeyword("_UNKNOWN");  // has no effect
    EXPECT_EQ(Seen(), 'g');

    material->DisableKeyword("_B");
    EXPECT_EQ(Seen(), 'b');
}

TEST_F(MaterialPicture, ShaderGetsAllElementsOfArrays) {
    // Adds the last row, which is red, and the last column of the last matrix, which is green.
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

    EXPECT_EQ(Seen(), 'y') << "red and green";
    EXPECT_EQ(material->GetVectors("_Rows").size(), 3u);
}

TEST_F(MaterialPicture, ObjectWithABrokenShaderIsPinkAndTheErrorIsLoggedOnce) {
    // `nonsense`, in line 10, isn't declared.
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
    EXPECT_TRUE(broken->Supported()) << "it's compiled only when something is drawn with it";
    Put(Quad(0.4f), Asset<Material>::Make(broken), {-1, 0, 2});
    Put(Quad(0.4f), Asset<Material>::Make(nullptr), {1, 0, 2});

    EXPECT_EQ(Seen(-0.5f), 'm');
    EXPECT_EQ(Seen(0.5f), 'm') << "a material without a shader";

    Logger::Shared().SetSink(before);
    EXPECT_FALSE(broken->Supported());
    EXPECT_NE(log.find("Test.shader:10"), std::string::npos) << log;
    EXPECT_EQ(log.find("Test.shader:10"), log.rfind("Test.shader:10")) << "logged more than once: " << log;
}
