#include "engine/base/Errors.h"
#include "tests/client/framework/update/UpdateTest.h"

namespace engine::test {

using Core::HotfixUpdate;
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

/// Returns what an update would download, such as "a b: 20 of 30 bytes". The 30 bytes are the whole package.
std::string DescribeDownload(HotfixUpdate& check) {
    const std::string sizes =
        ": " + std::to_string(check.UpdateSize()) + " of " + std::to_string(check.TotalSize()) + " bytes";
    if (!check.NeedUpdate) return "nothing" + sizes;
    const UpdateItems items = check.GetUpdateList();
    Lines paths;
    for (const auto& [path, item] : items) paths.push_back(path);
    return Join(paths, " ") + sizes;
}

}  // namespace

/// Fixture for the first half of an update: the check that finds out what to download.
class CheckTest : public UpdateTest {
protected:
    /// Checks for an update of the package in this folder, and returns the finished check.
    std::unique_ptr<HotfixUpdate> Check(const std::string& address, const std::string& packageFolder) {
        auto check = std::make_unique<HotfixUpdate>(
            std::make_shared<Impl::Assets>(address, packageFolder, /*hasShippedVersion=*/true));
        RunFramesUntil([&] { return check->m_isDone; });
        return check;
    }
    /// Runs a check with these version lists: on the device, among the shipped files and on the server. An
    /// empty text means that there is no list.
    std::unique_ptr<HotfixUpdate> CompareLists(const std::string& device, const std::string& shipped,
                                               const std::string& published) {
        files::Remove(home);
        files::Remove(folder + "/shipped");
        if (!device.empty()) files::Write(home + "/version_config.json", device);
        if (!shipped.empty()) Ship("local/version_config.json", shipped);
        files::Write(folder + "/www/version_config.json", published);
        return Check(server.Url("/content"), "home");
    }
};

TEST_F(CheckTest, PackageFolderIsSplitAtItsFirstSlash) {
    const Impl::Assets oak("https://server/oak", "plants/trees/oak", /*hasShippedVersion=*/true);
    EXPECT_EQ(oak.GetUrlPath(), "https://server/oak");
    EXPECT_EQ(oak.GetLocal(), folders::Persistent() + "/plants/trees/oak");
    EXPECT_EQ(oak.GetRoot(), "plants");
    EXPECT_EQ(oak.GetName(), "trees/oak");

    const Impl::Assets withoutSlash(/*url=*/"", "plants", /*hasShippedVersion=*/false);
    EXPECT_EQ(withoutSlash.GetRoot(), "");
    EXPECT_EQ(withoutSlash.GetName(), "");
}

TEST_F(CheckTest, OnlyPlainRelativePathsStayInTheirFolder) {
    for (const char* good : {"a", "a/b.bundle", "..a/b..", "空间"})
        EXPECT_TRUE(Core::StaysInFolder(good)) << good;
    for (const char* bad : {"", "/a", "a/", "a//b", "..", "a/../b", "./a", "a\\..\\b"})
        EXPECT_FALSE(Core::StaysInFolder(bad)) << bad;
}

TEST_F(CheckTest, VersionWithoutTwoToFourNumbersIsRefused) {
    for (const char* bad : {"", "1", "1.2.3.4.5", "+1.0", " 1.0", "1.0 ", "-0.1", "1..0"})
        EXPECT_THROW(Core::ParseVersion(bad), InvalidArgumentError) << bad;
}

TEST_F(CheckTest, VersionListsDecideWhichFilesAreDownloaded) {
    const std::string none;
    const struct {
        const char* what;
        /// The version lists.
        std::string device, shipped, published;
        const char* download;
    } cases[] = {
        {"a changed file and a new one", MakeList("1.0.0.1", {{"a", "1"}, {"b", "1"}}), none,
         MakeList("1.0.0.2", {{"a", "1"}, {"b", "2"}, {"c", "1"}}), "b c: 20 of 30 bytes"},
        {"the device's list has no version", MakeList("", {{"a", "1"}}), none,
         MakeList("0.0", {{"a", "1"}, {"b", "1"}}), "b: 10 of 20 bytes"},
        {"the device's list is cut off", MakeList("1.0.0.2", {{"a", "1"}}).substr(0, 30), none,
         MakeList("1.0.0.2", {{"a", "1"}}), "a: 10 of 10 bytes"},
        {"a file marked as damaged, and an older version on the server",
         MakeList("1.0.0.2", {{"a", /*md5=*/""}, {"b", "1"}}), none,
         MakeList("1.0.0.1", {{"a", "1"}, {"b", "1"}}), "a: 10 of 20 bytes"},
        {"the shipped version is published", none, MakeList("1.0.0.0", {{"a", "1"}}),
         MakeList("1.0.0.0", {{"a", "1"}}), "nothing: 0 of 10 bytes"},
        {"the shipped version is newer than the device's", MakeList("1.0.0.0", {{"b", "1"}}),
         MakeList("1.0.0.1", {{"a", "1"}}), MakeList("1.0.0.2", {{"a", "1"}, {"b", "1"}}),
         "b: 10 of 20 bytes"},
        {"10 is newer than 9", MakeList("1.0.0.9", {}), none, MakeList("1.0.0.10", {{"a", "1"}}),
         "a: 10 of 10 bytes"},
        {"two numbers are older than four", MakeList("1.0.0.0", {}), none, MakeList("1.0", {{"a", "1"}}),
         "nothing: 0 of 10 bytes"},
        {"without a package, the device has version 0.0.0.0", none, none, MakeList("0.0.0.0", {{"a", "1"}}),
         "nothing: 0 of 10 bytes"},
    };
    for (const auto& [what, device, shipped, published, download] : cases) {
        const auto check = CompareLists(device, shipped, published);
        EXPECT_EQ(DescribeDownload(*check), download) << what;
        EXPECT_EQ(check->ErrorMessage(), "") << what;
    }
}

TEST_F(CheckTest, UnusablePublishedListIsRefused) {
    const std::pair<const char*, std::string> cases[] = {
        {"a web page", "<html>sorry</html>"},
        {"an error as JSON", R"({"code":"ServiceUnavailable"})"},
        {"a file outside the package's folder", MakeList("1.0.0.2", {{"a", "1"}, {"../b", "1"}})},
        {"sizes whose sum is too large", MakeList("1.0.0.2", {{"a", "1"}, {"b", "1"}}, INT64_MAX)},
    };
    for (const auto& [what, published] : cases) {
        const auto check = CompareLists(/*device=*/"", /*shipped=*/"", published);
        EXPECT_NE(check->ErrorMessage(), "") << what;
        EXPECT_EQ(DescribeDownload(*check), "nothing: 0 of 0 bytes") << what;
    }
}

TEST_F(CheckTest, CheckDeletesUnknownBundlesAndIncompleteFiles) {
    const Files content = {{"lamp.bundle", "light"}, {"notes.txt", "1"}};
    Publish("1.0.0.1", content);
    ASSERT_EQ(CheckAndUpdate(), "");
    files::Write(home + "/old/chair.bundle", "x");
    files::Write(home + "/notes.txt.part", "half");

    // These files stay: one that isn't from an update, and two other packages.
    files::Write(home + "/mine.txt", "x");
    files::Write(home + "/green/version_config.json", "{}");
    files::Write(home + "/green/tree.bundle", "x");
    files::Write(folders::Persistent() + "/other.bundle", "x");

    // The new version has the same files, so there is nothing to download.
    Publish("1.0.0.2", content);
    EXPECT_FALSE(CheckForUpdate()->NeedUpdate());
    EXPECT_EQ(InstalledFiles(), WithVersionList({{BundleName("lamp", "light"), "light"},
                                                 {"notes.txt", "1"},
                                                 {"mine.txt", "x"},
                                                 {"green/version_config.json", "{}"},
                                                 {"green/tree.bundle", "x"}}));
    EXPECT_TRUE(files::Exists(folders::Persistent() + "/other.bundle"));
}

TEST_F(CheckTest, OldBundleIsDeletedByTheCheckAfterTheUpdate) {
    Publish("1.0.0.1", {{"lamp.bundle", "light"}, {"notes.txt", "1"}});
    ASSERT_EQ(CheckAndUpdate(), "");
    const std::string lamp = home + "/" + BundleName("lamp", "light");

    // A check that finds an update changes no file.
    const Files installed = InstalledFiles();
    Publish("1.0.0.2", {{"table.bundle", "wood"}});
    const auto updater = CheckForUpdate();
    EXPECT_TRUE(updater->NeedUpdate());
    EXPECT_EQ(InstalledFiles(), installed);

    // The update deletes notes.txt, but keeps the lamp for the current scene.
    RunUpdate(updater);
    EXPECT_EQ(updater->ErrorMessage(), "");
    EXPECT_FALSE(files::Exists(home + "/notes.txt"));
    EXPECT_TRUE(files::Exists(lamp));

    CheckForUpdate(updater);
    EXPECT_FALSE(files::Exists(lamp));
}

TEST_F(CheckTest, PackageMustBeInASubfolderOfTheDataFolder) {
    Publish("1.0.0.1", {{"table.bundle", "wood"}});
    ASSERT_EQ(CheckAndUpdate(), "");
    // Checks delete unknown bundles, but this one isn't in a package.
    files::Write(folders::Persistent() + "/other.bundle", "x");
    for (const char* packageFolder : {"", "..", "../home"}) {
        const auto check = Check(server.Url("/content"), packageFolder);
        EXPECT_NE(check->ErrorMessage(), "") << packageFolder;
        EXPECT_FALSE(check->NeedUpdate) << packageFolder;
    }
    EXPECT_TRUE(files::Exists(folders::Persistent() + "/other.bundle"));
}

/// Fixture for packages that an interrupted update has left with files of two versions.
class InterruptedUpdateTest : public CheckTest {
protected:
    /// Installs `oldFiles` as version 1.0.0.1. The update to `newFiles` then fails, because the server lacks
    /// the file `missing`.
    void InterruptUpdate(const std::string& missing) {
        files::Remove(home);
        Publish("1.0.0.1", oldFiles);
        ASSERT_EQ(CheckAndUpdate(), "");
        Publish("1.0.0.2", newFiles);
        server.AddFault("/content/" + missing, {.status = 404});
        EXPECT_NE(CheckAndUpdate(), "");
        server.ClearFaults();
    }

    const Files oldFiles = {{"a.txt", "old"}, {"b.txt", "old"}};
    const Files newFiles = {{"a.txt", "new"}, {"b.txt", "new"}, {"c.txt", "new"}};
};

TEST_F(InterruptedUpdateTest, PackageIsCompletedOrRestoredByTheNextUpdate) {
    files::Write(folder + "/www/error.json", R"({"code":"ServiceUnavailable"})");
    const outside::Fault faults[] = {
        {.status = 503}, {.otherBytes = true}, {.redirect = server.Url("/content/error.json")}};
    for (const char* missing : {"a.txt", "b.txt", "c.txt"}) {
        SCOPED_TRACE(missing);
        InterruptUpdate(missing);

        // While the server has no usable list, the package stays as it is.
        const Files unfinished = InstalledFiles();
        for (const outside::Fault& fault : faults) {
            server.AddFault("/content/version_config.json", fault);
            const auto updater = CheckForUpdate();
            EXPECT_TRUE(updater->IsUnfinished());
            EXPECT_FALSE(updater->NeedUpdate());
            EXPECT_NE(updater->ErrorMessage(), "");
            EXPECT_EQ(InstalledFiles(), unfinished);
            server.ClearFaults();
        }

        EXPECT_EQ(CheckAndUpdate(), "");
        EXPECT_FALSE(CheckForUpdate()->IsUnfinished());
        EXPECT_EQ(InstalledFiles(), WithVersionList(newFiles));

        // If the old version is published again, the old files come back.
        InterruptUpdate(missing);
        Publish("1.0.0.1", oldFiles);
        EXPECT_EQ(CheckAndUpdate(), "");
        EXPECT_FALSE(CheckForUpdate()->IsUnfinished());
        EXPECT_EQ(InstalledFiles(), WithVersionList(oldFiles));
    }
}

TEST_F(InterruptedUpdateTest, DeleteIfUnfinishedKeepsACompletePackage) {
    const Impl::Assets package(/*url=*/"", "home", /*hasShippedVersion=*/false);
    Publish("1.0.0.1", oldFiles);
    ASSERT_EQ(CheckAndUpdate(), "");
    HotfixUpdate::DeleteIfUnfinished(package);
    EXPECT_EQ(InstalledFiles(), WithVersionList(oldFiles));

    InterruptUpdate("a.txt");
    HotfixUpdate::DeleteIfUnfinished(package);
    EXPECT_EQ(InstalledFiles(), Files());
}

TEST_F(CheckTest, FailedUpdateThatReplacedNoFileKeepsTheOldVersion) {
    Publish("1.0.0.1", {{"a.txt", "old"}, {"b.txt", "old"}});
    ASSERT_EQ(CheckAndUpdate(), "");
    const std::string oldList = PublishedList();

    // Only the new bundle arrives, which doesn't replace an old file.
    Publish("1.0.0.2", {{"a.txt", "new"}, {"b.txt", "new"}, {"sofa.bundle", "leather"}});
    for (const char* failing : {"/content/a.txt", "/content/b.txt"})
        server.AddFault(failing, {.status = 503});
    EXPECT_NE(CheckAndUpdate(), "");
    EXPECT_EQ(files::Read(home + "/version_config.json"), oldList);
    EXPECT_EQ(files::Read(home + "/a.txt"), "old");

    server.ClearFaults();
    EXPECT_EQ(CheckAndUpdate(), "");
    EXPECT_EQ(files::Read(home + "/a.txt"), "new");
}

TEST_F(CheckTest, ShippedVersionReplacesAWithdrawnOne) {
    const std::string shippedList = MakeList("1.0.0.0", {});
    Ship("local/version_config.json", shippedList);
    const auto updater = std::make_shared<Impl::AssetsDownloader>(
        std::make_shared<Impl::VumAssets>(server.Url("/content"), "home", /*hasShippedVersion=*/true));
    Publish("1.0.0.1", {{"a.txt", "1"}});
    CheckForUpdate(updater);
    RunUpdate(updater);
    EXPECT_EQ(InstalledFiles(), WithVersionList({{"a.txt", "1"}}));

    // The server withdraws version 1.0.0.1, and only has one that is older than the shipped one.
    files::Write(folder + "/www/version_config.json", MakeList("0.0.0.0", {}));
    CheckForUpdate(updater);
    EXPECT_EQ(InstalledFiles(), (Files{{"version_config.json", shippedList}}));
}

TEST_F(CheckTest, ServerCannotMarkAPackageAsUnfinished) {
    Publish("1.0.0.1", {{"a.txt", "1"}});
    files::Write(folder + "/www/version_config.json", R"({"unfinished":true,)" + PublishedList().substr(1));
    ASSERT_EQ(CheckAndUpdate(), "");
    EXPECT_FALSE(HotfixUpdate::IsUnfinished(Impl::Assets(/*url=*/"", "home", /*hasShippedVersion=*/false)));
}

TEST_F(CheckTest, PackageStaysInUseUntilItsDamagedFileIsDownloadedAgain) {
    const Impl::Assets package(/*url=*/"", "home", /*hasShippedVersion=*/false);
    Publish("1.0.0.1", {{"a.txt", "1"}, {"b.txt", "2"}});
    ASSERT_EQ(CheckAndUpdate(), "");
    files::Write(home + "/a.txt", "damaged");
    HotfixUpdate::MarkDamaged(home + "/a.txt");
    EXPECT_TRUE(HotfixUpdate::IsUnfinished(package));

    // The server fails completely, then only for a.txt, and then completely again.
    for (const char* failing : {"/content/*", "/content/a.txt", "/content/*"}) {
        server.AddFault(failing, {.status = 503});
        EXPECT_NE(CheckAndUpdate(), "");
        EXPECT_FALSE(CheckForUpdate()->IsUnfinished());
        HotfixUpdate::DeleteIfUnfinished(package);
        EXPECT_EQ(files::Read(home + "/b.txt"), "2");
        server.ClearFaults();
    }

    TakeRequests();
    EXPECT_EQ(CheckAndUpdate(), "");
    EXPECT_EQ(TakeRequests(), (Lines{"GET version_config.json", "GET a.txt"}));
    EXPECT_EQ(InstalledFiles(), WithVersionList({{"a.txt", "1"}, {"b.txt", "2"}}));
}

TEST_F(CheckTest, UpdateIsRefusedFromInsecureAddress) {
    Publish("1.0.0.1", {{"a", "1"}});
    // Only this computer may send updates without encryption, and the client knows it as 127.0.0.1. The
    // address 0.0.0.0 leads to the same server.
    const std::string unencrypted = ReplaceAll(server.Url("/content"), "127.0.0.1", "0.0.0.0");
    server.AddFault("/moved/*", {.redirect = unencrypted + "/version_config.json"});
    const std::pair<const char*, std::string> cases[] = {
        {"unencrypted", unencrypted},
        {"file address", "file://" + folder + "/www"},
        {"path of a folder", folder + "/www"},
        {"redirected to an unencrypted address", server.Url("/moved")}};
    for (const auto& [what, address] : cases) {
        const auto check = Check(address, "home");
        EXPECT_FALSE(check->NeedUpdate) << what;
        EXPECT_NE(check->ErrorMessage(), "") << what;
    }

    // An encrypted address works.
    Settings::Get().authority = server.AuthorityFile();
    const auto check = Check(server.SecureUrl("/content"), "home");
    EXPECT_TRUE(check->NeedUpdate) << check->ErrorMessage();
    Settings::Get().authority.clear();
}

TEST_F(CheckTest, RedirectToUnknownServerFailsTheUpdate) {
    Publish("1.0.0.1", {{"a.dll", "1"}});
    outside::LocalServer unknown;
    unknown.ServeFolder("/content", folder + "/www");
    unknown.Start();
    const AddressCheck isKnown = [known = server.Url("/")](const std::string& address) {
        return address.starts_with(known);
    };
    const struct {
        /// The servers to which the two requests of the update are redirected.
        const outside::LocalServer &versionList, &file;
        bool succeeds;
    } cases[] = {{server, server, true}, {server, unknown, false}, {unknown, server, false}};
    for (const auto& [versionList, file, succeeds] : cases) {
        files::Remove(home);
        server.ClearFaults();
        server.AddFault("/old/version_config.json",
                        {.redirect = versionList.Url("/content/version_config.json")});
        server.AddFault("/old/a.dll", {.redirect = file.Url("/content/a.dll")});
        const auto updater = std::make_shared<Impl::AssetsDownloader>(std::make_shared<Impl::VumAssets>(
            server.Url("/old"), "home", /*hasShippedVersion=*/false, isKnown));
        CheckForUpdate(updater);
        if (updater->NeedUpdate()) RunUpdate(updater);
        EXPECT_EQ(updater->ErrorMessage().empty(), succeeds) << updater->ErrorMessage();
        EXPECT_EQ(files::Exists(home + "/a.dll"), succeeds);
    }
    EXPECT_TRUE(unknown.Requests().empty());
}

}  // namespace engine::test
