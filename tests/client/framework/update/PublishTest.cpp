#include "tests/client/framework/update/UpdateTest.h"

namespace engine::test {

/// Each build publishes its packages again, without giving a version number. This must lead to a new version
/// only if published files have changed. Files whose names begin with a dot aren't published.
TEST_F(UpdateTest, VersionIsNewOnlyIfPublishedFilesHaveChanged) {
    Publish("", {{"a.txt", "1"}, {".shipped", "a.txt"}});
    const std::string first = PublishedList();
    Publish("", {{"a.txt", "1"}, {".shipped", "changed"}});
    EXPECT_EQ(PublishedList(), first);
}

TEST_F(UpdateTest, ClientUpdatesFromANewBuildFolder) {
    Publish("1.0.0.9", {{"a.txt", "1"}});
    EXPECT_EQ(CheckAndUpdate(), "");

    // A new build folder doesn't know which versions were published from the old one. Clients must get the
    // new folder's files all the same.
    files::Remove(folder + "/www");
    Publish("", {{"a.txt", "2"}});
    EXPECT_EQ(CheckAndUpdate(), "");
    EXPECT_EQ(files::Read(home + "/a.txt"), "2");
}

/// If a file was edited after the catalog was written, publishing corrects the file's entry in the catalog.
TEST_F(UpdateTest, PublishedCatalogHasItsFilesNewNamesSizesAndChecksums) {
    // The source's catalog has the file's old name and a wrong size.
    Publish("", {{"lamp.glb", "light"}, {"catalog.json", R"({"entries":[{"url":"lamp.glb","size":1}]})"}});
    const JsonData catalog = JsonData::Parse(files::Read(folder + "/www/catalog.json"));
    const JsonData& entry = catalog.At("entries").Elements().at(0);
    EXPECT_EQ(files::Read(folder + "/www/" + entry.At("url").AsText()), "light");
    EXPECT_EQ(entry.At("size").AsInt(), 5);
    EXPECT_EQ(entry.At("sha256").AsText(), ToHex(Sha256("light")));
}

}  // namespace engine::test
