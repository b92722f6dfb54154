#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <new>

#include "bench/Ratio.h"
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

namespace {
thread_local bool t_counts = false;
thread_local int t_allocations = 0;
}  // namespace

// Every allocation of the process comes through here. Inlined, the two halves would look to the compiler as
// if they didn't belong together.
[[gnu::noinline]] void* operator new(size_t size) {
    t_allocations += t_counts;
    if (void* memory = std::malloc(size ? size : 1)) return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }

int bench::AllocationsIn(const std::function<void()>& run) {
    t_allocations = 0;
    t_counts = true;
    run();
    t_counts = false;
    return t_allocations;
}

namespace {

using namespace engine;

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
    for (int i = 0; i < 300; ++i) app.Step();
    // A few frames have work to do: start-up waits for answers and tries again. Nine in ten are quiet.
    int allocations[300];
    for (int& count : allocations) count = bench::AllocationsIn([&] { app.Step(); });
    std::ranges::sort(allocations);
    bench::Report("quiet-frame-allocations", allocations[std::size(allocations) * 9 / 10], 0);
    Scenes::Get().DestroyAll();
    Telvo::APPFramework::ServiceManager::ClearService();
    web::Stop();
    audio::Stop();
});

}  // namespace
