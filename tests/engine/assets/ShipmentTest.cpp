#include <cstdlib>

#include "tests/engine/assets/CatalogFixture.h"

namespace engine::test {

using testing::HasSubstr;

/// Runs the program that prepares the client's content and writes its catalogs. The source folders are like
/// those of content/, and are empty before each test.
class ShipmentTest : public CatalogTest {
protected:
    /// Runs the program. Returns whether it has succeeded. Its messages are in Messages().
    bool PrepareContent() {
        const std::string program = "'" BUILD_FOLDER "/bin/ostrel-catalog'";
        std::string folders;
        for (const char* folder : {"assets", "scenes", "resources", "config"})
            folders += " '" + root + "/source/" + folder + "'";
        return std::system(
                   (program + " '" + root + "/content'" + folders + " 2> '" + root + "/errors'").c_str()) ==
               0;
    }
    std::string Messages() const { return files::Read(root + "/errors"); }
    void WriteSource(const std::string& path, const std::string& text) {
        files::Write(root + "/source/" + path, text);
    }
};

TEST_F(ShipmentTest, SceneLoadsWithItsAssetsAndAMissingOneIsReported) {
    // The scene refers to a template, and the template to a text. There is no file "Ghost.png".
    WriteSource("scenes/Hall.json",
                R"({"children":[{"template":{"asset":"Board.prefab"}},{"picture":{"asset":"Ghost.png"}}]})");
    WriteSource("assets/Board.prefab", R"({"components":[
        {"type":"engine.test.Sign","fields":{"text":{"asset":"Greeting.txt"}}}]})");
    WriteSource("assets/Greeting.txt", "Hello");

    ASSERT_TRUE(PrepareContent());
    EXPECT_THAT(Messages(), HasSubstr(R"("Hall" refers to "Ghost.png", which isn't part of the content)"));

    Start();
    LoadScene("Hall", SceneMode::Single)->Wait();
    EXPECT_EQ(app->GetScenes().FindFirst<Sign>()->text->bytes, "Hello");
}

TEST_F(ShipmentTest, OtherProfilesGetTheirVariantOrElseThatOfPhones) {
    WriteSource("assets/mobile/UI/Tips.prefab", R"({"name":"Tips for phones"})");
    WriteSource("assets/mobile/UI/Tips@headset.prefab", R"({"name":"Tips for headsets"})");
    WriteSource("resources/mobile/UI/Login.prefab", R"({"name":"Login for phones"})");
    WriteSource("resources/mobile/UI/Login@desktop.prefab", R"({"name":"Login for desktops"})");
    ASSERT_TRUE(PrepareContent());
    Start();

    // The keys of desktops begin with "pc", and those of headsets with "vr".
    for (const auto& [key, name] :
         {std::pair{"pc/UI/Tips.prefab", "Tips for phones"}, {"vr/UI/Tips.prefab", "Tips for headsets"}}) {
        const auto load = Catalog::OfClient().LoadAsset<Template>(key);
        load->Wait();
        EXPECT_EQ(load->Result()->Root().Name(), name);
    }

    Settings::Get().profile = "desktop";
    EXPECT_EQ(Resources::Load<Template>("mobile/UI/Login")->Root().Name(), "Login for desktops");
}

TEST_F(ShipmentTest, SecondRunAppliesChangesAndRemovesOnlyFilesOfTheFirst) {
    WriteSource("assets/ModelInfo.json", "[1]");
    WriteSource("config/envConfig.json", "old");
    files::Write(root + "/content/config/from-another-program", "");
    ASSERT_TRUE(PrepareContent());
    Start();
    EXPECT_EQ(TextOf(Catalog::OfClient(), "ModelInfo.json"), "[1]");
    EXPECT_EQ(files::Read(root + "/content/config/envConfig.json"), "old");

    WriteSource("assets/ModelInfo.json", "[2]");
    files::Remove(root + "/source/config/envConfig.json");
    ASSERT_TRUE(PrepareContent());

    Catalog::OfClient().Clear();
    EXPECT_EQ(TextOf(Catalog::OfClient(), "ModelInfo.json"), "[2]");
    EXPECT_THAT(files::List(root + "/content/config"), testing::ElementsAre("from-another-program"));
}

TEST_F(ShipmentTest, RunFailsAndNamesTheDamagedFile) {
    WriteSource("scenes/Broken.json", "{");

    EXPECT_FALSE(PrepareContent());
    EXPECT_THAT(Messages(), HasSubstr("scenes/Broken.json"));
}

}  // namespace engine::test
