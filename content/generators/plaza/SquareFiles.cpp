#include "content/generators/plaza/SquareFiles.h"

#include <algorithm>
#include <cmath>

#include "content/generators/Residents.h"
#include "content/generators/SceneObjects.h"
#include "content/generators/gltf/GltfFile.h"
#include "content/generators/plaza/Furniture.h"
#include "content/generators/plaza/Square.h"
#include "content/generators/plaza/TeleportTargets.h"
#include "engine/device/Files.h"

namespace content {

using engine::JsonData;

namespace {

/// Returns the object that loads everything that the server's description of this space lists, such as the
/// stalls of the market.
JsonData Launcher() {
    JsonData launcher = MakeObject("Launcher");
    AddComponent(launcher, "SCLauncher");
    return launcher;
}

/// Returns an object with templates for things and people that the server can place here. The server refers
/// to a template by its number, and the client makes a copy of it.
JsonData ServerTemplates() {
    JsonData templates = MakeObject("Templates");
    AddComponent(templates, "Telvo.VR.Vask.NetworkSetting")["ObjectPrefabs"].Add(
        AssetReference("mobile/Npc/TownGuide.prefab"));
    return templates;
}

JsonData Sun() {
    JsonData sun = MakeObject("Sun", {}, {11, 22, 0});
    JsonData& light = AddComponent(sun, "engine.Light");
    light["kind"] = "Directional";
    light["colour"] = ToJson(Colour{1.0f, 0.70f, 0.44f, 1});
    light["intensity"] = 0.66f;
    return sun;
}

JsonData EveningSky() {
    JsonData object = MakeObject("Sky");
    JsonData& sky = AddComponent(object, "engine.Sky");
    sky["zenith"] = ToJson(Colour{0.13f, 0.24f, 0.47f, 1});
    sky["horizon"] = ToJson(Colour{0.66f, 0.60f, 0.69f, 1});
    // The light that the warm paving reflects. With a neutral colour, people in the shade would look grey.
    sky["ground"] = ToJson(Colour{0.52f, 0.40f, 0.32f, 1});
    sky["glow"] = ToJson(Colour{1.0f, 0.52f, 0.27f, 1});
    sky["clouds"] = ToJson(Colour{0.95f, 0.72f, 0.58f, 1});
    sky["cloudiness"] = 0.55f;
    sky["light"] = 1.45f;
    sky["exposure"] = 1.08f;
    return object;
}

std::string ModelKey(const std::string& prop) { return "Models/Plaza/" + prop + ".glb"; }

JsonData ModelObject(const std::string& prop) {
    JsonData object = MakeObject(prop);
    object["template"] = AssetReference(ModelKey(prop));
    return object;
}

/// Returns an object with a sloping collider, on which people can walk.
JsonData Slope(PropCollider collider) {
    // The object itself has the position and the rotation. Its collider is in its middle.
    JsonData slope = MakeObject("Slope", collider.middle, collider.euler);
    slope["layer"] = "Ground";
    collider.middle = {};
    AddCollider(slope, collider);
    return slope;
}

/// The scene objects of one prop. Each has the colliders of one kind.
struct PropLayers {
    /// Has the model, and the colliders that stop people.
    JsonData model;
    /// Colliders that only the camera hits.
    JsonData hanging;
    /// Colliders that the camera ignores.
    JsonData unseen;
    /// Level floors.
    JsonData floor;
};

/// Adds a collider to the object for its kind. Boxes onto which people can jump are also floors, so that
/// people can stand on them.
void AddPropCollider(PropLayers& layers, PropCollider collider, const Placement& placement) {
    const bool isSlope = collider.euler.SquaredLength() > 0;
    if (isSlope) {
        layers.model["children"].Add(Slope(collider));
        return;
    }

    constexpr float Jump = 2.4f;
    const float foot = collider.middle.y - collider.size.y / 2, top = foot + collider.size.y;
    const bool canJumpOnto = collider.shape == PropCollider::Shape::Box && top < Jump &&
                             placement.guardHeight == 0 && !collider.isForCamera;
    if (collider.floor || canJumpOnto) AddCollider(layers.floor, collider);
    if (collider.floor) return;

    const bool isUnseen = collider.isIgnoredByCamera || placement.position.y + top <= PropCollider::LooksOver;
    if (collider.isForCamera)
        AddCollider(layers.hanging, collider);
    else if (isUnseen)
        AddCollider(layers.unseen, collider);
    else
        AddCollider(layers.model, collider);

    // Add an invisible wall on top, from the collider up to the guard height.
    const bool needsGuard = top < placement.guardHeight;
    if (needsGuard) {
        collider.middle.y = (top + placement.guardHeight) / 2;
        collider.size.y = placement.guardHeight - top;
        AddCollider(layers.unseen, collider);
    }
}

/// Returns whether AddPropCollider() has added a collider to the object.
bool HasColliders(const JsonData& object) { return object.GetValue("components") != nullptr; }

/// Returns a prop as a hierarchy of scene objects.
///
/// One object has the model, and the colliders that stop people. The other colliders need another layer or
/// tag, so they are on parents of this object: colliders that only the camera hits, colliders that the camera
/// ignores, and level floors. When the camera hits a collider, it fades that object and all its children. So
/// the model always fades.
JsonData PropObject(const Prop& prop, const Placement& placement) {
    PropLayers layers{ModelObject(prop.name), MakeObject(prop.name), MakeObject(prop.name),
                      MakeObject(prop.name)};
    layers.model["tag"] = "Transparent";
    layers.hanging["layer"] = "RaycastTransparent";
    layers.unseen["tag"] = "NoCheckCameraCollision";
    layers.floor["layer"] = "Ground";

    for (const PropCollider& collider : prop.colliders) AddPropCollider(layers, collider, placement);
    for (const LampLight& lamp : prop.lamps) layers.model["children"].Add(LampObject(lamp));
    for (JsonData* stopsPeople : {&layers.model, &layers.unseen}) {
        if (HasColliders(*stopsPeople)) (*stopsPeople)["layer"] = "Wall";
    }

    // Put the model into the first of the other objects that has colliders, the result into the next, and so
    // on.
    JsonData outermost = std::move(layers.model);
    for (JsonData* parent : {&layers.hanging, &layers.unseen, &layers.floor}) {
        if (!HasColliders(*parent)) continue;
        (*parent)["children"].Add(std::move(outermost));
        outermost = std::move(*parent);
    }

    if (placement.position.SquaredLength() > 0) outermost["position"] = ToJson(placement.position);
    if (placement.turn != 0) outermost["euler"] = ToJson(Vector3{0, placement.turn, 0});
    if (placement.scale != 1) outermost["scale"] = ToJson(Vector3::One() * placement.scale);
    return outermost;
}

JsonData PropObjects(const Square& square) {
    JsonData group = MakeObject("Things");
    for (const Placement& placement : square.placements)
        group["children"].Add(PropObject(square.props.at(placement.prop), placement));
    return group;
}

JsonData GroundObject(const Square& square) {
    JsonData ground = MakeObject("Ground");
    ground["layer"] = "Ground";
    for (const PropCollider& floor : square.floors) AddCollider(ground, floor);
    for (const std::string& tile : square.ground) ground["children"].Add(ModelObject(tile));
    return ground;
}

JsonData StreamedObjects(const Square& square) {
    JsonData group = MakeObject("Pieces");
    for (const StreamedProp& streamedProp : square.streamedProps) {
        const Placement& placement = streamedProp.placement;
        JsonData object = MakeObject(placement.prop, placement.position, {0, placement.turn, 0});
        JsonData& handler = AddComponent(object, "Telvo.VR.Vask.PrefabHandler");
        handler["loadLevel"] = streamedProp.level;
        JsonData& config = handler["curPrefabConfig"];
        config["resPath"] = ModelKey(placement.prop);
        config["center"] = ToJson(placement.position);
        config["loadDistance"] = streamedProp.distance;
        group["children"].Add(std::move(object));
    }
    return group;
}

/// Returns people who always sit at the café tables, by the lake and in the cinema.
JsonData SittingPeople(const Square& square, outside::looks::LookGenerator& looks) {
    JsonData group = MakeObject("Locals");
    // Two seats at a café table, two in the cinema, and two in the pavilion.
    const PlaceAndTurn* const seats[] = {&square.chairs[3],       &square.chairs[4],
                                         &square.cinemaChairs[1], &square.cinemaChairs[2],
                                         &square.benches[12],     &square.benches[13]};
    // Each number gives a different look. Start above the numbers of the people who walk around on the
    // square, so that no two people look the same.
    uint64_t number = 2000;
    for (const PlaceAndTurn* seat : seats) {
        const bool isWoman = number % 2 == 0;
        JsonData object = MakeObject("Local", seat->position, {0, seat->turn, 0});
        object["components"].Add(FigureComponent(looks.MakePerson(number, isWoman), "sit_down_2"));
        ++number;
        group["children"].Add(std::move(object));
    }
    return group;
}

JsonData BigScreen() {
    JsonData show = MakeObject("Show", BigScreenPlace + Vector3{0, BigScreenMiddle, 0});
    show["layer"] = "RaycastTransparent";
    // Extend the collider down to the ground, so that the picture fades when it hides the player. The camera
    // casts its rays to the player's knees, and would miss the picture itself.
    AddCollider(show, {.size = {1, 2.2f, 0.1f}});
    show["scale"] = ToJson(Vector3{BigScreenWidth, BigScreenHeight, 1});
    AddComponent(show, "Hotfix.ShowScreen");
    return show;
}

/// Returns an object with the texts and pictures for the boards. They come from templates, which also react
/// to taps.
JsonData BoardTexts(const Square& square) {
    JsonData group = MakeObject("Boards");
    for (const auto& [name, place] : {std::pair{"ShopSign", SignPlace},
                                      {"NewsBoard", NewsPlace},
                                      {"TheatrePoster", TheatrePosterPlace},
                                      {"PosterBoard", PosterBoardPlace}}) {
        JsonData board = MakeObject(name),
                 letters = MakeObject("Letters", place.position, {0, place.turn, 0});
        board["template"] = AssetReference(std::string("Plaza/") + name + ".prefab");

        // Give the letters a collider that the camera hits, so that they fade together with their board. This
        // collider reaches down to the ground, so put it on a parent of the letters' template: the template
        // itself reacts to taps, and would then also react to those below the board.
        //
        // Make the collider thinner than the board's own one. The camera's ray hits the board first and
        // continues right behind that point. It misses colliders in which it starts.
        const PropCollider& wall = square.props.at(name).colliders.front();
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

/// Returns the sounds that users hear on the town square, each at its place.
JsonData Sounds() {
    JsonData group = MakeObject("Sounds");
    // Each row: name, position, distance with full volume, radius of the source, volume.
    for (const PlacedSound& sound : {PlacedSound{"Fountain", {0, 1, FountainZ}, 5, 1.5f, 0.45f},
                                     {"Market", {0, 1.4f, -8.3f}, 5, 4, 0.6f},
                                     {"Cafe", {-21.2f, 1, -12.6f}, 4, 2, 0.8f},
                                     {"Birds", {14.5f, 5, -5}, 6, 1, 0.7f},
                                     {"Lake", {0, -1, SouthFront - 7}, 8, 5, 0.7f},
                                     // The music from the stage. It gets quiet towards the big screen, which
                                     // has its own music.
                                     {"Evening", {0, 2.5f, 14.4f}, 8, 2, 0.6f, true}})
        group["children"].Add(SoundObject(sound));
    return group;
}

/// Returns a camera that shows the scene when there is no player with a camera.
JsonData CameraObject() {
    JsonData view = MakeObject("View", {1.6f, 1.85f, -14.8f}, {-3, -5, 0});
    view["tag"] = "MainCamera";
    JsonData& camera = AddComponent(view, "engine.Camera");
    camera["depth"] = -10;
    camera["fieldOfView"] = 52;
    return view;
}

JsonData Scene(const Square& square, outside::looks::LookGenerator& looks) {
    JsonData scene;
    scene["name"] = "Plaza";
    for (JsonData part : {Launcher(), ServerTemplates(), Sun(), EveningSky(), CameraObject(),
                          GroundObject(square), PropObjects(square), StreamedObjects(square), BigScreen(),
                          BoardTexts(square), Sounds(), SittingPeople(square, looks)}) {
        scene["children"].Add(std::move(part));
    }
    return scene;
}

/// Returns the content of "Plaza.places.json", which the server reads: where players arrive, where groups of
/// residents (characters that the server controls) stand and talk, and the network of paths for all other
/// residents. Each path has the indices of two places. If there is little room beside the path, two numbers
/// follow: the room on its left and on its right, in metres.
JsonData Places(const Square& square) {
    constexpr bool Man = false, Woman = true;
    constexpr std::pair<bool, PlaceAndTurn> Standing[] = {
        {Woman, {{-2.6f, 0, -11.2f}, 262}}, {Man, {{-2.5f, 0, -7.9f}, 282}},  {Woman, {{2.6f, 0, -8.9f}, 84}},
        {Man, {{2.5f, 0, -5.4f}, 96}},      {Woman, {{2.4f, 0, -4.5f}, 110}}, {Man, {{-2.0f, 0, 12.2f}, 12}},
        {Woman, {{1.3f, 0, 12.6f}, 348}},   {Man, {{-1.1f, 0, 12.7f}, 5}}};

    JsonData places;
    places["scene"] = "Plaza";
    for (const PlaceAndTurn& start : square.starts) places["starts"].Add(ToJson(start));
    for (const auto& [isWoman, place] : Standing) {
        JsonData entry = ToJson(place);
        entry["woman"] = isWoman;
        places["standing"].Add(std::move(entry));
    }

    for (const Vector3& position : square.pathNetwork.places) places["places"].Add(ToJson(position));
    for (const PathNetwork::Path& segment : square.pathNetwork.paths) {
        JsonData path = JsonData::Array();
        path.Add(segment.from);
        path.Add(segment.to);
        const bool isNarrow = std::min(segment.left, segment.right) < PathNetwork::Room;
        if (isNarrow) {
            path.Add(segment.left);
            path.Add(segment.right);
        }
        places["paths"].Add(std::move(path));
    }
    return places;
}

}  // namespace

void WriteSquare(const std::string& assets, const std::string& scenes, outside::looks::LookGenerator& looks) {
    const Square square;
    for (const auto& [name, prop] : square.props)
        GltfFile::SaveMesh(prop.SeenParts(), name, assets + "/" + ModelKey(name));
    engine::files::Write(scenes + "/Plaza.json", Scene(square, looks).Write());
    engine::files::Write(scenes + "/Plaza.places.json", Places(square).Write());
    WriteTeleportTargets(square, assets);
}

}  // namespace content
