#include "tests/client/framework/update/UpdateTest.h"

namespace engine::test {

TEST_F(UpdateTest, PublishingUnchangedFilesKeepsTheVersion) {
    PublishNextVersion({{"a.txt", "1"}, {".notes", "first"}});
    const std::string firstList = PublishedList();
    // Files whose names begin with a dot aren't published.
    PublishNextVersion({{"a.txt", "1"}, {".notes", "second"}});
    EXPECT_EQ(PublishedList(), firstList);
}

TEST_F(UpdateTest, ClientUpdatesEvenIfThePublishedVersionsWereDeleted) {
    Publish("1.0.0.9", {{"a.txt", "old"}});
    EXPECT_EQ(CheckAndUpdate(), "");

    files::Remove(folder + "/www");
    PublishNextVersion({{"a.txt", "new"}});
    EXPECT_EQ(CheckAndUpdate(), "");
    EXPECT_EQ(files::Read(home + "/a.txt"), "new");
}

TEST_F(UpdateTest, PublishingCorrectsTheCatalog) {
    // The catalog has a wrong size and no checksum. The lamp also gets a new name when it's published.
    PublishNextVersion(
        {{"lamp.glb", "light"}, {"catalog.json", R"({"entries":[{"url":"lamp.glb","size":1}]})"}});
    const JsonData catalog = JsonData::Parse(files::Read(folder + "/www/catalog.json"));
    const JsonData& lamp = catalog.At("entries").Elements().at(0);
    EXPECT_EQ(files::Read(folder + "/www/" + lamp.At("url").AsText()), "light");
    EXPECT_EQ(lamp.At("size").AsInt(), 5);
    EXPECT_EQ(lamp.At("sha256").AsText(), ToHex(Sha256("light")));
}

}  // namespace engine::test
