#include "content/generators/Wardrobe.h"

#include <algorithm>
#include <set>

#include "content/generators/Materials.h"
#include "content/generators/figure/Figure.h"
#include "content/generators/figure/Headwear.h"
#include "content/generators/figure/Portrait.h"
#include "content/generators/shape/Parallel.h"
#include "engine/base/JsonData.h"
#include "engine/device/Files.h"

namespace content {

using engine::JsonData;

namespace {

/// Parts of the body on which items are worn, as numbered in the item table.
enum Kind {
    Hair = 30,
    Hat = 101,
    Top = 102,
    Coat = 103,
    Bottom = 104,
    Shoes = 106,
    Glasses = 2003,
    Bag = 2008
};

struct Item {
    int id;  // in the item table
    const char* name;
    Kind kind;
    const char* shape;   // name of its shape among clothes, headwear or hairstyles
    const char* colour;  // material with its default colour; null for hair, which has one for all styles
};

/// All clothes, hairstyles and accessories. The clothes of spectators and residents (characters that the
/// server controls) are chosen by index in this list. So every change, even a new item at the end, changes
/// the clothes of many of them. Run tools/spectators after a change.
const Item Items[] = {
    {2010201, "hoodie", Top, "hoodie", "ClothMustard"},
    {2010202, "sweater", Top, "sweater", "ClothCream"},
    {2010203, "tee", Top, "tee", "ClothCoral"},
    {2010204, "stripes", Top, "stripes", "ClothNavy"},
    {2010205, "shirt", Top, "shirt", "ClothSky"},
    {2010206, "vest", Top, "vest", "ClothOlive"},
    {2010301, "jacket", Coat, "jacket", "ClothOlive"},
    {2010302, "jacket_teal", Coat, "jacket", "ClothTeal"},
    {2010303, "varsity", Coat, "varsity", "ClothBerry"},
    {2010304, "coat", Coat, "coat", "ClothKhaki"},
    {2010401, "jeans", Bottom, "jeans", "ClothDenim"},
    {2010402, "trousers", Bottom, "trousers", "ClothKhaki"},
    {2010403, "skirt", Bottom, "skirt", "ClothNavy"},
    {2010404, "short_skirt", Bottom, "short_skirt", "ClothBerry"},
    {2010405, "joggers", Bottom, "joggers", "ClothGrey"},
    {2010406, "shorts", Bottom, "shorts", "ClothTeal"},
    {2010601, "sneakers", Shoes, "sneakers", "ShoeWhite"},
    {2010602, "canvas_shoes", Shoes, "sneakers", "ShoeRed"},
    {2010603, "boots", Shoes, "boots", "ShoeBrown"},
    {2010101, "beanie", Hat, "beanie", "ClothCoral"},
    {2010102, "bucket_hat", Hat, "bucket_hat", "ClothKhaki"},
    {2010103, "cap", Hat, "cap", "ClothTeal"},
    {2010104, "beret", Hat, "beret", "ClothBerry"},
    {2003001, "bob", Hair, "bob", nullptr},
    {2003002, "long", Hair, "long", nullptr},
    {2003003, "ponytail", Hair, "ponytail", nullptr},
    {2003004, "curls", Hair, "curls", nullptr},
    {2003005, "quiff", Hair, "quiff", nullptr},
    {2003006, "crop", Hair, "crop", nullptr},
    {2003007, "pixie", Hair, "pixie", nullptr},
    {2003008, "waves", Hair, "waves", nullptr},
    {2003009, "bun", Hair, "bun", nullptr},
    {2003010, "two_buns", Hair, "two_buns", nullptr},
    {2003011, "buzz", Hair, "buzz", nullptr},
    {2003012, "swept", Hair, "swept", nullptr},
    {2003013, "side_parting", Hair, "side_parting", nullptr},
    {2003014, "curtains", Hair, "curtains", nullptr},
    {20200301, "round_glasses", Glasses, "round_glasses", "ShoeNavy"},
    {20200801, "backpack", Bag, "backpack", "ClothTeal"},
};

std::string ModelPath(const std::string& id) { return "Models/Avatar/" + id + ".glb"; }

/// Writes the file of a material. `soft`: how far light wraps around the edges of the surface.
void WriteMaterial(const std::string& assets, const std::string& name, Colour colour, float roughness,
                   float soft) {
    JsonData material;
    material["name"] = name;
    material["shader"] = "Standard";
    JsonData& values = material["values"];
    for (const float part : {colour.r, colour.g, colour.b, colour.a}) values["_Color"].Add(part);
    values["_Roughness"] = roughness;
    values["_Soft"] = soft;
    engine::files::Write(assets + "/Materials/" + name + ".mat", material.Write());
}

/// Returns the client's name for a material of the body. Users can choose the colours of these materials.
std::string BodyMaterialName(bool male, const std::string& matter) {
    return (male ? "CM_All_Vask_Avatar_" : "CF_All_Vask_Avatar_") + matter + "_Mat";
}

/// Writes the materials whose colours users can choose, each with its default colour.
void WriteDyeableMaterials(const std::string& assets) {
    for (const bool male : {false, true}) {
        // Don't give skin a lower roughness, or it looks wet, especially dark skin.
        for (const char* skin : {"Body", "Face"})
            WriteMaterial(assets, BodyMaterialName(male, skin), Colour::White(), /*roughness=*/0.65f,
                          /*soft=*/0.9f);
        WriteMaterial(assets, BodyMaterialName(male, "Hair"), {0x2f / 255.0f, 0x02 / 255.0f, 0, 1},
                      /*roughness=*/0.63f,
                      /*soft=*/0.3f);
    }

    for (const Item& item : Items) {
        const bool isHair = !item.colour;
        if (isHair) continue;

        const bool isCloth = item.kind != Shoes && item.kind != Glasses;
        const float roughness = isCloth ? 0.9f : 0.5f, soft = isCloth ? 0.4f : 0;
        WriteMaterial(assets, std::string("Wear_") + item.name, ColourOf(item.colour), roughness, soft);
    }
}

/// Returns the function that replaces the placeholders for materials, such as "Skin" and "Top", by the
/// client's names. `item`: name of the item whose model has these materials; empty for the body.
FigureMaker::MaterialNames MaterialNamesFor(bool male, const std::string& item) {
    return [=](const std::string& matter) {
        if (matter == "Skin") return BodyMaterialName(male, "Body");
        if (matter == "Face" || matter == "Hair") return BodyMaterialName(male, matter);
        if (matter == "Top" || matter == "Bottom" || matter == "Shoes") return "Wear_" + item;
        return matter;
    };
}

/// Returns the JSON for a slot (a part of the figure) that an item of the given kind takes. If two items take
/// the same slot, the item with low priority is hidden there: a shirt under a jacket, or hair under a hat.
JsonData DescribeSlot(Slot slot, Kind kind) {
    // The client's numbers for the slots, in the order of Slot. The last one, LowerHair, has no number.
    constexpr int Numbers[SlotCount] = {10010, 10020, 10030, 10040, 10045, 10050, 10060, 10070,
                                        10080, 10090, 10100, 10105, 20040, 20110, 0};
    JsonData part;
    part["id"] = std::to_string(Numbers[static_cast<int>(slot)]);
    part["name"] = std::string("NewStandard_") + SlotName(slot);
    part["equipmentId"] = "";
    part["lowPriority"] = kind == Hair || kind == Top || kind == Bottom;
    part["isChoose"] = true;  // the item covers this slot
    part["partsList"] = JsonData::Array();
    return part;
}

/// Returns the entry of an item's model in the list of models. `id` is the model's, such as "f_hoodie".
JsonData DescribeModel(const std::string& id, const Item& item, const std::vector<Piece>& pieces) {
    JsonData model;
    model["id"] = id;
    model["name"] = id;
    model["assetsPath"] = ModelPath(id);
    model["addressablePath"] = ModelPath(id);
    model["saveAssetsPath"] = "";
    model["boneName"] = "";  // empty, because all items are bound to the figure's own bones
    model["equipPart"] = static_cast<int>(item.kind);

    JsonData& slots = model["partsList"] = JsonData::Array();
    for (int i = 0; i < SlotCount; ++i) {
        const auto slot = static_cast<Slot>(i);
        if (slot == Slot::LowerHair) continue;  // hats don't hide it, so it needs no slot

        const bool hasPiece = std::ranges::find(pieces, slot, &Piece::slot) != pieces.end();
        // The coat takes this slot in any case, to hide what is worn there.
        const bool isUnderCoat = std::string_view(item.name) == "coat" && slot == Slot::Hips;
        if (hasPiece || isUnderCoat) slots.Add(DescribeSlot(slot, item.kind));
    }

    model["boneOffsetDatas"] = JsonData::Array();
    return model;
}

/// Writes the client's table of the models that each item has for women and for men, such as "f_hoodie" and
/// "m_hoodie".
void WriteModelTable(const std::string& assets, const JsonData& models) {
    std::set<std::string> ids;
    for (const JsonData& model : models.Elements()) ids.insert(model.At("id").AsText());

    // The client reads an array of arrays of rows. One inner array has all rows.
    JsonData table = JsonData::Array();
    JsonData& rows = table.Add(JsonData::Array());
    for (const Item& item : Items) {
        JsonData& row = rows.Add(JsonData::Object());
        row["staticID"] = item.id;
        for (const auto& [column, gender] : {std::pair{"resModel1", "f_"}, {"resModel2", "m_"}}) {
            const std::string id = gender + std::string(item.name);
            row[column] = ids.contains(id) ? id : "";
        }
        row["equipType"] = static_cast<int>(item.kind);
    }
    engine::files::Write(assets + "/cfg/ClothingPropsModelsZData.json", table.Write());
}

/// Returns the pieces of an item's model. The result is empty if there is no such item for this gender.
std::vector<Piece> PiecesOf(const FigureMaker& maker, const std::vector<Headwear>& headwear,
                            const Item& item) {
    if (item.kind == Hair) return maker.Hair(item.shape);
    const auto found = std::ranges::find(headwear, item.shape, &Headwear::name);
    const bool isHeadwear = found != headwear.end();
    return isHeadwear ? found->pieces : maker.Clothes(item.shape);
}

/// Lowers the sleeves of a garment until they hang nearly straight down, because that looks better in icons.
void LowerArms(const Model& model, Surface& surface) {
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        // How much of the vertex moves with the arm, from 0 to 1.
        float armShare = 0;
        for (int k = 0; k < 4; ++k) {
            const std::string& bone = model.skeleton.bones[surface.weights[i].bones[k]].name;
            const bool isArm = bone.ends_with("_arm") || bone.ends_with("_hand");
            if (isArm) armShare += surface.weights[i].weights[k];
        }

        // Rotate the vertex about the shoulder.
        Vector3& position = surface.positions[i];
        const float side = position.x < 0 ? -1.0f : 1.0f;
        const Vector3 shoulder{model.measures.shoulder.x * side, model.measures.shoulder.y,
                               model.measures.shoulder.z};
        constexpr float LoweredBy = -26;  // degrees
        const Quaternion rotation = Quaternion::Euler({0, 0, LoweredBy * side * armShare});
        position = shoulder + rotation * (position - shoulder);
        surface.normals[i] = rotation * surface.normals[i];
    }
}

/// Draws a hairstyle's icon, which shows the hair on a head.
Icon DrawHairIcon(const FigureMaker& maker, const Item& item, const std::vector<Piece>& pieces) {
    std::vector<MeshPart> parts = maker.BareHead();
    for (const Piece& piece : pieces) parts.push_back({.material = "HairBrown", .surface = piece.surface});
    // The head has only a placeholder for the material of its skin.
    for (MeshPart& part : parts) {
        if (part.material == "Skin") part.material = "SkinLight";
    }
    constexpr float Turn = 28, Up = 4;
    return {.name = "icon_hair_" + std::string(item.name), .pixels = DrawObject(parts, Turn, Up, Icon::Side)};
}

/// Draws the icon of clothes or an accessory, which shows the item alone in its default colour.
Icon DrawItemIcon(const FigureMaker& maker, const Item& item, const std::vector<Piece>& pieces) {
    const bool hasSleeves = item.kind == Top || item.kind == Coat;
    std::vector<MeshPart> parts;
    for (const Piece& piece : pieces) {
        if (piece.material == "Skin") continue;
        const bool isWhite = piece.material == "Trim" || piece.material == "Shirt";
        parts.push_back({.material = isWhite ? piece.material : item.colour, .surface = piece.surface});
        if (hasSleeves) LowerArms(maker.BodyModel(), parts.back().surface);
    }

    // Bags are seen from behind, shoes from the side and from farther above than the rest.
    float turn = 22, up = 8;
    if (item.kind == Bag) turn = 155;
    if (item.kind == Shoes) {
        turn = 62;
        up = 24;
    }
    return {.name = "icon_" + std::string(item.name), .pixels = DrawObject(parts, turn, up, Icon::Side)};
}

/// Writes the models of the body and of all items for one gender. Adds an entry for each item's model to
/// `models`, and draws the icons that are still missing in `icons`, which has one for each item.
void WriteModels(const std::string& assets, bool male, JsonData& models, std::vector<Icon>& icons) {
    const FigureMaker maker(male);
    maker.MakeBody(MaterialNamesFor(male, "")).Save(assets + "/" + ModelPath(male ? "Male" : "Female"));

    const std::vector<Headwear> headwear = MakeHeadwear(maker.BodyModel());
    std::vector<JsonData> entries(std::size(Items));
    ParallelFor(static_cast<int>(std::size(Items)), [&](int number) {
        const Item& item = Items[number];
        const std::string id = (male ? "m_" : "f_") + std::string(item.name);
        const std::vector<Piece> pieces = PiecesOf(maker, headwear, item);
        if (pieces.empty()) return;
        maker.MakeWearable(pieces, MaterialNamesFor(male, item.name)).Save(assets + "/" + ModelPath(id));

        const auto i = static_cast<size_t>(number);
        entries[i] = DescribeModel(id, item, pieces);
        const bool hasIcon = !icons[i].pixels.empty();
        if (hasIcon) return;
        icons[i] = item.kind == Hair ? DrawHairIcon(maker, item, pieces) : DrawItemIcon(maker, item, pieces);
    });

    // Entries of items that don't exist for this gender are empty.
    for (JsonData& entry : entries) {
        if (entry.IsObject()) models.Add(std::move(entry));
    }
}

}  // namespace

std::vector<Icon> WriteWardrobe(const std::string& assets) {
    WriteDyeableMaterials(assets);

    std::vector<Icon> icons(std::size(Items));
    JsonData models = JsonData::Array();
    for (const bool male : {false, true}) WriteModels(assets, male, models, icons);
    engine::files::Write(assets + "/ModelInfo.json", models.Write());
    WriteModelTable(assets, models);
    return icons;
}

}  // namespace content
