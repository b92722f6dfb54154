#include <cstdlib>

#include "tests/engine/assets/CatalogFixture.h"

namespace engine::test {

using testing::HasSubstr;

/// Runs the program that builds catalogs, with folders like those of content/.
class ShipmentTest : public CatalogTest {
protected:
    bool Ship() {
        const std::string program = "'" BUILD_FOLDER "/bin/ostrel-catalog'";
        std::string folders;
        for (const char* folder : {"assets", "scenes", "resources", "config"})
            folders += " '" + root + "/source/" + folder + "'";
        return std::system(
                   (program + " '" + root + "/content'" + folders + " 2> '" + root + "/errors'").c_str()) ==
               0;
    }
    void Put(const std::string& path, const std::string& text) {
        files::Write(root + "/source/" + path, text);
    }
};

TEST_F(ShipmentTest, EverythingIsFoundByTheKeyThatItsPlaceGives) {
    Put("assets/mobile/UI/Tips.prefab",
        R"({"name":"Tips","components":[{"type":"engine.test.Sign","fields":{"text":{"asset":"ModelInfo.json"}}}]})");
    Put("assets/ModelInfo.json", "[1]");
    Put("scenes/Welcome.json",
        R"({"children":[{"template":{"asset":"mobile/UI/Tips.prefab"}},{"x":{"asset":"Ghost.png"}}]})");
    Put("assets/mobile/UI/Tips@headset.prefab", R"({"name":"Near"})");
    Put("resources/mobile/UI/Login.prefab", R"({"name":"Phone"})");
    Put("resources/mobile/UI/Login@desktop.prefab", R"({"name":"Desktop"})");
    Put("config/envConfig.json", "old");
    files::Write(root + "/content/config/made", "by another");
    ASSERT_TRUE(Ship());
    EXPECT_THAT(files::Read(root + "/errors"),
                HasSubstr(R"("Welcome" refers to "Ghost.png", which isn't part of the content)"));

    Start();
    LoadScene("Welcome", SceneMode::Single)->Wait();
    EXPECT_EQ(app->GetScenes().FindFirst<Sign>()->text->bytes, "[1]");
    for (const auto& [key, name] : {std::pair{"pc/UI/Tips.prefab", "Tips"}, {"vr/UI/Tips.prefab", "Near"}}) {
        const auto view = Catalog::OfClient().LoadAsset<Template>(key);
        view->Wait();
        EXPECT_EQ(view->Result()->Root().Name(), name);
    }
    Settings::Get().profile = "desktop";
    EXPECT_EQ(Resources::Load<Template>("mobile/UI/Login")->Root().Name(), "Desktop");
    EXPECT_EQ(files::Read(folders::Content() + "/config/envConfig.json"), "old");

    // The next run applies all changes, including removed files. It leaves "made" alone, because that file
    // doesn't come from an earlier run.
    files::Remove(root + "/source/config/envConfig.json");
    Put("assets/ModelInfo.json", "[2]");
    ASSERT_TRUE(Ship());
    EXPECT_THAT(files::List(folders::Content() + "/config"), testing::ElementsAre("made"));
    Catalog::OfClient().Clear();
    EXPECT_EQ(TextOf(Catalog::OfClient(), "ModelInfo.json"), "[2]");

    Put("scenes/Broken.json", "{");
    EXPECT_FALSE(Ship());
    EXPECT_THAT(files::Read(root + "/errors"), HasSubstr("scenes/Broken.json"));
}

}  // namespace engine::test
