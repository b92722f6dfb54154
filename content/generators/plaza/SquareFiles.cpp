#include "content/generators/plaza/SquareFiles.h"

#include <algorithm>
#include <cmath>

#include "content/generators/Residents.h"
#include "content/generators/SceneObjects.h"
#include "content/generators/gltf/GltfFile.h"
#include "content/generators/plaza/Furniture.h"
#include "content/generators/plaza/Square.h"
#include "content/generators/plaza/Targets.h"
#include "engine/device/Files.h"

namespace content {

using engine::JsonData;

namespace {

/// What the server says stands here.
JsonData Launcher() {
    JsonData launcher = Object("Launcher");
    AddComponent(launcher, "SCLauncher");
    return launcher;
}

/// What the things and people of the world's own are made from, by their numbers.
JsonData Templates() {
    JsonData templates = Object("Templates");
    AddComponent(templates, "Telvo.VR.Vask.NetworkSetting")["ObjectPrefabs"].Add(
        Asset("mobile/Npc/TownGuide.prefab"));
    return templates;
}

JsonData Sun() {
    JsonData sun = Object("Sun", {}, {11, 22, 0});
    JsonData& light = AddComponent(sun, "engine.Light");
    light["kind"] = "Directional";
    light["colour"] = ToJson(Colour{1.0f, 0.70f, 0.44f, 1});
    light["intensity"] = 0.66f;
    return sun;
}

JsonData EveningSky() {
    JsonData object = Object("Sky");
    JsonData& sky = AddComponent(object, "engine.Sky");
    sky["zenith"] = ToJson(Colour{0.13f, 0.24f, 0.47f, 1});
    sky["horizon"] = ToJson(Colour{0.66f, 0.60f, 0.69f, 1});
    // Warm, as the paving sends it back: people in the shade would be grey.
    sky["ground"] = ToJson(Colour{0.52f, 0.40f, 0.32f, 1});
    sky["glow"] = ToJson(Colour{1.0f, 0.52f, 0.27f, 1});
    sky["clouds"] = ToJson(Colour{0.95f, 0.72f, 0.58f, 1});
    sky["cloudiness"] = 0.55f;
    sky["light"] = 1.45f;
    sky["exposure"] = 1.08f;
    return object;
}

std::string ModelKey(const std::string& prop) { return "Models/Plaza/" + prop + ".glb"; }

JsonData Model(const std::string& prop) {
    JsonData object = Object(prop);
    object["template"] = Asset(ModelKey(prop));
    return object;
}

JsonData Slope(Solid solid) {
    JsonData slope = Object("Slope", solid.middle, solid.euler);
    slope["layer"] = "Ground";
    solid.middle = {};
    AddCollider(slope, solid);
    return slope;
}

/// A thing with what stops people on the same object, so that whoever meets it finds what is drawn.
///
/// Objects around it have what only the camera meets, what it looks past, and what carries feet: one can
/// stand on whatever one can jump onto.
JsonData Thing(const Prop& prop, const Placement& placement) {
    constexpr float Jump = 2.4f;
    JsonData thing = Model(prop.name), hanging = Object(prop.name), unseen = Object(prop.name),
             floor = Object(prop.name);
    thing["tag"] = "Transparent";
    hanging["layer"] = "RaycastTransparent";
    unseen["tag"] = "NoCheckCameraCollision";
    floor["layer"] = "Ground";
    for (Solid solid : prop.solids) {
        if (solid.euler.SquaredLength() > 0) {
            thing["children"].Add(Slope(solid));
            continue;
        }
        const float foot = solid.middle.y - solid.size.y / 2, top = foot + solid.size.y;
        const bool low =
            solid.shape == Solid::Shape::Box && top < Jump && placement.guard == 0 && !solid.hangs;
        if (solid.floor || low) AddCollider(floor, solid);
        if (solid.floor) continue;
        const bool isUnseen = solid.unseen || placement.position.y + top <= Solid::LooksOver;
        AddCollider(solid.hangs ? hanging : isUnseen ? unseen : thing, solid);
        if (top >= placement.guard) continue;
        solid.middle.y = (top + placement.guard) / 2;
        solid.size.y = placement.guard - top;
        AddCollider(unseen, solid);
    }
    for (const LampLight& lamp : prop.lamps) thing["children"].Add(Lamp(lamp));
    for (JsonData* stops : {&thing, &unseen}) {
        if (stops->GetValue("components")) (*stops)["layer"] = "Wall";
    }
    for (JsonData* around : {&hanging, &unseen, &floor}) {
        if (!around->GetValue("components")) continue;
        (*around)["children"].Add(std::move(thing));
        thing = std::move(*around);
    }
    if (placement.position.SquaredLength() > 0) thing["position"] = ToJson(placement.position);
    if (placement.turn != 0) thing["euler"] = ToJson(Vector3{0, placement.turn, 0});
    if (placement.scale != 1) thing["scale"] = ToJson(Vector3::One() * placement.scale);
    return thing;
}

JsonData Things(const Square& square) {
    JsonData group = Object("Things");
    for (const Placement& placement : square.placements)
        group["children"].Add(Thing(square.props.at(placement.prop), placement));
    return group;
}

JsonData Paving(const Square& square) {
    JsonData ground = Object("Ground");
    ground["layer"] = "Ground";
    for (const Solid& floor : square.floors) AddCollider(ground, floor);
    for (const std::string& tile : square.ground) ground["children"].Add(Model(tile));
    return ground;
}

JsonData Pieces(const Square& square) {
    JsonData group = Object("Pieces");
    for (const StreamedPiece& piece : square.pieces) {
        const Placement& placement = piece.placement;
        JsonData object = Object(placement.prop, placement.position, {0, placement.turn, 0});
        JsonData& handler = AddComponent(object, "Telvo.VR.Vask.PrefabHandler");
        handler["loadLevel"] = piece.level;
        JsonData& config = handler["curPrefabConfig"];
        config["resPath"] = ModelKey(placement.prop);
        config["center"] = ToJson(placement.position);
        config["loadDistance"] = piece.distance;
        group["children"].Add(std::move(object));
    }
    return group;
}

/// Some who always sit at the tables, by the lake and in the cinema.
JsonData Locals(const Square& square, outside::looks::Composer& looks) {
    JsonData group = Object("Locals");
    const StandPlace* const seats[] = {&square.chairs[3],       &square.chairs[4],   &square.cinemaChairs[1],
                                       &square.cinemaChairs[2], &square.benches[12], &square.benches[13]};
    // None of those who walk about.
    uint64_t number = 2000;
    for (const StandPlace* seat : seats) {
        JsonData object = Object("Local", seat->position, {0, seat->turn, 0});
        object["components"].Add(FigureOf(looks.Make(number, number % 2 == 0), "sit_down_2"));
        ++number;
        group["children"].Add(std::move(object));
    }
    return group;
}

JsonData Show() {
    JsonData show = Object("Show", ShowPlace + Vector3{0, ShowMiddle, 0});
    show["layer"] = "RaycastTransparent";
    // Down to the ground: the camera looks for the user's knees.
    AddCollider(show, {.size = {1, 2.2f, 0.1f}});
    show["scale"] = ToJson(Vector3{ShowWidth, ShowHeight, 1});
    AddComponent(show, "Hotfix.ShowScreen");
    return show;
}

/// What is written on the boards, and what it does.
JsonData Boards(const Square& square) {
    JsonData group = Object("Boards");
    for (const auto& [name, place] : {std::pair{"ShopSign", SignPlace},
                                      {"NewsBoard", NewsPlace},
                                      {"TheatrePoster", PosterPlace},
                                      {"PosterBoard", PostersPlace}}) {
        JsonData board = Object(name), letters = Object("Letters", place.position, {0, place.turn, 0});
        board["template"] = Asset(std::string("Plaza/") + name + ".prefab");
        // What fades a board fades its letters. Around the board, or a tap below it would open it too;
        // thinner than the wall, or a look would begin inside.
        const Solid& wall = square.props.at(name).solids.front();
        letters["layer"] = "RaycastTransparent";
        JsonData& box = AddComponent(letters, "engine.BoxCollider");
        box["isTrigger"] = true;
        box["center"] = ToJson(wall.middle);
        box["size"] = ToJson(Vector3{wall.size.x, wall.size.y, wall.size.z - 0.04f});
        letters["children"].Add(std::move(board));
        group["children"].Add(std::move(letters));
    }
    return group;
}

/// What one hears, and from where.
JsonData Sounds() {
    JsonData group = Object("Sounds");
    for (const PlacedSound& sound : {PlacedSound{"Fountain", {0, 1, FountainZ}, 5, 1.5f, 0.45f},
                                     {"Market", {0, 1.4f, -8.3f}, 5, 4, 0.6f},
                                     {"Cafe", {-21.2f, 1, -12.6f}, 4, 2, 0.8f},
                                     {"Birds", {14.5f, 5, -5}, 6, 1, 0.7f},
                                     {"Lake", {0, -1, SouthFront - 7}, 8, 5, 0.7f},
                                     // From the stage. It leaves the big screen beside it to its own music.
                                     {"Evening", {0, 2.5f, 14.4f}, 8, 2, 0.6f, true}})
        group["children"].Add(Sounding(sound));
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

JsonData Scene(const Square& square, outside::looks::Composer& looks) {
    JsonData scene;
    scene["name"] = "Plaza";
    for (JsonData part :
         {Launcher(), Templates(), Sun(), EveningSky(), View(), Paving(square), Things(square),
          Pieces(square), Show(), Boards(square), Sounds(), Locals(square, looks)}) {
        scene["children"].Add(std::move(part));
    }
    return scene;
}

/// Where people arrive, where groups of residents stand and talk, and the
/// net of paths that the others walk: places, and which of them are joined. Where there is little room
/// beside a path, how much follows: left, then right.
JsonData Places(const Square& square) {
    constexpr bool Man = false, Woman = true;
    constexpr std::pair<bool, StandPlace> Standing[] = {
        {Woman, {{-2.6f, 0, -11.2f}, 262}}, {Man, {{-2.5f, 0, -7.9f}, 282}},  {Woman, {{2.6f, 0, -8.9f}, 84}},
        {Man, {{2.5f, 0, -5.4f}, 96}},      {Woman, {{2.4f, 0, -4.5f}, 110}}, {Man, {{-2.0f, 0, 12.2f}, 12}},
        {Woman, {{1.3f, 0, 12.6f}, 348}},   {Man, {{-1.1f, 0, 12.7f}, 5}}};
    JsonData places;
    places["scene"] = "Plaza";
    for (const StandPlace& start : square.starts) places["starts"].Add(ToJson(start));
    for (const auto& [isWoman, place] : Standing) {
        JsonData entry = ToJson(place);
        entry["woman"] = isWoman;
        places["standing"].Add(std::move(entry));
    }
    for (const Vector3& place : square.walks.places) places["places"].Add(ToJson(place));
    for (const Walks::Way& way : square.walks.joined) {
        JsonData path = JsonData::Array();
        path.Add(way.from);
        path.Add(way.to);
        if (std::min(way.left, way.right) < Walks::Room) {
            path.Add(way.left);
            path.Add(way.right);
        }
        places["paths"].Add(std::move(path));
    }
    return places;
}

}  // namespace

void WriteSquare(const std::string& assets, const std::string& scenes, outside::looks::Composer& looks) {
    const Square square;
    for (const auto& [name, prop] : square.props)
        GltfFile::SaveProp(prop.SeenParts(), name, assets + "/" + ModelKey(name));
    engine::files::Write(scenes + "/Plaza.json", Scene(square, looks).Write());
    engine::files::Write(scenes + "/Plaza.places.json", Places(square).Write());
    WriteTargets(square, assets);
}

}  // namespace content
