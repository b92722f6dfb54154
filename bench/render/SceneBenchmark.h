#pragma once

#include "engine/assets/Content.h"
#include "engine/base/Settings.h"
#include "engine/physics/Physics.h"
#include "engine/render/Drawing.h"
#include "engine/render/animation/Animator.h"
#include "engine/render/gpu/Context.h"
#include "engine/scene/Application.h"

namespace bench {

/// Base class for benchmarks that draw a scene as the client does. There is no window, but the picture has
/// the window's usual size. Time passes only when the benchmark calls app.RunFrame().
class SceneBenchmark {
protected:
    SceneBenchmark() {
        engine::Settings& settings = engine::Settings::Get();
        settings.headless = true;
        settings.width = 1280;
        settings.height = 720;
        app.clock.SetManual();
        engine::assets::Start(app);
        engine::physics::Start(app);
        engine::animation::Start(app);
        engine::render::Start(app);
        engine::AdaptToSoftwareRendering();
    }
    ~SceneBenchmark() { engine::render::Stop(); }

    /// Opens a scene of the client's content.
    void Open(const char* scene) {
        const auto load = engine::LoadScene(scene, engine::SceneMode::Single);
        load->Wait();
        app.RunUntil([&] { return load->Done(); });
    }

    engine::Application app;
};

}  // namespace bench
