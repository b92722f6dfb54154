#include "engine/base/Errors.h"
#include "tests/client/framework/update/UpdateTest.h"

namespace engine::test {

using Core::UpdateItems;

namespace {

std::string List(const std::string& version, const std::vector<std::array<std::string, 2>>& contents,
                 int64_t size = 10) {
    UpdateItems items;
    for (const auto& [path, md5] : contents) items.Set(path, {md5, size, path});
    return Core::VersionList::Write(version, items);
}

std::string Names(const UpdateItems& items) {
    std::string names;
    for (const auto& [path, item] : items) names += path + " ";
    return names;
}

}  // namespace

TEST_F(UpdateTest, APackageKnowsItsPlaces) {
    const Impl::Assets deep("u", "a/b/c", true), flat("", "home", false);
    EXPECT_EQ(deep.GetRoot() + "|" + deep.GetName() + "|" + deep.GetUrlPath(), "a|b/c|u");
    EXPECT_EQ(flat.GetRoot() + "|" + flat.GetName(), "|");
    EXPECT_EQ(flat.GetLocal(), folders::Persistent() + "/home");
    for (const char* good : {"a", "a/b.bundle", "..a/b..", "空间"})
        EXPECT_TRUE(Core::StaysInFolder(good)) << good;
    for (const char* bad : {"", "/a", "a/", "a//b", "..", "a/../b", "./a", "a\\..\\b"})
        EXPECT_FALSE(Core::StaysInFolder(bad)) << bad;
}

TEST_F(UpdateTest, ThreeListsGiveOnePlan) {
    const std::string none;
    const struct {
        const char* what;
        std::string local, shipped, remote;
        std::string plan;
        int64_t total, update;
    } cases[] = {
        {"changed and new files", List("1.0.0.1", {{"a", "1"}, {"b", "1"}}), none,
         List("1.0.0.2", {{"a", "1"}, {"b", "2"}, {"c", "1"}}), "b c ", 30, 20},
        {"numbers, not texts", List("1.0.0.9", {}), none, List("1.0.0.10", {{"a", "1"}}), "a ", 10, 10},
        {"a missing number ranks lowest", List("1.0.0.0", {}), none, List("1.0", {{"a", "1"}}), "", 10, 0},
        {"the first version is above zero", none, none, List("0.0.0.0", {{"a", "1"}}), "", 10, 0},
        {"no version counts as old", List("", {{"a", "1"}}), none, List("0.0", {{"a", "1"}, {"b", "1"}}),
         "b ", 20, 10},
        {"shipped as new as the network's", none, List("1.0.0.0", {{"a", "1"}}),
         List("1.0.0.0", {{"a", "1"}}), "", 10, 0},
        {"shipped newer than the device's", List("1.0.0.0", {{"b", "1"}}), List("1.0.0.1", {{"a", "1"}}),
         List("1.0.0.2", {{"a", "1"}, {"b", "1"}}), "b ", 20, 10},
        {"a list that was cut off", List("1.0.0.2", {{"a", "1"}}).substr(0, 30), none,
         List("1.0.0.2", {{"a", "1"}}), "a ", 10, 10},
        {"damaged, while an older version is published", List("1.0.0.2", {{"a", ""}, {"b", "1"}}), none,
         List("1.0.0.1", {{"a", "1"}, {"b", "1"}}), "a ", 20, 10},
        {"no list from the network", none, none, "<html>sorry</html>", "", 0, 0},
        {"an error in JSON", none, none, R"({"code":"ServiceUnavailable"})", "", 0, 0},
        {"a place outside", none, none, List("1.0.0.2", {{"a", "1"}, {"../b", "1"}}), "", 0, 0},
        {"impossible sizes", none, none, List("1.0.0.2", {{"a", "1"}, {"b", "1"}}, INT64_MAX), "", 0, 0},
    };
    for (const auto& one : cases) {
        files::Remove(home);
        files::Remove(folder + "/shipped");
        if (!one.local.empty()) files::Write(home + "/version_config.json", one.local);
        if (!one.shipped.empty())
            files::Write(folder + "/shipped/config/local/version_config.json", one.shipped);
        files::Write(folder + "/www/version_config.json", one.remote);
        Core::HotfixUpdate check(std::make_shared<Impl::Assets>(server.Url("/content"), "home", true));
        Await([&] { return check.m_isDone; });
        EXPECT_EQ(check.NeedUpdate, !one.plan.empty()) << one.what;
        EXPECT_EQ(check.TotalSize(), one.total) << one.what;
        EXPECT_EQ(check.UpdateSize(), one.update) << one.what;
        EXPECT_EQ(check.NeedUpdate ? Names(check.GetUpdateList()) : "", one.plan) << one.what;
        // If the server's list can't be used, the total size is 0. Then there must be an error, because the
        // device has no files of the package yet.
        EXPECT_EQ(check.ErrorMessage().empty(), one.total > 0) << one.what;
    }
    for (const char* bad : {"", "1", "1.2.3.4.5", "+1.0", " 1.0", "1.0 ", "-0.1", "1..0"})
        EXPECT_THROW(Core::ParseVersion(bad), InvalidArgumentError) << bad;
}

TEST_F(UpdateTest, BundlesAreCleanedOnceNothingNeedsThem) {
    const Files first = {{"lamp.bundle", "light"}, {"notes.txt", "1"}}, second = {{"table.bundle", "wood"}};
    Publish("1.0.0.1", first);
    ASSERT_EQ(Update(), "");
    const Files installed = InstalledFiles();
    const std::string lamp = installed.begin()->first;
    files::Write(folders::Persistent() + "/other.bundle", "x");

    // A check for updates doesn't change the installed files.
    Publish("1.0.0.2", second);
    const auto updater = Updater();
    Check(updater);
    EXPECT_TRUE(updater->NeedUpdate());
    EXPECT_EQ(InstalledFiles(), installed);

    Publish("1.0.0.3", first);
    files::Write(home + "/old/chair.bundle", "x");
    files::Write(home + "/notes.txt.part", "half");
    files::Write(home + "/mine.txt", "x");
    // Another package in a subfolder. Its files must stay.
    const std::string green = home + "/green/version_config.json";
    files::Write(green, "{}");
    files::Write(home + "/green/tree.bundle", "x");
    Check(updater);
    EXPECT_FALSE(updater->NeedUpdate());
    Files expected = installed;
    expected["version_config.json"] = PublishedList();
    expected["mine.txt"] = expected["green/tree.bundle"] = "x";
    expected["green/version_config.json"] = "{}";
    EXPECT_EQ(InstalledFiles(), expected);

    Publish("1.0.0.4", second);
    ASSERT_EQ(Update(), "");
    EXPECT_TRUE(files::Exists(home + "/" + lamp)) << "it stays until somebody cleans";
    EXPECT_FALSE(files::Exists(home + "/notes.txt")) << "nobody would know that it is old";
    Check(updater);
    EXPECT_FALSE(files::Exists(home + "/" + lamp)) << "the next check at the latest";
    EXPECT_TRUE(files::Exists(folders::Persistent() + "/other.bundle"));

    // If a package has no folder of its own, or a path that leads elsewhere, nothing is deleted.
    for (const char* place : {"", "..", "../home"}) {
        Core::HotfixUpdate check(std::make_shared<Impl::Assets>(server.Url("/content"), place, false));
        Await([&] { return check.m_isDone; });
        EXPECT_NE(check.ErrorMessage(), "");
        EXPECT_FALSE(check.NeedUpdate);
    }
    EXPECT_TRUE(files::Exists(folders::Persistent() + "/other.bundle"));
}

TEST_F(UpdateTest, AnUpdateThatWasBrokenOffIsCompletedOrUndone) {
    const Files before = {{"a.txt", "old"}, {"b.txt", "old"}};
    const Files after = {{"a.txt", "new"}, {"b.txt", "new"}, {"catalog.txt", "new"}};
    for (const bool withdrawn : {false, true}) {
        for (const char* missing : {"/content/a.txt", "/content/b.txt", "/content/catalog.txt"}) {
            SCOPED_TRACE(missing);
            files::Remove(home);
            Publish("1.0.0.1", before);
            ASSERT_EQ(Update(), "");
            Publish("1.0.0.2", after);
            server.AddFault(missing, {.status = 404});
            EXPECT_NE(Update(), "");
            server.ClearFaults();

            const Files half = InstalledFiles();
            files::Write(folder + "/www/sorry.json", R"({"code":"ServiceUnavailable"})");
            for (const outside::Fault& fault : {outside::Fault{.status = 503},
                                                {.otherBytes = true},
                                                {.redirect = server.Url("/content/sorry.json")}}) {
                server.AddFault("/content/version_config.json", fault);
                const auto updater = Updater();
                Check(updater);
                EXPECT_TRUE(updater->IsUnfinished());
                EXPECT_FALSE(updater->NeedUpdate());
                EXPECT_NE(updater->ErrorMessage(), "");
                EXPECT_EQ(InstalledFiles(), half);
                server.ClearFaults();
            }

            if (withdrawn) Publish("1.0.0.1", before);
            EXPECT_EQ(Update(), "");
            const auto updater = Updater();
            Check(updater);
            EXPECT_FALSE(updater->IsUnfinished());
            Files expected = withdrawn ? before : after;
            expected["version_config.json"] = PublishedList();
            EXPECT_EQ(InstalledFiles(), expected);
        }
    }
    // If a package can't be updated any more, DeleteIfUnfinished() deletes it, unless it's complete.
    const Impl::Assets package("", "home", false);
    Core::HotfixUpdate::DeleteIfUnfinished(package);
    EXPECT_FALSE(InstalledFiles().empty());
    Publish("1.0.0.3", after);
    server.AddFault("/content/a.txt", {.status = 404});
    EXPECT_NE(Update(), "");
    Core::HotfixUpdate::DeleteIfUnfinished(package);
    EXPECT_TRUE(InstalledFiles().empty());
}

TEST_F(UpdateTest, AnUpdateThatReplacesNothingLeavesTheOldVersionInUse) {
    Publish("1.0.0.1", {{"a.txt", "old"}, {"b.txt", "old"}});
    ASSERT_EQ(Update(), "");
    const std::string list = PublishedList();
    Publish("1.0.0.2", {{"a.txt", "new"}, {"b.txt", "new"}, {"sofa.bundle", "new"}});
    for (const char* missing : {"/content/a.txt", "/content/b.txt"}) server.AddFault(missing, {.status = 503});
    EXPECT_NE(Update(), "");
    EXPECT_EQ(files::Read(home + "/version_config.json"), list);
    EXPECT_EQ(files::Read(home + "/a.txt"), "old");
    server.ClearFaults();
    EXPECT_EQ(Update(), "");
    EXPECT_EQ(files::Read(home + "/a.txt"), "new");
}

TEST_F(UpdateTest, AWithdrawnVersionGivesWayToTheShippedOne) {
    files::Write(folder + "/shipped/config/local/version_config.json", List("1.0.0.0", {}));
    Publish("1.0.0.1", {{"a.txt", "1"}});
    const auto updater = Updater(true);
    Check(updater);
    Run(updater);
    EXPECT_THAT(ListedFiles(), testing::ElementsAre("1.0.0.1", "a.txt"));
    files::Write(folder + "/www/version_config.json", List("0.0.0.0", {}));
    Check(updater);
    EXPECT_EQ(InstalledFiles(), (Files{{"version_config.json", List("1.0.0.0", {})}}));
}

TEST_F(UpdateTest, ADamagedFileIsReplacedAndTheRestStaysInUse) {
    Publish("1.0.0.1", {{"a.txt", "1"}, {"b.txt", "2"}});
    const std::string list = PublishedList();
    // The server's list says that the update is unfinished. The client ignores that, since its update was
    // complete.
    files::Write(folder + "/www/version_config.json", "{\"unfinished\":true," + list.substr(1));
    ASSERT_EQ(Update(), "");
    const Impl::Assets package("", "home", false);
    EXPECT_FALSE(Core::HotfixUpdate::IsUnfinished(package));

    Files expected = InstalledFiles();
    files::Write(home + "/a.txt", "x");
    Core::HotfixUpdate::MarkDamaged(home + "/a.txt");
    EXPECT_TRUE(Core::HotfixUpdate::IsUnfinished(package));
    for (const char* missing : {"/content/*", "/content/a.txt", "/content/*"}) {
        server.AddFault(missing, {.status = 503});
        EXPECT_NE(Update(), "");
        const auto updater = Updater();
        Check(updater);
        EXPECT_FALSE(updater->IsUnfinished());
        Core::HotfixUpdate::DeleteIfUnfinished(package);
        EXPECT_EQ(files::Read(home + "/b.txt"), "2");
        server.ClearFaults();
    }
    TakeRequests();
    EXPECT_EQ(Update(), "");
    EXPECT_EQ(TakeRequests(), (Lines{"GET version_config.json", "GET a.txt"}));
    EXPECT_EQ(InstalledFiles(), expected);
}

TEST_F(UpdateTest, AddressesMustBeSecure) {
    Publish("1.0.0.1", {{"a", "1"}});
    server.AddFault("/moved/*", {.redirect = ReplaceAll(server.Url("/content/version_config.json"),
                                                        "127.0.0.1", "0.0.0.0")});
    for (const std::string& address : {ReplaceAll(server.Url("/content"), "127.0.0.1", "0.0.0.0"),
                                       "file://" + folder + "/www", folder + "/www", server.Url("/moved")}) {
        Core::HotfixUpdate check(std::make_shared<Impl::Assets>(address, "home", false));
        Await([&] { return check.m_isDone; });
        EXPECT_FALSE(check.NeedUpdate) << address;
        EXPECT_NE(check.ErrorMessage(), "") << address;
    }
    Settings::Get().authority = server.AuthorityFile();
    Core::HotfixUpdate check(std::make_shared<Impl::Assets>(server.SecureUrl("/content"), "home", false));
    Await([&] { return check.m_isDone; });
    EXPECT_TRUE(check.NeedUpdate) << check.ErrorMessage();
    Settings::Get().authority.clear();
}

TEST_F(UpdateTest, RedirectsLeadToKnownServersOnly) {
    Publish("1.0.0.1", {{"a.dll", "1"}});
    outside::LocalServer other;
    other.ServeFolder("/content", folder + "/www");
    other.Start();
    const AddressCheck known = [home = server.Url("/")](const std::string& address) {
        return address.starts_with(home);
    };
    const struct {
        outside::LocalServer &list, &file;
        bool arrives;
    } cases[] = {{server, server, true}, {server, other, false}, {other, server, false}};
    for (const auto& one : cases) {
        files::Remove(home);
        server.ClearFaults();
        server.AddFault("/old/version_config.json",
                        {.redirect = one.list.Url("/content/version_config.json")});
        server.AddFault("/old/a.dll", {.redirect = one.file.Url("/content/a.dll")});
        const auto updater = std::make_shared<Impl::AssetsDownloader>(
            std::make_shared<Impl::VumAssets>(server.Url("/old"), "home", false, known));
        Check(updater);
        if (updater->NeedUpdate()) Run(updater);
        EXPECT_EQ(updater->ErrorMessage().empty(), one.arrives) << updater->ErrorMessage();
        EXPECT_EQ(files::Exists(home + "/a.dll"), one.arrives);
    }
    EXPECT_TRUE(other.Requests().empty());
}

}  // namespace engine::test
