#include "bench/Benchmark.h"
#include "client/core/assets/GameObjectPool.h"
#include "client/core/assets/PoolManager.h"
#include "engine/assets/Content.h"
#include "engine/physics/Physics.h"
#include "engine/render/Drawing.h"
#include "engine/render/animation/Animator.h"
#include "engine/scene/Application.h"

// Measures how much faster it is to reuse avatars from a pool than to create and destroy them.

namespace {

using namespace Telvo::Zuzi::QEL::MetaCore;

/// Compares reusing avatars from a pool with creating and destroying them.
const bench::Benchmark pool("pool", [] {
    constexpr int Times = 500;
    engine::Logger::Shared().SetFilter(engine::Severity::Error);
    engine::Application app;
    app.clock.SetManual();
    engine::assets::Start(app);
    engine::physics::Start(app);
    engine::animation::Start(app);
    engine::render::RegisterRenderTypes();
    const auto model = engine::Catalog::OfClient().LoadAsset<engine::Template>("Models/Avatar/Female.glb");
    model->Wait();
    engine::SceneObject& figure = model->Result()->Root();

    const auto makeAnew = [&] {
        for (int i = 0; i < Times; ++i) engine::Instantiate(figure)->Destroy();
        app.RunFrame();
    };
    GameObjectPool own(&figure);
    bench::Compare(
        "figure-from-own-pool", 0.25,
        [&] {
            for (int i = 0; i < Times; ++i) own.Release(own.Get(/*survivesSceneLoads=*/false));
            app.RunFrame();
        },
        makeAnew);
    bench::Compare(
        "figure-from-shared-pools", 0.25,
        [&] {
            for (int i = 0; i < Times; ++i) PoolManager::ReleaseObject(PoolManager::SpawnObject(figure));
            app.RunFrame();
        },
        makeAnew);
});

}  // namespace
