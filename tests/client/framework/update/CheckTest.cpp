#include "engine/base/Errors.h"
#include "tests/client/framework/update/UpdateTest.h"

namespace engine::test {

using Core::UpdateItems;

namespace {

/// Returns the text of a version list. `contents`: path and checksum of each file. Each file has `size`
/// bytes.
std::string MakeList(const std::string& version, const std::vector<std::array<std::string, 2>>& contents,
                     int64_t size = 10) {
    UpdateItems items;
    for (const auto& [path, md5] : contents) items.Set(path, {md5, size, path});
    return Core::VersionList::Write(version, items);
}

/// Returns the paths of these files, separated by blanks.
std::string PathsOf(const UpdateItems& items) {
    std::string paths;
    for (const auto& [path, item] : items) paths += (paths.empty() ? "" : " ") + path;
    return paths;
}

}  // namespace

TEST_F(UpdateTest, PackagePathIsSplitIntoRootAndName) {
    const Impl::Assets deep("u", "a/b/c", true);
    EXPECT_EQ(deep.GetRoot(), "a");
    EXPECT_EQ(deep.GetName(), "b/c");
    EXPECT_EQ(deep.GetUrlPath(), "u");

    // A path with a single folder has neither.
    const Impl::Assets flat("", "home", false);
    EXPECT_EQ(flat.GetRoot(), "");
    EXPECT_EQ(flat.GetName(), "");
    EXPECT_EQ(flat.GetLocal(), folders::Persistent() + "/home");
}

TEST_F(UpdateTest, OnlyPlainRelativePathsStayInTheirFolder) {
    for (const char* good : {"a", "a/b.bundle", "..a/b..", "空间"})
        EXPECT_TRUE(Core::StaysInFolder(good)) << good;
    for (const char* bad : {"", "/a", "a/", "a//b", "..", "a/../b", "./a", "a\\..\\b"})
        EXPECT_FALSE(Core::StaysInFolder(bad)) << bad;
}

TEST_F(UpdateTest, VersionListsDecideWhichFilesToDownload) {
    const std::string none;
    const struct {
        const char* what;
        /// The version lists on the device, among the shipped files and on the server. Empty: there is none.
        std::string local, shipped, remote;
        std::string downloads;
        /// Size of the published version and of `downloads`. Each file has 10 bytes.
        int64_t totalSize, updateSize;
    } cases[] = {
        {"changed and new files", MakeList("1.0.0.1", {{"a", "1"}, {"b", "1"}}), none,
         MakeList("1.0.0.2", {{"a", "1"}, {"b", "2"}, {"c", "1"}}), "b c", 30, 20},
        {"10 is newer than 9", MakeList("1.0.0.9", {}), none, MakeList("1.0.0.10", {{"a", "1"}}), "a", 10,
         10},
        {"a missing number ranks lowest", MakeList("1.0.0.0", {}), none, MakeList("1.0", {{"a", "1"}}), "",
         10, 0},
        {"the first version is above zero", none, none, MakeList("0.0.0.0", {{"a", "1"}}), "", 10, 0},
        {"no version counts as old", MakeList("", {{"a", "1"}}), none,
         MakeList("0.0", {{"a", "1"}, {"b", "1"}}), "b", 20, 10},
        {"shipped as new as the network's", none, MakeList("1.0.0.0", {{"a", "1"}}),
         MakeList("1.0.0.0", {{"a", "1"}}), "", 10, 0},
        {"shipped newer than the device's", MakeList("1.0.0.0", {{"b", "1"}}),
         MakeList("1.0.0.1", {{"a", "1"}}), MakeList("1.0.0.2", {{"a", "1"}, {"b", "1"}}), "b", 20, 10},
        {"a list that was cut off", MakeList("1.0.0.2", {{"a", "1"}}).substr(0, 30), none,
         MakeList("1.0.0.2", {{"a", "1"}}), "a", 10, 10},
        {"damaged, while an older version is published", MakeList("1.0.0.2", {{"a", ""}, {"b", "1"}}), none,
         MakeList("1.0.0.1", {{"a", "1"}, {"b", "1"}}), "a", 20, 10},
        {"no list from the network", none, none, "<html>sorry</html>", "", 0, 0},
        {"an error in JSON", none, none, R"({"code":"ServiceUnavailable"})", "", 0, 0},
        {"a file outside the package's folder", none, none, MakeList("1.0.0.2", {{"a", "1"}, {"../b", "1"}}),
         "", 0, 0},
        {"impossible sizes", none, none, MakeList("1.0.0.2", {{"a", "1"}, {"b", "1"}}, INT64_MAX), "", 0, 0},
    };
    for (const auto& one : cases) {
        files::Remove(home);
        files::Remove(folder + "/shipped");
        if (!one.local.empty()) files::Write(home + "/version_config.json", one.local);
        if (!one.shipped.empty())
            files::Write(folder + "/shipped/config/local/version_config.json", one.shipped);
        files::Write(folder + "/www/version_config.json", one.remote);
        Core::HotfixUpdate check(std::make_shared<Impl::Assets>(server.Url("/content"), "home", true));
        RunFramesUntil([&] { return check.m_isDone; });
        EXPECT_EQ(check.NeedUpdate, !one.downloads.empty()) << one.what;
        EXPECT_EQ(check.TotalSize(), one.totalSize) << one.what;
        EXPECT_EQ(check.UpdateSize(), one.updateSize) << one.what;
        const std::string downloads = check.NeedUpdate ? PathsOf(check.GetUpdateList()) : "";
        EXPECT_EQ(downloads, one.downloads) << one.what;
        // If the server's list can't be used, the total size is 0. Then there must be an error, because the
        // device has no files of the package yet.
        EXPECT_EQ(check.ErrorMessage().empty(), one.totalSize > 0) << one.what;
    }
}

TEST_F(UpdateTest, MalformedVersionNumberIsRefused) {
    for (const char* bad : {"", "1", "1.2.3.4.5", "+1.0", " 1.0", "1.0 ", "-0.1", "1..0"})
        EXPECT_THROW(Core::ParseVersion(bad), InvalidArgumentError) << bad;
}

TEST_F(UpdateTest, OldBundlesAreDeletedByTheNextCheck) {
    const Files first = {{"lamp.bundle", "light"}, {"notes.txt", "1"}}, second = {{"table.bundle", "wood"}};
    Publish("1.0.0.1", first);
    ASSERT_EQ(CheckAndUpdate(), "");
    const Files installed = InstalledFiles();
    const std::string lamp = installed.begin()->first;
    files::Write(folders::Persistent() + "/other.bundle", "x");

    // A check that finds an update doesn't change the installed files.
    Publish("1.0.0.2", second);
    const auto updater = MakeUpdater();
    CheckForUpdate(updater);
    EXPECT_TRUE(updater->NeedUpdate());
    EXPECT_EQ(InstalledFiles(), installed);

    // The installed files are published again, so there is nothing to download. The check deletes unknown
    // bundles and incomplete files. It leaves other files, and another package in a subfolder.
    Publish("1.0.0.3", first);
    files::Write(home + "/old/chair.bundle", "x");
    files::Write(home + "/notes.txt.part", "half");
    files::Write(home + "/mine.txt", "x");
    files::Write(home + "/green/version_config.json", "{}");
    files::Write(home + "/green/tree.bundle", "x");
    CheckForUpdate(updater);
    EXPECT_FALSE(updater->NeedUpdate());
    Files expected = installed;
    expected["version_config.json"] = PublishedList();
    expected["mine.txt"] = expected["green/tree.bundle"] = "x";
    expected["green/version_config.json"] = "{}";
    EXPECT_EQ(InstalledFiles(), expected);

    // An update deletes old files at once, but leaves old bundles to the next check.
    Publish("1.0.0.4", second);
    ASSERT_EQ(CheckAndUpdate(), "");
    EXPECT_TRUE(files::Exists(home + "/" + lamp));
    EXPECT_FALSE(files::Exists(home + "/notes.txt"));
    CheckForUpdate(updater);
    EXPECT_FALSE(files::Exists(home + "/" + lamp));
    EXPECT_TRUE(files::Exists(folders::Persistent() + "/other.bundle"));
}

TEST_F(UpdateTest, PackageWithoutItsOwnFolderIsRefusedAndDeletesNothing) {
    Publish("1.0.0.1", {{"table.bundle", "wood"}});
    ASSERT_EQ(CheckAndUpdate(), "");
    files::Write(folders::Persistent() + "/other.bundle", "x");
    for (const char* place : {"", "..", "../home"}) {
        Core::HotfixUpdate check(std::make_shared<Impl::Assets>(server.Url("/content"), place, false));
        RunFramesUntil([&] { return check.m_isDone; });
        EXPECT_NE(check.ErrorMessage(), "") << place;
        EXPECT_FALSE(check.NeedUpdate) << place;
    }
    EXPECT_TRUE(files::Exists(folders::Persistent() + "/other.bundle"));
}

TEST_F(UpdateTest, InterruptedUpdateIsCompletedOrUndoneByTheNextOne) {
    const Files before = {{"a.txt", "old"}, {"b.txt", "old"}};
    const Files after = {{"a.txt", "new"}, {"b.txt", "new"}, {"catalog.txt", "new"}};
    // `withdrawn`: whether the old version is published again after the interrupted update.
    for (const bool withdrawn : {false, true}) {
        for (const char* missing : {"/content/a.txt", "/content/b.txt", "/content/catalog.txt"}) {
            SCOPED_TRACE(missing);
            files::Remove(home);
            Publish("1.0.0.1", before);
            ASSERT_EQ(CheckAndUpdate(), "");
            Publish("1.0.0.2", after);
            server.AddFault(missing, {.status = 404});
            EXPECT_NE(CheckAndUpdate(), "");
            server.ClearFaults();

            // As long as the server has no usable version list, the package stays unfinished and unchanged.
            const Files half = InstalledFiles();
            files::Write(folder + "/www/sorry.json", R"({"code":"ServiceUnavailable"})");
            for (const outside::Fault& fault : {outside::Fault{.status = 503},
                                                {.otherBytes = true},
                                                {.redirect = server.Url("/content/sorry.json")}}) {
                server.AddFault("/content/version_config.json", fault);
                const auto updater = MakeUpdater();
                CheckForUpdate(updater);
                EXPECT_TRUE(updater->IsUnfinished());
                EXPECT_FALSE(updater->NeedUpdate());
                EXPECT_NE(updater->ErrorMessage(), "");
                EXPECT_EQ(InstalledFiles(), half);
                server.ClearFaults();
            }

            // The next update installs all files of the version that is published now.
            if (withdrawn) Publish("1.0.0.1", before);
            EXPECT_EQ(CheckAndUpdate(), "");
            const auto updater = MakeUpdater();
            CheckForUpdate(updater);
            EXPECT_FALSE(updater->IsUnfinished());
            Files expected = withdrawn ? before : after;
            expected["version_config.json"] = PublishedList();
            EXPECT_EQ(InstalledFiles(), expected);
        }
    }
}

TEST_F(UpdateTest, DeleteIfUnfinishedKeepsOnlyACompletePackage) {
    Publish("1.0.0.1", {{"a.txt", "old"}, {"b.txt", "old"}});
    ASSERT_EQ(CheckAndUpdate(), "");
    const Impl::Assets package("", "home", false);
    Core::HotfixUpdate::DeleteIfUnfinished(package);
    EXPECT_FALSE(InstalledFiles().empty());

    // An update without a.txt leaves the package unfinished.
    Publish("1.0.0.3", {{"a.txt", "new"}, {"b.txt", "new"}, {"catalog.txt", "new"}});
    server.AddFault("/content/a.txt", {.status = 404});
    EXPECT_NE(CheckAndUpdate(), "");
    Core::HotfixUpdate::DeleteIfUnfinished(package);
    EXPECT_TRUE(InstalledFiles().empty());
}

TEST_F(UpdateTest, FailedUpdateThatReplacedNoFileKeepsTheOldVersion) {
    Publish("1.0.0.1", {{"a.txt", "old"}, {"b.txt", "old"}});
    ASSERT_EQ(CheckAndUpdate(), "");
    const std::string list = PublishedList();

    // Only the new bundle arrives, which doesn't replace an old file.
    Publish("1.0.0.2", {{"a.txt", "new"}, {"b.txt", "new"}, {"sofa.bundle", "new"}});
    for (const char* missing : {"/content/a.txt", "/content/b.txt"})
        server.AddFault(missing, {.status = 503});
    EXPECT_NE(CheckAndUpdate(), "");
    EXPECT_EQ(files::Read(home + "/version_config.json"), list);
    EXPECT_EQ(files::Read(home + "/a.txt"), "old");

    server.ClearFaults();
    EXPECT_EQ(CheckAndUpdate(), "");
    EXPECT_EQ(files::Read(home + "/a.txt"), "new");
}

TEST_F(UpdateTest, WithdrawnVersionIsReplacedByTheShippedOne) {
    // Version 1.0.0.0 was shipped with the client. Install the next one.
    files::Write(folder + "/shipped/config/local/version_config.json", MakeList("1.0.0.0", {}));
    Publish("1.0.0.1", {{"a.txt", "1"}});
    const auto updater = MakeUpdater(/*useShipped=*/true);
    CheckForUpdate(updater);
    RunUpdate(updater);
    EXPECT_THAT(ListedFiles(), testing::ElementsAre("1.0.0.1", "a.txt"));

    // Now the server only has an older version than the shipped one.
    files::Write(folder + "/www/version_config.json", MakeList("0.0.0.0", {}));
    CheckForUpdate(updater);
    EXPECT_EQ(InstalledFiles(), (Files{{"version_config.json", MakeList("1.0.0.0", {})}}));
}

TEST_F(UpdateTest, OnlyTheDamagedFileIsDownloadedAgain) {
    Publish("1.0.0.1", {{"a.txt", "1"}, {"b.txt", "2"}});
    const std::string list = PublishedList();
    // The server's list says that the update is unfinished. The client ignores that, since its update was
    // complete.
    files::Write(folder + "/www/version_config.json", "{\"unfinished\":true," + list.substr(1));
    ASSERT_EQ(CheckAndUpdate(), "");
    const Impl::Assets package("", "home", false);
    EXPECT_FALSE(Core::HotfixUpdate::IsUnfinished(package));

    // a.txt is damaged, and can't be downloaded at first. The package stays in use meanwhile.
    const Files expected = InstalledFiles();
    files::Write(home + "/a.txt", "x");
    Core::HotfixUpdate::MarkDamaged(home + "/a.txt");
    EXPECT_TRUE(Core::HotfixUpdate::IsUnfinished(package));
    for (const char* missing : {"/content/*", "/content/a.txt", "/content/*"}) {
        server.AddFault(missing, {.status = 503});
        EXPECT_NE(CheckAndUpdate(), "");
        const auto updater = MakeUpdater();
        CheckForUpdate(updater);
        EXPECT_FALSE(updater->IsUnfinished());
        Core::HotfixUpdate::DeleteIfUnfinished(package);
        EXPECT_EQ(files::Read(home + "/b.txt"), "2");
        server.ClearFaults();
    }

    // When the server has it again, only a.txt is downloaded.
    TakeRequests();
    EXPECT_EQ(CheckAndUpdate(), "");
    EXPECT_EQ(TakeRequests(), (Lines{"GET version_config.json", "GET a.txt"}));
    EXPECT_EQ(InstalledFiles(), expected);
}

TEST_F(UpdateTest, UpdateIsRefusedFromInsecureAddress) {
    Publish("1.0.0.1", {{"a", "1"}});
    // Unencrypted addresses are only allowed for this computer. "0.0.0.0" leads to the same server as
    // "127.0.0.1", but isn't recognised as this computer.
    server.AddFault("/moved/*", {.redirect = ReplaceAll(server.Url("/content/version_config.json"),
                                                        "127.0.0.1", "0.0.0.0")});
    const std::pair<const char*, std::string> cases[] = {
        {"unencrypted", ReplaceAll(server.Url("/content"), "127.0.0.1", "0.0.0.0")},
        {"file address", "file://" + folder + "/www"},
        {"path of a folder", folder + "/www"},
        {"redirected to an unencrypted address", server.Url("/moved")}};
    for (const auto& [what, address] : cases) {
        Core::HotfixUpdate check(std::make_shared<Impl::Assets>(address, "home", false));
        RunFramesUntil([&] { return check.m_isDone; });
        EXPECT_FALSE(check.NeedUpdate) << what;
        EXPECT_NE(check.ErrorMessage(), "") << what;
    }

    // An encrypted address works.
    Settings::Get().authority = server.AuthorityFile();
    Core::HotfixUpdate check(std::make_shared<Impl::Assets>(server.SecureUrl("/content"), "home", false));
    RunFramesUntil([&] { return check.m_isDone; });
    EXPECT_TRUE(check.NeedUpdate) << check.ErrorMessage();
    Settings::Get().authority.clear();
}

TEST_F(UpdateTest, RedirectToUnknownServerFailsTheUpdate) {
    Publish("1.0.0.1", {{"a.dll", "1"}});
    outside::LocalServer other;
    other.ServeFolder("/content", folder + "/www");
    other.Start();
    const AddressCheck known = [home = server.Url("/")](const std::string& address) {
        return address.starts_with(home);
    };
    const struct {
        /// The servers to which the requests for the version list and for the module are redirected.
        outside::LocalServer &list, &file;
        bool succeeds;
    } cases[] = {{server, server, true}, {server, other, false}, {other, server, false}};
    for (const auto& one : cases) {
        files::Remove(home);
        server.ClearFaults();
        server.AddFault("/old/version_config.json",
                        {.redirect = one.list.Url("/content/version_config.json")});
        server.AddFault("/old/a.dll", {.redirect = one.file.Url("/content/a.dll")});
        const auto updater = std::make_shared<Impl::AssetsDownloader>(
            std::make_shared<Impl::VumAssets>(server.Url("/old"), "home", false, known));
        CheckForUpdate(updater);
        if (updater->NeedUpdate()) RunUpdate(updater);
        EXPECT_EQ(updater->ErrorMessage().empty(), one.succeeds) << updater->ErrorMessage();
        EXPECT_EQ(files::Exists(home + "/a.dll"), one.succeeds);
    }
    EXPECT_TRUE(other.Requests().empty());
}

}  // namespace engine::test
