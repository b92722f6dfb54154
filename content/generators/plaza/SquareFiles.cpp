#include "content/generators/plaza/SquareFiles.h"

#include <cmath>

#include "content/generators/gltf/GltfFile.h"
#include "content/generators/plaza/Square.h"
#include "engine/device/Files.h"

namespace content {

using engine::JsonData;

namespace {

JsonData ToJson(Vector3 v) {
    // Millimetres and hundredths of a degree are enough, and keep the file readable.
    JsonData list = JsonData::Array();
    for (const float part : {v.x, v.y, v.z}) list.Add(std::round(part * 1000) / 1000.0);
    return list;
}

JsonData ToJson(Colour colour) {
    JsonData list = JsonData::Array();
    for (const float part : {colour.r, colour.g, colour.b, colour.a}) list.Add(part);
    return list;
}

JsonData Object(const std::string& name, Vector3 position = {}, Vector3 euler = {}) {
    JsonData object;
    object["name"] = name;
    if (position.SquaredLength() > 0) object["position"] = ToJson(position);
    if (euler.SquaredLength() > 0) object["euler"] = ToJson(euler);
    return object;
}

JsonData& AddComponent(JsonData& object, const char* type) {
    JsonData component;
    component["type"] = type;
    component["fields"] = JsonData::Object();
    object["components"].Add(std::move(component));
    return object["components"][object["components"].Count() - 1]["fields"];
}

JsonData Sun() {
    JsonData sun = Object("Sun", {}, {13, 24, 0});
    JsonData& light = AddComponent(sun, "engine.Light");
    light["kind"] = "Directional";
    light["colour"] = ToJson(Colour{1.0f, 0.76f, 0.52f, 1});
    light["intensity"] = 0.60f;
    return sun;
}

JsonData EveningSky() {
    JsonData object = Object("Sky");
    JsonData& sky = AddComponent(object, "engine.Sky");
    sky["zenith"] = ToJson(Colour{0.09f, 0.22f, 0.42f, 1});
    sky["horizon"] = ToJson(Colour{0.80f, 0.68f, 0.55f, 1});
    sky["ground"] = ToJson(Colour{0.20f, 0.22f, 0.26f, 1});
    sky["glow"] = ToJson(Colour{1.0f, 0.56f, 0.28f, 1});
    sky["clouds"] = ToJson(Colour{0.95f, 0.72f, 0.58f, 1});
    sky["cloudiness"] = 0.55f;
    sky["light"] = 0.85f;
    sky["exposure"] = 1.12f;
    return object;
}

JsonData Lamps(const std::vector<LampPlace>& lamps) {
    JsonData group = Object("Lamps");
    for (const LampPlace& lamp : lamps) {
        JsonData object = Object("Lamp", lamp.position);
        JsonData& light = AddComponent(object, "engine.Light");
        light["kind"] = "Point";
        light["colour"] = ToJson(lamp.colour);
        light["intensity"] = lamp.intensity;
        light["range"] = lamp.range;
        light["shadows"] = false;
        group["children"].Add(std::move(object));
    }
    return group;
}

std::string ModelKey(const std::string& prop) { return "Models/Plaza/" + prop + ".glb"; }

JsonData Things(const Square& square) {
    JsonData group = Object("Things");
    for (const Placement& placement : square.placements) {
        JsonData object = Object(placement.prop, placement.position, {0, placement.turn, 0});
        object["template"]["asset"] = ModelKey(placement.prop);
        if (placement.scale != 1) object["scale"] = ToJson(Vector3::One() * placement.scale);
        group["children"].Add(std::move(object));
    }
    return group;
}

/// Some who are always there: a few stand about, others sit at the tables and on a bench.
JsonData Locals(const Square& square) {
    JsonData group = Object("Locals");
    const auto add = [&](const std::string& person, Vector3 position, float turn) {
        JsonData object = Object(person, position, {0, turn, 0});
        object["template"]["asset"] = "Models/People/" + person + ".glb";
        group["children"].Add(std::move(object));
    };
    add("Female1", {-2.3f, 0, -9.7f}, 100);
    add("Male1", {-1.1f, 0, -9.5f}, 225);
    add("Female2", {2.7f, 0, -6.6f}, 190);
    add("Male3", {3.9f, 0, -7.6f}, 300);
    add("Female4", {4.2f, 0, -6.0f}, 235);
    add("Male2", {-6.9f, 0, -7.4f}, 60);
    add("Female3", {8.6f, 0, -5.6f}, 250);
    add("Male4", {-5.8f, 0, -6.9f}, 215);
    const size_t tables = square.seats.size() - 18;  // the benches come first, then three chairs a table
    const std::pair<const char*, size_t> seated[] = {{"Guest1", tables + 3}, {"Guest2", tables + 4},
                                                     {"Guest3", 7},          {"Guest2", tables},
                                                     {"Guest3", tables + 1}, {"Guest1", 2}};
    for (const auto& [person, seat] : seated)
        add(person, square.seats[seat].position, square.seats[seat].turn);
    return group;
}

JsonData Solids(const Square& square) {
    JsonData group = Object("Solids");
    for (const Solid& solid : square.solids) {
        JsonData object = Object(solid.ground ? "Floor" : "Wall", solid.middle, solid.euler);
        object["layer"] = solid.ground ? "Ground" : "Wall";
        AddComponent(object, "engine.BoxCollider")["size"] = ToJson(solid.size);
        group["children"].Add(std::move(object));
    }
    return group;
}

/// What the scene shows when nobody brings a camera.
JsonData View() {
    JsonData view = Object("View", {1.6f, 1.85f, -14.8f}, {-3, -5, 0});
    view["tag"] = "MainCamera";
    JsonData& camera = AddComponent(view, "engine.Camera");
    camera["depth"] = -10;
    camera["fieldOfView"] = 52;
    return view;
}

JsonData Scene(const Square& square) {
    JsonData scene;
    scene["name"] = "Plaza";
    for (JsonData part :
         {Sun(), EveningSky(), View(), Lamps(square.lamps), Things(square), Locals(square), Solids(square)}) {
        scene["children"].Add(std::move(part));
    }
    return scene;
}

/// Where people arrive, and the net of paths that the residents walk: places, and which of them are joined.
JsonData Places(const Square& square) {
    JsonData places;
    places["scene"] = "Plaza";
    for (const StandPlace& start : square.starts) {
        JsonData entry;
        entry["position"] = ToJson(start.position);
        entry["turn"] = start.turn;
        places["starts"].Add(std::move(entry));
    }
    for (const Vector3& place : square.walks.places) places["places"].Add(ToJson(place));
    for (const auto& [from, to] : square.walks.joined) {
        JsonData pair = JsonData::Array();
        pair.Add(from);
        pair.Add(to);
        places["paths"].Add(std::move(pair));
    }
    return places;
}

}  // namespace

void WriteSquare(const std::string& assets, const std::string& scenes) {
    const Square square;
    for (const auto& [name, prop] : square.props) {
        GltfFile file;
        std::vector<MeshPart> parts;
        for (const auto& [material, surface] : prop.parts) parts.push_back({material, surface, {}, {}});
        file.AddNode(name, -1, {}, file.AddMesh(name, parts));
        file.Save(assets + "/" + ModelKey(name));
    }
    engine::files::Write(scenes + "/Plaza.json", Scene(square).Write());
    engine::files::Write(scenes + "/plaza.places.json", Places(square).Write());
}

}  // namespace content
