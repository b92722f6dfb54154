#include "tests/client/framework/update/UpdateTest.h"

namespace engine::test {

/// As a build does it, over and over.
TEST_F(UpdateTest, OnlyChangedFilesMakeAVersion) {
    Publish("", {{"a.txt", "1"}, {".shipped", "a.txt"}});
    const std::string first = PublishedList();
    Publish("", {{"a.txt", "1"}, {".shipped", "changed"}});
    EXPECT_EQ(PublishedList(), first);

    Publish("1.0.0.9", {{"a.txt", "1"}});
    EXPECT_EQ(Update(), "");
    // Another build folder knows nothing of this one's versions.
    files::Remove(folder + "/www");
    Publish("", {{"a.txt", "2"}});
    EXPECT_EQ(Update(), "");
    EXPECT_EQ(files::Read(home + "/a.txt"), "2");
}

/// Whoever edits a file needn't know what the catalog says of it.
TEST_F(UpdateTest, TheCatalogFollowsItsFiles) {
    Publish("", {{"lamp.glb", "light"}, {"catalog.json", R"({"entries":[{"url":"lamp.glb","size":1}]})"}});
    const JsonData catalog = JsonData::Parse(files::Read(folder + "/www/catalog.json"));
    const JsonData& entry = catalog.At("entries").Elements().at(0);
    EXPECT_EQ(files::Read(folder + "/www/" + entry.At("url").AsText()), "light");
    EXPECT_EQ(entry.At("size").AsInt(), 5);
    EXPECT_EQ(entry.At("sha256").AsText(), ToHex(Sha256("light")));
}

}  // namespace engine::test
