#include <chrono>
#include <cstdlib>
#include <fstream>
#include <thread>

#include "bench/Ratio.h"
#include "client/framework/App.h"
#include "client/framework/update/AssetsDownloader.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/scene/Application.h"
#include "outside/publish/Publish.h"
#include "outside/server/LocalServer.h"

namespace {

using namespace engine;
using namespace Telvo::APPFramework;
using Clock = std::chrono::steady_clock;

double Since(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

/// A client, a server, and a package of many small files.
class World {
public:
    explicit World(int count) {
        char pattern[] = "/tmp/ostrel-bench-XXXXXX";
        folder = mkdtemp(pattern);
        Settings::Get().data = folder + "/data";
        Logger::Shared().SetEnabled(false);
        for (int i = 0; i < count; ++i) {
            const std::string name = "folder" + std::to_string(i % 20) + "/file" + std::to_string(i);
            files::Write(folder + "/source/" + name, std::string(10'000, static_cast<char>('a' + i % 26)));
        }
        outside::Publish(folder + "/source", folder + "/www", "1.0.0.1");
        server.Serve("/content", folder + "/www");
        server.Start();
    }
    ~World() {
        Settings::Get().data.clear();
        Logger::Shared().SetEnabled(true);
        files::Remove(folder);
    }

    /// Frames at the usual pace; answers the longest one in seconds.
    double Await(const std::function<bool()>& condition) {
        double longest = 0;
        while (!condition()) {
            const auto start = Clock::now();
            app.Step();
            longest = std::max(longest, Since(start));
            std::this_thread::sleep_until(start + std::chrono::microseconds(16'667));
        }
        return longest;
    }
    double Check(const std::shared_ptr<Impl::AssetsDownloader>& updater) {
        Utility::App::Instance()->StartTask(updater->CheckUpdate());
        return Await([&] { return updater->CheckUpdateDone(); });
    }
    std::shared_ptr<Impl::AssetsDownloader> Updater() const {
        return std::make_shared<Impl::AssetsDownloader>(
            std::make_shared<Impl::VumAssets>(server.Url("/content"), "home", false));
    }

    Application app;
    std::string folder;
    outside::LocalServer server;
};

/// What the plain tool needs for the same files over as many connections.
double PlainDownload(const World& world) {
    std::ofstream list(world.folder + "/list");
    for (const std::string& path : files::List(world.folder + "/source"))
        list << "url=" << world.server.Url("/content/" + path) << "\noutput=" << world.folder << "/plain/"
             << path << "\n";
    list.close();
    const std::string command =
        "curl -s --parallel --parallel-max 4 --create-dirs -K " + world.folder + "/list 2>/dev/null";
    const auto start = Clock::now();
    if (std::system(command.c_str()) != 0) throw std::runtime_error("curl failed");
    const double seconds = Since(start);
    files::Remove(world.folder + "/plain");
    return seconds;
}

const bench::Benchmark update("update", [] {
    World world(2000);
    double ours = 1e9, plain = 1e9, frame = 0;
    for (int round = 0; round < 5; ++round) {
        plain = std::min(plain, PlainDownload(world));
        files::Remove(folders::Persistent() + "/home");
        const auto updater = world.Updater();
        world.Check(updater);
        const auto start = Clock::now();
        updater->StartUpdate();
        frame = world.Await([&] { return updater->isDone(); });
        ours = std::min(ours, Since(start));
        if (!updater->ErrorMessage().empty()) throw std::runtime_error(updater->ErrorMessage());
    }
    bench::Report("update-2000-files", ours / plain, 1.5);
    bench::Report("update-longest-frame-ms", frame * 1000, 16);
});

const bench::Benchmark check("update-check", [] {
    World world(10'000);
    files::Write(folders::Persistent() + "/home/version_config.json",
                 files::Read(world.folder + "/www/version_config.json"));
    double frame = 1e9;
    for (int round = 0; round < 5; ++round) frame = std::min(frame, world.Check(world.Updater()));
    bench::Report("update-check-longest-frame-ms", frame * 1000, 4);
});

}  // namespace
