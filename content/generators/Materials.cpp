#include "content/generators/Materials.h"

#include "content/generators/SceneObjects.h"
#include "content/generators/plaza/Pictures.h"
#include "content/generators/plaza/Signs.h"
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
    float soft = 0;  // light creeps around the edges of skin, cloth and leaves
    float metallic = 0;
    Colour emission{0, 0, 0, 1};  // its alpha is the strength
    const char* picture = nullptr;
    const char* glow = nullptr;  // where the emission shows
    const char* shader = "Standard";
    enum Kind { Plain, Solid, Shine } kind = Plain;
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
    // People by the thousand
    {"Spectators", White, Cloth, 0.6f, 0, {0, 0, 0, 1}, nullptr, nullptr, "Telvo/GPUAnimation/LumoAnimator"},
    // The square
    {"Rough", White, 0.85f},
    {"Smooth", White, 0.5f},
    // The same for what lies flat on walls: this shader throws no shadow.
    {"Flat", White, 0.5f, 0, 0, {0, 0, 0, 1}, nullptr, nullptr, "Ostrel/Transparent", Look::Solid},
    {"Soft", White, 0.8f, 0.7f},
    {"Windows", White, 0.12f, 0, 0, {1, 1, 1, 1.5f}, "WindowPane", "WindowLight"},
    {"Light", White, 1, 0, 0, {0, 0, 0, 1}, nullptr, nullptr, "Unlit"},
    {"Signs", White, 1, 0, 0, {0, 0, 0, 1}, "Signs", nullptr, "Unlit"},
    {"Shine", White, 1, 0, 0, {0, 0, 0, 1}, nullptr, nullptr, "Unlit", Look::Shine},
    // Nor does the ground: it would fill the whole shadow texture, and even the terrace has its edge towards
    // the sun.
    {"Paving", White, 0.55f, 0, 0, {0, 0, 0, 1}, "Paving", nullptr, "Ostrel/Transparent", Look::Solid},
    {"Cobbles", White, 0.55f, 0, 0, {0, 0, 0, 1}, "Cobbles", nullptr, "Ostrel/Transparent", Look::Solid},
    {"Lake", White, 0.08f, 0, 0, {0, 0, 0, 1}, nullptr, nullptr, "Ostrel/Transparent", Look::Solid},
    // The theatre; its light is in its colours.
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

JsonData Picture(const char* name) { return Asset(std::string("Pictures/") + name + ".png"); }

JsonData Describe(const Look& look) {
    JsonData material, values;
    material["name"] = look.name;
    material["shader"] = look.shader;
    values["_Color"] = ToJson(look.colour);
    values["_Roughness"] = look.roughness;
    if (look.soft > 0) values["_Soft"] = look.soft;
    if (look.metallic > 0) values["_Metallic"] = look.metallic;
    if (look.emission.r > 0) values["_Emission"] = ToJson(look.emission);
    if (look.picture) values["_MainTex"] = Picture(look.picture);
    if (look.glow) {
        values["_EmissionTex"] = Picture(look.glow);
        material["keywords"].Add("_GLOW");
    }
    if (look.kind == Look::Solid) {
        // Covers what is behind it, whatever its shader is made for.
        values["_SrcBlend"] = 1;
        values["_DstBlend"] = 0;
        values["_ZWrite"] = 1;
        material["queue"] = 2000;
    }
    if (look.kind == Look::Shine) {
        // Light that falls on what is there, once everything solid has been drawn.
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
