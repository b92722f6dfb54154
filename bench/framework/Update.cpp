#include <chrono>
#include <cstdlib>
#include <fstream>
#include <thread>

#include "bench/Benchmark.h"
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

/// Returns the seconds since `start`.
double SecondsSince(Clock::time_point start) {
    return std::chrono::duration<double>(Clock::now() - start).count();
}

/// A client, and a server with a package of `count` small files.
class UpdateSetup {
public:
    explicit UpdateSetup(int count) {
        char pattern[] = "/tmp/ostrel-bench-XXXXXX";
        folder = mkdtemp(pattern);
        Settings::Get().data = folder + "/data";
        Logger::Shared().SetEnabled(false);
        for (int i = 0; i < count; ++i) {
            const std::string name = "folder" + std::to_string(i % 20) + "/file" + std::to_string(i);
            files::Write(folder + "/source/" + name, std::string(10'000, static_cast<char>('a' + i % 26)));
        }
        outside::Publish(folder + "/source", folder + "/www", "1.0.0.1");
        server.ServeFolder("/content", folder + "/www");
        server.Start();
    }
    ~UpdateSetup() {
        Settings::Get().data.clear();
        Logger::Shared().SetEnabled(true);
        files::Remove(folder);
    }

    /// Runs 60 frames per second until the condition is true. Returns the length of the longest frame in
    /// seconds.
    double Await(const std::function<bool()>& condition) {
        double longest = 0;
        while (!condition()) {
            const auto start = Clock::now();
            app.RunFrame();
            longest = std::max(longest, SecondsSince(start));
            std::this_thread::sleep_until(start + std::chrono::microseconds(16'667));
        }
        return longest;
    }
    /// Checks for an update. Returns the length of the longest frame in seconds.
    double Check(const std::shared_ptr<Impl::AssetsDownloader>& updater) {
        Utility::App::Instance()->StartTask(updater->CheckUpdate());
        return Await([&] { return updater->CheckUpdateDone(); });
    }
    /// Creates a downloader for the package on the server.
    std::shared_ptr<Impl::AssetsDownloader> MakeUpdater() const {
        return std::make_shared<Impl::AssetsDownloader>(
            std::make_shared<Impl::VumAssets>(server.Url("/content"), "home", /*hasShippedVersion=*/false));
    }

    Application app;
    std::string folder;
    outside::LocalServer server;
};

/// The baseline: returns the seconds that curl needs to download the files of the package, over as many
/// connections as the client uses.
double PlainDownload(const UpdateSetup& setup) {
    std::ofstream list(setup.folder + "/list");
    for (const std::string& path : files::List(setup.folder + "/source"))
        list << "url=" << setup.server.Url("/content/" + path) << "\noutput=" << setup.folder << "/plain/"
             << path << "\n";
    list.close();
    const std::string command =
        "curl -s --parallel --parallel-max 4 --create-dirs -K " + setup.folder + "/list 2>/dev/null";
    const auto start = Clock::now();
    if (std::system(command.c_str()) != 0) throw std::runtime_error("curl failed");
    const double seconds = SecondsSince(start);
    files::Remove(setup.folder + "/plain");
    return seconds;
}

/// Compares the download of a package with that of curl, and measures its longest frame.
const bench::Benchmark update("update", [] {
    UpdateSetup setup(2000);
    double ours = 1e9, plain = 1e9, frame = 0;
    for (int round = 0; round < 5; ++round) {
        plain = std::min(plain, PlainDownload(setup));
        files::Remove(folders::Persistent() + "/home");
        const auto updater = setup.MakeUpdater();
        setup.Check(updater);
        const auto start = Clock::now();
        updater->StartUpdate();
        frame = setup.Await([&] { return updater->isDone(); });
        ours = std::min(ours, SecondsSince(start));
        if (!updater->ErrorMessage().empty()) throw std::runtime_error(updater->ErrorMessage());
    }
    bench::Report("update-2000-files", ours / plain, 1.5);
    bench::Report("update-longest-frame-ms", frame * 1000, 16);
});

/// Measures the check for an update when there is none.
const bench::Benchmark check("update-check", [] {
    UpdateSetup setup(10'000);
    files::Write(folders::Persistent() + "/home/version_config.json",
                 files::Read(setup.folder + "/www/version_config.json"));
    double frame = 1e9;
    for (int round = 0; round < 5; ++round) frame = std::min(frame, setup.Check(setup.MakeUpdater()));
    bench::Report("update-check-longest-frame-ms", frame * 1000, 4);
});

}  // namespace
