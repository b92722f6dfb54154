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

TEST(PlazaPlacesTest, PathsOfResidentsConnectAllStops) {
    const PlazaPlaces places;
    std::vector<bool> isReached(places.stops.size());
    isReached[0] = true;
    // Each round reaches at least the next stops.
    for (size_t round = 0; round < places.stops.size(); ++round) {
        for (const auto& path : places.paths) {
            if (isReached.at(path.from) || isReached.at(path.to))
                isReached[path.from] = isReached[path.to] = true;
        }
    }
    EXPECT_THAT(isReached, testing::Each(true));
}

TEST(PlazaPlacesTest, FourPlayersWhoArriveInTurnAreWithinEarshot) {
    constexpr float Earshot = 5;
    const std::vector<Vector3> starts = PlazaPlaces().starts;
    for (size_t i = 0; i < starts.size(); ++i) {
        // The player after the last start gets the first one again.
        for (const size_t later : {1, 2, 3})
            EXPECT_LT(Distance(starts[i], starts[(i + later) % starts.size()]), Earshot) << i << " " << later;
    }
}

TEST_F(PlazaTest, ArrivingPlayersStandOnGroundAndCanWalkAway) {
    ASSERT_GE(places.starts.size(), 8u);
    for (const Vector3 start : places.starts) {
        EXPECT_NEAR(GroundBelow(start), start.y, 0.02f);
        EXPECT_TRUE(IsWayFree(start, start + Vector3{0.5f, 0, 0.5f}));
    }
}

TEST_F(PlazaTest, ResidentsMeetNoObstaclesOnTheirPaths) {
    // The positions around each stop where residents leave a path to cut the corner.
    std::vector<std::vector<Vector3>> cornersAtStops(places.stops.size());
    for (const auto& path : places.paths) {
        SCOPED_TRACE(testing::Message() << "path from " << path.from << " to " << path.to);
        const Vector3 from = places.stops[path.from], to = places.stops[path.to],
                      way = (to - from).Normalised(), right{way.z, 0, -way.x};
        cornersAtStops[path.from].push_back(from + way * 0.85f);
        cornersAtStops[path.to].push_back(to - way * 0.85f);

        EXPECT_TRUE(IsWayFree(from, to));
        for (int i = 0; i <= 8; ++i) {
            const Vector3 position = Lerp(from, to, i / 8.0f);
            EXPECT_NEAR(GroundBelow(position), position.y, 0.25f);
        }
        // Residents who meet step aside.
        for (int i = 0; i <= 48; ++i) {
            const Vector3 position = Lerp(from, to, i / 48.0f);
            for (const float aside : {-path.roomOnLeft, path.roomOnRight})
                EXPECT_TRUE(aside == 0 || IsWayFree(position, position + right * aside));
        }
    }

    for (const std::vector<Vector3>& corners : cornersAtStops) {
        for (const Vector3 from : corners) {
            for (const Vector3 to : corners)
                EXPECT_TRUE(IsWayFree(from, to, /*radius=*/0.25f)) << from.x << ", " << from.z;
        }
    }
}

TEST_F(PlazaTest, StandingPeopleKeepPathsFree) {
    // Some people stand in the scene itself. The server adds others.
    std::vector<Vector3> people = places.standingResidents;
    const SceneObject& locals = *app.GetScenes().Find("Locals");
    for (size_t i = 0; i < locals.ChildCount(); ++i) people.push_back(locals.Child(i).Transform().Position());
    ASSERT_GE(people.size(), 14u);
    for (const Vector3 person : people) {
        for (const auto& path : places.paths) {
            const Vector3 from = places.stops[path.from], way = places.stops[path.to] - from;
            const float along = Clamp01(Dot(person - from, way) / way.SquaredLength());
            const Vector3 nearestOnPath = from + way * along;
            EXPECT_GT(Distance(person, nearestOnPath), 0.7f) << person.x << " " << person.z;
        }
    }
}

/// Finds all places that players can reach. Follows the rules for walking and jumping, except that a jump
/// keeps its height for five metres.
class Explorer {
public:
    /// Starts near the place where players arrive. The three centimetres avoid steps that end where a player
    /// just touches a wall.
    Explorer() {
        Land({0.03f, 0, -16.03f});
        while (!m_open.empty()) {
            const Step from = m_open.back();
            m_open.pop_back();
            for (const Vector3 way : {Vector3{Cell, 0, 0}, {-Cell, 0, 0}, {0, 0, Cell}, {0, 0, -Cell}})
                Go(from, way);
        }
    }

    std::vector<Vector3> reachedPlaces;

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
        reachedPlaces.push_back(position);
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

/// Returns an obstacle that contains this position, or null. Positions on top of an obstacle or at its edge
/// aren't inside of it.
const Collider* FindObstacleAround(Vector3 position) {
    const auto contains = [&](const Collider* obstacle) {
        const Vector3 up{0, 1, 0};
        return std::ranges::all_of(std::initializer_list<float>{-0.02f, 0.02f}, [&](float aside) {
            const Vector3 place = position + Vector3{aside, 0, aside};
            RayHit hit;
            return obstacle->Raycast({place + up * 20, -up}, hit, 20) &&
                   !obstacle->Raycast({place, up}, hit, 20);
        });
    };
    Collider* near[8];
    const size_t count = physics::OverlapBox(position, {0.1f, 0.1f, 0.1f}, near, layers::Mask("Wall"));
    const auto* const obstacle = std::find_if(near, near + count, contains);
    return obstacle == near + count ? nullptr : *obstacle;
}

TEST_F(PlazaTest, PlayersCannotLeaveSquareOrGetIntoObstacles) {
    const std::vector<Vector3> reachedPlaces = Explorer().reachedPlaces;
    EXPECT_GT(reachedPlaces.size(), 10'000u);
    for (const Vector3 place : reachedPlaces) {
        SCOPED_TRACE(testing::Message() << place.x << ", " << place.y << ", " << place.z);
        const bool isOnSquare = std::fabs(place.x) < 25 && place.z > -27 && place.z < 34;
        const bool isOnLake = std::fabs(place.x) < 3 && place.z > -39.6f && place.z <= -27;
        ASSERT_TRUE(isOnSquare || isOnLake);

        constexpr Vector3 ToShins{0, 0.3f, 0};
        const Collider* obstacle = FindObstacleAround(place + ToShins);
        ASSERT_FALSE(obstacle) << obstacle->Owner().Name();
    }
}

TEST_F(PlazaTest, ObstaclesHaveModelsAndStreetLampsHaveLights) {
    size_t obstacles = 0, lampsWithLight = 0;
    for (const Collider* collider : app.GetScenes().FindAll<Collider>()) {
        const SceneObject& thing = collider->Owner();
        if (thing.Layer() != layers::ByName("Wall")) continue;
        ++obstacles;
        EXPECT_TRUE(thing.GetComponentBelow<Renderer>()) << thing.Name();
        if (thing.Name() == "StreetLamp" && thing.GetComponentBelow<Light>()) ++lampsWithLight;
    }
    EXPECT_GT(obstacles, 100u);
    EXPECT_GE(lampsWithLight, 10u);
}

TEST_F(PlazaTest, FirstViewHasAtMost150000Triangles) {
    const auto view = Camera::Main()->FrustumPlanes();
    size_t triangles = 0;
    for (const Renderer* renderer : app.GetScenes().FindAll<Renderer>()) {
        ASSERT_TRUE(renderer->Mesh()) << renderer->Owner().Name();
        if (!renderer->WorldBounds().Intersects(view)) continue;
        for (size_t i = 0; i < renderer->Mesh()->SubMeshCount(); ++i)
            triangles += renderer->Mesh()->Indices(i).size() / 3;
    }
    EXPECT_GT(triangles, 60'000u) << "the camera must show the square";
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

    /// Creates the arc with which users aim. The same layers stop it as in the client.
    static Telvo::APPFramework::InputSDK::TeleportLaserPointer& CreateArc() {
        auto& arc =
            *SceneObject::Create("Arc")->AddComponent<Telvo::APPFramework::InputSDK::TeleportLaserPointer>();
        const JsonData mover = JsonData::Parse(
            files::Read(SOURCE_FOLDER "/content/assets/Assets/Arts/Prefabs/Teleport/MoveTeleport.prefab"));
        arc.traceLayerMask = static_cast<uint32_t>(
            mover.At("components").At(size_t{1}).At("fields").At("traceLayerMask").AsUnsigned());
        return arc;
    }
    /// Returns whether an object that falls from this position first hits a T.
    template <typename T>
    bool FallsOnto(Vector3 from) const {
        RayHit hit;
        return physics::Raycast({from, {0, -1, 0}}, hit, 10,
                                LayerOfTargets | Layer("Ground") | Layer("Wall")) &&
               hit.Object().GetComponentAbove<T>();
    }

    /// From the ground to a position above a user's head.
    static constexpr Vector3 AboveHead{0, 1.9f, 0};
    const uint32_t LayerOfTargets = Layer("Ignore Raycast");
    Ref<SceneObject> targets;
};

TEST_F(TargetsTest, TeleportAreaHasNoObstaclesAndSightsHaveOwnTargets) {
    using namespace Telvo::APPFramework::InputSDK;
    int freePlaces = 0;
    for (float x = -30; x < 30; x += 0.45f) {
        for (float z = -40; z < 36; z += 0.45f) {
            // Beyond z = 22, the square is 0.75 metres higher.
            const Vector3 place{x, z > 22 ? 0.75f : 0, z};
            if (!FallsOnto<TeleportArea>(place + AboveHead)) continue;
            ++freePlaces;
            EXPECT_NEAR(GroundBelow(place), place.y, 0.02f) << x << " " << z;
            std::array<Collider*, 1> obstacle;
            EXPECT_EQ(
                physics::OverlapBox(place + Vector3{0, 1, 0}, {0.1f, 0.8f, 0.1f}, obstacle, Layer("Wall")),
                0u)
                << x << " " << z << " in " << obstacle[0]->Owner().Name();
        }
    }
    EXPECT_GT(freePlaces, 5000);  // more than half of the square
    for (const Vector3 start : places.starts) EXPECT_TRUE(FallsOnto<TeleportArea>(start + AboveHead));

    for (const char* sight : {"Fountain", "Stage", "Lake"}) {
        const Vector3 position = targets->Find(sight)->Transform().Position();
        EXPECT_TRUE(FallsOnto<TeleportMarkerBase>(position + AboveHead)) << sight;
    }
}

TEST_F(TargetsTest, ArcThatEndsOnTargetHitsIt) {
    using namespace Telvo::APPFramework::InputSDK;
    // Aim from many places in all directions.
    TeleportLaserPointer& arc = CreateArc();
    int arcs = 0, missedTargets = 0;
    for (float x = -18.1f; x < 18; x += 2.3f) {
        for (float z = -24; z < 18; z += 2.3f) {
            if (!FallsOnto<TeleportArea>(Vector3{x, 0, z} + AboveHead)) continue;
            for (float turn = 0; turn < 360; turn += 29) {
                for (float down = -30; down < 60; down += 7.3f) {
                    const Vector3 hand{x, 1.2f, z},
                        direction = Quaternion::Euler({down, turn, 0}) * Vector3::Forward();
                    arc.SetArcData(hand, /*velocity=*/direction * 10, /*gravity=*/true,
                                   /*pointsTooHigh=*/false);
                    RayHit hit;
                    if (!arc.DrawArc(hit)) continue;
                    ++arcs;
                    const bool hitsTarget = hit.Object().GetComponentAbove<TeleportMarkerBase>() != nullptr;
                    std::array<Collider*, 1> target;
                    const bool isOnTarget =
                        physics::OverlapBox(hit.point, {0.001f, 0.05f, 0.001f}, target, LayerOfTargets) > 0;
                    missedTargets += isOnTarget && !hitsTarget;
                }
            }
        }
    }
    EXPECT_GT(arcs, 40'000);
    EXPECT_EQ(missedTargets, 0);
}

TEST_F(TargetsTest, AimAtMostHouseWallsLeadsToGroundBeforeThem) {
    using namespace Telvo::APPFramework::InputSDK;
    int walls = 0, wallsThatLeadToGround = 0;
    for (const float side : {-1.0f, 1.0f}) {
        for (float z = -25; z < 21; z += 1) {
            RayHit hit;
            ASSERT_TRUE(physics::Raycast({{22 * side, 3.2f, z}, {side, 0, 0}}, hit, 10,
                                         LayerOfTargets | Layer("Wall")));
            const auto wall = hit.Object().GetComponent<TeleportReflection>();
            if (!wall) continue;
            ++walls;
            const Vector3 placeBeforeWall = hit.point + hit.normal * wall->reflectDist;
            wallsThatLeadToGround += FallsOnto<TeleportArea>(placeBeforeWall);
        }
    }
    EXPECT_GT(walls, 80);
    // Pots and tables stand before the others.
    EXPECT_GT(wallsThatLeadToGround, 50);
}

}  // namespace
