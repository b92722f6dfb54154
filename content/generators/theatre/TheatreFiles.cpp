#include "content/generators/theatre/TheatreFiles.h"

#include <algorithm>
#include <cmath>

#include "content/generators/SceneObjects.h"
#include "content/generators/gltf/GltfFile.h"
#include "content/generators/shape/Field.h"
#include "content/generators/theatre/Evening.h"
#include "content/generators/theatre/Scenery.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"

namespace content {

using engine::JsonData;

namespace {

constexpr auto SeatFile = "Theatre/seats.txt";
/// By this number the world knows the audience.
constexpr int VenueStaticId = 201;
constexpr StandPlace ExitGate{{-21.4f, 1.1f, -1.2f}, -44}, OtherGate{{21.4f, 1.1f, -1.2f}, 44},
    GongPlace{{7.6f, StageHeight, -5.6f}, -24};

std::string ModelKey(const std::string& prop) { return "Models/Theatre/" + prop + ".glb"; }

JsonData Model(const char* name, const std::string& prop, const StandPlace& place = {}) {
    JsonData object = Object(name, place.position, {0, place.turn, 0});
    object["template"] = Asset(ModelKey(prop));
    return object;
}

// ---- What one sees

/// All lamps whose light is in the colours of things.
Evening Lights(const Prop& lanterns) {
    Evening evening;
    for (const LampLight& lamp : lanterns.lamps) evening.Add(lamp);
    const Colour warm{1.0f, 0.76f, 0.48f, 1}, rose{1.0f, 0.52f, 0.40f, 1};
    for (const float x : {-7.0f, 0.0f, 7.0f}) {
        evening.Add({{x, 9.5f - std::fabs(x) * 0.2f, -6}, warm, 16, 26});
        evening.Add({{x, 5, 1.5f}, rose, 5, 14});
        // The stage shines on the ground before it.
        evening.Add({{x * 1.3f, 2.2f, -12.8f}, warm, 5, 13});
    }
    for (const StandPlace& gate : {ExitGate, OtherGate}) {
        evening.Add(
            {gate.position + Quaternion::Euler({0, gate.turn, 0}) * Vector3{0, 3.4f, -1.8f}, warm, 5, 10});
        // On the vines.
        const float side = gate.position.x > 0 ? 1 : -1;
        for (const Vector3& place : {Vector3{12.5f, 3.5f, -10}, {9.5f, 12, -10.5f}})
            evening.Add({place * Vector3{side, 1, 1}, warm, 5, 11});
    }
    return evening;
}

class Models {
public:
    Models(std::string folder, const Evening& evening) : m_folder(std::move(folder)), m_evening(evening) {}

    /// In the light of its place; it is made at the origin.
    void Save(const Prop& prop, const StandPlace& place = {}) {
        const auto there =
            Matrix::Place(place.position, Quaternion::Euler({0, place.turn, 0}), Vector3::One());
        Prop placed{prop.name, {}};
        placed.Add(prop, there);
        Prop shone = m_evening.Shine(placed);
        for (auto& [material, surface] : shone.parts) surface.Transform(there.Inverse());
        Write(shone);
    }
    /// In pieces of which many are out of view.
    void SaveTiles(const Prop& prop, float size, JsonData& group) {
        for (const Prop& tile : m_evening.Shine(prop).Tiles(size)) {
            Write(tile);
            group["children"].Add(Model(tile.name.c_str(), tile.name));
        }
    }

private:
    void Write(const Prop& prop) {
        GltfFile::SaveProp(prop.parts, prop.name, m_folder + "/" + ModelKey(prop.name));
    }

    std::string m_folder;
    const Evening& m_evening;
};

JsonData Sun() {
    JsonData sun = Object("Sun", {}, {5, 154, 0});
    JsonData& light = AddComponent(sun, "engine.Light");
    light["kind"] = "Directional";
    light["colour"] = ToJson(Colour{1.0f, 0.56f, 0.36f, 1});
    light["intensity"] = 0.5f;
    light["shadows"] = false;
    return sun;
}

JsonData EveningSky() {
    JsonData object = Object("Sky");
    JsonData& sky = AddComponent(object, "engine.Sky");
    sky["zenith"] = ToJson(Colour{0.10f, 0.19f, 0.37f, 1});
    sky["horizon"] = ToJson(Colour{0.56f, 0.49f, 0.56f, 1});
    sky["ground"] = ToJson(Colour{0.20f, 0.18f, 0.26f, 1});
    sky["glow"] = ToJson(Colour{1.0f, 0.50f, 0.24f, 1});
    sky["clouds"] = ToJson(Colour{0.92f, 0.58f, 0.50f, 1});
    sky["cloudiness"] = 0.5f;
    sky["light"] = 1.35f;
    return object;
}

/// For the crowds that turn to it, and for whoever looks at the scene without a camera.
JsonData View(const StandPlace& seat) {
    constexpr float Eyes = 1.2f;
    JsonData view = Object("Camera", seat.position + Vector3{0, Eyes, 0}, {-7, seat.turn, 0});
    view["tag"] = "MainCamera";
    JsonData& camera = AddComponent(view, "engine.Camera");
    camera["depth"] = -10;
    camera["fieldOfView"] = 60;
    return view;
}

JsonData ShowLights() {
    JsonData lights = Model("ShowLights", "ShowBeams");
    lights["active"] = false;
    lights["children"].Add(Lamp({{0, 7.5f, -7}, {1.0f, 0.84f, 0.66f, 1}, 22, 16}));
    return lights;
}

/// Somebody has it play; as loud as the user likes.
void AddSound(JsonData& object, const std::string& clip, bool spatial) {
    JsonData& source = AddComponent(object, "engine.AudioSource");
    source["clip"] = Asset(clip);
    source["spatial"] = spatial;
    source["nearDistance"] = 15;
    source["farDistance"] = 200;
    object["id"] = object["name"];
    JsonData& sound = AddComponent(object, "Telvo.VR.Vask.Global.AudioDefinition");
    constexpr int Effect = 1;
    sound["soundType"] = Effect;
    sound["originGo"] = Reference(object["name"].AsText());
}

/// Has a script of the package's module attached.
void AddScript(JsonData& object, const std::string& name) {
    AddComponent(object, "Telvo.VR.Vask.DeveloperTool.XRBehaviourOrbix")["scriptClassName"] =
        "Hotfix.Custom." + name;
}

/// What plays films, in front of the playbill. It is switched on for them.
JsonData Screen() {
    JsonData screen = Object("Screen", ScreenMiddle);
    screen["active"] = false;
    screen["scale"] = ToJson(ScreenSize);
    // Heard everywhere, and from there.
    JsonData& sound = AddComponent(screen, "engine.AudioSource");
    sound["nearDistance"] = 25;
    sound["farDistance"] = 200;
    for (const char* type : {"MovieTexture", "ReelcastPlayer"})
        AddComponent(screen, std::string("Telvo.VR.Vask.Conference.") + type);
    return screen;
}

JsonData Applause() {
    JsonData applause = Object("Applause");
    AddSound(applause, "Sounds/Theatre/Applause.wav", false);
    return applause;
}

JsonData GongObject(const Prop& gong) {
    JsonData object = Model("Gong", gong.name, GongPlace);
    AddSound(object, "Sounds/Theatre/Gong.wav", true);
    object["layer"] = "RaycastTransparent";
    JsonData& box = AddComponent(object, "engine.BoxCollider");
    box["isTrigger"] = true;
    box["center"] = ToJson(gong.solids.front().middle);
    box["size"] = ToJson(gong.solids.front().size);
    AddScript(object, "Shine");
    return object;
}

JsonData ExitSign(const char* name, const StandPlace& gate) {
    const Vector3 board = Matrix::Place(gate.position, Quaternion::Euler({0, gate.turn, 0}), Vector3::One())
                              .Point({0, BoardMiddle, -0.07f});
    JsonData sign = Object(name, board, {0, gate.turn, 0});
    sign["template"] = Asset("Theatre/ExitSign.prefab");
    return sign;
}

// ---- Where one walks

/// Boxes all around: each lies from `inner` to `outer` (radius and height), and people stand on it or are
/// stopped by what rises `high` above it.
JsonData Ring(const char* name, const char* layer, float from, float to, float step,
              const std::function<std::pair<Vector2, Vector2>(float side)>& edges, float high) {
    constexpr float Thick = 1;
    JsonData ring = Object(name);
    for (float side = from + step / 2; side < to; side += step) {
        const auto [inner, outer] = edges(side);
        const Vector3 low = House::At(inner.x, House::Middle + side, inner.y),
                      top = House::At(outer.x, House::Middle + side, outer.y);
        const float rise = std::atan2(outer.y - inner.y, outer.x - inner.x) / engine::DegreesToRadians;
        JsonData piece = Object("Piece", (low + top) / 2, {-rise, 90 - House::Middle - side, 0});
        piece["layer"] = layer;
        const float wide = 2 * outer.x * std::tan(step / 2 * engine::DegreesToRadians) + 0.2f;
        AddCollider(piece,
                    {.middle = {0, (high - Thick) / 2, 0}, .size = {wide, Thick + high, Distance(low, top)}});
        ring["children"].Add(std::move(piece));
    }
    return ring;
}

JsonData Colliders() {
    JsonData colliders = Object("Colliders");
    JsonData& parts = colliders["children"];
    const auto floor = [&](Vector3 low, Vector3 high) {
        JsonData box = Object("Floor");
        box["layer"] = "Ground";
        AddCollider(box, {.middle = (low + high) / 2, .size = high - low});
        parts.Add(std::move(box));
    };
    floor({-33, -1, -14}, {33, 0, QuayRadius});
    for (const float turned : {0.46f, 0.92f}) {
        const float x = StageRadius * std::cos(turned), z = StageRadius * std::sin(turned);
        floor({-x, 0, -z}, {x, StageHeight, z});
    }
    const auto ground = [](float side, float radius) {
        return House::GroundAt(radius) * (1 - Step(80, 104, std::fabs(side)));
    };
    parts.Add(Ring(
        "Parterre", "Ground", -105, 105, 10,
        [&](float side) {
            return std::pair{Vector2{House::SlopeFrom, 0},
                             Vector2{House::SlopeTo, ground(side, House::SlopeTo)}};
        },
        0));
    parts.Add(Ring(
        "Walk", "Ground", -125, 125, 10,
        [&](float side) {
            const float height = ground(side, House::SlopeTo);
            return std::pair{Vector2{House::SlopeTo, height}, Vector2{34, height}};
        },
        0));
    // Nobody jumps into the stands, or into the lake.
    constexpr float Unjumped = 9;
    parts.Add(Ring(
        "Stands", "Wall", -130, 130, 10,
        [](float) {
            return std::pair{Vector2{32.7f, 0}, Vector2{33.7f, 0}};
        },
        Unjumped));
    parts.Add(Ring(
        "Quay", "Wall", 122, 238, 8,
        [](float) {
            return std::pair{Vector2{QuayRadius - 0.4f, 0}, Vector2{QuayRadius + 0.6f, 0}};
        },
        Unjumped));
    return colliders;
}

// ---- The audience

/// One object for the world to speak of, with those who listen on it. It survives the scene, and would take
/// along whatever it stands below.
JsonData Audience() {
    JsonData audience = Object("Audience");
    AddComponent(audience, "Telvo.VR.Vask.NetworkObject")["StaticId"] = VenueStaticId;
    AddComponent(audience, "RenderParticlesManager");
    AddComponent(audience, "RenderParticlesManagerHandler");
    return audience;
}

/// Blocks of people, each beside the object that says where it stands.
JsonData HighStands(const House& house) {
    constexpr float Tall = 1.75f;
    JsonData group = Object("HighStands");
    for (size_t i = 0; i < house.blocks.size(); ++i) {
        const House::Block& block = house.blocks[i];
        const std::string name = "Block" + std::to_string(i);
        JsonData place = Object(name, block.position, {0, block.turn, 0});
        place["id"] = name;
        place["scale"] = ToJson(block.scale);
        group["children"].Add(std::move(place));
        JsonData crowd = Object("People" + std::to_string(i));
        JsonData& renderer = AddComponent(crowd, "engine.MeshRenderer");
        renderer["sharedMaterials"].Add(Asset("Materials/Crowd.mat"));
        renderer["castShadows"] = false;
        JsonData& people = AddComponent(crowd, "RenderParticles");
        people["num"] = House::People;
        people["groupid"] = i;
        people["controlObj"] = Reference(name);
        // Whoever has come is drawn half as large again, and nobody shrinks.
        constexpr float Grown = 1.5f, Wide = 0.47f / 1.92f, Forward = 0.12f;
        people["seatMinimalScaleFactor"] = 1;
        people["seatSizeHeight"] = Tall / Grown / block.scale.y;
        people["seatSizeHalfWidth"] = Tall * Wide / Grown / block.scale.z;
        people["seatSizeForward"] = Tall * Forward / Grown / block.scale.x;
        group["children"].Add(std::move(crowd));
    }
    return group;
}

/// Nobody sits below the users. Nearer rows are drawn later.
JsonData RingStands() {
    JsonData group = Object("RingStands");
    for (const char* height : {"LookUp", "Horizontal"}) {
        for (const char* sheet : {"male5", "female51", "female52"}) {
            JsonData crowd = Object(std::string(sheet) + height);
            JsonData& renderer = AddComponent(crowd, "engine.MeshRenderer");
            renderer["sharedMaterials"].Add(Asset("Materials/Crowd.mat"));
            renderer["castShadows"] = false;
            JsonData& quads = AddComponent(crowd, "RenderQuads");
            quads["texture2DOption"] = sheet;
            quads["orientation"] = height;
            quads["height"] = 3.6;
            group["children"].Add(std::move(crowd));
        }
    }
    AddComponent(group, "RenderQuadsManager")["takesTestKey"] = false;
    return group;
}

JsonData Parterre() {
    JsonData object = Object("Seats");
    JsonData& pool = AddComponent(object, "SeatsPool");
    pool["seats"] = Asset(SeatFile);
    pool["chairPrefab"] = Asset(ModelKey("Chair"));
    pool["PlayerOffset"] = ToJson(Vector3{0, 1, 0});
    pool["boxMaterial"] = Asset("Materials/SeatId.mat");
    for (int i = 1; i <= 20; ++i)
        pool["animPrefabs"].Add(Asset("mobile/Crowd/Spectator_" + std::to_string(i) + ".prefab"));
    return object;
}

/// A seat in each line: its place, and a rotation whose back is to the stage.
std::string SeatLines(const House& house) {
    std::string lines;
    for (const auto* seats : {&house.chairs, &house.steps}) {
        for (const StandPlace& seat : *seats) {
            const Quaternion turn = Quaternion::Euler({0, seat.turn + 180, 0});
            for (const float number :
                 {seat.position.x, seat.position.y, seat.position.z, turn.x, turn.y, turn.z, turn.w})
                lines += engine::ToText(std::round(number * 10000) / 10000) + ",";
            lines.back() = '\n';
        }
    }
    return lines;
}

/// The users' seats, the best first. Numbers count from 1.
JsonData Places(const House& house) {
    JsonData places;
    places["scene"] = "Theatre";
    // When all seats are taken, people stand before the first row.
    places["starts"].Add(ToJson(StandPlace{{-3, 0, -12.5f}, 0}));
    // When these are taken, the next best are.
    constexpr size_t Enough = 400;
    std::vector<size_t> chairs(house.chairs.size());
    for (size_t i = 0; i < chairs.size(); ++i) chairs[i] = i;
    const auto fromBest = [&](size_t chair) {
        return Distance(house.chairs[chair].position, house.chairs[house.users.front()].position);
    };
    std::ranges::stable_sort(chairs, {}, fromBest);
    std::vector<size_t> order = house.users;
    for (const size_t chair : chairs) {
        if (std::ranges::find(house.users, chair) == house.users.end() && order.size() < Enough)
            order.push_back(chair);
    }
    for (const size_t chair : order) {
        JsonData seat = ToJson(house.chairs[chair]);
        seat["number"] = chair + 1;
        places["seats"].Add(std::move(seat));
    }
    return places;
}

}  // namespace

void WriteTheatre(const std::string& package, const std::string& client) {
    const House house;
    const Prop lanterns = Lanterns(house), gong = Gong();
    const Evening evening = Lights(lanterns);
    Models models(package + "/assets", evening);
    JsonData ground = Object("Ground");
    models.SaveTiles(Grounds(house), 64, ground);
    models.Save(StageHouse());
    models.Save(Vines());
    models.Save(ShowBeams());
    models.Save(lanterns);
    models.Save(Shore());
    models.Save(gong, GongPlace);
    models.Save(Gate(), ExitGate);
    // In the middle of the audience; the stage's light is the same for all.
    Models(client + "/assets", evening).Save(Chair(), {house.chairs[house.users.front()].position, 180});

    JsonData script = Object("House"), scene;
    AddScript(script, "House");
    scene["name"] = "Theatre";
    for (JsonData part : {Sun(), EveningSky(), View(house.chairs[house.users.front()]), std::move(ground),
                          Model("StageHouse", "StageHouse"),
                          // Users turn to it.
                          Object("Stage", {0, StageHeight, 0}), Screen(), Applause(), Model("Vines", "Vines"),
                          ShowLights(), GongObject(gong), Model("Lanterns", "Lanterns"),
                          Lamp({{0, 11, -19}, {1.0f, 0.74f, 0.48f, 1}, 22, 34}), Model("Shore", "Shore"),
                          Sounding({"Lake", {0, 0, QuayRadius + 9}, 20, 15, 0.5f}),
                          Model("ExitGate", "Gate", ExitGate), Model("OtherGate", "Gate", OtherGate),
                          ExitSign("ExitSign", ExitGate), ExitSign("OtherExitSign", OtherGate), Colliders(),
                          Audience(), HighStands(house), RingStands(), Parterre(), std::move(script)}) {
        scene["children"].Add(std::move(part));
    }
    engine::files::Write(package + "/scenes/Theatre.json", scene.Write());
    engine::files::Write(package + "/assets/" + SeatFile, SeatLines(house));
    engine::files::Write(client + "/scenes/Theatre.places.json", Places(house).Write());
    engine::files::Write(client + "/resources/params/seatlist.txt", house.ring.toJson());
}

}  // namespace content
