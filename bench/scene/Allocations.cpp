#include <algorithm>
#include <iterator>

#include "bench/Benchmark.h"
#include "client/entrance/Client.h"
#include "client/framework/ServiceManager.h"
#include "engine/assets/Content.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Settings.h"
#include "engine/input/Input.h"
#include "engine/media/web/WebPage.h"
#include "engine/physics/Physics.h"
#include "engine/render/Drawing.h"
#include "engine/render/animation/Animator.h"
#include "engine/scene/Application.h"
#include "engine/ui/Ui.h"
#include "tests/engine/render/Allocations.h"

int bench::AllocationsIn(const std::function<void()>& run) {
    const size_t before = Allocations();
    run();
    return static_cast<int>(Allocations() - before);
}

namespace {

using namespace engine;

/// Checks that a frame of the first scene allocates no memory if nothing happens.
const bench::Benchmark quiet("quiet-frame", [] {
    Settings::Get().headless = true;
    Application app;
    app.clock.SetManual();
    assets::Start(app);
    input::Start(app);
    physics::Start(app);
    animation::Start(app);
    ui::Start(app);
    render::RegisterRenderTypes();
    audio::Start(app);
    web::Start(app);
    Telvo::Zuzi::QEL::RegisterClient();
    const auto load = LoadScene("Boot", SceneMode::Single);
    load->Wait();
    // Don't count what the scene allocates when it starts.
    for (int i = 0; i < 300; ++i) app.RunFrame();
    // In some frames, the start-up handles responses and retries, and so allocates memory. But nine in ten
    // frames should allocate nothing.
    int allocations[300];
    for (int& count : allocations) count = bench::AllocationsIn([&] { app.RunFrame(); });
    std::ranges::sort(allocations);
    bench::Report("quiet-frame-allocations", allocations[std::size(allocations) * 9 / 10], 0);
    Scenes::Get().DestroyAll();
    Telvo::APPFramework::ServiceManager::ClearService();
    web::Stop();
    audio::Stop();
});

}  // namespace
