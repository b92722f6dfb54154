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

/// Returns the name under which the bundle "lamp.bundle" is published if it has these bytes.
std::string LampBundleName(const std::string& bytes) { return "lamp_" + ToHex(Md5(bytes)) + ".bundle"; }

}  // namespace

TEST_F(UpdateTest, PublishedFilesAreInstalledOnce) {
    Publish("1.0.0.1", {{"50% #1?.txt", "1"}, {"b/空.txt", "2"}, {"empty.txt", ""}});
    const auto updater = MakeUpdater();
    EXPECT_TRUE(updater->isDone());
    CheckForUpdate(updater);
    EXPECT_TRUE(updater->NeedUpdate());

    // The first update installs all files, and the version list.
    RunUpdate(updater);
    EXPECT_EQ(updater->ErrorMessage(), "");
    EXPECT_EQ(updater->Progress(), 1);
    // Two files with one byte each.
    EXPECT_EQ(updater->CurrentSize(), 2);
    EXPECT_EQ(InstalledFiles(), (Files{{"50% #1?.txt", "1"},
                                       {"b/空.txt", "2"},
                                       {"empty.txt", ""},
                                       {"version_config.json", PublishedList()}}));

    // The second one finds nothing new, and only downloads the version list.
    TakeRequests();
    EXPECT_EQ(CheckAndUpdate(), "");
    EXPECT_THAT(TakeRequests(), ElementsAre("GET version_config.json"));
}

TEST_F(UpdateTest, BundleDownloadContinuesWithBytesOnTheDevice) {
    const std::string bytes = std::string(20000, 'a') + std::string(20000, 'b'), name = LampBundleName(bytes);
    const std::string half = bytes.substr(0, 15000);
    const struct {
        const char* what;
        std::string onDevice;
        outside::Fault fault;
        /// What the client requests for the bundle: the method, and the range if there is one.
        Lines requests;
    } cases[] = {
        {"whole on the device", bytes, {}, {"HEAD"}},
        {"half on the device", half, {}, {"HEAD", "GET bytes=15000-"}},
        {"too much on the device", bytes + "more", {}, {"HEAD", "GET"}},
        {"half, server ignores ranges", half, {.ignoreRange = true}, {"HEAD", "GET bytes=15000-"}},
        {"half, server refuses HEAD", half, {.times = 1, .status = 405}, {"HEAD", "GET bytes=15000-"}},
        {"other bytes on the device", std::string(40000, 'x'), {}, {"HEAD", "GET"}},
        {"nothing, connection breaks once", "", {.times = 1, .cutAfter = 0}, {"GET", "GET"}},
    };
    for (const auto& one : cases) {
        files::Remove(home);
        server.ClearFaults();
        Publish("1.0.0.1", {{"lamp.bundle", bytes}});
        if (!one.onDevice.empty()) files::Write(home + "/" + name, one.onDevice);
        server.AddFault("/content/lamp*", one.fault);
        TakeRequests();

        EXPECT_EQ(CheckAndUpdate(), "") << one.what;
        EXPECT_EQ(InstalledFiles(), (Files{{name, bytes}, {"version_config.json", PublishedList()}}))
            << one.what;
        Lines expected{"GET version_config.json"};
        for (const std::string& line : one.requests) {
            const size_t blank = std::min(line.find(' '), line.size());
            expected.push_back(line.substr(0, blank) + " " + name + line.substr(blank));
        }
        EXPECT_EQ(TakeRequests(), expected) << one.what;
    }
}

TEST_F(UpdateTest, OnlyTheFailedFileIsDownloadedAgain) {
    // Silent servers are given up after 100 milliseconds, so that the test is quick.
    const int usualTimeout = std::exchange(Core::DownloadWorker::TIME_OUT, 100);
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

        // The first update fails because of b.txt. The other files arrive.
        server.AddFault("/content/b.txt", one.fault);
        const auto updater = MakeUpdater();
        CheckForUpdate(updater);
        RunUpdate(updater);
        EXPECT_THAT(updater->ErrorMessage(), HasSubstr(one.error)) << one.what;
        // "first" and "third" have 5 bytes each, and "second" has 6.
        EXPECT_FLOAT_EQ(updater->Progress(), 10 / 16.f) << one.what;
        EXPECT_FALSE(files::Exists(home + "/b.txt")) << one.what;
        // Before the first complete update, the version is zero.
        EXPECT_THAT(ListedFiles(), ElementsAre("0.0.0.0", "a.txt", "c.txt"));

        // The next update only needs b.txt.
        server.ClearFaults();
        TakeRequests();
        RunUpdate(updater);
        EXPECT_EQ(updater->ErrorMessage(), "") << one.what;
        EXPECT_THAT(TakeRequests(), ElementsAre("GET b.txt")) << one.what;
        EXPECT_EQ(files::Read(home + "/version_config.json"), PublishedList());
    }
    Core::DownloadWorker::TIME_OUT = usualTimeout;
}

TEST_F(UpdateTest, VersionPublishedAfterTheCheckIsInstalledInstead) {
    Publish("1.0.0.1", {{"a.txt", "1"}, {"b.txt", "1"}});
    const auto updater = MakeUpdater();
    CheckForUpdate(updater);
    Publish("1.0.0.2", {{"a.txt", "1"}, {"b.txt", "2"}, {"c.txt", "2"}});
    RunUpdate(updater);
    EXPECT_EQ(updater->ErrorMessage(), "");
    EXPECT_EQ(
        InstalledFiles(),
        (Files{{"a.txt", "1"}, {"b.txt", "2"}, {"c.txt", "2"}, {"version_config.json", PublishedList()}}));
}

TEST_F(UpdateTest, FileThatIsLargerThanListedFailsTheUpdate) {
    Publish("1.0.0.1", {{"a.txt", std::string(50000, 'a')}});
    files::Write(folder + "/www/version_config.json", ReplaceAll(PublishedList(), "50000", "500"));
    EXPECT_EQ(CheckAndUpdate(), "download failed");
    EXPECT_THAT(files::List(home), ElementsAre());
}

TEST_F(UpdateTest, FilesWithContentEncodingAreInstalledUnpacked) {
    const std::string bytes(5000, 'a');
    Publish("1.0.0.1", {{"a.txt", bytes}, {"lamp.bundle", bytes}});
    // Some object stores send "aws-chunked" as the encoding, although the file isn't compressed.
    for (const std::string encoding : {"gzip", "aws-chunked"}) {
        server.Route("GET", "/store/*", [&](const outside::Request& request, outside::Reply reply) {
            const std::string file = files::Read(folder + "/www/" + request.path.substr(7));
            reply.Header("Content-Encoding", encoding).Send(encoding == "gzip" ? GZip(file) : file);
        });
        files::Remove(home);
        // The beginning of this file was downloaded when the store didn't compress its files yet.
        files::Write(home + "/" + LampBundleName(bytes), bytes.substr(0, 20));
        const auto updater = std::make_shared<Impl::AssetsDownloader>(
            std::make_shared<Impl::Assets>(server.Url("/store"), "home", false));
        CheckForUpdate(updater);
        RunUpdate(updater);
        EXPECT_EQ(updater->ErrorMessage(), "");
        EXPECT_EQ(InstalledFiles(), (Files{{"a.txt", bytes},
                                           {LampBundleName(bytes), bytes},
                                           {"version_config.json", PublishedList()}}))
            << encoding;
    }
}

TEST_F(UpdateTest, FullDiskIsReportedOnceAndStopsTheUpdate) {
    const std::string bytes(5000, 'a'), name = LampBundleName(bytes);
    Publish("1.0.0.1", {{"lamp.bundle", bytes}});
    // Writing to /dev/full fails as on a full disk.
    files::CreateFolder(home);
    ASSERT_EQ(symlink("/dev/full", (home + "/" + name).c_str()), 0);
    int reports = 0;
    app.bus.Subscribe(
        "OnDiskFull", [&](const Message&) { ++reports; }, true);

    EXPECT_THAT(CheckAndUpdate(), HasSubstr("Disk full. Path "));
    EXPECT_EQ(reports, 1);
    // The version list and the bundle, which isn't tried again.
    EXPECT_EQ(TakeRequests().size(), 2u);

    // With free space, the next update succeeds.
    files::Remove(home + "/" + name);
    EXPECT_EQ(CheckAndUpdate(), "");
}

TEST_F(UpdateTest, FilesLostByTheDiskDuringAnUpdateAreDownloadedAgain) {
    Publish("1.0.0.1", {{"a.txt", "a"}, {"b.txt", "b"}});
    const auto updater = MakeUpdater();
    CheckForUpdate(updater);

    // The first update calls syncfs() before and after the download. The second call fails, so the disk may
    // have lost both files.
    g_diskLosesIn = 2;
    RunUpdate(updater);
    EXPECT_NE(updater->ErrorMessage(), "");
    TakeRequests();
    RunUpdate(updater);
    EXPECT_EQ(updater->ErrorMessage(), "");
    EXPECT_THAT(TakeRequests(), UnorderedElementsAre("GET a.txt", "GET b.txt"));
    const Files complete = InstalledFiles();

    // On an empty device, the disk loses data after it has stored a.txt. The next try can't download
    // anything. The update after that must still restore both files.
    files::Remove(home);
    CheckForUpdate(updater);
    server.AddFault("/content/b.txt", {.late = std::chrono::milliseconds(100)});
    g_diskLosesIn = 3;
    RunUpdate(updater);
    g_diskLosesIn = 0;
    server.ClearFaults();
    server.AddFault("/content/*", {.status = 503});
    RunUpdate(updater);
    server.ClearFaults();
    EXPECT_EQ(CheckAndUpdate(), "");
    EXPECT_EQ(InstalledFiles(), complete);
}

TEST_F(UpdateTest, BundleLostByTheDiskBeforeTheUpdateIsDownloadedAgain) {
    const std::string bytes(20000, 'a'), name = LampBundleName(bytes);
    Publish("1.0.0.1", {{"lamp.bundle", bytes}});
    // The disk has lost this file's data. The file still seems complete, because the system reads it from its
    // cache.
    files::Write(home + "/" + name, bytes);
    const auto updater = MakeUpdater();
    CheckForUpdate(updater);

    // While the update waits for a slow disk, it says that it's busy. So nobody stops it as stuck.
    g_waits = false;
    g_diskHadLost = g_diskIsSlow = true;
    updater->StartUpdate();
    RunFramesUntil([] { return g_waits.load(); });
    EXPECT_TRUE(updater->Busy());

    // When the disk reports the loss, the update downloads the bundle.
    g_diskIsSlow = false;
    RunFramesUntil([&] { return updater->isDone(); });
    EXPECT_EQ(updater->ErrorMessage(), "");
    EXPECT_THAT(TakeRequests(), ElementsAre("GET version_config.json", "GET " + name));
}

TEST_F(UpdateTest, KillWhileOldFilesAreDeletedLosesNoFile) {
    const Files before = {{"a.txt", "old"}, {"b.txt", "old"}, {"c.txt", "old"}};
    // Version 1.0.0.2 has no b.txt and c.txt. After the kill, the old files are published again: as the old
    // version or as a newer one.
    for (const char* a : {"old", "new"}) {
        for (const char* next : {"1.0.0.1", "1.0.0.3"}) {
            SCOPED_TRACE(std::string(a) + " a.txt, then " + next);
            files::Remove(home);
            Publish("1.0.0.1", before);
            ASSERT_EQ(CheckAndUpdate(), "");
            Publish("1.0.0.2", {{"a.txt", a}});
            // The files that would be left if the client were killed right after it has deleted b.txt.
            std::optional<Files> left;
            g_deleted = [&](const std::string& path) {
                if (!left && path == home + "/b.txt") left = InstalledFiles();
            };
            EXPECT_EQ(CheckAndUpdate(), "");
            g_deleted = nullptr;
            ASSERT_TRUE(left);
            for (const auto& [path, bytes] : *left) files::Write(home + "/" + path, bytes);

            // The next update must notice that b.txt is missing.
            Publish(next, before);
            EXPECT_EQ(CheckAndUpdate(), "");
            Files expected = before;
            expected["version_config.json"] = PublishedList();
            EXPECT_EQ(InstalledFiles(), expected);
        }
    }
}

TEST_F(UpdateTest, StoppedUpdateChangesNoMoreFiles) {
    Files content;
    for (int i = 0; i < 40; ++i) content["file" + std::to_string(i)] = std::string(30000, 'a');
    Publish("1.0.0.1", content);
    server.AddFault("/content/file7", {.stallAfter = 5000});
    const auto updater = MakeUpdater();
    CheckForUpdate(updater);
    for (const bool blocking : {true, false}) {
        updater->StartUpdate();
        // The second time, "file7" may be the only file that is left, and its download stalls. So wait for
        // Progress(), which also counts incomplete files.
        RunFramesUntil([&] { return blocking ? updater->CurrentSize() > 0 : updater->Progress() > 0; });
        bool stopped = blocking;
        if (blocking)
            updater->StopUpdate();
        else
            updater->StopUpdateAsync([&] { stopped = true; });
        EXPECT_TRUE(updater->isDone());
        EXPECT_EQ(updater->ErrorMessage(), "");
        RunFramesUntil([&] { return stopped; });

        const Files left = InstalledFiles();
        for (int i = 0; i < 20; ++i) app.RunFrame();
        EXPECT_EQ(InstalledFiles(), left);
        // The version list has exactly the files that have arrived.
        Lines arrived{"0.0.0.0"};
        for (const auto& [path, bytes] : content) {
            if (left.contains(path)) arrived.push_back(path);
        }
        EXPECT_THAT(ListedFiles(), testing::UnorderedElementsAreArray(arrived));
    }
}

TEST_F(UpdateTest, StoppedCheckIsNotDoneAndAllowsNoUpdate) {
    Publish("1.0.0.1", {{"a.txt", "a"}});
    const auto updater = MakeUpdater();
    // An earlier check has found an update. Its result doesn't count any more.
    CheckForUpdate(updater);
    Utility::App::Instance()->StartTask(updater->CheckUpdate());
    updater->StopUpdate();
    for (int i = 0; i < 20; ++i) app.RunFrame();
    EXPECT_FALSE(updater->CheckUpdateDone());
    EXPECT_FALSE(updater->NeedUpdate());

    updater->StartUpdate();
    EXPECT_TRUE(updater->isDone());
    EXPECT_NE(updater->ErrorMessage(), "");
}

TEST_F(UpdateTest, NextUpdateAndCheckWaitUntilTheStoppedUpdateHasEnded) {
    const Files content = {{"a.txt", "a"}, {"b.txt", "b"}};
    Publish("1.0.0.1", content);
    const auto updater = MakeUpdater(), other = MakeUpdater();
    CheckForUpdate(updater);

    // Stop an update while it waits for the disk to store a.txt, and for the server to send b.txt.
    server.AddFault("/content/b.txt", {.times = 1, .silent = true});
    g_waits = false;
    g_diskIsSlow = true;
    const size_t earlier = server.Requests().size();
    updater->StartUpdate();
    RunFramesUntil([&] { return g_waits && server.Requests().size() == earlier + 2; });
    updater->StopUpdateAsync(nullptr);

    // As long as the disk is slow, neither the next update nor the check of another updater gets further than
    // the version list.
    TakeRequests();
    updater->StartUpdate();
    Utility::App::Instance()->StartTask(other->CheckUpdate());
    for (int i = 0; i < 100; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        app.RunFrame(0.001);
    }
    EXPECT_THAT(TakeRequests(), ElementsAre("GET version_config.json"));
    EXPECT_FALSE(other->CheckUpdateDone());

    // Then both complete.
    g_diskIsSlow = false;
    RunFramesUntil([&] { return updater->isDone() && other->CheckUpdateDone(); });
    EXPECT_EQ(updater->ErrorMessage(), "");
    Files expected = content;
    expected["version_config.json"] = PublishedList();
    EXPECT_EQ(InstalledFiles(), expected);
}

}  // namespace engine::test
