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

/// What an item is worn as: the numbers of the item table.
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
    const char* made;    // its name in the wardrobe or among the hairstyles
    const char* colour;  // the material whose colour it has at first; hair has one for all
};

/// Residents and spectators choose by this order: new things come last, or everybody dresses anew.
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

std::string PathOf(const std::string& id) { return "Models/Avatar/" + id + ".glb"; }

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

/// The materials whose colours people choose are known by these names, each with a default.
std::string OfBody(bool male, const std::string& matter) {
    return (male ? "CM_All_Vask_Avatar_" : "CF_All_Vask_Avatar_") + matter + "_Mat";
}

void WriteDyes(const std::string& assets) {
    for (const bool male : {false, true}) {
        // Smoother skin looks wet, and the darker it is, the more.
        for (const char* skin : {"Body", "Face"})
            WriteMaterial(assets, OfBody(male, skin), Colour::White(), 0.65f, 0.9f);
        WriteMaterial(assets, OfBody(male, "Hair"), {0x2f / 255.0f, 0x02 / 255.0f, 0, 1}, 0.63f, 0.3f);
    }
    for (const Item& item : Items) {
        const bool firm = item.kind == Shoes || item.kind == Glasses;
        if (item.colour)
            WriteMaterial(assets, std::string("Wear_") + item.name, ColourOf(item.colour), firm ? 0.5f : 0.9f,
                          firm ? 0 : 0.4f);
    }
}

FigureMaker::Naming NamesFor(bool male, const std::string& item) {
    return [=](const std::string& matter) {
        if (matter == "Skin") return OfBody(male, "Body");
        if (matter == "Face" || matter == "Hair") return OfBody(male, matter);
        if (matter == "Top" || matter == "Bottom" || matter == "Shoes") return "Wear_" + item;
        return matter;
    };
}

/// A slot by its number. Where two things want the same one, that with a low priority gives way: a shirt
/// below a jacket, hair below a hat.
JsonData DescribeSlot(Slot slot, Kind kind) {
    constexpr int Numbers[SlotCount] = {10010, 10020, 10030, 10040, 10045, 10050, 10060, 10070,
                                        10080, 10090, 10100, 10105, 20040, 20110, 0};
    JsonData part;
    part["id"] = std::to_string(Numbers[static_cast<int>(slot)]);
    part["name"] = std::string("NewStandard_") + SlotName(slot);
    part["equipmentId"] = "";
    part["lowPriority"] = kind == Hair || kind == Top || kind == Bottom;
    part["isChoose"] = true;
    part["partsList"] = JsonData::Array();
    return part;
}

JsonData Describe(const std::string& id, const Item& item, const std::vector<Piece>& pieces) {
    JsonData model;
    model["id"] = id;
    model["name"] = id;
    model["assetsPath"] = PathOf(id);
    model["addressablePath"] = PathOf(id);
    model["saveAssetsPath"] = "";
    model["boneName"] = "";  // all of them are bound to the figure's own bones
    model["equipPart"] = static_cast<int>(item.kind);
    JsonData& slots = model["partsList"] = JsonData::Array();
    for (int i = 0; i < SlotCount; ++i) {
        const auto slot = static_cast<Slot>(i);
        if (slot == Slot::LowerHair) continue;  // takes nothing
        const bool hidden = std::string_view(item.name) == "coat" && slot == Slot::Hips;
        if (hidden || std::ranges::find(pieces, slot, &Piece::slot) != pieces.end())
            slots.Add(DescribeSlot(slot, item.kind));
    }
    model["boneOffsetDatas"] = JsonData::Array();
    return model;
}

/// The client's table of what an item looks like on women and men: "f_hoodie" and "m_hoodie".
void WriteModels(const std::string& assets, const JsonData& models) {
    std::set<std::string> made;
    for (const JsonData& model : models.Elements()) made.insert(model.At("id").AsText());
    JsonData table = JsonData::Array();
    JsonData& rows = table.Add(JsonData::Array());
    for (const Item& item : Items) {
        JsonData& row = rows.Add(JsonData::Object());
        row["staticID"] = item.id;
        for (const auto& [column, gender] : {std::pair{"resModel1", "f_"}, {"resModel2", "m_"}}) {
            const std::string id = gender + std::string(item.name);
            row[column] = made.contains(id) ? id : "";
        }
        row["equipType"] = static_cast<int>(item.kind);
    }
    engine::files::Write(assets + "/cfg/ClothingPropsModelsZData.json", table.Write());
}

/// None when this gender has no such thing.
std::vector<Piece> PiecesOf(const FigureMaker& maker, const std::vector<Headwear>& headwear,
                            const Item& item) {
    if (item.kind == Hair) return maker.Hair(item.made);
    const auto worn = std::ranges::find(headwear, item.made, &Headwear::name);
    return worn != headwear.end() ? worn->pieces : maker.Clothes(item.made);
}

/// Sleeves hang nearly straight down in pictures.
void LowerArms(const Model& model, Surface& surface) {
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        float arm = 0;
        for (int k = 0; k < 4; ++k) {
            const std::string& bone = model.skeleton.bones[surface.weights[i].bones[k]].name;
            if (bone.ends_with("_arm") || bone.ends_with("_hand")) arm += surface.weights[i].weights[k];
        }
        Vector3& place = surface.positions[i];
        const float side = place.x < 0 ? -1.0f : 1.0f;
        const Vector3 shoulder{model.build.shoulder.x * side, model.build.shoulder.y, model.build.shoulder.z};
        const Quaternion turned = Quaternion::Euler({0, 0, -26 * side * arm});
        place = shoulder + turned * (place - shoulder);
        surface.normals[i] = turned * surface.normals[i];
    }
}

/// The item by itself in its first colour; hair on a head.
Icon Photograph(const FigureMaker& maker, const Item& item, const std::vector<Piece>& pieces) {
    std::vector<MeshPart> parts;
    if (item.kind == Hair) {
        parts = maker.BareHead();
        for (MeshPart& part : parts) part.surface.coordinates.clear();
        for (const Piece& piece : pieces) parts.push_back({"HairBrown", piece.surface, {}, {}});
        for (MeshPart& part : parts) {
            if (part.material == "Skin") part.material = "SkinLight";
        }
        return {"icon_hair_" + std::string(item.name), DrawThing(parts, 28, 4, Icon::Side)};
    }
    for (const Piece& piece : pieces) {
        if (piece.material == "Skin") continue;
        const bool isWhite = piece.material == "Trim" || piece.material == "Shirt";
        parts.push_back({isWhite ? piece.material : item.colour, piece.surface, {}, {}});
        if (item.kind == Top || item.kind == Coat) LowerArms(maker.Standard(), parts.back().surface);
    }
    const float turn = item.kind == Bag ? 155.0f : item.kind == Shoes ? 62.0f : 22.0f;
    return {"icon_" + std::string(item.name),
            DrawThing(parts, turn, item.kind == Shoes ? 24.0f : 8.0f, Icon::Side)};
}

}  // namespace

std::vector<Icon> WriteWardrobe(const std::string& assets) {
    WriteDyes(assets);
    std::vector<Icon> icons(std::size(Items));
    JsonData models = JsonData::Array();
    for (const bool male : {false, true}) {
        const FigureMaker maker(male);
        maker.MakeBody(NamesFor(male, "")).Save(assets + "/" + PathOf(male ? "Male" : "Female"));
        const std::vector<Headwear> headwear = MakeHeadwear(maker.Standard());
        std::vector<JsonData> described(std::size(Items));
        Parallel(static_cast<int>(std::size(Items)), [&](int i) {
            const Item& item = Items[i];
            const std::string id = (male ? "m_" : "f_") + std::string(item.name);
            const std::vector<Piece> pieces = PiecesOf(maker, headwear, item);
            if (pieces.empty()) return;
            maker.MakeWear(pieces, NamesFor(male, item.name)).Save(assets + "/" + PathOf(id));
            described[static_cast<size_t>(i)] = Describe(id, item, pieces);
            Icon& icon = icons[static_cast<size_t>(i)];
            if (icon.pixels.empty()) icon = Photograph(maker, item, pieces);
        });
        for (JsonData& model : described) {
            if (model.IsObject()) models.Add(std::move(model));
        }
    }
    engine::files::Write(assets + "/ModelInfo.json", models.Write());
    WriteModels(assets, models);
    return icons;
}

}  // namespace content
