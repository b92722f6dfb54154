#include "client/framework/modules/SceneSwitch.h"

#include "engine/render/Pipeline.h"
#include "tests/client/framework/modules/ModulesTest.h"

namespace engine::test {

/// Fixture for switching to scenes of a package. Version 1.0.0.1 of this package is published, and nothing is
/// on the device. The server has the same files for all packages, so "garden" and "park" are equal.
class SceneSwitchTest : public ModulesTest {
protected:
    static constexpr const char* GardenScene = R"({"children":[{"name":"Tree"}]})";

    SceneSwitchTest() {
        worlds = ServiceManager::Get<IAssetsManager>();
        worlds->Init("Hotfix.dll", "Hotfix.pdb", false);
        PublishGarden("1.0.0.1");
    }

    /// Publishes a package with the scene "Garden" and the pipeline settings "Night". `module`: name of its
    /// main module. The client only knows "Hotfix.dll".
    void PublishGarden(const std::string& version, const std::string& module = "Hotfix.dll") const {
        Publish(version, {{module, ModuleBytes("1")},
                          {"version.txt", version},
                          {"garden.json", GardenScene},
                          {"night.asset", R"({"name":"Night"})"},
                          {"catalog.json", R"({"format":1,"entries":[
                               {"key":"Garden","kind":"scene","url":"garden.json"},
                               {"key":"Night","kind":"pipeline","url":"night.asset"}]})"}});
    }
    /// Publishes a package whose scene "Garden" needs the text "Lamp".
    void PublishGardenWithLamp(const std::string& version) const {
        Publish(version, {{"Hotfix.dll", ModuleBytes("1")},
                          {"lamp.txt", "light"},
                          {"garden.json", GardenScene},
                          {"catalog.json", R"({"format":1,"entries":[
                               {"key":"Garden","kind":"scene","url":"garden.json","deps":["Lamp"]},
                               {"key":"Lamp","kind":"text","url":"lamp.txt"}]})"}});
    }
    /// Switches to a scene, and adds each callback to `notes`. Returns whether the switch has ended with the
    /// callback "loaded".
    ///
    /// After an error, the switch asks the user whether to try again. `answers` has the user's answers; after
    /// the last one, the user says no. If `answers` is empty, the switch can't ask.
    bool Switch(const std::string& place, const std::string& scene = "Garden", const std::string& extend = "",
                std::vector<bool> answers = {}, double frame = 0.001) {
        notes.clear();
        const auto note = [this](const std::string& name) {
            return [this, name](const auto&... arguments) {
                // Progress is reported in many frames, but noted only once.
                const bool progress = name.ends_with("ing");
                std::string line = name;
                if (!progress) ((line += " " + ToText(arguments)), ...);
                if (progress) ((lastProgress = ToText(arguments)), ...);
                if (!progress || notes.empty() || notes.back() != name) notes.push_back(line);
                if (name == "loaded") ended = true;
                if (onNote) onNote(name);
            };
        };
        Protocol::ISceneSwitch::DealFail ask;
        if (!answers.empty()) {
            ask = [this, answers = std::move(answers), i = size_t{0}](
                      std::string error, std::function<void(bool)> answer) mutable {
                return Answer(*this, error, answer, i < answers.size() && answers[i++]);
            };
        }
        ended = false;
        const auto package =
            place.empty() ? nullptr : std::make_shared<Impl::VumAssets>(server.Url("/content"), place, false);
        task = Utility::App::Instance()->StartTask(SceneManager::SwitchSceneByName(
            worlds, package, scene, extend, note("before download"), note("downloading"), note("downloaded"),
            note("before load"), note("loading"), note("loaded"), note("before pipeline"), note("pipeline"),
            ask));
        for (int i = 0; i < 20000 && task.Running(); ++i) {
            if (onFrame) onFrame();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            app.RunFrame(frame);
        }
        EXPECT_FALSE(task.Running());
        return ended;
    }
    static Task<> Answer(SceneSwitchTest& test, std::string error, std::function<void(bool)> answer,
                         bool again) {
        test.notes.push_back("asked " + error);
        co_await NextFrame();
        if (test.onQuestion) test.onQuestion(answer);
        answer(again);
    }

    std::shared_ptr<IAssetsManager> worlds;
    /// The callbacks of the last switch with their arguments, for example "loaded " with an empty error.
    Lines notes;
    std::string lastProgress;
    bool ended = false;
    /// The running switch.
    TaskHandle task;
    /// Called during a switch: in each frame, for each callback, and for each question to the user, with the
    /// function that takes the answer.
    std::function<void()> onFrame;
    std::function<void(const std::string&)> onNote;
    std::function<void(const std::function<void(bool)>&)> onQuestion;
};

TEST_F(SceneSwitchTest, SwitchReportsEachPhaseAndSkipsTheUpdateWithinThePackage) {
    EXPECT_TRUE(Switch("garden", "Garden", R"({"pipeline":"Night"})"));
    EXPECT_THAT(notes, ElementsAre("before download", "downloading", "downloaded ", "before load",
                                   "before pipeline Night", "pipeline Night", "loading", "loaded "));
    EXPECT_EQ(lastProgress, "1");
    EXPECT_EQ(TakeModuleLog().back(), "tea world 2 0");
    EXPECT_TRUE(Scenes::Get().Find("Tree"));
    EXPECT_EQ(PipelineSettings::Current()->name, "Night");
    EXPECT_EQ(SceneManager::CurrentCustomResourceDir(), "garden");

    // The next switches stay in the package, so they neither check for updates nor run the scripts again.
    // This scene and these pipeline settings don't exist. The old settings stay in use.
    TakeRequests();
    EXPECT_TRUE(Switch("garden", "Desert", R"({"pipeline":"Day"})"));
    EXPECT_THAT(notes, ElementsAre("before load", "before pipeline Day", "pipeline ", "loading",
                                   testing::StartsWith("loaded No catalog has")));
    EXPECT_EQ(PipelineSettings::Current()->name, "Night");

    // No package means the current one. Malformed options are ignored.
    EXPECT_TRUE(Switch("", "Garden", "{"));
    EXPECT_EQ(notes.back(), "loaded ");
    EXPECT_THAT(TakeRequests(), ElementsAre());
    EXPECT_THAT(TakeModuleLog(), ElementsAre());
    EXPECT_TRUE(SceneManager::CanCancel());
    PipelineSettings::SetCurrent(nullptr);
}

TEST_F(SceneSwitchTest, SwitchAfterAFailureUpdatesThePackageAgain) {
    // Long frames make the time pass quickly. The timeouts are 15 seconds for the check for updates, and 7
    // seconds for a download without progress.

    // The server doesn't respond to the check for updates.
    server.AddFault("/content/version_config.json", {.silent = true});
    EXPECT_TRUE(Switch("garden", "Garden", "", {}, 0.3));
    EXPECT_THAT(notes, ElementsAre("downloaded progress timeout", "before load", "loaded progress timeout"));
    EXPECT_EQ(SceneManager::CurrentCustomResourceDir(), "garden");
    EXPECT_GT(app.clock.Time(), 15);

    // The download first makes no progress, then fails. The user tries again once.
    server.ClearFaults();
    server.AddFault("/content/version.txt", {.times = 1, .stallAfter = 1});
    server.AddFault("/content/version.txt", {.times = 4, .status = 500});
    EXPECT_TRUE(Switch("garden", "Garden", "", {true, false}, 0.3));
    EXPECT_THAT(notes,
                ElementsAre("before download", "downloading", "asked progress timeout", "before download",
                            "downloading", testing::HasSubstr("status 500"), testing::HasSubstr("status 500"),
                            "before load", testing::HasSubstr("status 500")));
    EXPECT_THAT(TakeModuleLog(), ElementsAre());

    // Without faults, the next switch completes the update and runs the scripts.
    EXPECT_TRUE(Switch("garden"));
    EXPECT_EQ(notes.back(), "loaded ");
    EXPECT_EQ(TakeModuleLog().back(), "tea world 2 0");
}

TEST_F(SceneSwitchTest, PackageIsRefusedIfItsFolderIsInvalidOrItsModuleMissing) {
    // Another package is open. Its module must not stand in for the missing one.
    ASSERT_TRUE(Switch("garden"));
    ASSERT_EQ(notes.back(), "loaded ");

    EXPECT_TRUE(Switch("../garden"));
    EXPECT_THAT(notes.back(), testing::HasSubstr("isn't a valid folder for a package"));

    PublishGarden("1.0.0.2", "Shed.dll");
    EXPECT_TRUE(Switch("park"));
    EXPECT_THAT(notes, ElementsAre("before download", "downloading", "downloaded ", "before load",
                                   testing::MatchesRegex("loaded .+")));

    // The next version has the module.
    PublishGarden("1.0.0.3");
    EXPECT_TRUE(Switch("park"));
    EXPECT_EQ(notes.back(), "loaded ");
}

TEST_F(SceneSwitchTest, SecondTapOnTryAgainHasNoEffect) {
    // The user taps "try again" twice, the second time during the download.
    std::function<void(bool)> tap;
    onQuestion = [&](const auto& answer) { tap = answer; };
    onNote = [&](const std::string& note) {
        if (note == "before download") tap(true);
    };
    server.AddFault("/content/version_config.json", {.times = 1, .status = 503});
    EXPECT_TRUE(Switch("garden", "Garden", "", {true}));
    EXPECT_THAT(notes, testing::Contains(testing::StartsWith("asked")).Times(1));
    EXPECT_THAT(notes, testing::Contains("before download").Times(1));
    EXPECT_EQ(notes.back(), "loaded ");
}

TEST_F(SceneSwitchTest, QuestionThatThrowsCountsAsNo) {
    onQuestion = [](const auto&) { throw std::runtime_error("no window"); };
    server.AddFault("/content/version_config.json", {.status = 503});
    EXPECT_TRUE(Switch("park", "Garden", "", {true}));
    EXPECT_THAT(notes, ElementsAre(HasSubstr("asked"), HasSubstr("downloaded The server"), "before load",
                                   HasSubstr("loaded The server")));
}

TEST_F(SceneSwitchTest, DamagedFileIsDownloadedAgainByTheNextSwitch) {
    PublishGardenWithLamp("1.0.0.2");
    ASSERT_TRUE(Switch("garden"));
    ASSERT_EQ(notes.back(), "loaded ");
    TakeRequests();

    // Once the lamp is damaged, and once the scene itself.
    const std::pair<std::string, std::string> cases[] = {{"lamp_", "light"}, {"garden_", GardenScene}};
    for (const auto& [name, text] : cases) {
        const std::string file = name + ToHex(Md5(text)) + ".bundle";
        files::Write(folders::Persistent() + "/garden/" + file, std::string(text.size(), '?'));
        EXPECT_TRUE(Switch("garden"));
        EXPECT_NE(notes.back(), "loaded ") << file;
        EXPECT_TRUE(Switch("garden"));
        EXPECT_EQ(notes.back(), "loaded ");
        EXPECT_THAT(TakeRequests(), ElementsAre("GET version_config.json", "HEAD " + file, "GET " + file));
    }
}

TEST_F(SceneSwitchTest, FileThatIsDamagedOnTheServerIsLeftOutFromTheSecondSwitch) {
    PublishGardenWithLamp("1.0.0.2");
    ASSERT_TRUE(Switch("garden"));

    // The next version's catalog has a wrong checksum for the lamp.
    PublishGardenWithLamp("1.0.0.3");
    const std::string catalog = files::Read(folder + "/www/catalog.json"),
                      wrong = ReplaceAll(catalog, ToHex(Sha256("light")), ToHex(Sha256("dark")));
    files::Write(folder + "/www/catalog.json", wrong);
    files::Write(folder + "/www/version_config.json",
                 ReplaceAll(PublishedList(), ToHex(Md5(catalog)), ToHex(Md5(wrong))));

    // Let the switch check for updates, as if the client came from another package.
    SceneManager::SetCurrentCustomResourceDir("");
    EXPECT_TRUE(Switch("garden"));
    EXPECT_THAT(notes.back(), testing::HasSubstr("damaged"));
    for (int visit = 0; visit < 2; ++visit) {
        EXPECT_TRUE(Switch("garden"));
        EXPECT_EQ(notes.back(), "loaded ");
    }
}

TEST_F(SceneSwitchTest, StoppedSwitchOpensNoScene) {
    // Stop the switch in "pipeline", its last callback before the scene is loaded.
    onNote = [this](const std::string& note) {
        if (note == "pipeline") task.Stop();
    };
    EXPECT_FALSE(Switch("garden"));
    EXPECT_EQ(notes.back(), "pipeline ");
    for (int i = 0; i < 100; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        app.RunFrame(0.001);
    }
    EXPECT_FALSE(Scenes::Get().Find("Tree"));
}

TEST_F(SceneSwitchTest, CancelledSwitchReportsNothingMore) {
    ASSERT_TRUE(Switch("garden"));

    // Cancel a switch to another package while it checks for updates.
    server.AddFault("/content/version_config.json", {.silent = true});
    onFrame = [] { SceneManager::Cancel(); };
    EXPECT_FALSE(Switch("park"));
    EXPECT_THAT(notes, ElementsAre());
    EXPECT_EQ(SceneManager::CurrentCustomResourceDir(), "garden");
    EXPECT_EQ(worlds->ResourceDir(), "park");

    // The cancelled switch has left the package "park" in the asset manager. The next switch to "park" must
    // check for updates all the same.
    onFrame = nullptr;
    server.ClearFaults();
    TakeRequests();
    onNote = [](const std::string&) { SceneManager::Cancel(); };
    EXPECT_FALSE(Switch("park"));
    EXPECT_THAT(notes, ElementsAre("before download"));
    EXPECT_THAT(TakeRequests(), ElementsAre("GET version_config.json"));

    // The client can still go back to the first package.
    onNote = nullptr;
    EXPECT_TRUE(Switch("garden"));
    EXPECT_EQ(worlds->ResourceDir(), "garden");
    EXPECT_EQ(notes.back(), "loaded ");
}

}  // namespace engine::test
