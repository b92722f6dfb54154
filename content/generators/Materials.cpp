#include "content/generators/Materials.h"

#include "content/generators/SceneObjects.h"
#include "content/generators/plaza/Signs.h"
#include "content/generators/plaza/Textures.h"
#include "content/generators/theatre/Playbill.h"
#include "engine/base/JsonData.h"
#include "engine/device/Files.h"

namespace content {

using engine::JsonData;

namespace {

/// A material of the generated models.
struct Look {
    const char* name;
    Colour colour = Colour::White();
    float roughness = 0.8f;
    float soft = 0;  // how far light wraps around edges, for skin, cloth and leaves
    float metallic = 0;
    Colour emission{0, 0, 0, 1};  // its alpha is the strength
    const char* picture = nullptr;
    const char* emissionMask = nullptr;  // picture that masks the emission
    const char* shader = "Standard";
    /// How the surface is drawn: as its shader usually does, opaque even if the shader is made for
    /// transparent surfaces, or as light that is added to what is behind it.
    enum Kind { Plain, Opaque, Shine } kind = Plain;
};

constexpr Colour White = Colour::White();
// Values of `roughness` and, if the name ends so, of `soft`.
constexpr float Cloth = 0.9f, ClothSoft = 0.4f, Skin = 0.55f, SkinSoft = 0.9f, HairRoughness = 0.58f,
                Leather = 0.5f;

const Look Looks[] = {
    // People: name, colour, roughness, softness
    {"SkinLight", White, Skin, SkinSoft},
    {"SkinTan", {0.86f, 0.78f, 0.72f, 1}, Skin, SkinSoft},
    {"SkinDark", {0.62f, 0.50f, 0.43f, 1}, Skin, SkinSoft},
    {"Eyes", White, 0.15f},
    {"Iris", {0.66f, 0.38f, 0.18f, 1}, 0.15f},
    {"Lips", White, 0.7f, SkinSoft},
    {"Brows", {0.25f, 0.16f, 0.12f, 1}, HairRoughness, 0.3f},
    {"HairBlack", {0.17f, 0.14f, 0.14f, 1}, HairRoughness, 0.3f},
    {"HairBrown", {0.40f, 0.25f, 0.17f, 1}, HairRoughness, 0.3f},
    {"HairChestnut", {0.55f, 0.31f, 0.19f, 1}, HairRoughness, 0.3f},
    {"HairBlond", {0.86f, 0.67f, 0.42f, 1}, HairRoughness, 0.3f},
    {"ClothTeal", {0.28f, 0.47f, 0.50f, 1}, Cloth, ClothSoft},
    {"ClothMustard", {0.84f, 0.62f, 0.27f, 1}, Cloth, ClothSoft},
    {"ClothCoral", {0.82f, 0.44f, 0.38f, 1}, Cloth, ClothSoft},
    {"ClothOlive", {0.44f, 0.47f, 0.31f, 1}, Cloth, ClothSoft},
    {"ClothCream", {0.88f, 0.82f, 0.72f, 1}, Cloth, ClothSoft},
    {"ClothBerry", {0.55f, 0.27f, 0.36f, 1}, Cloth, ClothSoft},
    {"ClothSky", {0.52f, 0.66f, 0.78f, 1}, Cloth, ClothSoft},
    {"ClothDenim", {0.27f, 0.35f, 0.49f, 1}, Cloth, ClothSoft},
    {"ClothNavy", {0.18f, 0.22f, 0.32f, 1}, Cloth, ClothSoft},
    {"ClothGrey", {0.38f, 0.38f, 0.41f, 1}, Cloth, ClothSoft},
    {"ClothKhaki", {0.64f, 0.55f, 0.42f, 1}, Cloth, ClothSoft},
    {"ShoeRed", {0.78f, 0.33f, 0.29f, 1}, Leather},
    {"ShoeWhite", {0.90f, 0.88f, 0.85f, 1}, Leather},
    {"ShoeNavy", {0.22f, 0.27f, 0.38f, 1}, Leather},
    {"ShoeBrown", {0.46f, 0.31f, 0.22f, 1}, Leather},
    {"Trim", White, 0.6f},
    {"Shirt", White, Cloth, ClothSoft},
    // Crowds of spectators
    {.name = "Spectators", .roughness = Cloth, .soft = 0.6f, .shader = "Telvo/GPUAnimation/LumoAnimator"},
    // The town square
    {.name = "Rough", .roughness = 0.85f},
    {.name = "Smooth", .roughness = 0.5f},
    // Like "Smooth", for things that lie flat on walls. Its shader casts no shadows.
    {.name = "Flat", .roughness = 0.5f, .shader = "Ostrel/Transparent", .kind = Look::Opaque},
    {.name = "Soft", .roughness = 0.8f, .soft = 0.7f},
    {.name = "Windows",
     .roughness = 0.12f,
     .emission = {1, 1, 1, 1.5f},
     .picture = "WindowPane",
     .emissionMask = "WindowLight"},
    {.name = "Light", .roughness = 1, .shader = "Unlit"},
    {.name = "Signs", .roughness = 1, .picture = "Signs", .shader = "Unlit"},
    {.name = "Shine", .roughness = 1, .shader = "Unlit", .kind = Look::Shine},
    // Materials of the ground, which casts no shadows: it would fill the whole shadow texture. No visible
    // shadow is lost, because even the edge of the raised terrace faces the sun.
    {.name = "Paving",
     .roughness = 0.55f,
     .picture = "Paving",
     .shader = "Ostrel/Transparent",
     .kind = Look::Opaque},
    {.name = "Cobbles",
     .roughness = 0.55f,
     .picture = "Cobbles",
     .shader = "Ostrel/Transparent",
     .kind = Look::Opaque},
    {.name = "Lake", .roughness = 0.08f, .shader = "Ostrel/Transparent", .kind = Look::Opaque},
    // The theatre. Its lighting is baked into the vertex colours.
    {.name = "LitPaving", .roughness = 1, .picture = "Paving", .shader = "Unlit"},
    {.name = "LitTerrace", .roughness = 1, .picture = "Terrace", .shader = "Unlit"},
    {.name = "Playbill", .roughness = 1, .picture = "Playbill", .shader = "Unlit"},
    {.name = "Vine", .roughness = 1, .shader = "Ostrel/Vine"},
    {.name = "Crowd", .roughness = 1, .shader = "Unlit"},
    {.name = "Water",
     .colour = {0.84f, 0.90f, 0.94f, 0.62f},
     .roughness = 0.10f,
     .shader = "Ostrel/Transparent"},
};

JsonData PictureReference(const char* name) {
    return AssetReference(std::string("Pictures/") + name + ".png");
}

/// Returns the content of a material's file.
JsonData DescribeMaterial(const Look& look) {
    JsonData material;
    material["name"] = look.name;
    material["shader"] = look.shader;

    JsonData values;
    values["_Color"] = ToJson(look.colour);
    values["_Roughness"] = look.roughness;
    if (look.soft > 0) values["_Soft"] = look.soft;
    if (look.metallic > 0) values["_Metallic"] = look.metallic;
    if (look.emission.r > 0) values["_Emission"] = ToJson(look.emission);
    if (look.picture) values["_MainTex"] = PictureReference(look.picture);
    if (look.emissionMask) {
        values["_EmissionTex"] = PictureReference(look.emissionMask);
        material["keywords"].Add("_GLOW");
    }

    // `_SrcBlend` and `_DstBlend` are the blend factors of the surface's own colour and of the colour behind
    // it: 0 drops the colour, 1 keeps it. Materials are drawn in the order of `queue`.
    if (look.kind == Look::Opaque) {
        // Draw the material opaque, even if its shader is made for transparent ones.
        values["_SrcBlend"] = 1;
        values["_DstBlend"] = 0;
        values["_ZWrite"] = 1;
        material["queue"] = 2000;
    }
    if (look.kind == Look::Shine) {
        // Add the colour to what is behind the surface, after everything opaque has been drawn.
        values["_SrcBlend"] = 1;
        values["_DstBlend"] = 1;
        values["_ZWrite"] = 0;
        material["queue"] = 2900;
    }
    material["values"] = std::move(values);
    return material;
}

const Look& LookOf(const std::string& material) {
    for (const Look& look : Looks) {
        if (look.name == material) return look;
    }
    throw std::out_of_range("There is no material " + material);
}

}  // namespace

Colour ColourOf(const std::string& material) { return LookOf(material).colour; }
bool ThrowsShadow(const std::string& material) {
    // Of the shaders that props use, only this one casts shadows.
    return LookOf(material).shader == std::string_view("Standard");
}

void WriteMaterials(const std::string& folder) {
    for (const Look& look : Looks) {
        engine::files::Write(folder + "/Materials/" + look.name + ".mat", DescribeMaterial(look).Write());
    }

    const auto writePicture = [&](const char* name, int size, Colour (*colourAt)(float u, float v)) {
        engine::files::Write(folder + "/Pictures/" + name + ".png", PaintPng(size, size, colourAt));
    };
    writePicture("WindowPane", 256, WindowPane);
    writePicture("WindowLight", 512, WindowLight);
    writePicture("Paving", 1024, Paving);
    writePicture("Cobbles", 512, Cobbles);
    writePicture("Terrace", 256, Terrace);
    engine::files::Write(folder + "/Pictures/Signs.png", PaintSigns());
    engine::files::Write(folder + "/Pictures/Playbill.png", PaintPlaybill());
}

}  // namespace content
