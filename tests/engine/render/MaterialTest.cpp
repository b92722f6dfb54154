#include "engine/render/Material.h"

#include "Stage.h"
#include "engine/base/Errors.h"
#include "engine/base/JsonData.h"
#include "engine/base/Log.h"

using namespace engine;

namespace {

/// Blend factors, depth tests and culling, as the numbers that shaders use
constexpr int Zero = 0, One = 1, SourceAlpha = 5, OneMinusSourceAlpha = 10;
constexpr int Greater = 5, Always = 8;
constexpr int CullNone = 0;

}  // namespace

TEST(Material, NewShaderChangesOnlyTheRenderQueue) {
    constexpr Colour Bluish{0.1f, 0.2f, 0.3f, 0.4f};
    Material material(Shader::Find("Standard"), "Coat");
    material.SetInteger("_Cull", 1);
    material.SetColour("_Color", Bluish);
    material.SetTag("RenderType", "Fade");
    material.EnableKeyword("_CUTOFF");
    material.SetRenderQueue(2450);

    material.SetShader(Shader::Find("Ostrel/Transparent"));

    EXPECT_EQ(material.IntegerOrDefault("_Cull"), 1);
    EXPECT_EQ(material.FloatOrDefault("_Cull"), 1.0f);
    EXPECT_EQ(material.ColourOrDefault("_Color"), Bluish);
    EXPECT_EQ(material.Tag("RenderType"), "Fade");
    EXPECT_TRUE(material.HasKeyword("_CUTOFF"));
    EXPECT_EQ(material.RenderQueue(), 3000) << "the queue of Ostrel/Transparent";
}

TEST(Material, HasThePropertiesOfANewShaderButNotItsTags) {
    const Asset<Shader> shader = Shader::Find("Ostrel/Transparent");
    Material material(Shader::Find("Standard"), "Glass");
    EXPECT_FALSE(material.HasProperty("_ZWrite"));
    material.SetShader(shader);
    EXPECT_TRUE(material.HasProperty("_ZWrite"));
    EXPECT_FALSE(material.HasProperty("_Unknown"));
    EXPECT_EQ(material.IntegerOrDefault("_Unknown"), 0);

    EXPECT_EQ(shader->Tag("RenderType"), "Transparent");
    material.SetTag("RenderType", "Fade");
    material.SetTag("RenderType", "");  // removes the material's tag
    EXPECT_EQ(material.Tag("RenderType"), "");
}

TEST(Material, TextureScaleIsKeptWhenTheOffsetChanges) {
    Material material(Shader::Find("Ostrel/Transparent"), "Coat");
    material.SetTextureScale("_MainTex", {1, -1});
    material.SetTextureOffset("_MainTex", {0, 1});
    EXPECT_EQ(material.TextureScale("_MainTex"), (Vector2{1, -1}));
}

TEST(Material, IsLoadedFromItsFile) {
    const auto wood = Asset<Texture>::Make(1, 1);
    const auto findTexture = [&](const std::string& key) { return key == "wood" ? wood : nullptr; };
    const auto material = Material::Load(
        R"({"name":"Bench","shader":"Standard","keywords":["_NORMAL"],"queue":2100,"tags":{"Area":"Park"},
            "values":{"_Color":[1,0.5,0,1],"_Roughness":0.5,"_Cull":0,
                      "_MainTex":{"asset":"wood"},"_NormalTex":{"asset":"missing"}}})",
        findTexture);

    EXPECT_EQ(material->name, "Bench");
    EXPECT_EQ(material->Shader(), Shader::Find("Standard.shader"));
    EXPECT_EQ(material->MainTexture(), wood);
    EXPECT_FALSE(material->GetTexture("_NormalTex"));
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

TEST(Shader, ErrorInItsFileIsExplained) {
    const struct {
        const char* fault;
        const char* file;
        const char* partOfMessage;
    } cases[] = {{"no @shader line", "@pass Forward\n", "@shader"},
                 {"the queue isn't a number", "@shader A\n@queue many\n", "Test.shader:2"},
                 {"unknown type of value", "@shader A\n\n@value _X colours 1\n", "Test.shader:3"},
                 {"unknown default texture", "@shader A\n@value _X texture plaid\n", "plaid"},
                 {"code outside a pass", "@shader A\n@vertex\n", "Test.shader:2"},
                 {"missing include file", "@shader A\n@include Nowhere.glsl\n", "Nowhere.glsl"},
                 {"unknown state", "@shader A\n@pass B\n@state blend=1\n", "Test.shader:3"}};
    for (const auto& each : cases) {
        EXPECT_THAT([&] { Shader::Parse(each.file, "Test.shader"); },
                    testing::ThrowsMessage<InvalidArgumentError>(testing::HasSubstr(each.partOfMessage)))
            << each.fault;
    }
}

TEST(Shader, UnknownNameIsNotFound) { EXPECT_FALSE(Shader::Find("Unknown")); }

class MaterialPicture : public Stage {
protected:
    ~MaterialPicture() override { ShaderGlobals().Remove("_Tint"); }

    /// Creates a square for each material, in a row from left to right.
    static std::vector<MeshRenderer*> PutRow(const std::vector<Asset<Material>>& materials) {
        std::vector<MeshRenderer*> squares;
        float x = -1.5f;
        for (const Asset<Material>& material : materials) {
            squares.push_back(Put(Quad(0.4f), material, {x, 0, 2}));
            x += 1;
        }
        return squares;
    }
    /// Returns the colours of a row of four squares, such as "red red green blue".
    static std::string DrawnRow() { return DrawnColours({{-0.75f, 0}, {-0.25f, 0}, {0.25f, 0}, {0.75f, 0}}); }

    /// Draws the colour `_Tint`. Its default is black.
    const Asset<Shader> tintShader = PixelShader("@value _Tint colour 0 0 0 1", R"(
uniform vec4 _Tint;
void main() { result = _Tint; }
)");
};

TEST_F(MaterialPicture, PropertyBlockOverridesMaterialWhichOverridesGlobalValue) {
    const auto material = Asset<Material>::Make(tintShader);
    MeshRenderer* square = Put(Quad(), material);
    EXPECT_EQ(DrawnColour(), "black") << "the shader's default";

    ShaderGlobals().SetColour("_Tint", Red);
    EXPECT_EQ(DrawnColour(), "red");
    material->SetColour("_Tint", Green);
    EXPECT_EQ(DrawnColour(), "green");
    PropertyBlock block;
    block.SetColour("_Tint", Blue);
    square->SetPropertyBlock(block);
    EXPECT_EQ(DrawnColour(), "blue");

    square->SetPropertyBlock({});
    EXPECT_EQ(DrawnColour(), "green");
}

TEST_F(MaterialPicture, PropertyBlockChangesOnlyItsOwnRenderer) {
    const auto red = Plain(Red);
    const std::vector<MeshRenderer*> squares = PutRow({red, red, red, red});

    // Each renderer copies the block.
    PropertyBlock block;
    block.SetColour("_Color", Green);
    squares[1]->SetPropertyBlock(block);
    block.SetColour("_Color", Blue);
    squares[3]->SetPropertyBlock(block);

    EXPECT_EQ(DrawnRow(), "red green red blue");
}

TEST_F(MaterialPicture, MaterialsWithTheSameShaderKeepTheirOwnValues) {
    const auto green = Asset<Material>::Make(tintShader), blue = Asset<Material>::Make(tintShader);
    green->SetColour("_Tint", Green);
    blue->SetColour("_Tint", Blue);
    const auto unset = Asset<Material>::Make(tintShader), alsoUnset = Asset<Material>::Make(tintShader);
    PutRow({green, unset, alsoUnset, blue});
    EXPECT_EQ(DrawnRow(), "green black black blue");

    ShaderGlobals().SetColour("_Tint", Red);
    EXPECT_EQ(DrawnRow(), "green red red blue");
    ShaderGlobals().SetColour("_Tint", Colour::White());
    EXPECT_EQ(DrawnRow(), "green white white blue");
}

TEST_F(MaterialPicture, OwnMaterialIsACopyOfTheSharedOne) {
    const auto shared = Plain(Red);
    shared->name = "Paint";
    MeshRenderer* left = Put(Quad(0.4f), shared, {-1, 0, 2});
    Put(Quad(0.4f), shared, {1, 0, 2});

    const Asset<Material> own = left->OwnMaterial();
    EXPECT_EQ(own->name, "Paint (Instance)");
    EXPECT_EQ(left->OwnMaterial(), own) << "the second call makes no other copy";
    EXPECT_EQ(left->SharedMaterial(), own) << "the copy replaces the shared material";

    own->SetColour("_Color", Green);
    EXPECT_EQ(DrawnColours({{-0.5f, 0}, {0.5f, 0}}), "green red");
    shared->SetColour("_Color", Blue);
    EXPECT_EQ(DrawnColours({{-0.5f, 0}, {0.5f, 0}}), "green blue");

    // A copy of the object makes its own copy of the material.
    const auto twin = Instantiate(left->Owner())->GetComponent<MeshRenderer>();
    EXPECT_EQ(twin->OwnMaterial()->name, "Paint (Instance)");
    EXPECT_NE(twin->OwnMaterial(), own);
}

TEST_F(MaterialPicture, BlendingDepthTestAndCullingComeFromValuesOfTheMaterial) {
    // A half transparent red square in front of a blue one
    Put(Quad(), Plain(Blue), {0, 0, 3});
    const auto red = Plain({1, 0, 0, 0.5f});
    red->SetRenderQueue(3000);  // drawn after the blue one
    MeshRenderer* square = Put(Quad(), red);
    EXPECT_EQ(DrawnColour(), "red") << "not blended";
    red->SetInteger("_SrcBlend", SourceAlpha);
    red->SetInteger("_DstBlend", OneMinusSourceAlpha);
    const Colour mixed = PixelAt(0, 0);
    EXPECT_NEAR(mixed.r, 0.5f, 0.02f);
    EXPECT_NEAR(mixed.b, 0.5f, 0.02f);
    red->SetInteger("_SrcBlend", One);
    red->SetInteger("_DstBlend", Zero);

    // Behind the blue square
    square->Transform().SetPosition({0, 0, 4});
    EXPECT_EQ(DrawnColour(), "blue");
    red->SetInteger("_ZTest", Greater);
    EXPECT_EQ(DrawnColour(), "red") << "drawn where something hides it";
    red->SetInteger("_ZTest", Always);

    // Turned away from the camera
    square->Transform().SetEuler({0, 180, 0});
    EXPECT_EQ(DrawnColour(), "blue");
    red->SetInteger("_Cull", CullNone);
    EXPECT_EQ(DrawnColour(), "red");
}

TEST_F(MaterialPicture, EnabledKeywordSelectsItsVariantOfTheShader) {
    const auto material = Asset<Material>::Make(PixelShader("@keywords _SHINY _GREEN", R"(
#ifdef _GREEN
void main() { result = vec4(0.0, 1.0, 0.0, 1.0); }
#else
void main() { result = vec4(0.0, 0.0, 1.0, 1.0); }
#endif
)"));
    Put(Quad(), material);
    EXPECT_EQ(DrawnColour(), "blue");

    material->EnableKeyword("_GREEN");
    material->EnableKeyword("_UNKNOWN");  // has no effect
    EXPECT_EQ(DrawnColour(), "green");

    material->DisableKeyword("_GREEN");
    EXPECT_EQ(DrawnColour(), "blue");
}

TEST_F(MaterialPicture, ShaderGetsAllElementsOfArrays) {
    const auto material = Asset<Material>::Make(PixelShader("", R"(
uniform vec4 _Colours[3];
uniform mat4 _Matrices[2];
uniform int _Number;
void main() { result = _Number == 7 ? _Colours[2] + _Matrices[1][3] : vec4(0.0); }
)"));
    const Matrix greenInLastColumn = Matrix::Compose(/*position=*/{0, 1, 0}, {}, Vector3::One());
    material->SetVectors("_Colours", std::vector<Vector4>{{}, {}, {1, 0, 0, 1}});
    material->SetMatrices("_Matrices", std::vector<Matrix>{{}, greenInLastColumn});
    material->SetFloat("_Number", 7);
    Put(Quad(), material);

    EXPECT_EQ(DrawnColour(), "yellow") << "red and green";
    EXPECT_EQ(material->GetVectors("_Colours").size(), 3u);
}

TEST_F(MaterialPicture, ObjectWithoutAWorkingShaderIsMagentaAndTheErrorIsLoggedOnce) {
    int timesLogged = 0;
    const auto usualSink = Logger::Shared().SetSink([&](Severity, std::string_view line) {
        if (line.find("Test.shader:9") != line.npos) ++timesLogged;
    });
    const Asset<Shader> broken = Shader::Parse(R"(
@shader Test/Broken
@include Common.glsl
@pass Forward
@vertex
void main() { gl_Position = viewProjection * vec4(WorldPosition(), 1.0); }
@fragment
out vec4 result;
void main() { result = undeclared; }  // line 9
)",
                                               "Test.shader");
    EXPECT_TRUE(broken->Supported()) << "it's compiled only when something is drawn with it";
    Put(Quad(0.4f), Asset<Material>::Make(broken), {-1, 0, 2});
    Put(Quad(0.4f), Asset<Material>::Make(nullptr), {1, 0, 2});

    EXPECT_EQ(DrawnColours({{-0.5f, 0}, {0.5f, 0}}), "magenta magenta");
    DrawScene();

    Logger::Shared().SetSink(usualSink);
    EXPECT_FALSE(broken->Supported());
    EXPECT_EQ(timesLogged, 1);
}
