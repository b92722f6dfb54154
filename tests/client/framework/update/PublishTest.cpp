#include "tests/client/framework/update/UpdateTest.h"

namespace engine::test {

/// As a build does it, over and over.
TEST_F(UpdateTest, OnlyChangedFilesMakeAVersion) {
    const auto version = [this] { return JsonData::Parse(PublishedList()).At("version_num").AsText(); };
    Publish("", {{"a.txt", "1"}, {".shipped", "a.txt"}});
    EXPECT_EQ(version(), "1.0.0.1");
    const std::string first = PublishedList();
    Publish("", {{"a.txt", "1"}, {".shipped", "changed"}});
    EXPECT_EQ(PublishedList(), first);

    Publish("1.0.0.9", {{"a.txt", "1"}});
    Publish("", {{"a.txt", "2"}});
    EXPECT_EQ(version(), "1.0.0.10");
    EXPECT_EQ(Update(), "");
    EXPECT_EQ(files::Read(home + "/a.txt"), "2");
}

}  // namespace engine::test
