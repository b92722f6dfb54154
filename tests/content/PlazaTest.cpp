#include <algorithm>
#include <array>
#include <cmath>
#include <map>

#include "client/player/rig/Assembly.h"
#include "client/player/teleport/Assembly.h"
#include "client/player/teleport/TeleportArea.h"
#include "client/player/teleport/TeleportLaserPointer.h"
#include "client/player/teleport/TeleportReflection.h"
#include "engine/render/Camera.h"
#include "engine/render/Light.h"
#include "engine/render/Renderer.h"
#include "engine/ui/Ui.h"
#include "tests/content/PlazaFixture.h"

namespace {

using namespace engine;

TEST_F(PlazaTest, StartsAndPathsAreFreeOfObstacles) {
    // Returns whether a person can walk straight from one position to the other.
    const auto isFree = [](Vector3 from, Vector3 to, float radius = 0.3f) {
        const Vector3 way = to - from;
        RayHit hit;
        // Check the way at the height of the knees and of the chest.
        return std::ranges::none_of(std::initializer_list<float>{0.4f, 1.1f}, [&](float height) {
            return physics::SphereCast({from + Vector3{0, height, 0}, way.Normalised()}, radius, hit,
                                       way.Length(), Layer("Wall"));
        });
    };

    // Players can stand where they arrive, and walk away from there.
    ASSERT_GE(places.At("starts").Count(), 8u);
    for (const JsonData& start : places.At("starts").Elements()) {
        const auto place = FromJson<Vector3>(start.At("position"));
        EXPECT_NEAR(GroundBelow(place), place.y, 0.02f);
        EXPECT_TRUE(isFree(place, place + Vector3{0.5f, 0, 0.5f}));
    }

    // A path connects two of the `stops`. Follow the paths from the first stop, once for each stop, so that
    // all stops are marked that can be reached. Check each path in the first round.
    std::vector<Vector3> stops;
    for (const JsonData& place : places.At("places").Elements()) stops.push_back(FromJson<Vector3>(place));
    std::vector<bool> reached(stops.size());
    // Where residents leave each stop's paths to cut the corner.
    std::vector<std::vector<Vector3>> cuts(stops.size());
    reached[0] = true;
    for (size_t round = 0; round < stops.size(); ++round) {
        for (const JsonData& path : places.At("paths").Elements()) {
            const size_t a = path.At(size_t{0}).AsUnsigned(), b = path.At(size_t{1}).AsUnsigned();
            if (reached.at(a) || reached.at(b)) reached[a] = reached[b] = true;
            if (round > 0) continue;
            EXPECT_TRUE(isFree(stops[a], stops[b])) << a << " to " << b;
            // When residents (characters that the server controls) meet, they step aside by 0.8 metres. For a
            // narrow path, `path` says how far they can go to the left and to the right.
            const Vector3 way = (stops[b] - stops[a]).Normalised(), right{way.z, 0, -way.x};
            cuts[a].push_back(stops[a] + way * 0.85f);
            cuts[b].push_back(stops[b] - way * 0.85f);
            const bool isNarrow = path.Count() > 2;
            const float rooms[] = {isNarrow ? -path.At(size_t{2}).ToFloat() : -0.8f,
                                   isNarrow ? path.At(size_t{3}).ToFloat() : 0.8f};
            for (int i = 0; i <= 48; ++i) {
                const Vector3 position = Lerp(stops[a], stops[b], i / 48.0f);
                for (const float room : rooms)
                    EXPECT_TRUE(room == 0 || isFree(position, position + right * room)) << a << " to " << b;
            }
            for (int i = 0; i <= 8; ++i) {
                const Vector3 position = Lerp(stops[a], stops[b], i / 8.0f);
                EXPECT_NEAR(GroundBelow(position), position.y, 0.25f) << a << " to " << b;
            }
        }
    }
    EXPECT_THAT(reached, testing::Each(true));

    // Residents who walk on to another path cut the corner, so there must be nothing in the way there.
    for (const std::vector<Vector3>& around : cuts) {
        for (const Vector3 from : around) {
            for (const Vector3 to : around) EXPECT_TRUE(isFree(from, to, 0.25f)) << from.x << ", " << from.z;
        }
    }
}

TEST_F(PlazaTest, FourPlayersWhoArriveInTurnAreWithinEarshot) {
    constexpr float Earshot = 5;
    // Players get the starts in turn.
    const JsonData& starts = places.At("starts");
    const auto place = [&](size_t turn) {
        return FromJson<Vector3>(starts.At(turn % starts.Count()).At("position"));
    };
    for (size_t turn = 0; turn < starts.Count(); ++turn) {
        for (const size_t later : {1, 2, 3})
            EXPECT_LT(Distance(place(turn), place(turn + later)), Earshot) << turn << " " << later;
    }
}

TEST_F(PlazaTest, StandingPeopleKeepPathsFree) {
    const SceneObject* locals = app.GetScenes().Find("Locals");
    std::vector<Vector3> people;
    for (size_t i = 0; i < locals->ChildCount(); ++i)
        people.push_back(locals->Child(i).Transform().Position());
    for (const JsonData& one : places.At("standing").Elements())
        people.push_back(FromJson<Vector3>(one.At("position")));
    ASSERT_GE(people.size(), 14u);
    const auto stop = [&](const JsonData& path, size_t end) {
        return FromJson<Vector3>(places.At("places").At(path.At(end).AsUnsigned()));
    };

    // Each of them must be more than 0.7 metres away from each path.
    for (const Vector3 here : people) {
        for (const JsonData& path : places.At("paths").Elements()) {
            const Vector3 from = stop(path, 0), way = stop(path, 1) - from;
            const float along = Clamp01(Dot(here - from, way) / way.SquaredLength());
            EXPECT_GT(Distance(here, from + way * along), 0.7f) << here.x << " " << here.z;
        }
    }
}

/// Finds all places that players can reach. Follows the rules for walking and jumping, except that a jump
/// keeps its height for five metres.
class Explorer {
public:
    /// Finds all places that can be reached from `start`, by walking and by jumping from everything that
    /// players can stand on.
    explicit Explorer(Vector3 start) {
        Land(start);
        while (!m_open.empty()) {
            const Step from = m_open.back();
            m_open.pop_back();
            for (const Vector3 way : {Vector3{Cell, 0, 0}, {-Cell, 0, 0}, {0, 0, Cell}, {0, 0, -Cell}})
                Go(from, way);
        }
    }

    std::vector<Vector3> landings;

private:
    struct Step {
        Vector3 position;
        float left;  // how far the jump still goes, in metres
    };
    static constexpr float Cell = 0.4f, Jump = 2.4f, Far = 5;
    const uint32_t Wall = 1u << layers::ByName("Wall"), Ground = 1u << layers::ByName("Ground");

    void Go(const Step& from, Vector3 way) {
        RayHit hit;
        const Ray ahead{from.position + Vector3{0, 0.5f, 0}, way / Cell};
        if (physics::SphereCast(ahead, 0.2f, hit, Cell + 0.2f, Wall)) return;
        const Vector3 to = from.position + way;
        if (!physics::Raycast({to + Vector3{0, 2, 0}, {0, -1, 0}}, hit, 20, Ground)) return;
        Land(hit.point);
        if (to.y > hit.point.y + 0.1f && from.left > Cell) Visit({to, from.left - Cell});
    }
    void Land(Vector3 position) {
        if (!Visit({position, Far})) return;
        landings.push_back(position);
        for (const float high : {Jump / 2, Jump}) Visit({position + Vector3{0, high, 0}, Far});
    }
    bool Visit(const Step& step) {
        const auto cell = [](float value, float size) { return std::lround(value / size); };
        float& left =
            m_seen[{cell(step.position.x, Cell), cell(step.position.y, 0.3f), cell(step.position.z, Cell)}];
        if (left >= step.left) return false;
        left = step.left;
        m_open.push_back(step);
        return true;
    }

    std::map<std::array<long, 3>, float> m_seen;
    std::vector<Step> m_open;
};

TEST_F(PlazaTest, PlayersCannotLeaveSquareOrGetIntoThings) {
    // Shift the start by three centimetres, so that no step ends where a player just touches a wall.
    const Explorer explorer({0.03f, 0, -16.03f});
    EXPECT_GT(explorer.landings.size(), 10'000u);
    // Returns whether the player's shins are inside the collider. They aren't if the player stands on it, or
    // just touches an edge.
    const auto isInside = [](const Collider& thing, Vector3 shins) {
        const Vector3 up{0, 1, 0};
        return std::ranges::all_of(std::initializer_list<float>{-0.02f, 0.02f}, [&](float aside) {
            const Vector3 position = shins + Vector3{aside, 0, aside};
            RayHit hit;
            return thing.Raycast({position + up * 20, -up}, hit, 20) &&
                   !thing.Raycast({position, up}, hit, 20);
        });
    };
    for (const Vector3& position : explorer.landings) {
        const bool inSquare = std::fabs(position.x) < 25 && position.z > -27 && position.z < 34;
        const bool onLake = std::fabs(position.x) < 3 && position.z > -39.6f && position.z <= -27;
        ASSERT_TRUE(inSquare || onLake) << position.x << ", " << position.y << ", " << position.z;

        const Vector3 shins = position + Vector3{0, 0.3f, 0};
        Collider* near[8];
        const size_t count = physics::OverlapBox(shins, {0.1f, 0.1f, 0.1f}, near, Layer("Wall"));
        const auto* const end = near + count;
        const auto* thing =
            std::find_if(near, near + count, [&](Collider* each) { return isInside(*each, shins); });
        ASSERT_TRUE(thing == end) << position.x << ", " << position.y << ", " << position.z
                                  << " is inside of " << (*thing)->Owner().Name();
    }
}

TEST_F(PlazaTest, EachObstacleHasVisibleModel) {
    size_t walls = 0, lamps = 0;
    for (const Collider* collider : app.GetScenes().FindAll<Collider>()) {
        SceneObject& thing = collider->Owner();
        if (thing.Layer() != layers::ByName("Wall")) continue;
        ++walls;
        EXPECT_TRUE(thing.GetComponentBelow<Renderer>()) << thing.Name();
        // When the user taps a lamp, the client looks for the light below the collider's object.
        if (thing.Name() == "StreetLamp") lamps += thing.GetComponentBelow<Light>() != nullptr;
    }
    EXPECT_GT(walls, 100u);
    EXPECT_GE(lamps, 10u);
}

TEST_F(PlazaTest, FirstViewHasAtMost150000Triangles) {
    const auto planes = Camera::Main()->FrustumPlanes();
    size_t triangles = 0;
    for (const Renderer* renderer : app.GetScenes().FindAll<Renderer>()) {
        const Bounds bounds = renderer->WorldBounds();
        // An object is in view unless its bounds are completely behind one side of the view.
        const bool seen = std::all_of(planes.begin(), planes.end(), [&](const Plane& plane) {
            const Vector3 n = plane.normal, half = bounds.extents;
            const float reach = std::fabs(n.x) * half.x + std::fabs(n.y) * half.y + std::fabs(n.z) * half.z;
            return plane.DistanceTo(bounds.centre) > -reach;
        });
        ASSERT_TRUE(renderer->Mesh()) << renderer->Owner().Name();
        for (size_t i = 0; seen && i < renderer->Mesh()->SubMeshCount(); ++i)
            triangles += renderer->Mesh()->Indices(i).size() / 3;
    }
    EXPECT_GT(triangles, 60'000u);
    EXPECT_LT(triangles, 150'000u);
}

/// The town square with its teleport targets, which headset users can choose.
class TargetsTest : public PlazaTest {
protected:
    TargetsTest() {
        ui::Start(app);
        Telvo::APPFramework::InputSDK::RegisterRigTypes();
        Telvo::APPFramework::InputSDK::RegisterTeleportTypes();
        const auto load =
            Catalog::OfSpace().Instantiate("Assets/Arts/Prefabs/Teleport/PlazaTargets.prefab", nullptr);
        load->Wait();
        app.RunUntil([&] { return load->Done(); });
        targets = load->Result();
        // Remove the part that needs a headset.
        targets->Find("MoveTeleport")->Destroy();
    }

    /// Returns whether an object that falls from this position first hits a T.
    template <typename T>
    static bool FallsOnto(Vector3 from) {
        RayHit hit;
        return physics::Raycast({from, {0, -1, 0}}, hit, 10,
                                Layer("Ignore Raycast") | Layer("Ground") | Layer("Wall")) &&
               hit.Object().GetComponentAbove<T>();
    }

    Ref<SceneObject> targets;
};

TEST_F(TargetsTest, TeleportAreaHasNoObstacles) {
    using namespace Telvo::APPFramework::InputSDK;
    // Try the whole square in steps of 0.45 metres. Its part beyond z = 22 is 0.75 metres higher. `free`
    // counts the places where users can land.
    int free = 0;
    std::array<Collider*, 1> met;
    for (float x = -30; x < 30; x += 0.45f) {
        for (float z = -40; z < 36; z += 0.45f) {
            const Vector3 position{x, z > 22 ? 0.75f : 0, z};
            if (!FallsOnto<TeleportArea>(position + Vector3{0, 1.9f, 0})) continue;
            ++free;
            EXPECT_NEAR(GroundBelow(position), position.y, 0.02f) << x << " " << z;
            EXPECT_EQ(
                physics::OverlapBox(position + Vector3{0, 1, 0}, {0.1f, 0.8f, 0.1f}, met, Layer("Wall")), 0u)
                << x << " " << z << " in " << met[0]->Owner().Name();
        }
    }
    EXPECT_GT(free, 5000);  // more than half of the square

    // The places where players arrive belong to the area, and the sights have targets of their own.
    for (const JsonData& start : places.At("starts").Elements())
        EXPECT_TRUE(FallsOnto<TeleportArea>(FromJson<Vector3>(start.At("position")) + Vector3{0, 1.9f, 0}));
    for (const char* point : {"Fountain", "Stage", "Lake"})
        EXPECT_TRUE(FallsOnto<TeleportMarkerBase>(targets->Find(point)->Transform().Position() +
                                                  Vector3{0, 1.9f, 0}));
}

TEST_F(TargetsTest, ArcTakesEachTargetThatItEndsOn) {
    using namespace Telvo::APPFramework::InputSDK;
    auto& arc = *SceneObject::Create("Arc")->AddComponent<TeleportLaserPointer>();
    const JsonData mover = JsonData::Parse(
        files::Read(SOURCE_FOLDER "/content/assets/Assets/Arts/Prefabs/Teleport/MoveTeleport.prefab"));
    arc.traceLayerMask = static_cast<uint32_t>(
        mover.At("components").At(size_t{1}).At("fields").At("traceLayerMask").AsUnsigned());

    // Aim from many places in all directions.
    int aims = 0, refused = 0;
    std::array<Collider*, 1> met;
    for (float x = -18.1f; x < 18; x += 2.3f) {
        for (float z = -24; z < 18; z += 2.3f) {
            if (!FallsOnto<TeleportArea>({x, 1.9f, z})) continue;
            for (float turn = 0; turn < 360; turn += 29) {
                for (float down = -30; down < 60; down += 7.3f) {
                    const Vector3 way = Quaternion::Euler({down, turn, 0}) * Vector3::Forward();
                    arc.SetArcData({x, 1.2f, z}, way * 10, true, false);
                    RayHit hit;
                    if (!arc.DrawArc(hit)) continue;
                    ++aims;
                    if (hit.Object().GetComponentAbove<TeleportMarkerBase>()) continue;
                    // The arc hasn't ended on a teleport target, so there must be none at this position.
                    refused += physics::OverlapBox(hit.point, {0.001f, 0.05f, 0.001f}, met,
                                                   Layer("Ignore Raycast")) > 0;
                }
            }
        }
    }
    EXPECT_GT(aims, 40'000);
    EXPECT_EQ(refused, 0);
}

TEST_F(TargetsTest, AimAtHouseWallLeadsToGroundBeforeIt) {
    using namespace Telvo::APPFramework::InputSDK;
    // `back`: how many of the walls lead to the area where users can land.
    int walls = 0, back = 0;
    for (const float side : {-1.0f, 1.0f}) {
        for (float z = -25; z < 21; z += 1) {
            RayHit hit;
            ASSERT_TRUE(physics::Raycast({{22 * side, 3.2f, z}, {side, 0, 0}}, hit, 10,
                                         Layer("Ignore Raycast") | Layer("Wall")));
            const auto wall = hit.Object().GetComponent<TeleportReflection>();
            if (!wall) continue;
            ++walls;
            back += FallsOnto<TeleportArea>(hit.point + hit.normal * wall->reflectDist);
        }
    }
    EXPECT_GT(walls, 80);
    // Pots and tables stand at the other walls.
    EXPECT_GT(back, 50);
}

}  // namespace
