#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <optional>

#include "tests/client/framework/update/UpdateTest.h"

namespace {

/// Number of calls of syncfs() until one fails, as if the disk had lost data: 1 if the next call fails. If
/// this is 0, no call fails.
std::atomic<int> g_diskLosesIn = 0;
/// Makes the next call of fdatasync() fail, as if the disk had lost data earlier.
std::atomic<bool> g_diskHadLost = false;
/// `g_diskIsSlow`: while true, syncfs() and fdatasync() block. `g_waits`: whether one of them has blocked.
std::atomic<bool> g_diskIsSlow = false, g_waits = false;
/// Called with the path of each deleted file.
std::function<void(const std::string&)> g_deleted;

void WaitForDisk() {
    for (; g_diskIsSlow; g_waits = true) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

}  // namespace

// The client calls the next three functions instead of the system's.
extern "C" int syncfs(int file) noexcept {
    WaitForDisk();
    if (g_diskLosesIn == 0 || --g_diskLosesIn > 0) return static_cast<int>(syscall(SYS_syncfs, file));
    errno = EIO;
    return -1;
}
extern "C" int fdatasync(int file) {
    WaitForDisk();
    if (!g_diskHadLost.exchange(false)) return static_cast<int>(syscall(SYS_fdatasync, file));
    errno = EIO;
    return -1;
}
extern "C" int remove(const char* path) noexcept {
    if (unlink(path) != 0) return rmdir(path);
    if (g_deleted) g_deleted(path);
    return 0;
}

namespace engine::test {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

namespace {

std::string Bundle(const std::string& bytes) { return "lamp_" + ToHex(Md5(bytes)) + ".bundle"; }

}  // namespace

TEST_F(UpdateTest, FilesArriveAndTheListFollows) {
    Publish("1.0.0.1", {{"50% #1?.txt", "1"}, {"b/空.txt", "2"}, {"empty.txt", ""}});
    const auto updater = Updater();
    EXPECT_TRUE(updater->isDone());
    Check(updater);
    EXPECT_TRUE(updater->NeedUpdate());
    Run(updater);
    EXPECT_EQ(updater->ErrorMessage(), "");
    EXPECT_EQ(updater->Progress(), 1);
    EXPECT_EQ(updater->CurrentSize(), 2);
    EXPECT_EQ(InstalledFiles(), (Files{{"50% #1?.txt", "1"},
                                       {"b/空.txt", "2"},
                                       {"empty.txt", ""},
                                       {"version_config.json", PublishedList()}}));
    TakeRequests();
    EXPECT_EQ(Update(), "");
    EXPECT_THAT(TakeRequests(), ElementsAre("GET version_config.json"));
}

TEST_F(UpdateTest, ABrokenDownloadGoesOnWhereItStopped) {
    const std::string bytes = std::string(20000, 'a') + std::string(20000, 'b'), name = Bundle(bytes);
    const struct {
        const char* what;
        std::string onDevice;
        outside::Fault fault;
        Lines asked;
    } cases[] = {
        {"whole on the device", bytes, {}, {"HEAD"}},
        {"half on the device", bytes.substr(0, 15000), {}, {"HEAD", "GET bytes=15000-"}},
        {"too much on the device", bytes + "more", {}, {"HEAD", "GET"}},
        {"no ranges here", bytes.substr(0, 15000), {.ignoreRange = true}, {"HEAD", "GET bytes=15000-"}},
        {"no HEAD here", bytes.substr(0, 15000), {.times = 1, .status = 405}, {"HEAD", "GET bytes=15000-"}},
        {"other bytes on the device", std::string(40000, 'x'), {}, {"HEAD", "GET"}},
        {"cut on the way", "", {.times = 1, .cutAfter = 0}, {"GET", "GET"}},
    };
    for (const auto& one : cases) {
        files::Remove(home);
        server.ClearFaults();
        Publish("1.0.0.1", {{"lamp.bundle", bytes}});
        if (!one.onDevice.empty()) files::Write(home + "/" + name, one.onDevice);
        server.AddFault("/content/lamp*", one.fault);
        TakeRequests();
        EXPECT_EQ(Update(), "") << one.what;
        EXPECT_EQ(InstalledFiles(), (Files{{name, bytes}, {"version_config.json", PublishedList()}}))
            << one.what;
        Lines expected{"GET version_config.json"};
        for (const std::string& line : one.asked) {
            const size_t blank = std::min(line.find(' '), line.size());
            expected.push_back(line.substr(0, blank) + " " + name + line.substr(blank));
        }
        EXPECT_EQ(TakeRequests(), expected) << one.what;
    }
}

TEST_F(UpdateTest, BadFilesGiveAClearTextAndTheNextTryWorks) {
    const int patience = std::exchange(Core::DownloadWorker::TIME_OUT, 100);
    const struct {
        const char* what;
        outside::Fault fault;
        const char* error;
    } cases[] = {
        {"wrong bytes", {.otherBytes = true}, "MD5 check failed"},
        {"an error page", {.status = 404}, "status 404"},
        {"silence", {.silent = true}, "too long"},
        {"a stall", {.stallAfter = 3}, "too long"},
    };
    for (const auto& one : cases) {
        files::Remove(home);
        Publish("1.0.0.1", {{"a.txt", "first"}, {"b.txt", "second"}, {"c.txt", "third"}});
        server.AddFault("/content/b.txt", one.fault);
        const auto updater = Updater();
        Check(updater);
        Run(updater);
        EXPECT_THAT(updater->ErrorMessage(), HasSubstr(one.error)) << one.what;
        EXPECT_FLOAT_EQ(updater->Progress(), 10 / 16.f) << one.what;
        EXPECT_FALSE(files::Exists(home + "/b.txt")) << one.what;
        EXPECT_THAT(ListedFiles(), ElementsAre("0.0.0.0", "a.txt", "c.txt"));
        server.ClearFaults();
        TakeRequests();
        Run(updater);
        EXPECT_EQ(updater->ErrorMessage(), "") << one.what;
        EXPECT_THAT(TakeRequests(), ElementsAre("GET b.txt")) << one.what;
        EXPECT_EQ(files::Read(home + "/version_config.json"), PublishedList());
    }
    Core::DownloadWorker::TIME_OUT = patience;
}

TEST_F(UpdateTest, AVersionThatComesMeanwhileIsTakenInstead) {
    Publish("1.0.0.1", {{"a.txt", "1"}, {"b.txt", "1"}});
    const auto updater = Updater();
    Check(updater);
    Publish("1.0.0.2", {{"a.txt", "1"}, {"b.txt", "2"}, {"c.txt", "2"}});
    Run(updater);
    EXPECT_EQ(updater->ErrorMessage(), "");
    EXPECT_EQ(
        InstalledFiles(),
        (Files{{"a.txt", "1"}, {"b.txt", "2"}, {"c.txt", "2"}, {"version_config.json", PublishedList()}}));
}

TEST_F(UpdateTest, AListThatLiesAboutSizesIsFoundOut) {
    Publish("1.0.0.1", {{"a.txt", std::string(50000, 'a')}});
    files::Write(folder + "/www/version_config.json", ReplaceAll(PublishedList(), "50000", "500"));
    EXPECT_EQ(Update(), "download failed");
    EXPECT_THAT(files::List(home), ElementsAre());
}

TEST_F(UpdateTest, AStoreMayKeepItsFilesPacked) {
    const std::string bytes(5000, 'a');
    Publish("1.0.0.1", {{"a.txt", bytes}, {"lamp.bundle", bytes}});
    // Some object stores send "aws-chunked" as the encoding, although the file isn't compressed.
    for (const std::string packing : {"gzip", "aws-chunked"}) {
        server.Route("GET", "/store/*", [&](const outside::Request& request, outside::Reply reply) {
            const std::string file = files::Read(folder + "/www/" + request.path.substr(7));
            reply.Header("Content-Encoding", packing).Send(packing == "gzip" ? GZip(file) : file);
        });
        files::Remove(home);
        // The beginning of this file was downloaded when the store didn't compress its files yet.
        files::Write(home + "/" + Bundle(bytes), bytes.substr(0, 20));
        const auto updater = std::make_shared<Impl::AssetsDownloader>(
            std::make_shared<Impl::Assets>(server.Url("/store"), "home", false));
        Check(updater);
        Run(updater);
        EXPECT_EQ(updater->ErrorMessage(), "");
        EXPECT_EQ(InstalledFiles(),
                  (Files{{"a.txt", bytes}, {Bundle(bytes), bytes}, {"version_config.json", PublishedList()}}))
            << packing;
    }
}

TEST_F(UpdateTest, AFullDiskIsToldOnce) {
    const std::string bytes(5000, 'a'), name = Bundle(bytes);
    Publish("1.0.0.1", {{"lamp.bundle", bytes}});
    files::CreateFolder(home);
    ASSERT_EQ(symlink("/dev/full", (home + "/" + name).c_str()), 0);
    int told = 0;
    app.bus.Subscribe(
        "OnDiskFull", [&](const Message&) { ++told; }, true);
    EXPECT_THAT(Update(), HasSubstr("Disk full. Path "));
    EXPECT_EQ(told, 1);
    EXPECT_EQ(TakeRequests().size(), 2u) << "another try finds no more room";
    files::Remove(home + "/" + name);
    EXPECT_EQ(Update(), "");
}

TEST_F(UpdateTest, WhatTheDiskHasLostComesAnew) {
    Publish("1.0.0.1", {{"a.txt", "a"}, {"b.txt", "b"}});
    const auto updater = Updater();
    Check(updater);
    g_diskLosesIn = 2;
    Run(updater);
    EXPECT_NE(updater->ErrorMessage(), "");
    TakeRequests();
    Run(updater);
    EXPECT_EQ(updater->ErrorMessage(), "");
    EXPECT_THAT(TakeRequests(), UnorderedElementsAre("GET a.txt", "GET b.txt"));
    const Files whole = InstalledFiles();

    // The disk loses data after it has stored a.txt. The next try can't download anything. The update after
    // that must still restore both files.
    files::Remove(home);
    Check(updater);
    server.AddFault("/content/b.txt", {.late = std::chrono::milliseconds(100)});
    g_diskLosesIn = 3;
    Run(updater);
    g_diskLosesIn = 0;
    server.ClearFaults();
    server.AddFault("/content/*", {.status = 503});
    Run(updater);
    server.ClearFaults();
    EXPECT_EQ(Update(), "");
    EXPECT_EQ(InstalledFiles(), whole);
}

TEST_F(UpdateTest, WhatTheDiskLostUnderAnEarlierRunComesAnew) {
    const std::string bytes(20000, 'a'), name = Bundle(bytes);
    Publish("1.0.0.1", {{"lamp.bundle", bytes}});
    // The disk has lost this file's data. The file still seems complete, because the system reads it from its
    // cache.
    files::Write(home + "/" + name, bytes);
    const auto updater = Updater();
    Check(updater);
    g_waits = false;
    g_diskHadLost = g_diskIsSlow = true;
    updater->StartUpdate();
    Await([] { return g_waits.load(); });
    EXPECT_TRUE(updater->Busy()) << "who waits for the disk isn't stuck";
    g_diskIsSlow = false;
    Await([&] { return updater->isDone(); });
    EXPECT_EQ(updater->ErrorMessage(), "");
    EXPECT_THAT(TakeRequests(), ElementsAre("GET version_config.json", "GET " + name));
}

TEST_F(UpdateTest, AKillInTheLastStepCostsNoFile) {
    const Files before = {{"a.txt", "old"}, {"b.txt", "old"}, {"c.txt", "old"}};
    for (const char* a : {"old", "new"}) {
        for (const char* next : {"1.0.0.1", "1.0.0.3"}) {
            SCOPED_TRACE(std::string(a) + " a.txt, then " + next);
            files::Remove(home);
            Publish("1.0.0.1", before);
            ASSERT_EQ(Update(), "");
            Publish("1.0.0.2", {{"a.txt", a}});
            // The files that would be left if the client were killed right after it has deleted b.txt.
            std::optional<Files> left;
            g_deleted = [&](const std::string& path) {
                if (!left && path == home + "/b.txt") left = InstalledFiles();
            };
            EXPECT_EQ(Update(), "");
            g_deleted = nullptr;
            ASSERT_TRUE(left);
            for (const auto& [path, bytes] : *left) files::Write(home + "/" + path, bytes);

            Publish(next, before);
            EXPECT_EQ(Update(), "");
            Files expected = before;
            expected["version_config.json"] = PublishedList();
            EXPECT_EQ(InstalledFiles(), expected);
        }
    }
}

TEST_F(UpdateTest, NothingGoesOnAfterAStop) {
    Files content;
    for (int i = 0; i < 40; ++i) content["file" + std::to_string(i)] = std::string(30000, 'a');
    Publish("1.0.0.1", content);
    server.AddFault("/content/file7", {.stallAfter = 5000});
    const auto updater = Updater();
    Check(updater);
    for (const bool blocking : {true, false}) {
        updater->StartUpdate();
        // The second time, "file7" may be the only file that is left, and its download stalls. So wait for
        // Progress(), which also counts incomplete files.
        Await([&] { return blocking ? updater->CurrentSize() > 0 : updater->Progress() > 0; });
        bool stopped = blocking;
        if (blocking)
            updater->StopUpdate();
        else
            updater->StopUpdateAsync([&] { stopped = true; });
        EXPECT_TRUE(updater->isDone());
        EXPECT_EQ(updater->ErrorMessage(), "");
        Await([&] { return stopped; });
        const Files left = InstalledFiles();
        for (int i = 0; i < 20; ++i) app.RunFrame();
        EXPECT_EQ(InstalledFiles(), left);
        // The version list has exactly the files that have arrived.
        Lines there{"0.0.0.0"};
        for (const auto& [path, bytes] : content) {
            if (left.contains(path)) there.push_back(path);
        }
        EXPECT_THAT(ListedFiles(), testing::UnorderedElementsAreArray(there));
    }
    // A cancelled check doesn't count as done.
    Utility::App::Instance()->StartTask(updater->CheckUpdate());
    updater->StopUpdate();
    for (int i = 0; i < 20; ++i) app.RunFrame();
    EXPECT_FALSE(updater->CheckUpdateDone());
    EXPECT_FALSE(updater->NeedUpdate());

    updater->StartUpdate();
    EXPECT_TRUE(updater->isDone());
    EXPECT_NE(updater->ErrorMessage(), "");
}

TEST_F(UpdateTest, WhoeverBeginsAfterAStopHasTheFilesAlone) {
    const Files content = {{"a.txt", "a"}, {"b.txt", "b"}};
    Publish("1.0.0.1", content);
    const auto updater = Updater(), other = Updater();
    Check(updater);
    server.AddFault("/content/b.txt", {.times = 1, .silent = true});
    g_waits = false;
    g_diskIsSlow = true;
    const size_t earlier = server.Requests().size();
    updater->StartUpdate();
    Await([&] { return g_waits && server.Requests().size() == earlier + 2; });
    updater->StopUpdateAsync(nullptr);
    TakeRequests();
    updater->StartUpdate();
    Utility::App::Instance()->StartTask(other->CheckUpdate());
    for (int i = 0; i < 100; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        app.RunFrame(0.001);
    }
    EXPECT_THAT(TakeRequests(), ElementsAre("GET version_config.json"));
    EXPECT_FALSE(other->CheckUpdateDone());

    g_diskIsSlow = false;
    Await([&] { return updater->isDone() && other->CheckUpdateDone(); });
    EXPECT_EQ(updater->ErrorMessage(), "");
    Files whole = content;
    whole["version_config.json"] = PublishedList();
    EXPECT_EQ(InstalledFiles(), whole);
}

}  // namespace engine::test
