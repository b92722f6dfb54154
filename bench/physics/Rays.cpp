#include <BulletCollision/btBulletCollisionCommon.h>

#include <memory>
#include <random>
#include <vector>

#include "bench/Benchmark.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Application.h"

namespace {

using namespace engine;

/// The baseline: the same boxes in a Bullet world without our engine.
struct PlainWorld {
    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher{&configuration};
    btDbvtBroadphase broadphase;
    btCollisionWorld world{&dispatcher, &broadphase, &configuration};
    btBoxShape box{{0.5f, 0.5f, 0.5f}};
    std::vector<std::unique_ptr<btCollisionObject>> objects;

    void Add(Vector3 position) {
        objects.push_back(std::make_unique<btCollisionObject>());
        objects.back()->setCollisionShape(&box);
        objects.back()->getWorldTransform().setOrigin({position.x, position.y, position.z});
        world.addCollisionObject(objects.back().get());
    }
};

/// Compares raycasts against 10,000 boxes with those in a plain Bullet world.
const bench::Benchmark rays("rays", [] {
    constexpr int Boxes = 10'000, Rays = 1'000;
    constexpr float Length = 200;
    Application app;
    physics::Start(app);
    PlainWorld plain;
    std::minstd_rand random(1);
    // Returns a random number from -100 to 100.
    const auto number = [&] { return static_cast<float>(random() % 20000) / 100 - 100; };
    for (int i = 0; i < Boxes; ++i) {
        const Vector3 position{number(), number(), number()};
        SceneObject* object = SceneObject::Create("box");
        object->Transform().SetPosition(position);
        object->AddComponent<BoxCollider>();
        plain.Add(position);
    }
    std::vector<Ray> all;
    for (int i = 0; i < Rays; ++i) {
        all.push_back({{number(), number(), number()}, Vector3{number(), number(), number()}.Normalised()});
    }
    bench::Compare(
        "rays-1000-against-10000-colliders", 1.3,
        [&] {
            int hits = 0;
            RayHit hit;
            for (const Ray& ray : all) hits += physics::Raycast(ray, hit, Length);
            bench::DoNotOptimise(hits);
        },
        [&] {
            int hits = 0;
            for (const Ray& ray : all) {
                const Vector3 end = ray.At(Length);
                const btVector3 from(ray.origin.x, ray.origin.y, ray.origin.z), to(end.x, end.y, end.z);
                btCollisionWorld::ClosestRayResultCallback closest(from, to);
                plain.world.rayTest(from, to, closest);
                hits += closest.hasHit();
            }
            bench::DoNotOptimise(hits);
        });
});

}  // namespace
