#include <cstdlib>

#include "tests/engine/assets/CatalogFixture.h"

namespace engine::test {

using testing::HasSubstr;

/// Runs the program that prepares the client's content and writes its catalogs. The source folders are like
/// those of content/, and are empty before each test.
class ShipmentTest : public CatalogTest {
protected:
    /// Runs the program. Returns whether it has succeeded. Its messages are in Messages().
    bool Ship() {
        const std::string program = "'" BUILD_FOLDER "/bin/ostrel-catalog'";
        std::string folders;
        for (const char* folder : {"assets", "scenes", "resources", "config"})
            folders += " '" + root + "/source/" + folder + "'";
        return std::system(
                   (program + " '" + root + "/content'" + folders + " 2> '" + root + "/errors'").c_str()) ==
               0;
    }
    std::string Messages() const { return files::Read(root + "/errors"); }
    /// Writes a source file.
    void Put(const std::string& path, const std::string& text) {
        files::Write(root + "/source/" + path, text);
    }
};

TEST_F(ShipmentTest, SceneLoadsWithItsAssetsAndAMissingOneIsReported) {
    Put("scenes/Welcome.json",
        R"({"children":[{"template":{"asset":"mobile/UI/Tips.prefab"}},{"x":{"asset":"Ghost.png"}}]})");
    Put("assets/mobile/UI/Tips.prefab",
        R"({"name":"Tips","components":[{"type":"engine.test.Sign","fields":{"text":{"asset":"ModelInfo.json"}}}]})");
    Put("assets/ModelInfo.json", "[1]");

    ASSERT_TRUE(Ship());
    EXPECT_THAT(Messages(), HasSubstr(R"("Welcome" refers to "Ghost.png", which isn't part of the content)"));

    Start();
    LoadScene("Welcome", SceneMode::Single)->Wait();
    EXPECT_EQ(app->GetScenes().FindFirst<Sign>()->text->bytes, "[1]");
}

TEST_F(ShipmentTest, OtherProfilesGetTheirVariantOrElseThatOfPhones) {
    Put("assets/mobile/UI/Tips.prefab", R"({"name":"Tips"})");
    Put("assets/mobile/UI/Tips@headset.prefab", R"({"name":"Near"})");
    Put("resources/mobile/UI/Login.prefab", R"({"name":"Phone"})");
    Put("resources/mobile/UI/Login@desktop.prefab", R"({"name":"Desktop"})");
    ASSERT_TRUE(Ship());
    Start();

    for (const auto& [key, name] : {std::pair{"pc/UI/Tips.prefab", "Tips"}, {"vr/UI/Tips.prefab", "Near"}}) {
        const auto view = Catalog::OfClient().LoadAsset<Template>(key);
        view->Wait();
        EXPECT_EQ(view->Result()->Root().Name(), name);
    }

    Settings::Get().profile = "desktop";
    EXPECT_EQ(Resources::Load<Template>("mobile/UI/Login")->Root().Name(), "Desktop");
}

TEST_F(ShipmentTest, NextRunAppliesChangesAndRemovesFilesOfTheEarlierRunOnly) {
    Put("assets/ModelInfo.json", "[1]");
    Put("config/envConfig.json", "old");
    files::Write(root + "/content/config/made", "by another");
    ASSERT_TRUE(Ship());
    Start();
    EXPECT_EQ(TextOf(Catalog::OfClient(), "ModelInfo.json"), "[1]");
    EXPECT_EQ(files::Read(folders::Content() + "/config/envConfig.json"), "old");

    files::Remove(root + "/source/config/envConfig.json");
    Put("assets/ModelInfo.json", "[2]");
    ASSERT_TRUE(Ship());

    // "made" stays, because it doesn't come from an earlier run.
    EXPECT_THAT(files::List(folders::Content() + "/config"), testing::ElementsAre("made"));
    Catalog::OfClient().Clear();
    EXPECT_EQ(TextOf(Catalog::OfClient(), "ModelInfo.json"), "[2]");
}

TEST_F(ShipmentTest, DamagedFileEndsTheRunWithItsName) {
    Put("scenes/Broken.json", "{");

    EXPECT_FALSE(Ship());
    EXPECT_THAT(Messages(), HasSubstr("scenes/Broken.json"));
}

}  // namespace engine::test
