#include <spawn.h>
#include <sys/wait.h>

#include <csignal>
#include <random>

#include "tests/client/framework/update/UpdateTest.h"

namespace engine::test {

/// Not a test, but the client that KillTest starts in its own process and kills. Runs one update.
TEST_F(SceneTest, DISABLED_UpdatesUntilKilled) {
    Settings::Get().data = std::getenv("UPDATE_DATA");
    const auto updater = std::make_shared<Impl::AssetsDownloader>(
        std::make_shared<Impl::VumAssets>(std::getenv("UPDATE_URL"), "home", false));
    const auto await = [&](auto condition) {
        while (!condition()) {
            std::this_thread::sleep_for(std::chrono::microseconds(300));
            app.RunFrame();
        }
    };
    Utility::App::Instance()->StartTask(updater->CheckUpdate());
    await([&] { return updater->CheckUpdateDone(); });
    if (updater->NeedUpdate()) updater->StartUpdate();
    await([&] { return updater->isDone(); });
    ASSERT_EQ(updater->ErrorMessage(), "");
    updater->CleanOldBundles();
}

/// Fixture that runs the client in its own process and kills it during updates. PublishNext() publishes the
/// versions for these updates.
class KillTest : public UpdateTest {
protected:
    /// Starts the client, waits for its first request, and kills it when `after` has passed. Returns true if
    /// the client had already finished the update.
    bool UpdateAndKill(std::chrono::microseconds after) {
        setenv("UPDATE_DATA", Settings::Get().data.c_str(), 1);
        setenv("UPDATE_URL", server.Url("/content").c_str(), 1);
        const char* const arguments[] = {"client", "--gtest_also_run_disabled_tests",
                                         "--gtest_filter=*UpdatesUntilKilled", "--gtest_brief=1", nullptr};
        const size_t before = server.Requests().size();
        pid_t client = 0;
        EXPECT_EQ(posix_spawn(&client, "/proc/self/exe", nullptr, nullptr,
                              const_cast<char* const*>(arguments), environ),
                  0);
        server.WaitForRequests(before + 1);
        std::this_thread::sleep_for(after);
        kill(client, SIGKILL);
        int status = 0;
        waitpid(client, &status, 0);
        while (server.OpenConnectionCount() > 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        EXPECT_TRUE(WIFSIGNALED(status) || WEXITSTATUS(status) == 0);
        return !WIFSIGNALED(status);
    }

    /// Checks the requests of the last update: the client must not download complete bundles again, and must
    /// only download the missing part of incomplete ones. `before`: the client's files before that update.
    void ExpectNoRepeatedDownloads(const Files& before) {
        for (const std::string& line : TakeRequests()) {
            const std::vector<std::string> words = Split(line, " ");
            const auto had = before.find(words[1]);
            if (words[0] != "GET" || had == before.end() || !words[1].ends_with(".bundle")) continue;
            EXPECT_NE(had->second, published.at(words[1])) << line;
            EXPECT_EQ(words.back(),
                      had->second.empty() ? words[1] : "bytes=" + std::to_string(had->second.size()) + "-");
        }
    }

    /// Expects that all modules are complete, and that all files match the checksums in the version list.
    void ExpectCompleteFiles() {
        const Files now = InstalledFiles();
        for (const auto& [path, bytes] : now) {
            EXPECT_TRUE(!path.ends_with(".dll") || bytes == published[path] || bytes == older[path]) << path;
        }
        if (!now.contains("version_config.json")) return;
        const auto list = Core::VersionList::Parse(now.at("version_config.json"), "", "");
        for (const auto& [path, item] : list.files) {
            // A file may only differ from the list during an update, and only if the list has no checksum for
            // it.
            const bool same = now.contains(path) && ToHex(Md5(now.at(path))) == item.Md5;
            EXPECT_TRUE(same || (list.unfinished && item.Md5.empty())) << path;
        }
    }

    /// Publishes a version with 12 large files. A third of them is the same in all versions.
    void PublishNext(int version) {
        Files content;
        for (int i = 0; i < 12; ++i) {
            const char letter = static_cast<char>('a' + (i % 3 ? version : 0) % 26);
            const std::string bytes = std::to_string(i) + std::string(300000, letter);
            content["part" + std::to_string(i) + (i % 2 ? ".dll" : ".bundle")] = bytes;
        }
        Publish("1.0.0." + std::to_string(version), content);
        older = std::exchange(published, {});
        const auto list = Core::VersionList::Parse(PublishedList(), "", "");
        for (const auto& [path, item] : list.files) published[path] = files::Read(folder + "/www/" + path);
    }

    /// The files of the published version, and of the one before.
    Files published, older;
};

TEST_F(KillTest, KilledUpdateIsCompletedByLaterRuns) {
    const unsigned seed = std::random_device()();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    int kills = 0;
    for (int version = 1; kills < 40 && !HasFailure(); ++version) {
        PublishNext(version);
        // Kill the client at random times until it finishes before that. Each run may take longer than the
        // one before, so that the update also ends on a slow disk.
        unsigned longestRun = 30000;
        for (bool finished = false; !finished && !HasFailure(); longestRun += longestRun / 4) {
            const Files before = InstalledFiles();
            finished = UpdateAndKill(std::chrono::microseconds(random() % longestRun));
            kills += !finished;
            ExpectNoRepeatedDownloads(before);
            ExpectCompleteFiles();
        }

        const Files expected = WithVersionList(published), installed = InstalledFiles();
        EXPECT_EQ(installed.size(), expected.size());
        for (const auto& [path, bytes] : expected)
            EXPECT_TRUE(installed.contains(path) && installed.at(path) == bytes) << path;
    }
}

}  // namespace engine::test
