#include "content/generators/theatre/TheatreFiles.h"

#include <algorithm>
#include <cmath>

#include "content/generators/SceneObjects.h"
#include "content/generators/gltf/GltfFile.h"
#include "content/generators/theatre/BakedLight.h"
#include "content/generators/theatre/Scenery.h"
#include "content/generators/theatre/Spectators.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"

namespace content {

using engine::JsonData;

namespace {

constexpr auto SeatFile = "Theatre/seats.txt";
/// Id by which the world server refers to the theatre's audience: see AudienceController().
constexpr int VenueStaticId = 201;
constexpr PlaceAndTurn ExitGate{{-21.4f, 1.1f, -1.2f}, -44}, OtherGate{{21.4f, 1.1f, -1.2f}, 44},
    GongPlace{{7.6f, StageHeight, -5.6f}, -24};

std::string ModelKey(const std::string& prop) { return "Models/Theatre/" + prop + ".glb"; }

JsonData ModelObject(const char* name, const std::string& prop, const PlaceAndTurn& place = {}) {
    JsonData object = MakeObject(name, place.position, {0, place.turn, 0});
    object["template"] = AssetReference(ModelKey(prop));
    return object;
}

// ---- Models and lights

/// Returns the theatre's light, with all lamps that are baked into the colours of the models.
BakedLight Lights(const Prop& lanterns) {
    BakedLight bakedLight;
    for (const LampLight& lamp : lanterns.lamps) bakedLight.Add(lamp);
    const Colour warmLight{1.0f, 0.76f, 0.48f, 1}, roseLight{1.0f, 0.52f, 0.40f, 1};
    // Lamps on the stage: strong ones at its front, and weaker ones in its middle.
    for (const float x : {-7.0f, 0.0f, 7.0f}) {
        bakedLight.Add({.position = {x, 9.5f - std::fabs(x) * 0.2f, -6},
                        .colour = warmLight,
                        .intensity = 16,
                        .range = 26});
        bakedLight.Add({.position = {x, 5, 1.5f}, .colour = roseLight, .intensity = 5, .range = 14});
        // The light that falls from the stage onto the ground in front of it.
        bakedLight.Add(
            {.position = {x * 1.3f, 2.2f, -12.8f}, .colour = warmLight, .intensity = 5, .range = 13});
    }
    for (const PlaceAndTurn& gate : {ExitGate, OtherGate}) {
        const Vector3 beforeGate =
            gate.position + Quaternion::Euler({0, gate.turn, 0}) * Vector3{0, 3.4f, -1.8f};
        bakedLight.Add({.position = beforeGate, .colour = warmLight, .intensity = 5, .range = 10});
        // Two lamps for the vines, which climb the stage on this side.
        const float side = gate.position.x > 0 ? 1 : -1;
        for (const Vector3& place : {Vector3{12.5f, 3.5f, -10}, {9.5f, 12, -10.5f}})
            bakedLight.Add(
                {.position = place * Vector3{side, 1, 1}, .colour = warmLight, .intensity = 5, .range = 11});
    }
    return bakedLight;
}

/// Writes models with the theatre's light in their colours.
class ModelWriter {
public:
    ModelWriter(std::string folder, const BakedLight& bakedLight)
        : m_folder(std::move(folder)), m_bakedLight(bakedLight) {}

    /// Writes the model of a prop that is at the origin. The model gets the colours that it would have in the
    /// theatre's light at `place`.
    void Save(const Prop& prop, const PlaceAndTurn& place = {}) {
        // Move the prop to its place for a moment, since the light depends on it.
        const auto toPlace =
            Matrix::Compose(place.position, Quaternion::Euler({0, place.turn, 0}), Vector3::One());
        Prop placed{.name = prop.name};
        placed.Add(prop, toPlace);
        Prop baked = m_bakedLight.Bake(placed);
        for (auto& [material, surface] : baked.parts) surface.Transform(toPlace.Inverse());
        Write(baked);
    }
    /// Writes a wide prop in tiles, and adds these to `group`. The client doesn't draw tiles that are out of
    /// view.
    void SaveTiles(const Prop& prop, float size, JsonData& group) {
        for (const Prop& tile : m_bakedLight.Bake(prop).SplitIntoTiles(size)) {
            Write(tile);
            group["children"].Add(ModelObject(tile.name.c_str(), tile.name));
        }
    }

private:
    void Write(const Prop& prop) {
        GltfFile::SaveMesh(prop.parts, prop.name, m_folder + "/" + ModelKey(prop.name));
    }

    std::string m_folder;
    const BakedLight& m_bakedLight;
};

/// Returns the sun, which is low above the lake. It only lights people: the models already contain their
/// light; see BakedLight.
JsonData Sun() {
    JsonData sun = MakeObject("Sun", {}, {5, 154, 0});
    JsonData& light = AddComponent(sun, "engine.Light");
    light["kind"] = "Directional";
    light["colour"] = ToJson(Colour{1.0f, 0.56f, 0.36f, 1});
    light["intensity"] = 0.5f;
    light["shadows"] = false;
    return sun;
}

JsonData EveningSky() {
    JsonData object = MakeObject("Sky");
    JsonData& sky = AddComponent(object, "engine.Sky");
    sky["zenith"] = ToJson(Colour{0.10f, 0.19f, 0.37f, 1});
    sky["horizon"] = ToJson(Colour{0.56f, 0.49f, 0.56f, 1});
    sky["ground"] = ToJson(Colour{0.20f, 0.18f, 0.26f, 1});
    sky["glow"] = ToJson(Colour{1.0f, 0.50f, 0.24f, 1});
    sky["clouds"] = ToJson(Colour{0.92f, 0.58f, 0.50f, 1});
    sky["cloudiness"] = 0.5f;
    sky["light"] = 1.35f;  // how strongly the sky lights people
    return object;
}

/// Returns the scene's camera. RenderQuads turns the spectators towards it. While there is no player, the
/// camera also shows the scene.
JsonData CameraObject(const PlaceAndTurn& seat) {
    constexpr float EyeHeight = 1.2f;
    JsonData view = MakeObject("Camera", seat.position + Vector3{0, EyeHeight, 0}, {-7, seat.turn, 0});
    view["tag"] = "MainCamera";
    JsonData& camera = AddComponent(view, "engine.Camera");
    camera["depth"] = -10;  // the player's camera draws later, over this camera's frame
    camera["fieldOfView"] = 60;
    return view;
}

/// Returns the lights of the show: their beams, and a lamp.
JsonData StageLights() {
    JsonData lights = ModelObject("ShowLights", "ShowBeams");
    lights["active"] = false;  // until the show begins
    lights["children"].Add(LampObject(
        {.position = {0, 7.5f, -7}, .colour = {1.0f, 0.84f, 0.66f, 1}, .intensity = 22, .range = 16}));
    return lights;
}

/// Adds a sound that scripts can play. It follows the volume that the user has set.
void AddSound(JsonData& object, const std::string& clip, bool isSpatial) {
    JsonData& source = AddComponent(object, "engine.AudioSource");
    source["clip"] = AssetReference(clip);
    source["spatial"] = isSpatial;
    source["nearDistance"] = 15;
    source["farDistance"] = 200;
    // The component below refers to its own object by this id.
    object["id"] = object["name"];
    JsonData& sound = AddComponent(object, "Telvo.VR.Vask.Global.AudioDefinition");
    constexpr int SoundEffect = 1;
    sound["soundType"] = SoundEffect;
    sound["originGo"] = ObjectReference(object["name"].AsText());
}

/// Attaches one of the theatre's scripts to an object. Their classes are in session/theatre/.
void AddScript(JsonData& object, const std::string& name) {
    AddComponent(object, "Telvo.VR.Vask.DeveloperTool.XRBehaviourOrbix")["scriptClassName"] =
        "Hotfix.Custom." + name;
}

/// Returns the screen that plays films. It is in front of the playbill, and active only during a film.
JsonData Screen() {
    JsonData screen = MakeObject("Screen", ScreenMiddle);
    screen["active"] = false;
    screen["scale"] = ToJson(ScreenSize);
    // The film is heard everywhere, from the direction of the screen.
    JsonData& sound = AddComponent(screen, "engine.AudioSource");
    sound["nearDistance"] = 25;
    sound["farDistance"] = 200;
    // The ReelcastPlayer chooses the film that the MovieTexture shows.
    for (const char* type : {"MovieTexture", "ReelcastPlayer"})
        AddComponent(screen, std::string("Telvo.VR.Vask.Conference.") + type);
    return screen;
}

JsonData ApplauseObject() {
    JsonData applause = MakeObject("Applause");
    AddSound(applause, "Sounds/Theatre/Applause.wav", /*isSpatial=*/false);
    return applause;
}

/// Returns the gong, on which users tap to start the show. Its collider only detects taps: it stops nobody.
JsonData GongObject(const Prop& gong) {
    JsonData object = ModelObject("Gong", gong.name, GongPlace);
    AddSound(object, "Sounds/Theatre/Gong.wav", /*isSpatial=*/true);
    object["layer"] = "RaycastTransparent";  // fades while it hides the user's avatar
    JsonData& box = AddComponent(object, "engine.BoxCollider");
    box["isTrigger"] = true;
    box["center"] = ToJson(gong.colliders.front().middle);
    box["size"] = ToJson(gong.colliders.front().size);
    AddScript(object, "Shine");  // makes the gong glow while the user points at it
    return object;
}

/// Returns the text on the board of a gate, 2 cm in front of the board.
JsonData ExitSign(const char* name, const PlaceAndTurn& gate) {
    const auto toGate = Matrix::Compose(gate.position, Quaternion::Euler({0, gate.turn, 0}), Vector3::One());
    const Vector3 position = toGate.TransformPoint({0, BoardMiddle, -0.07f});
    JsonData sign = MakeObject(name, position, {0, gate.turn, 0});
    sign["template"] = AssetReference("Theatre/ExitSign.prefab");
    return sign;
}

// ---- Colliders

/// Returns a ring of boxes around the stage, with a box every `stepDegrees` degrees. Directions are angles in
/// degrees; 0 is the middle of the audience. `edges` returns the inner and the outer edge of the box in a
/// direction, each as (radius, height). If `wallHeight` is 0, people walk on the boxes. Otherwise, the boxes
/// rise `wallHeight` metres above the edges and stop people.
JsonData ColliderRing(const char* name, const char* layer, float firstDirection, float lastDirection,
                      float stepDegrees,
                      const std::function<std::pair<Vector2, Vector2>(float direction)>& edges,
                      float wallHeight) {
    constexpr float FloorThickness = 1;
    JsonData ring = MakeObject(name);
    for (float direction = firstDirection + stepDegrees / 2; direction < lastDirection;
         direction += stepDegrees) {
        const auto [inner, outer] = edges(direction);
        const Vector3 innerPoint = SeatingPlan::FromPolar(inner.x, SeatingPlan::AudienceDirection + direction,
                                                          inner.y),
                      outerPoint = SeatingPlan::FromPolar(outer.x, SeatingPlan::AudienceDirection + direction,
                                                          outer.y);
        const float slopeDegrees =
            std::atan2(outer.y - inner.y, outer.x - inner.x) / engine::DegreesToRadians;
        JsonData piece = MakeObject("Piece", (innerPoint + outerPoint) / 2,
                                    {-slopeDegrees, 90 - SeatingPlan::AudienceDirection - direction, 0});
        piece["layer"] = layer;
        // Neighbouring boxes overlap a little, so that there are no gaps between them.
        const float width = 2 * outer.x * std::tan(stepDegrees / 2 * engine::DegreesToRadians) + 0.2f;
        AddCollider(piece, {.middle = {0, (wallHeight - FloorThickness) / 2, 0},
                            .size = {width, FloorThickness + wallHeight, Distance(innerPoint, outerPoint)}});
        ring["children"].Add(std::move(piece));
    }
    return ring;
}

/// Returns the floors on which people walk, and the walls that stop them.
JsonData Colliders() {
    JsonData colliders = MakeObject("Colliders");
    JsonData& parts = colliders["children"];
    const auto addFloor = [&](Vector3 low, Vector3 high) {
        JsonData box = MakeObject("Floor");
        box["layer"] = "Ground";
        AddCollider(box, {.middle = (low + high) / 2, .size = high - low});
        parts.Add(std::move(box));
    };
    // The level ground around the stage.
    addFloor({-33, -1, -14}, {33, 0, QuayRadius});
    // The round platform: two boxes whose corners are on its edge. The angles are in radians.
    for (const float corner : {0.46f, 0.92f}) {
        const float x = StageRadius * std::cos(corner), z = StageRadius * std::sin(corner);
        addFloor({-x, 0, -z}, {x, StageHeight, z});
    }

    // The rising ground of the parterre, and the level walk behind it.
    parts.Add(ColliderRing(
        "Parterre", "Ground", /*firstDirection=*/-105, /*lastDirection=*/105, /*stepDegrees=*/10,
        [&](float direction) {
            return std::pair{
                Vector2{SeatingPlan::SlopeFrom, 0},
                Vector2{SeatingPlan::SlopeTo, SeatingPlan::GroundAt(SeatingPlan::SlopeTo, direction)}};
        },
        /*wallHeight=*/0));
    parts.Add(ColliderRing(
        "Walk", "Ground", /*firstDirection=*/-125, /*lastDirection=*/125, /*stepDegrees=*/10,
        [&](float direction) {
            const float height = SeatingPlan::GroundAt(SeatingPlan::SlopeTo, direction);
            return std::pair{Vector2{SeatingPlan::SlopeTo, height}, Vector2{34, height}};
        },
        /*wallHeight=*/0));

    // These walls keep people from jumping into the stands or into the lake.
    constexpr float TooHighToJump = 9;
    parts.Add(ColliderRing(
        "Stands", "Wall", /*firstDirection=*/-130, /*lastDirection=*/130, /*stepDegrees=*/10,
        [](float) {
            return std::pair{Vector2{32.7f, 0}, Vector2{33.7f, 0}};
        },
        TooHighToJump));
    parts.Add(ColliderRing(
        "Quay", "Wall", /*firstDirection=*/122, /*lastDirection=*/238, /*stepDegrees=*/8,
        [](float) {
            return std::pair{Vector2{QuayRadius - 0.4f, 0}, Vector2{QuayRadius + 0.6f, 0}};
        },
        TooHighToJump));
    return colliders;
}

// ---- The audience

/// Returns the object through which the world server controls the audience. The object survives a change of
/// scene. So it must be at the root of the scene: a parent would survive with it.
JsonData AudienceController() {
    JsonData audience = MakeObject("Audience");
    AddComponent(audience, "Telvo.VR.Vask.NetworkObject")["StaticId"] = VenueStaticId;
    AddComponent(audience, "RenderParticlesManager");
    AddComponent(audience, "RenderParticlesManagerHandler");
    return audience;
}

/// Adds the renderer of a group of distant people.
void AddCrowdRenderer(JsonData& crowd) {
    JsonData& renderer = AddComponent(crowd, "engine.MeshRenderer");
    renderer["sharedMaterials"].Add(AssetReference("Materials/Crowd.mat"));
    renderer["castShadows"] = false;
}

/// Returns the people on the high stands. There are two objects for each block: one draws the people, and
/// takes its position, rotation and scale from the other.
JsonData HighStandsCrowd(const SeatingPlan& plan) {
    constexpr float PersonHeight = 1.75f;
    JsonData group = MakeObject("HighStands");
    for (size_t i = 0; i < plan.blocks.size(); ++i) {
        const SeatingPlan::Block& block = plan.blocks[i];
        const std::string name = "Block" + std::to_string(i);
        JsonData place = MakeObject(name, block.position, {0, block.turn, 0});
        place["id"] = name;
        place["scale"] = ToJson(block.scale);
        group["children"].Add(std::move(place));

        JsonData crowd = MakeObject("People" + std::to_string(i));
        AddCrowdRenderer(crowd);
        JsonData& people = AddComponent(crowd, "RenderParticles");
        people["num"] = SeatingPlan::PeopleInBlock;
        people["groupid"] = i;
        people["controlObj"] = ObjectReference(name);
        people["seatMinimalScaleFactor"] = 1;  // people don't shrink while they sway

        // RenderParticles draws each person on a triangle. Half the triangle's width, and how far its upper
        // edge leans towards the stage, are given here as parts of its height.
        constexpr float RelativeHalfWidth = 0.47f / 1.92f, RelativeLean = 0.12f;
        // RenderParticles enlarges people on their seats by this factor, and the block's scale changes their
        // size, too. Divide by both, so that people are `PersonHeight` metres tall.
        constexpr float Enlargement = 1.5f;
        people["seatSizeHeight"] = PersonHeight / Enlargement / block.scale.y;
        people["seatSizeHalfWidth"] = PersonHeight * RelativeHalfWidth / Enlargement / block.scale.z;
        people["seatSizeForward"] = PersonHeight * RelativeLean / Enlargement / block.scale.x;
        group["children"].Add(std::move(crowd));
    }
    return group;
}

/// Returns the people on the ring stands, in groups by sprite sheet and by the direction in which users see
/// them: upwards or level. Nobody sits below the users. People on the same level are nearer, so their groups
/// come last and are drawn over the others.
JsonData RingStandsCrowd() {
    JsonData group = MakeObject("RingStands");
    for (const char* orientation : {"LookUp", "Horizontal"}) {
        for (const char* sheet : {"male5", "female51", "female52"}) {
            JsonData crowd = MakeObject(std::string(sheet) + orientation);
            AddCrowdRenderer(crowd);
            JsonData& quads = AddComponent(crowd, "RenderQuads");
            quads["texture2DOption"] = sheet;
            quads["orientation"] = orientation;
            quads["height"] = 3.6;  // RenderQuadsManager draws people at half this size
            group["children"].Add(std::move(crowd));
        }
    }
    // In the theatre, the space bar lets users jump. It mustn't also feed test data to the crowd.
    AddComponent(group, "RenderQuadsManager")["takesTestKey"] = false;
    return group;
}

/// Returns the object that draws the people and the chairs in the parterre, and the people on the near
/// stands.
JsonData ParterreSeats() {
    JsonData object = MakeObject("Seats");
    JsonData& pool = AddComponent(object, "SeatsPool");
    pool["seats"] = AssetReference(SeatFile);
    pool["chairPrefab"] = AssetReference(ModelKey("Chair"));
    // SeatsPool expects figures whose origin is a metre above the floor, like those of WriteSpectators().
    pool["PlayerOffset"] = ToJson(Vector3{0, 1, 0});
    pool["boxMaterial"] = AssetReference("Materials/SeatId.mat");  // for finding out which seats are visible
    for (int i = 1; i <= SpectatorCount; ++i)
        pool["animPrefabs"].Add(AssetReference("mobile/Crowd/Spectator_" + std::to_string(i) + ".prefab"));
    return object;
}

/// Returns the list of seats for SeatsPool, one per line: the position, and a rotation that faces away from
/// the stage. SeatsPool turns the people on the seats by 180 degrees, so they face the stage.
std::string SeatLines(const SeatingPlan& plan) {
    std::string lines;
    for (const auto* seats : {&plan.chairs, &plan.steps}) {
        for (const PlaceAndTurn& seat : *seats) {
            const Quaternion rotation = Quaternion::Euler({0, seat.turn + 180, 0});
            for (const float number : {seat.position.x, seat.position.y, seat.position.z, rotation.x,
                                       rotation.y, rotation.z, rotation.w})
                lines += engine::ToText(std::round(number * 10000) / 10000) + ",";
            // A line break replaces the last comma.
            lines.back() = '\n';
        }
    }
    return lines;
}

/// Returns the content of "Theatre.places.json": the seats for users, the best ones first. Seat numbers begin
/// with 1.
JsonData Places(const SeatingPlan& plan) {
    JsonData places;
    places["scene"] = "Theatre";
    // When all seats are taken, users stand here, in front of the first row.
    places["starts"].Add(ToJson(PlaceAndTurn{{-3, 0, -12.5f}, 0}));

    // Number of seats in the file: first those in `plan.userChairs`, then those closest to the best seat.
    constexpr size_t SeatCount = 400;
    std::vector<size_t> chairs(plan.chairs.size());
    for (size_t i = 0; i < chairs.size(); ++i) chairs[i] = i;
    const auto distanceFromBest = [&](size_t chair) {
        return Distance(plan.chairs[chair].position, plan.chairs[plan.userChairs.front()].position);
    };
    std::ranges::stable_sort(chairs, {}, distanceFromBest);
    std::vector<size_t> order = plan.userChairs;
    for (const size_t chair : chairs) {
        const bool isListed = std::ranges::find(plan.userChairs, chair) != plan.userChairs.end();
        if (!isListed && order.size() < SeatCount) order.push_back(chair);
    }
    for (const size_t chair : order) {
        JsonData seat = ToJson(plan.chairs[chair]);
        seat["number"] = chair + 1;
        places["seats"].Add(std::move(seat));
    }
    return places;
}

}  // namespace

/// Writes the theatre's scene and models to `package`, and the files that the client ships to `client`.
void WriteTheatre(const std::string& package, const std::string& client) {
    const SeatingPlan plan;
    const Prop lanterns = Lanterns(plan), gong = Gong();
    const BakedLight bakedLight = Lights(lanterns);
    const PlaceAndTurn& bestSeat = plan.chairs[plan.userChairs.front()];

    ModelWriter models(package + "/assets", bakedLight);
    JsonData ground = MakeObject("Ground");
    models.SaveTiles(Grounds(plan), /*size=*/64, ground);
    models.Save(StageHouse());
    models.Save(Vines());
    models.Save(LightBeams());
    models.Save(lanterns);
    models.Save(Shore());
    models.Save(gong, GongPlace);
    models.Save(Gate(), ExitGate);
    // All chairs share one model, so they can't be lit differently. Light the model as if it stood in the
    // middle of the audience and faced the stage.
    constexpr float TowardsStage = 180;
    ModelWriter(client + "/assets", bakedLight).Save(Chair(), {bestSeat.position, TowardsStage});

    // This script controls the show.
    JsonData script = MakeObject("House");
    AddScript(script, "House");
    // The models already contain their light, so this lamp only lights people.
    const LampLight parterreLamp{
        .position = {0, 11, -19}, .colour = {1.0f, 0.74f, 0.48f, 1}, .intensity = 22, .range = 34};

    JsonData scene;
    scene["name"] = "Theatre";
    for (JsonData part :
         {Sun(), EveningSky(), CameraObject(bestSeat), std::move(ground),
          ModelObject("StageHouse", "StageHouse"),
          // When users take their seats, the client turns them towards this object.
          MakeObject("Stage", {0, StageHeight, 0}), Screen(), ApplauseObject(), ModelObject("Vines", "Vines"),
          StageLights(), GongObject(gong), ModelObject("Lanterns", "Lanterns"), LampObject(parterreLamp),
          ModelObject("Shore", "Shore"), SoundObject({"Lake", {0, 0, QuayRadius + 9}, 20, 15, 0.5f}),
          ModelObject("ExitGate", "Gate", ExitGate), ModelObject("OtherGate", "Gate", OtherGate),
          ExitSign("ExitSign", ExitGate), ExitSign("OtherExitSign", OtherGate), Colliders(),
          AudienceController(), HighStandsCrowd(plan), RingStandsCrowd(), ParterreSeats(),
          std::move(script)}) {
        scene["children"].Add(std::move(part));
    }
    engine::files::Write(package + "/scenes/Theatre.json", scene.Write());
    engine::files::Write(package + "/assets/" + SeatFile, SeatLines(plan));
    engine::files::Write(client + "/scenes/Theatre.places.json", Places(plan).Write());
    // The seats of the ring stands, for RenderQuadsManager.
    engine::files::Write(client + "/resources/params/seatlist.txt", plan.ring.toJson());
}

}  // namespace content
