#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <optional>

#include "tests/client/framework/update/UpdateTest.h"

namespace {

/// Which of the next calls of syncfs() fails, as if the disk had lost data. 1 is the next one, 0 none.
std::atomic<int> g_failingSync = 0;
/// Makes the next call of fdatasync() fail, as if the disk had lost data earlier.
std::atomic<bool> g_nextFlushFails = false;
/// `g_isDiskSlow`: while true, syncfs() and fdatasync() block. `g_hasWaited`: whether one of them has
/// blocked.
std::atomic<bool> g_isDiskSlow = false, g_hasWaited = false;
/// Called with the path of each deleted file.
std::function<void(const std::string&)> g_onDeleted;

void WaitForDisk() {
    for (; g_isDiskSlow; g_hasWaited = true) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

}  // namespace

// The client calls the next three functions instead of the system's.
extern "C" int syncfs(int file) noexcept {
    WaitForDisk();
    if (g_failingSync == 0 || --g_failingSync > 0) return static_cast<int>(syscall(SYS_syncfs, file));
    errno = EIO;
    return -1;
}
extern "C" int fdatasync(int file) {
    WaitForDisk();
    if (!g_nextFlushFails.exchange(false)) return static_cast<int>(syscall(SYS_fdatasync, file));
    errno = EIO;
    return -1;
}
extern "C" int remove(const char* path) noexcept {
    if (unlink(path) != 0) return rmdir(path);
    if (g_onDeleted) g_onDeleted(path);
    return 0;
}

namespace engine::test {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

TEST_F(UpdateTest, PublishedFilesAreInstalledOnce) {
    Publish("1.0.0.1", {{"50% #1?.txt", "1"}, {"b/空.txt", "2"}, {"empty.txt", ""}});
    const auto updater = CheckForUpdate();
    EXPECT_TRUE(updater->NeedUpdate());
    EXPECT_TRUE(updater->isDone());  // no update is running yet

    RunUpdate(updater);
    EXPECT_EQ(updater->ErrorMessage(), "");
    EXPECT_EQ(updater->Progress(), 1);
    EXPECT_EQ(updater->CurrentSize(), 2);  // in bytes
    EXPECT_EQ(InstalledFiles(),
              WithVersionList({{"50% #1?.txt", "1"}, {"b/空.txt", "2"}, {"empty.txt", ""}}));

    // The next update finds nothing new.
    TakeRequests();
    EXPECT_EQ(CheckAndUpdate(), "");
    EXPECT_THAT(TakeRequests(), ElementsAre("GET version_config.json"));
}

TEST_F(UpdateTest, BundleDownloadContinuesWithBytesOnTheDevice) {
    const std::string bytes = std::string(20000, 'a') + std::string(20000, 'b');
    const std::string firstPart = bytes.substr(0, 15000);
    // HEAD asks for the bundle's size, and GET for its bytes.
    const struct {
        const char* what;
        std::string onDevice;
        outside::Fault fault;
        const char* requests;
    } cases[] = {
        {"the whole bundle", bytes, {}, "HEAD lamp"},
        {"the first part", firstPart, {}, "HEAD lamp, GET lamp bytes=15000-"},
        {"too many bytes", bytes + "more", {}, "HEAD lamp, GET lamp"},
        {"wrong bytes", std::string(40000, 'x'), {}, "HEAD lamp, GET lamp"},
        {"the first part, and the server always sends the whole bundle",
         firstPart,
         {.ignoreRange = true},
         "HEAD lamp, GET lamp bytes=15000-"},
        {"the first part, and the server refuses HEAD",
         firstPart,
         {.times = 1, .status = 405},
         "HEAD lamp, GET lamp bytes=15000-"},
        {"nothing, and the first connection breaks", "", {.times = 1, .cutAfter = 0}, "GET lamp, GET lamp"},
    };
    const std::string name = BundleName("lamp", bytes);
    for (const auto& [what, onDevice, fault, requests] : cases) {
        SCOPED_TRACE(what);
        files::Remove(home);
        server.ClearFaults();
        Publish("1.0.0.1", {{"lamp.bundle", bytes}});
        if (!onDevice.empty()) files::Write(home + "/" + name, onDevice);
        server.AddFault("/content/lamp*", fault);
        TakeRequests();

        EXPECT_EQ(CheckAndUpdate(), "");
        EXPECT_EQ(InstalledFiles(), WithVersionList({{name, bytes}}));
        EXPECT_EQ(ReplaceAll(Join(TakeRequests(), ", "), name, "lamp"),
                  std::string("GET version_config.json, ") + requests);
    }
}

TEST_F(UpdateTest, OnlyTheFailedFileIsDownloadedAgain) {
    // The client gives silent servers up after 100 milliseconds, so that the test is quick.
    const int usualTimeout = std::exchange(Core::DownloadWorker::TIME_OUT, 100);
    const struct {
        const char* what;
        outside::Fault fault;
        const char* error;
    } cases[] = {
        {"wrong bytes", {.otherBytes = true}, "MD5 check failed"},
        {"an error page", {.status = 404}, "status 404"},
        {"no answer", {.silent = true}, "too long"},
        {"only three bytes", {.stallAfter = 3}, "too long"},
    };
    for (const auto& [what, fault, error] : cases) {
        SCOPED_TRACE(what);
        files::Remove(home);
        Publish("1.0.0.1", {{"a.txt", "aa"}, {"broken.txt", "bbbb"}, {"c.txt", "cc"}});

        server.AddFault("/content/broken.txt", fault);
        const auto updater = CheckForUpdate();
        RunUpdate(updater);
        EXPECT_THAT(updater->ErrorMessage(), HasSubstr(error));
        EXPECT_FLOAT_EQ(updater->Progress(), 0.5f);  // four of eight bytes
        EXPECT_FALSE(files::Exists(home + "/broken.txt"));
        EXPECT_THAT(ListedFiles(), ElementsAre("a.txt", "c.txt"));
        EXPECT_EQ(InstalledVersion(), "0.0.0.0");  // no version is complete yet

        server.ClearFaults();
        TakeRequests();
        RunUpdate(updater);
        EXPECT_EQ(updater->ErrorMessage(), "");
        EXPECT_THAT(TakeRequests(), ElementsAre("GET broken.txt"));
        EXPECT_EQ(files::Read(home + "/version_config.json"), PublishedList());
    }
    Core::DownloadWorker::TIME_OUT = usualTimeout;
}

TEST_F(UpdateTest, VersionPublishedAfterTheCheckIsInstalledInstead) {
    Publish("1.0.0.1", {{"a.txt", "1"}, {"b.txt", "1"}});
    const auto updater = CheckForUpdate();
    const Files newContent = {{"a.txt", "1"}, {"b.txt", "2"}, {"c.txt", "2"}};
    Publish("1.0.0.2", newContent);
    RunUpdate(updater);
    EXPECT_EQ(updater->ErrorMessage(), "");
    EXPECT_EQ(InstalledFiles(), WithVersionList(newContent));
}

TEST_F(UpdateTest, FileThatIsLargerThanListedFailsTheUpdate) {
    // The file has 50,000 bytes, but the version list says 500.
    Publish("1.0.0.1", {{"a.txt", std::string(50000, 'a')}});
    files::Write(folder + "/www/version_config.json", ReplaceAll(PublishedList(), "50000", "500"));
    EXPECT_EQ(CheckAndUpdate(), "download failed");
    EXPECT_THAT(files::List(home), ElementsAre());
}

TEST_F(UpdateTest, FilesWithContentEncodingAreInstalledUnpacked) {
    const std::string bytes(5000, 'a'), lamp = BundleName("lamp", bytes);
    Publish("1.0.0.1", {{"a.txt", bytes}, {"lamp.bundle", bytes}});
    // Despite its name, the encoding "aws-chunked" leaves the bytes as they are.
    for (const std::string encoding : {"gzip", "aws-chunked"}) {
        server.Route("GET", "/encoded/*", [&](const outside::Request& request, outside::Reply reply) {
            const std::string file = files::Read(ReplaceAll(request.path, "/encoded", folder + "/www"));
            reply.Header("Content-Encoding", encoding).Send(encoding == "gzip" ? GZip(file) : file);
        });
        files::Remove(home);
        // The device has the first bytes of the bundle from an earlier, plain download.
        files::Write(home + "/" + lamp, bytes.substr(0, 20));
        const auto updater = MakeUpdater("/encoded");
        CheckForUpdate(updater);
        RunUpdate(updater);
        EXPECT_EQ(updater->ErrorMessage(), "");
        EXPECT_EQ(InstalledFiles(), WithVersionList({{"a.txt", bytes}, {lamp, bytes}})) << encoding;
    }
}

// --- Disks that are full, slow or lose data

TEST_F(UpdateTest, FullDiskIsReportedOnceAndStopsTheUpdate) {
    const std::string bytes(5000, 'a'), lamp = home + "/" + BundleName("lamp", bytes);
    Publish("1.0.0.1", {{"lamp.bundle", bytes}});
    // Writing to /dev/full fails as on a full disk.
    files::CreateFolder(home);
    ASSERT_EQ(symlink("/dev/full", lamp.c_str()), 0);
    int reports = 0;
    app.bus.Subscribe(
        "OnDiskFull", [&](const Message&) { ++reports; }, /*immediate=*/true);

    EXPECT_THAT(CheckAndUpdate(), HasSubstr("Disk full. Path "));
    EXPECT_EQ(reports, 1);
    // The client has requested the version list and the bundle, each of them only once.
    EXPECT_EQ(TakeRequests().size(), 2u);

    files::Remove(lamp);  // now there's space again
    EXPECT_EQ(CheckAndUpdate(), "");
}

TEST_F(UpdateTest, FilesThatTheDiskDidNotStoreAreDownloadedAgain) {
    Publish("1.0.0.1", {{"a.txt", "a"}, {"b.txt", "b"}});
    const auto updater = CheckForUpdate();
    g_failingSync = 2;  // the one after the download
    RunUpdate(updater);
    EXPECT_NE(updater->ErrorMessage(), "");

    TakeRequests();
    RunUpdate(updater);
    EXPECT_EQ(updater->ErrorMessage(), "");
    EXPECT_THAT(TakeRequests(), UnorderedElementsAre("GET a.txt", "GET b.txt"));
    EXPECT_EQ(InstalledFiles(), WithVersionList({{"a.txt", "a"}, {"b.txt", "b"}}));
}

TEST_F(UpdateTest, FileLostByTheDiskIsRestoredEvenIfTheNextTryFails) {
    Publish("1.0.0.1", {{"a.txt", "a"}, {"b.txt", "b"}});
    const auto updater = CheckForUpdate();

    // The disk stores a.txt with the second sync. The server sends b.txt after that, and the third sync
    // fails.
    server.Route("GET", "/content/b.txt", [&](const outside::Request&, outside::Reply reply) {
        const auto waitForSecondSync = [] {
            while (g_failingSync > 1) std::this_thread::sleep_for(std::chrono::milliseconds(1));
            return std::string("b");
        };
        server.RunInBackground("b.txt", waitForSecondSync,
                               [reply](const std::optional<std::string>& text) { reply.Send(*text); });
    });
    g_failingSync = 3;
    RunUpdate(updater);
    EXPECT_NE(updater->ErrorMessage(), "");

    server.AddFault("/content/*", {.status = 503});
    RunUpdate(updater);
    EXPECT_NE(updater->ErrorMessage(), "");
    server.ClearFaults();

    EXPECT_EQ(CheckAndUpdate(), "");
    EXPECT_EQ(InstalledFiles(), WithVersionList({{"a.txt", "a"}, {"b.txt", "b"}}));
}

TEST_F(UpdateTest, BundleLostByTheDiskBeforeTheUpdateIsDownloadedAgain) {
    const std::string bytes(20000, 'a'), name = BundleName("lamp", bytes);
    Publish("1.0.0.1", {{"lamp.bundle", bytes}});
    // The bundle seems complete until the client asks the disk whether it's stored.
    files::Write(home + "/" + name, bytes);
    const auto updater = CheckForUpdate();

    // While the update waits for a slow disk, it says that it's busy, so that nobody stops it as stuck.
    g_hasWaited = false;
    g_nextFlushFails = g_isDiskSlow = true;
    updater->StartUpdate();
    RunFramesUntil([] { return g_hasWaited.load(); });
    EXPECT_TRUE(updater->Busy());

    // When the disk reports the loss, the update downloads the bundle.
    g_isDiskSlow = false;
    RunFramesUntil([&] { return updater->isDone(); });
    EXPECT_EQ(updater->ErrorMessage(), "");
    EXPECT_THAT(TakeRequests(), ElementsAre("GET version_config.json", "GET " + name));
}

// --- Updates that are killed or stopped

TEST_F(UpdateTest, KillWhileOldFilesAreDeletedLosesNoFile) {
    const Files oldFiles = {{"a.txt", "old"}, {"b.txt", "old"}, {"c.txt", "old"}};
    // The text of a.txt in version 1.0.0.2, and the version in which the old files are published again.
    const std::pair<const char*, const char*> cases[] = {
        {"old", "1.0.0.1"}, {"old", "1.0.0.3"}, {"new", "1.0.0.1"}, {"new", "1.0.0.3"}};
    for (const auto& [text, lastVersion] : cases) {
        SCOPED_TRACE(std::string(text) + " a.txt, then " + lastVersion);
        files::Remove(home);
        Publish("1.0.0.1", oldFiles);
        ASSERT_EQ(CheckAndUpdate(), "");

        // Version 1.0.0.2 has neither b.txt nor c.txt. Note which files are left just after the update has
        // deleted b.txt.
        Publish("1.0.0.2", {{"a.txt", text}});
        std::optional<Files> filesAtKill;
        g_onDeleted = [&](const std::string& path) {
            if (!filesAtKill && path == home + "/b.txt") filesAtKill = InstalledFiles();
        };
        EXPECT_EQ(CheckAndUpdate(), "");
        g_onDeleted = nullptr;

        // Go back to that moment, as if the client had been killed then.
        ASSERT_TRUE(filesAtKill);
        for (const auto& [path, bytes] : *filesAtKill) files::Write(home + "/" + path, bytes);

        Publish(lastVersion, oldFiles);
        EXPECT_EQ(CheckAndUpdate(), "");
        EXPECT_EQ(InstalledFiles(), WithVersionList(oldFiles));
    }
}

TEST_F(UpdateTest, StoppedUpdateChangesNoMoreFiles) {
    Files content;
    for (int i = 0; i < 40; ++i) content["file" + std::to_string(i)] = std::string(30000, 'a');
    Publish("1.0.0.1", content);
    for (const bool blocks : {true, false}) {
        // This file never arrives, so the update can't end before it's stopped.
        server.AddFault("/content/file7", {.stallAfter = 5000});
        files::Remove(home);
        const auto updater = CheckForUpdate();
        updater->StartUpdate();
        const auto hasFirstFile = [&] { return updater->CurrentSize() > 0; };
        RunFramesUntil(hasFirstFile);

        bool hasStopped = false;
        if (blocks) {
            updater->StopUpdate();
            hasStopped = true;
        } else {
            updater->StopUpdateAsync([&] { hasStopped = true; });
        }
        EXPECT_TRUE(updater->isDone());
        EXPECT_EQ(updater->ErrorMessage(), "");
        RunFramesUntil([&] { return hasStopped; });

        const Files left = InstalledFiles();
        RunFramesForAWhile();
        EXPECT_EQ(InstalledFiles(), left);

        // The version list has exactly the files that have arrived.
        Lines arrived;
        for (const auto& [path, bytes] : content) {
            if (left.contains(path)) arrived.push_back(path);
        }
        EXPECT_THAT(ListedFiles(), testing::UnorderedElementsAreArray(arrived));
        EXPECT_EQ(InstalledVersion(), "0.0.0.0");

        // The same updater can continue.
        server.ClearFaults();
        RunUpdate(updater);
        EXPECT_EQ(updater->ErrorMessage(), "");
        EXPECT_EQ(InstalledFiles(), WithVersionList(content));
    }
}

TEST_F(UpdateTest, StoppedCheckIsNotDoneAndAllowsNoUpdate) {
    Publish("1.0.0.1", {{"a.txt", "a"}});
    const auto updater = CheckForUpdate();
    EXPECT_TRUE(updater->NeedUpdate());

    // Stop a second check.
    Utility::App::Instance()->StartTask(updater->CheckUpdate());
    updater->StopUpdate();
    RunFramesForAWhile();
    EXPECT_FALSE(updater->CheckUpdateDone());
    EXPECT_FALSE(updater->NeedUpdate());

    updater->StartUpdate();
    EXPECT_TRUE(updater->isDone());
    EXPECT_NE(updater->ErrorMessage(), "");
}

TEST_F(UpdateTest, NextUpdateAndCheckWaitUntilTheStoppedUpdateHasEnded) {
    const Files content = {{"a.txt", "a"}, {"b.txt", "b"}};
    Publish("1.0.0.1", content);
    const auto updater = CheckForUpdate(), otherUpdater = MakeUpdater();

    // Stop an update while it waits for the disk to store a.txt, and for the server to send b.txt.
    server.AddFault("/content/b.txt", {.times = 1, .silent = true});
    g_hasWaited = false;
    g_isDiskSlow = true;
    updater->StartUpdate();
    const auto hasRequestedFiles = [&] { return server.Requests().size() == 3; };  // and the version list
    RunFramesUntil([&] { return g_hasWaited && hasRequestedFiles(); });
    updater->StopUpdateAsync(nullptr);
    TakeRequests();

    // The disk is still busy with the stopped update. The check only requests the version list meanwhile, and
    // the next update nothing.
    updater->StartUpdate();
    Utility::App::Instance()->StartTask(otherUpdater->CheckUpdate());
    RunFramesUntil([&] { return server.Requests().size() > 3; });
    RunFramesForAWhile();
    EXPECT_THAT(TakeRequests(), ElementsAre("GET version_config.json"));
    EXPECT_FALSE(otherUpdater->CheckUpdateDone());

    g_isDiskSlow = false;
    RunFramesUntil([&] { return updater->isDone() && otherUpdater->CheckUpdateDone(); });
    EXPECT_EQ(updater->ErrorMessage(), "");
    EXPECT_EQ(InstalledFiles(), WithVersionList(content));
}

}  // namespace engine::test
