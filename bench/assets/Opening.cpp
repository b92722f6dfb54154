#include <algorithm>
#include <chrono>
#include <stdexcept>
#include <thread>

#include "bench/Benchmark.h"
#include "engine/assets/Content.h"
#include "engine/audio/AudioSource.h"
#include "engine/physics/Physics.h"
#include "engine/render/Drawing.h"
#include "engine/render/animation/Animator.h"
#include "engine/scene/Application.h"

// Measures what it costs the main thread to open the town square, the first space that users enter: loading
// the scene, activating it and creating two people. Nothing is drawn.

namespace {

using namespace engine;

/// Opens the town square, and returns the CPU time of the longest frame in milliseconds.
double LongestFrame() {
    Application app;
    app.clock.SetManual();
    assets::Start(app);
    audio::Start(app);
    physics::Start(app);
    animation::Start(app);
    render::RegisterRenderTypes();
    app.RunFrame();
    double longest = 0;
    // Runs frames until `done` returns true, and measures the longest one.
    const auto runUntil = [&](const auto& done) {
        while (!done()) {
            longest = std::max(longest, bench::SecondsFor([&] { app.RunFrame(); }) * 1000);
            // Give the threads that read files time to run.
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    };
    const auto await = [&](const std::shared_ptr<LoadRequest>& load) {
        runUntil([&] { return !load->KeepWaiting(); });
        if (load->Status() == LoadStatus::Failed) throw std::runtime_error(load->Error());
    };
    const auto scene = Catalog::OfClient().LoadScene("Plaza", SceneMode::Single, /*activate=*/false);
    await(scene);

    // Activate the scene within a frame, so that its time counts.
    bool isOpen = false;
    app.queue.Queue([&] {
        scene->Activate();
        isOpen = true;
    });
    runUntil([&] { return isOpen; });

    for (const char* person : {"Models/Avatar/Male.glb", "Models/Avatar/Female.glb"})
        await(Catalog::OfClient().Instantiate(person));
    audio::Stop();
    return longest;
}

/// Measures the longest frame while the town square opens. Other programs can only make it longer, so takes
/// the best of several rounds.
const bench::Benchmark opening("square-opening", [] {
    constexpr int Rounds = 5;
    double best = LongestFrame();
    for (int i = 1; i < Rounds; ++i) best = std::min(best, LongestFrame());
    bench::Report("square-opening-longest-frame-ms", best, 8);
});

}  // namespace
