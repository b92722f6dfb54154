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

/// Objects on this layer fade while they are between the third-person camera and the player.
constexpr const char* FadingLayer = "RaycastTransparent";

/// Returns the object that loads everything that the server's description of this space lists, such as the
/// stalls of the market.
JsonData Launcher() {
    JsonData launcher = MakeObject("Launcher");
    AddComponent(launcher, "SCLauncher");
    return launcher;
}

/// Returns an object with the list of templates for people and things that the server can place here. The
/// client copies the template whose component NetworkObject has the `StaticId` that the server sends.
JsonData ServerTemplates() {
    JsonData templates = MakeObject("Templates");
    AddComponent(templates, "Telvo.VR.Vask.NetworkSetting")["ObjectPrefabs"].Add(
        AssetReference("mobile/Npc/TownGuide.prefab"));
    return templates;
}

JsonData Sun() {
    // The evening sun is 11 degrees above the horizon.
    JsonData sun = MakeObject("Sun", /*position=*/{}, /*euler=*/{11, 22, 0});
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
    sky["glow"] = ToJson(Colour{1.0f, 0.52f, 0.27f, 1});  // around the sun
    sky["clouds"] = ToJson(Colour{0.95f, 0.72f, 0.58f, 1});
    sky["cloudiness"] = 0.55f;
    sky["light"] = 1.45f;     // how strongly the sky lights the scene
    sky["exposure"] = 1.08f;  // brightness of the whole frame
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
    // Colliders can't be rotated, only objects. So the object gets the position and the rotation, and its
    // collider is in its middle.
    JsonData slope = MakeObject("Slope", collider.middle, collider.euler);
    slope["layer"] = "Ground";
    collider.middle = {};
    AddCollider(slope, collider);
    return slope;
}

/// The scene objects of one prop. Each has the colliders of one kind.
struct ColliderObjects {
    /// Has the model, and the colliders that stop people and the camera.
    JsonData model;
    /// Has the colliders that only the camera hits.
    JsonData cameraOnly;
    /// Has the colliders that the camera ignores.
    JsonData cameraIgnored;
    /// Has the level floors.
    JsonData floor;
};

/// Adds a collider to the object for its kind. Boxes onto which people can jump are also floors, so that
/// people can stand on them.
void AddPropCollider(ColliderObjects& objects, PropCollider collider, const Placement& placement) {
    const bool isSlope = collider.euler.SquaredLength() > 0;
    if (isSlope) {
        objects.model["children"].Add(Slope(collider));
        return;
    }

    // People can jump this high, in metres. But they can't jump onto a prop with a guard height: an invisible
    // wall is above it.
    constexpr float JumpHeight = 2.4f;
    // Heights of the collider's lower and upper end above the prop's origin.
    const float foot = collider.middle.y - collider.size.y / 2, top = foot + collider.size.y;
    const bool canJumpOnto = collider.shape == PropCollider::Shape::Box && top < JumpHeight &&
                             placement.guardHeight == 0 && !collider.isOnlyForCamera;
    if (collider.isFloor || canJumpOnto) AddCollider(objects.floor, collider);
    if (collider.isFloor) return;

    const bool doesCameraIgnore =
        collider.isIgnoredByCamera || placement.position.y + top <= PropCollider::CameraIgnoresUpTo;
    if (collider.isOnlyForCamera)
        AddCollider(objects.cameraOnly, collider);
    else if (doesCameraIgnore)
        AddCollider(objects.cameraIgnored, collider);
    else
        AddCollider(objects.model, collider);

    // Add the invisible wall that keeps people from jumping over the prop. It begins on top of the collider.
    const bool needsGuard = top < placement.guardHeight;
    if (needsGuard) {
        collider.middle.y = (top + placement.guardHeight) / 2;
        collider.size.y = placement.guardHeight - top;
        AddCollider(objects.cameraIgnored, collider);
    }
}

/// Returns whether AddPropCollider() has added a collider to the object.
bool HasColliders(const JsonData& object) { return object.GetValue("components") != nullptr; }

/// Returns a placed prop as a hierarchy of scene objects.
///
/// Each kind of collider needs another layer or tag, and thus an object of its own. The object with the model
/// is the innermost: when the camera hits a collider, it fades that object and all its children. So the model
/// fades, whichever collider the camera has hit.
JsonData PropObject(const Prop& prop, const Placement& placement) {
    ColliderObjects objects{ModelObject(prop.name), MakeObject(prop.name), MakeObject(prop.name),
                            MakeObject(prop.name)};
    objects.model["tag"] = "Transparent";  // fades like objects on `FadingLayer`
    objects.cameraOnly["layer"] = FadingLayer;
    objects.cameraIgnored["tag"] = "NoCheckCameraCollision";
    objects.floor["layer"] = "Ground";

    for (const PropCollider& collider : prop.colliders) AddPropCollider(objects, collider, placement);
    for (const LampLight& lamp : prop.lamps) objects.model["children"].Add(LampObject(lamp));
    // People are stopped by colliders on this layer.
    for (JsonData* wall : {&objects.model, &objects.cameraIgnored}) {
        if (HasColliders(*wall)) (*wall)["layer"] = "Wall";
    }

    // Nest the objects, from the model outwards. Leave out those without colliders.
    JsonData outermost = std::move(objects.model);
    for (JsonData* parent : {&objects.cameraOnly, &objects.cameraIgnored, &objects.floor}) {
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

/// Returns the paving: its colliders, and the models of its tiles.
JsonData GroundObject(const Square& square) {
    JsonData ground = MakeObject("Ground");
    ground["layer"] = "Ground";
    for (const PropCollider& floor : square.floors) AddCollider(ground, floor);
    for (const std::string& tile : square.ground) ground["children"].Add(ModelObject(tile));
    return ground;
}

/// Returns an object for each streamed prop. Its component PrefabHandler loads the model while the user is
/// near.
JsonData StreamedObjects(const Square& square) {
    JsonData group = MakeObject("Pieces");
    for (const StreamedProp& streamedProp : square.streamedProps) {
        const Placement& placement = streamedProp.placement;
        JsonData object = MakeObject(placement.prop, placement.position, {0, placement.turn, 0});
        JsonData& handler = AddComponent(object, "Telvo.VR.Vask.PrefabHandler");
        handler["loadLevel"] = streamedProp.level;  // lower levels are loaded first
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
    const PlaceAndTurn* const seats[] = {&square.chairs[3],       &square.chairs[4],        // at a table
                                         &square.cinemaChairs[1], &square.cinemaChairs[2],  // in the cinema
                                         &square.benches[12],     &square.benches[13]};     // in the pavilion
    // Each number gives a different look. Start above the numbers of the server's residents, so that no two
    // people look the same.
    uint64_t number = 2000;
    for (const PlaceAndTurn* seat : seats) {
        const bool isWoman = number % 2 == 0;
        JsonData object = MakeObject("Local", seat->position, {0, seat->turn, 0});
        object["components"].Add(FigureComponent(looks.MakePerson(number, isWoman), /*clip=*/"sit_down_2"));
        ++number;
        group["children"].Add(std::move(object));
    }
    return group;
}

/// Returns the object that shows live video on the big screen. It is invisible while there is no video.
JsonData BigScreen() {
    JsonData screen = MakeObject("Show", BigScreenPlace + Vector3{0, BigScreenMiddle, 0});
    screen["layer"] = FadingLayer;
    // The camera's rays lead to the player's knees, below the screen. So extend the collider down to the
    // ground, or the screen wouldn't fade. The collider's size is relative to `scale`.
    AddCollider(screen, {.size = {1, 2.2f, 0.1f}});
    screen["scale"] = ToJson(Vector3{BigScreenWidth, BigScreenHeight, 1});
    AddComponent(screen, "Hotfix.ShowScreen");
    return screen;
}

/// Returns the texts and pictures on the boards. They come from templates, which also react to taps.
JsonData BoardTexts(const Square& square) {
    JsonData group = MakeObject("Boards");
    for (const auto& [name, place] : {std::pair{"ShopSign", SignPlace},
                                      {"NewsBoard", NewsPlace},
                                      {"TheatrePoster", TheatrePosterPlace},
                                      {"PosterBoard", PosterBoardPlace}}) {
        JsonData texts = MakeObject(name), parent = MakeObject("Letters", place.position, {0, place.turn, 0});
        texts["template"] = AssetReference(std::string("Plaza/") + name + ".prefab");

        // The texts fade together with their board if the camera's rays hit both. So add a collider like the
        // board's own, which reaches down to the ground. Put it on a parent of the texts: on the texts
        // themselves, it would react to taps below the board.
        const PropCollider& boardCollider = square.props.at(name).colliders.front();
        parent["layer"] = FadingLayer;
        JsonData& box = AddComponent(parent, "engine.BoxCollider");
        box["isTrigger"] = true;
        box["center"] = ToJson(boardCollider.middle);
        // After the ray has hit the board, it starts again right behind that point. Make this collider
        // thinner, so that the ray doesn't start inside it: rays miss colliders in which they start.
        box["size"] =
            ToJson(Vector3{boardCollider.size.x, boardCollider.size.y, boardCollider.size.z - 0.04f});

        parent["children"].Add(std::move(texts));
        group["children"].Add(std::move(parent));
    }
    return group;
}

/// Returns the sounds that users hear on the town square, each at its place.
JsonData Sounds() {
    JsonData group = MakeObject("Sounds");
    // Each row: name, position, distance with full volume, radius of the source, volume, whether it's music.
    for (const PlacedSound& sound : {PlacedSound{"Fountain", {0, 1, FountainZ}, 5, 1.5f, 0.45f},
                                     {"Market", {0, 1.4f, -8.3f}, 5, 4, 0.6f},
                                     {"Cafe", {-21.2f, 1, -12.6f}, 4, 2, 0.8f},
                                     {"Birds", {14.5f, 5, -5}, 6, 1, 0.7f},
                                     {"Lake", {0, -1, SouthFront - 7}, 8, 5, 0.7f},
                                     // The stage's music. It gets quiet towards the big screen, which has
                                     // its own music.
                                     {"Evening", {0, 2.5f, 14.4f}, 8, 2, 0.6f, true}})
        group["children"].Add(SoundObject(sound));
    return group;
}

/// Returns a camera that shows the scene while there is no player with a camera.
JsonData CameraObject() {
    JsonData view = MakeObject("View", {1.6f, 1.85f, -14.8f}, {-3, -5, 0});
    view["tag"] = "MainCamera";
    JsonData& camera = AddComponent(view, "engine.Camera");
    camera["depth"] = -10;  // the player's camera draws later, over this camera's frame
    camera["fieldOfView"] = 52;
    return view;
}

/// Returns the scene "Plaza".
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
/// residents.
JsonData Places(const Square& square) {
    constexpr bool Man = false, Woman = true;
    // The residents who stand and talk.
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
    // Each path is a list: the indices of its two places and, if there is little room beside it, the room on
    // its left and on its right in metres.
    for (const PathNetwork::Path& path : square.pathNetwork.paths) {
        JsonData entry = JsonData::Array();
        entry.Add(path.from);
        entry.Add(path.to);
        const bool isNarrow = std::min(path.left, path.right) < PathNetwork::Room;
        if (isNarrow) {
            entry.Add(path.left);
            entry.Add(path.right);
        }
        places["paths"].Add(std::move(entry));
    }
    return places;
}

}  // namespace

/// Writes the town square: its models, the scene, the places where the server puts people, and the teleport
/// targets. `looks` composes the people who always sit there.
void WriteSquare(const std::string& assets, const std::string& scenes, outside::looks::LookGenerator& looks) {
    const Square square;
    for (const auto& [name, prop] : square.props)
        GltfFile::SaveMesh(prop.VisibleParts(), name, assets + "/" + ModelKey(name));
    engine::files::Write(scenes + "/Plaza.json", Scene(square, looks).Write());
    engine::files::Write(scenes + "/Plaza.places.json", Places(square).Write());
    WriteTeleportTargets(square, assets);
}

}  // namespace content
