#include <random>

#include "bench/Benchmark.h"
#include "client/player/PlayerControlMessages.h"
#include "client/player/control/PlayerJoystickController.h"
#include "engine/assets/Content.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Application.h"

// Measures a frame in which the local player slides along a wall. The camera has its back to another wall,
// and so tries every possible distance from the player. Such a frame should take hardly longer than the
// physics queries that it needs.

namespace {

using namespace engine;
using namespace Telvo::Zuzi::QEL::MetaCore;

/// A joystick that is pushed forwards and to the right.
class Stick : public AbstractJoystick {
public:
    float Horizontal() const override { return 1; }
    float Vertical() const override { return 1; }
};

/// Adds a box with a collider.
SceneObject* Box(const char* layer, Vector3 middle, Vector3 size) {
    SceneObject* box = SceneObject::Create("box");
    box->SetLayer(layers::ByName(layer));
    box->Transform().SetPosition(middle);
    box->AddComponent<BoxCollider>()->SetBox({}, size);
    return box;
}

/// The baseline with which the benchmark compares the player's code: makes only the physics queries of a
/// frame in which the player slides along a wall. `feet`: the player's position. Returns the number of hits.
int QueryPhysics(Vector3 feet, const PlayerJoystickController& walk) {
    // `Reach`: the player's radius, and the distance of a frame at 5 metres per second. `Step`: distance
    // between two positions that are tried for the camera. All in metres.
    constexpr float Radius = 0.2f, Reach = Radius + 5 / 60.0f, Step = 0.2f;
    const uint32_t wall = walk.wallLayer, view = wall | layers::Mask(30) | layers::Mask(11);
    const Vector3 waist = feet + Vector3{0, 0.5f, 0}, head = feet + Vector3{0, 1.6f, 0};
    RayHit hit;
    // Is there a wall in the player's way, and ground below their feet?
    int hits = physics::SphereCast({waist, Vector3{1, 0, 1}.Normalised()}, Radius, hit, Reach, wall);
    hits += physics::SphereCast({waist, Vector3::Right()}, Radius, hit, Reach, wall);
    hits += physics::Raycast({waist, Vector3::Right()}, hit, Reach, wall);
    hits += physics::Raycast({feet + Vector3{0, 2, 0}, -Vector3::Up()}, hit, 20, walk.groundLayer);
    // Does a wall block the camera's view, from any distance behind the player?
    for (float away = 2; away > 0.1f; away -= Step) {
        const Vector3 position = head - Vector3::Forward() * away, way = waist - position;
        hits += physics::SphereCast({position, way.Normalised()}, Radius, hit, way.Length(), view);
        hits += physics::SphereCast({waist, -way.Normalised()}, Radius, hit, way.Length(), view);
    }
    return hits;
}

/// Compares frames in which the player slides along a wall with only the physics queries of these frames.
const bench::Benchmark walk("walk", [] {
    constexpr int Colliders = 10'000, Frames = 200;
    Application app;
    app.clock.SetManual();
    assets::Start(app);
    physics::Start(app);
    Box("Ground", {0, -0.5f, 0}, {40, 1, 40});
    // A wall in front of the player, and one behind them, which blocks the camera's view.
    Box("Wall", {0, 5, 0.95f}, {40, 10, 1});
    Box("Wall", {0, 5, -5.3f}, {40, 10, 10});
    // All other colliders are far above the player.
    std::minstd_rand random(1);
    // Returns a random number from -100 to 100.
    const auto number = [&] { return static_cast<float>(random() % 20000) / 100 - 100; };
    for (int i = 0; i < Colliders - 3; ++i) Box("Wall", {number(), number() + 112, number()}, Vector3::One());

    SceneObject* rig = SceneObject::Create("Player");
    SceneObject* head = SceneObject::Create("Head", rig);
    head->Transform().SetLocalPosition({0, 1.6f, 0});
    head->AddComponent<Camera>();
    rig->AddComponent<Telvo::APPFramework::InputSDK::Player>()->hmdTransforms = {&head->Transform()};
    rig->AddComponent<PlayerThirdCamera>();
    const auto walks = rig->AddComponent<PlayerJoystickController>();
    walks->moveJoystick = rig->AddComponent<Stick>();
    SceneObject::Create("Avatar", rig)->AddComponent<NetworkAvatar>();
    app.bus.Post(PlayerControlMessages::ControlPlayerCollider, true);
    app.RunFrame(1 / 60.0);

    bench::Compare(
        "walk-frame-among-10000-colliders", 1.5,
        [&] {
            rig->Transform().SetPosition({});
            for (int i = 0; i < Frames; ++i) app.RunFrame(1 / 60.0);
        },
        [&] {
            int hits = 0;
            // Query at the positions that the player passes in the function above.
            for (int i = 0; i < Frames; ++i)
                hits += QueryPhysics({0.024f * static_cast<float>(i), 0, 0.058f}, *walks);
            bench::DoNotOptimise(hits);
        });
});

}  // namespace
