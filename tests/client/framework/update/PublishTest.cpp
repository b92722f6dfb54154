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

}  // namespace engine::test
