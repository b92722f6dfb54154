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
    enum Kind { Plain, Opaque, Shine } kind = Plain;
};

constexpr Colour White = Colour::White();
constexpr float Cloth = 0.9f, ClothSoft = 0.4f, Skin = 0.55f, SkinSoft = 0.9f, HairRoughness = 0.58f,
                Leather = 0.5f;

const Look Looks[] = {
    // People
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
    {"Spectators", White, Cloth, 0.6f, 0, {0, 0, 0, 1}, nullptr, nullptr, "Telvo/GPUAnimation/LumoAnimator"},
    // The town square
    {"Rough", White, 0.85f},
    {"Smooth", White, 0.5f},
    // Like "Smooth", for things that lie flat on walls. Its shader casts no shadows.
    {"Flat", White, 0.5f, 0, 0, {0, 0, 0, 1}, nullptr, nullptr, "Ostrel/Transparent", Look::Opaque},
    {"Soft", White, 0.8f, 0.7f},
    {"Windows", White, 0.12f, 0, 0, {1, 1, 1, 1.5f}, "WindowPane", "WindowLight"},
    {"Light", White, 1, 0, 0, {0, 0, 0, 1}, nullptr, nullptr, "Unlit"},
    {"Signs", White, 1, 0, 0, {0, 0, 0, 1}, "Signs", nullptr, "Unlit"},
    {"Shine", White, 1, 0, 0, {0, 0, 0, 1}, nullptr, nullptr, "Unlit", Look::Shine},
    // Materials of the ground, which casts no shadows: it would fill the whole shadow texture. No visible
    // shadow is lost, because even the edge of the raised terrace faces the sun.
    {"Paving", White, 0.55f, 0, 0, {0, 0, 0, 1}, "Paving", nullptr, "Ostrel/Transparent", Look::Opaque},
    {"Cobbles", White, 0.55f, 0, 0, {0, 0, 0, 1}, "Cobbles", nullptr, "Ostrel/Transparent", Look::Opaque},
    {"Lake", White, 0.08f, 0, 0, {0, 0, 0, 1}, nullptr, nullptr, "Ostrel/Transparent", Look::Opaque},
    // The theatre. Its lighting is baked into the vertex colours.
    {"LitPaving", White, 1, 0, 0, {0, 0, 0, 1}, "Paving", nullptr, "Unlit"},
    {"LitTerrace", White, 1, 0, 0, {0, 0, 0, 1}, "Terrace", nullptr, "Unlit"},
    {"Playbill", White, 1, 0, 0, {0, 0, 0, 1}, "Playbill", nullptr, "Unlit"},
    {"Vine", White, 1, 0, 0, {0, 0, 0, 1}, nullptr, nullptr, "Ostrel/Vine"},
    {"Crowd", White, 1, 0, 0, {0, 0, 0, 1}, nullptr, nullptr, "Unlit"},
    {"Water",
     {0.84f, 0.90f, 0.94f, 0.62f},
     0.10f,
     0,
     0,
     {0, 0, 0, 1},
     nullptr,
     nullptr,
     "Ostrel/Transparent"},
};

JsonData PictureReference(const char* name) {
    return AssetReference(std::string("Pictures/") + name + ".png");
}

JsonData Describe(const Look& look) {
    JsonData material, values;
    material["name"] = look.name;
    material["shader"] = look.shader;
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
    return LookOf(material).shader == std::string_view("Standard");
}

void WriteMaterials(const std::string& folder) {
    for (const Look& look : Looks) {
        engine::files::Write(folder + "/Materials/" + look.name + ".mat", Describe(look).Write());
    }
    const auto paint = [&](const char* name, int size, Colour (*picture)(float, float)) {
        engine::files::Write(folder + "/Pictures/" + name + ".png", PaintPng(size, size, picture));
    };
    paint("WindowPane", 256, WindowPane);
    paint("WindowLight", 512, WindowLight);
    paint("Paving", 1024, Paving);
    paint("Cobbles", 512, Cobbles);
    paint("Terrace", 256, Terrace);
    engine::files::Write(folder + "/Pictures/Signs.png", PaintSigns());
    engine::files::Write(folder + "/Pictures/Playbill.png", PaintPlaybill());
}

}  // namespace content
