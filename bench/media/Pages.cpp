#include <chrono>
#include <filesystem>
#include <stdexcept>
#include <thread>
#include <utility>

#include "bench/Benchmark.h"
#include "engine/base/Settings.h"
#include "engine/media/web/WebPage.h"
#include "engine/render/Texture.h"
#include "engine/scene/Application.h"
#include "engine/ui/Ui.h"
#include "engine/ui/widgets/Image.h"
#include "outside/server/LocalServer.h"

// Measures what an animated web page costs the main thread.

namespace {

using namespace engine;

/// A page with a square that always moves.
constexpr auto Moving = R"html(<!doctype html><style>
    @keyframes move {from {transform: none} to {transform: translate(900px, 400px) rotate(1turn)}}
    body {margin: 0; overflow: hidden; background: linear-gradient(45deg, red, yellow, blue)}
    div {width: 300px; height: 300px; background: green; animation: move 3s alternate infinite}
</style><div></div>)html";

/// Measures the CPU time and the allocations of the main thread while a web page moves.
const bench::Benchmark pageFrame("page-frame", [] {
    Settings::Get().headless = true;
    Application app;
    ui::Start(app);
    web::Start(app);
    outside::LocalServer server;
    server.Route("GET", "/moving",
                 [](const outside::Request&, outside::Reply reply) { reply.Send(Moving, "text/html"); });
    server.Start();
    Settings::Get().data = std::filesystem::temp_directory_path() / "ostrel-bench-page";
    const auto image = SceneObject::Create("Page", nullptr, /*rectangle=*/true)->AddComponent<ui::RawImage>();
    const auto page = image->Owner().AddComponent<WebPage>();
    page->width = 1280;
    page->height = 720;
    page->Load(server.Url("/moving"));

    int pictures = 0;
    const std::byte* shown = nullptr;
    const auto frame = [&] {
        app.RunFrame();
        // Count a new picture when the pixels have moved to another buffer.
        if (image->Picture() &&
            std::exchange(shown, image->Picture()->Bytes().data()) != image->Picture()->Bytes().data())
            ++pictures;
    };
    const auto wait = [] { std::this_thread::sleep_for(std::chrono::milliseconds(15)); };
    // Don't measure the first pictures.
    for (int i = 0; pictures < 20; ++i, wait()) {
        if (i > 1500) throw std::runtime_error("The page doesn't move");
        frame();
    }
    pictures = 0;
    constexpr int Frames = 180;
    double seconds = 0;
    int allocations = 0;
    for (int i = 0; i < Frames; ++i, wait())
        seconds += bench::SecondsFor([&] { allocations += bench::AllocationsIn(frame); });
    if (pictures < Frames / 6) throw std::runtime_error("The page stands still: " + std::to_string(pictures));
    // Seconds that the web page may take in a frame. A film and a web page together may take twice as long.
    constexpr double LimitSeconds = 0.85e-3;
    bench::Report("page-720p-main-thread", seconds / Frames / LimitSeconds, 1);
    bench::Report("page-allocations-a-frame", static_cast<double>(allocations) / Frames, 0.1);
    image->Owner().Destroy();
    web::Stop();
    // Delete the page's data, and reset the setting.
    std::filesystem::remove_all(std::exchange(Settings::Get().data, {}));
});

}  // namespace
