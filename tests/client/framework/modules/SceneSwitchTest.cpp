#include "client/framework/modules/SceneSwitch.h"

#include "engine/render/Pipeline.h"
#include "tests/client/framework/modules/ModulesTest.h"

namespace engine::test {

using testing::Contains;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

/// The user's answer when a switch asks after an error whether to try again.
enum class Answer { TryAgain, GiveUp };

struct SwitchSettings {
    std::string scene = "Garden";
    /// See ISceneSwitch::SwitchSceneByName().
    std::string options = "";
    /// The answers to the first questions. The user gives up at the next one. If this is empty, the switch
    /// can't ask.
    std::vector<Answer> answers = {};
    double secondsPerFrame = 0.001;
};

/// Fixture for switching to scenes of a package. Version 1.0.0.1 of this package is published, and nothing is
/// on the device. The server has the same files for all packages, so "garden" and "park" are equal.
class SceneSwitchTest : public ModulesTest {
protected:
    static constexpr const char* GardenScene = R"({"children":[{"name":"Tree"}]})";
    /// With frames of this length, in seconds, the client's timeouts pass quickly.
    static constexpr double LongFrame = 0.3;

    SceneSwitchTest() {
        worlds = SetUpWorldPackages();
        PublishGarden("1.0.0.1");
    }
    ~SceneSwitchTest() override { PipelineSettings::SetCurrent(nullptr); }

    /// Publishes a package with the scene "Garden" and the pipeline settings "Night". `module`: name of its
    /// main module. The client only knows "Hotfix.dll".
    void PublishGarden(const std::string& version, const std::string& module = "Hotfix.dll") const {
        Publish(version, {{module, MainModule(1)},
                          {"version.txt", version},
                          {"garden.json", GardenScene},
                          {"night.asset", R"({"name":"Night"})"},
                          {"catalog.json", R"({"format":1,"entries":[
                               {"key":"Garden","kind":"scene","url":"garden.json"},
                               {"key":"Night","kind":"pipeline","url":"night.asset"}]})"}});
    }
    /// Publishes a package whose scene "Garden" needs the text "Lamp".
    void PublishGardenWithLamp(const std::string& version) const {
        Publish(version, {{"Hotfix.dll", MainModule(1)},
                          {"lamp.txt", "light"},
                          {"garden.json", GardenScene},
                          {"catalog.json", R"({"format":1,"entries":[
                               {"key":"Garden","kind":"scene","url":"garden.json","deps":["Lamp"]},
                               {"key":"Lamp","kind":"text","url":"lamp.txt"}]})"}});
    }
    /// Switches to a scene of the package in this folder, or of the current package if it's empty. Adds each
    /// callback to `notes`, and returns the last one: "loaded" after a success, "loaded: ERROR" after a
    /// failure, or an empty text if there was none.
    std::string Switch(const std::string& place, const SwitchSettings& settings = {}) {
        notes.clear();
        const auto note = [this](const std::string& name) {
            return [this, name](const auto&... argument) {
                std::string text;
                ((text = ToText(argument)), ...);
                // Progress is reported in many frames, but noted only once.
                const bool isProgress = name.ends_with("ing");
                if (isProgress) lastProgress = text;
                if (!isProgress || notes.empty() || notes.back() != name)
                    notes.push_back(isProgress || text.empty() ? name : name + ": " + text);
                if (onNote) onNote(name);
            };
        };
        Protocol::ISceneSwitch::DealFail ask;
        if (!settings.answers.empty()) {
            ask = [this, answers = settings.answers, i = size_t{0}](
                      std::string error, std::function<void(bool)> answer) mutable {
                return AnswerQuestion(*this, error, answer,
                                      i < answers.size() && answers[i++] == Answer::TryAgain);
            };
        }
        const auto package =
            place.empty() ? nullptr : std::make_shared<Impl::VumAssets>(server.Url("/content"), place, false);
        task = Utility::App::Instance()->StartTask(SceneManager::SwitchSceneByName(
            worlds, package, settings.scene, settings.options, note("before download"), note("downloading"),
            note("downloaded"), note("before load"), note("loading"), note("loaded"), note("before pipeline"),
            note("pipeline"), ask));
        for (int i = 0; i < 20000 && task.Running(); ++i) {
            if (onFrame) onFrame();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            app.RunFrame(settings.secondsPerFrame);
        }
        EXPECT_FALSE(task.Running());
        return notes.empty() ? "" : notes.back();
    }
    static Task<> AnswerQuestion(SceneSwitchTest& test, std::string error, std::function<void(bool)> answer,
                                 bool again) {
        test.notes.push_back("asked: " + error);
        co_await NextFrame();
        if (test.onQuestion) test.onQuestion(answer);
        answer(again);
    }

    std::shared_ptr<IAssetsManager> worlds;
    /// The callbacks of the last switch, with their text if they get one. "asked: ERROR" is a question to the
    /// user.
    Lines notes;
    std::string lastProgress;
    /// The running switch.
    TaskHandle task;
    /// Called during a switch: in each frame, for each callback, and for each question to the user, with the
    /// function that takes the answer.
    std::function<void()> onFrame;
    std::function<void(const std::string&)> onNote;
    std::function<void(const std::function<void(bool)>&)> onQuestion;
};

TEST_F(SceneSwitchTest, SwitchReportsEachStepAndSkipsTheUpdateWithinThePackage) {
    // The switch can't be cancelled while the pipeline changes.
    bool canCancel = true;
    onNote = [&](const std::string& note) {
        if (note == "before pipeline") canCancel = SceneManager::CanCancel();
    };
    EXPECT_EQ(Switch("garden", {.options = R"({"pipeline":"Night"})"}), "loaded");
    EXPECT_THAT(notes, ElementsAre("before download", "downloading", "downloaded", "before load",
                                   "before pipeline: Night", "pipeline: Night", "loading", "loaded"));
    EXPECT_EQ(lastProgress, "1");
    EXPECT_EQ(TakeModuleLog().back(), WorldMainCalled);
    EXPECT_TRUE(Scenes::Get().Find("Tree"));
    EXPECT_EQ(PipelineSettings::Current()->name, "Night");
    EXPECT_EQ(SceneManager::CurrentCustomResourceDir(), "garden");
    EXPECT_FALSE(canCancel);
    EXPECT_TRUE(SceneManager::CanCancel());

    // The next switches stay in the package, so they neither check for updates nor run the scripts again. In
    // the first one, the scene and the pipeline settings don't exist.
    TakeRequests();
    Switch("garden", {.scene = "Missing scene", .options = R"({"pipeline":"Missing settings"})"});
    EXPECT_THAT(notes, ElementsAre("before load", "before pipeline: Missing settings", "pipeline", "loading",
                                   StartsWith("loaded: No catalog has")));
    EXPECT_EQ(PipelineSettings::Current()->name, "Night");

    // No package means the current one. Malformed options are ignored.
    EXPECT_EQ(Switch("", {.options = "{"}), "loaded");
    EXPECT_THAT(TakeRequests(), ElementsAre());
    EXPECT_THAT(TakeModuleLog(), ElementsAre());
}

// --- Errors

TEST_F(SceneSwitchTest, SwitchAfterAFailureUpdatesThePackageAgain) {
    // The server doesn't answer in time.
    server.AddFault("/content/version_config.json", {.silent = true});
    Switch("garden", {.secondsPerFrame = LongFrame});
    EXPECT_THAT(notes,
                ElementsAre("downloaded: progress timeout", "before load", "loaded: progress timeout"));
    EXPECT_GT(app.clock.Time(), 15);  // the timeout in seconds
    EXPECT_EQ(SceneManager::CurrentCustomResourceDir(), "garden");
    server.ClearFaults();

    // The first download stops after one byte. In the second one, all four attempts of the client fail. The
    // user is asked after each of them.
    server.AddFault("/content/version.txt", {.times = 1, .stallAfter = 1});
    server.AddFault("/content/version.txt", {.times = 4, .status = 500});
    Switch("garden", {.answers = {Answer::TryAgain, Answer::GiveUp}, .secondsPerFrame = LongFrame});
    EXPECT_THAT(notes, ElementsAre("before download", "downloading", "asked: progress timeout",
                                   "before download", "downloading", MatchesRegex("asked: .*status 500.*"),
                                   MatchesRegex("downloaded: .*status 500.*"), "before load",
                                   MatchesRegex("loaded: .*status 500.*")));
    EXPECT_THAT(TakeModuleLog(), ElementsAre());

    // Without faults, the next switch completes the update and runs the scripts.
    EXPECT_EQ(Switch("garden"), "loaded");
    EXPECT_EQ(TakeModuleLog().back(), WorldMainCalled);
}

TEST_F(SceneSwitchTest, SecondTapOnTryAgainHasNoEffect) {
    server.AddFault("/content/version_config.json", {.times = 1, .status = 503});
    // The user taps "try again" once more when the download begins.
    std::function<void(bool)> tap;
    onQuestion = [&](const auto& answer) { tap = answer; };
    onNote = [&](const std::string& note) {
        if (note == "before download") tap(true);
    };
    EXPECT_EQ(Switch("garden", {.answers = {Answer::TryAgain}}), "loaded");
    EXPECT_THAT(notes, Contains(StartsWith("asked")).Times(1));
    EXPECT_THAT(notes, Contains("before download").Times(1));
}

TEST_F(SceneSwitchTest, SwitchFailsIfTheQuestionCannotBeShown) {
    server.AddFault("/content/version_config.json", {.status = 503});
    onQuestion = [](const auto&) { throw std::runtime_error("no window"); };
    Switch("park", {.answers = {Answer::TryAgain}});
    EXPECT_THAT(notes, ElementsAre(HasSubstr("asked"), HasSubstr("downloaded: The server"), "before load",
                                   HasSubstr("loaded: The server")));
}

TEST_F(SceneSwitchTest, PackageWithInvalidFolderOrWithoutMainModuleIsRefused) {
    // The main module of the current package must not stand in for the missing one.
    ASSERT_EQ(Switch("garden"), "loaded");
    EXPECT_THAT(Switch("../garden"), MatchesRegex("loaded: .*isn't a valid folder for a package.*"));

    PublishGarden("1.0.0.2", /*module=*/"Unknown.dll");
    Switch("park");
    EXPECT_THAT(notes, ElementsAre("before download", "downloading", "downloaded", "before load",
                                   MatchesRegex("loaded: .+")));

    PublishGarden("1.0.0.3");
    EXPECT_EQ(Switch("park"), "loaded");
}

// --- Damaged files

TEST_F(SceneSwitchTest, DamagedFileIsDownloadedAgainByTheNextSwitch) {
    PublishGardenWithLamp("1.0.0.2");
    ASSERT_EQ(Switch("garden"), "loaded");
    TakeRequests();

    for (const std::string& file : {BundleName("lamp", "light"), BundleName("garden", GardenScene)}) {
        const std::string path = folders::Persistent() + "/garden/" + file;
        files::Write(path, std::string(files::Read(path).size(), '?'));
        EXPECT_THAT(Switch("garden"), StartsWith("loaded: ")) << file;  // with an error
        EXPECT_THAT(TakeRequests(), ElementsAre());

        EXPECT_EQ(Switch("garden"), "loaded");
        EXPECT_THAT(TakeRequests(), ElementsAre("GET version_config.json", "HEAD " + file, "GET " + file));
    }
}

TEST_F(SceneSwitchTest, SceneOpensWithoutAFileThatStaysDamaged) {
    // On the server, the catalog has a wrong checksum for the lamp.
    PublishGardenWithLamp("1.0.0.2");
    const std::string catalog = files::Read(folder + "/www/catalog.json"),
                      wrong = ReplaceAll(catalog, ToHex(Sha256("light")), ToHex(Sha256("dark")));
    files::Write(folder + "/www/catalog.json", wrong);
    files::Write(folder + "/www/version_config.json",
                 ReplaceAll(PublishedList(), ToHex(Md5(catalog)), ToHex(Md5(wrong))));

    EXPECT_THAT(Switch("garden"), HasSubstr("damaged"));
    // This switch downloads the lamp again, but gets the same one.
    EXPECT_EQ(Switch("garden"), "loaded");
    EXPECT_EQ(Switch("garden"), "loaded");
}

// --- Stopping and cancelling

TEST_F(SceneSwitchTest, StoppedSwitchOpensNoScene) {
    // "pipeline" is the last callback before the scene is loaded.
    onNote = [this](const std::string& note) {
        if (note == "pipeline") task.Stop();
    };
    EXPECT_EQ(Switch("garden"), "pipeline");
    RunFramesForAWhile();
    EXPECT_FALSE(Scenes::Get().Find("Tree"));
}

TEST_F(SceneSwitchTest, CancelledSwitchReportsNothingMore) {
    ASSERT_EQ(Switch("garden"), "loaded");

    // Cancel a switch to another package while it checks for updates.
    server.AddFault("/content/version_config.json", {.silent = true});
    onFrame = [] { SceneManager::Cancel(); };
    Switch("park");
    EXPECT_THAT(notes, ElementsAre());
    EXPECT_EQ(SceneManager::CurrentCustomResourceDir(), "garden");
    EXPECT_EQ(worlds->ResourceDir(), "park");

    // The next switch to that package checks for updates all the same. Cancel it before the download.
    onFrame = nullptr;
    server.ClearFaults();
    TakeRequests();
    onNote = [](const std::string&) { SceneManager::Cancel(); };
    Switch("park");
    EXPECT_THAT(notes, ElementsAre("before download"));
    EXPECT_THAT(TakeRequests(), ElementsAre("GET version_config.json"));

    // The client can still go back to the first package.
    onNote = nullptr;
    EXPECT_EQ(Switch("garden"), "loaded");
    EXPECT_EQ(worlds->ResourceDir(), "garden");
}

}  // namespace engine::test
