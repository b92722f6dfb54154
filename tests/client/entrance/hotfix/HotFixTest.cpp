#include "client/entrance/hotfix/HotFixManager.h"

#include "client/entrance/TelvoAssetsCreator.h"
#include "client/framework/App.h"
#include "engine/base/Settings.h"
#include "tests/client/entrance/hotfix/FakeCloud.h"
#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using namespace Telvo::APPFramework;
using namespace Telvo::Zuzi::QEL;
using HotFix::Protocol::IHotFixManager;
using testing::ElementsAre;

namespace {

/// Fake downloader. Tests set its state.
class FakeUpdater : public Protocol::IAssetsDownloader {
public:
    explicit FakeUpdater(std::shared_ptr<Protocol::IAssets> assets) : IAssetsDownloader(std::move(assets)) {}
    const Protocol::IAssets& Assets() const override { return *assets; }
    bool CheckUpdateDone() const override { return checked; }
    bool NeedUpdate() const override { return update > 0; }
    int64_t TotalSize() const override { return total; }
    int64_t UpdateSize() const override { return update; }
    int64_t CurrentSize() const override { return done ? update : 0; }
    float Progress() const override { return progress; }
    bool isDone() const override { return !running; }
    std::string ErrorUrl() const override { return ""; }
    std::string ErrorMessage() const override { return error; }
    bool Busy() const override { return busy; }
    Task<> CheckUpdate() override { return {}; }
    void StartUpdate() override { running = true, ++starts; }
    void StopUpdate() override { running = false, ++stops; }
    void StopUpdateAsync(std::function<void()>) override {}
    void CleanOldBundles() override { cleaned = true; }
    bool IsUnfinished() const override { return unfinished; }

    void Finish() { running = false, done = true; }

    bool checked = true, running = false, busy = false, done = false, cleaned = false, unfinished = false;
    int64_t total = 0, update = 0;
    float progress = 0;
    std::string error;
    int starts = 0, stops = 0;
};

class FakeCreator : public Protocol::IAssetsCreator, public Protocol::IAssetsDownloaderCreator {
public:
    std::shared_ptr<Protocol::IAssets> CreateAssets(const std::string& path, bool isInternal) override {
        return std::make_shared<Impl::VumAssets>("https://content/" + path, path, isInternal);
    }
    std::shared_ptr<Protocol::IAssetsDownloader> CreateAssetsDownloader(
        std::shared_ptr<Protocol::IAssets> assets) override {
        created.push_back(assets->ResourceDir() + (assets->UseLocalConfig() ? " shipped" : ""));
        auto updater = std::make_shared<FakeUpdater>(assets);
        if (prepare) prepare(*updater);
        return updaters[assets->ResourceDir()] = updater;
    }

    Lines created;
    std::map<std::string, std::shared_ptr<FakeUpdater>> updaters;
    std::function<void(FakeUpdater&)> prepare;
};

}  // namespace

/// Fixture with a fake cloud control, which names two packages to load beforehand, "home" and "park", and the
/// address of the client's own package, "telvo". No package needs an update unless `creator->prepare` says
/// so.
class HotFixTest : public SceneTest {
protected:
    HotFixTest() {
        Settings::Get().data = testing::TempDir() + "ostrel-hotfix";
        ServiceManager::ClearService();
        Register<ICloudControllerManager>(cloud);
        RegisterEnvironment("https://content", "http://127.0.0.1:8080/cdn", "http://127.0.0.1:8080/files");
        Register<Protocol::IAssetsCreator>(creator);
        Register<Protocol::IAssetsDownloaderCreator>(creator);
        cloud->texts = {{"PreloadingPersonalSpace", R"({"resourceDirs":["home","park"]})"},
                        {"cloud-control-count", "1"},
                        {"hotfix", "https://content/main"}};
        manager->Init(
            [this] { notes.push_back("finish"); },
            [this](auto given) {
                offer = given;
                notes.push_back(Format("offer {0} of {1}", given->UpdateSize(), given->TotalSize()));
            },
            [this](auto given) {
                error = given;
                notes.push_back(Format("error {0} {1}", given->RetryTimes(), given->errorMessage));
                if (onError) onError();
            },
            [this](float part) { progress = part; },
            [this](float size) { notes.push_back("start " + ToText(size)); });
    }
    ~HotFixTest() override {
        ServiceManager::ClearService();
        Settings::Get().data.clear();
    }

    void Run(double seconds) {
        for (double left = seconds; left > 0; left -= 0.1) app.RunFrame(0.1);
    }
    /// Returns what the manager has told since the last call: "offer KILOBYTES of KILOBYTES", "start
    /// KILOBYTES", "error RETRIES MESSAGE" or "finish".
    Lines TakeNotes() { return std::exchange(notes, {}); }
    FakeUpdater& UpdaterOf(const std::string& dir) { return *creator->updaters.at(dir); }
    /// Starts an update of all three packages, and accepts it. Returns the updater of the first package,
    /// whose download starts in the next frame.
    FakeUpdater& AcceptUpdateOfAll() {
        creator->prepare = [](FakeUpdater& updater) { updater.total = updater.update = 1024; };
        manager->StartHotFix();
        Run(0.5);
        offer->StartUpdate();
        TakeNotes();
        return UpdaterOf("home");
    }

    const std::shared_ptr<FakeCloud> cloud = std::make_shared<FakeCloud>();
    const std::shared_ptr<FakeCreator> creator = std::make_shared<FakeCreator>();
    const std::shared_ptr<HotFix::HotFixManager> manager = std::make_shared<HotFix::HotFixManager>();
    std::shared_ptr<HotFix::UserChooseHotFixUpdate> offer;
    std::shared_ptr<HotFix::HotfixUpdateError> error;
    Lines notes;
    float progress = -1;
    std::function<void()> onError;
};

TEST_F(HotFixTest, FinishesAtOnceIfNoPackageNeedsAnUpdate) {
    // The first three lists name no packages, and the client's own package has no address ("hotfix") there.
    const std::pair<const char*, std::map<std::string, std::string>> cases[] = {
        {"empty list", {{"PreloadingPersonalSpace", ""}, {"cloud-control-count", "1"}}},
        {"list that isn't JSON", {{"PreloadingPersonalSpace", "no json"}, {"cloud-control-count", "1"}}},
        {"number in place of the list",
         {{"PreloadingPersonalSpace", R"({"resourceDirs":5})"}, {"cloud-control-count", "1"}}},
        {"three packages without an update", cloud->texts}};
    for (const auto& [what, texts] : cases) {
        SCOPED_TRACE(what);
        cloud->texts = texts;
        manager->StartHotFix();
        Run(0.5);
        EXPECT_THAT(TakeNotes(), ElementsAre("finish"));
    }
    EXPECT_THAT(creator->created, ElementsAre("home", "park", "telvo shipped"));
}

TEST_F(HotFixTest, ExceptionIsReportedAndTheUpdateCanBeRepeated) {
    creator->prepare = [](FakeUpdater&) { throw std::runtime_error("no room"); };
    manager->StartHotFix();
    Run(0.5);
    EXPECT_THAT(TakeNotes(), ElementsAre("error 0 no room"));
    creator->prepare = nullptr;
    error->StartRetry();
    Run(0.5);
    EXPECT_THAT(TakeNotes(), ElementsAre("finish"));
}

TEST_F(HotFixTest, OwnPackageIsOnlyLoadedFromKnownServers) {
    // The environment has two servers for packages, "https://content" and "http://127.0.0.1:8080/cdn". Users
    // can store files below "http://127.0.0.1:8080/files".
    const std::pair<const char*, bool> addresses[] = {
        {"https://content/main", true},
        {"http://127.0.0.1:8080/cdn", true},
        {"http://127.0.0.1:8080/cdn/main/1.0", true},
        {"http://127.0.0.1:8080/cdn2/main", false},
        {"http://127.0.0.1:8080/files/main", false},
        {"http://127.0.0.1:8080/cdn/../files", false},
        {"http://127.0.0.1:8080/cdn/.%2E/files", false},
        {"https://content:444/main", false},
        {"http://127.0.0.1:8081/main", false},
        {"http://content:443/main", false},
        {"https://content.elsewhere/main", false},
        {"content/main", false},
        {"/tmp/main", false},
    };
    for (const auto& [address, known] : addresses) {
        cloud->texts["hotfix"] = address;
        creator->created.clear();
        manager->StartHotFix();
        Run(0.5);
        EXPECT_THAT(TakeNotes(), ElementsAre("finish")) << address;
        EXPECT_EQ(creator->created.back() == "telvo shipped", known) << address;
    }
    // Known servers must not redirect the client to unknown ones. This also applies to the packages of
    // worlds.
    const auto world = MetaEntrance::TelvoAssetsCreator().CreateAssets("park", false);
    for (const AddressCheck& allows : {UpdaterOf("telvo").Assets().GetUrlCheck(), world->GetUrlCheck()}) {
        EXPECT_TRUE(allows("https://content/main/lamp..dll"));
        EXPECT_FALSE(allows("https://elsewhere/main/lamp.dll"));
    }
}

TEST_F(HotFixTest, PackagesAreDownloadedOneAfterAnother) {
    // "home" is complete. Half of "park" and half of "telvo" are missing: 1024 and 512 bytes.
    creator->prepare = [](FakeUpdater& updater) {
        const std::string dir = updater.Assets().ResourceDir();
        updater.total = dir == "park" ? 2048 : 1024;
        updater.update = dir == "home" ? 0 : updater.total / 2;
    };
    manager->StartHotFix();
    Run(1);
    EXPECT_THAT(TakeNotes(), ElementsAre("offer 1.5 of 3"));
    // Nothing is downloaded until the user agrees.
    Run(60);
    EXPECT_EQ(UpdaterOf("park").starts, 0);

    offer->StartUpdate();
    Run(0.2);
    EXPECT_THAT(TakeNotes(), ElementsAre("start 3"));
    EXPECT_EQ(UpdaterOf("telvo").starts, 0);

    // The files that are there already count as done: 1024 bytes of "park" and 512 of "telvo".
    UpdaterOf("park").progress = 0.5;
    Run(0.2);
    EXPECT_FLOAT_EQ(progress, (1024 + 512 + 512) / 3072.f);

    UpdaterOf("park").Finish();
    Run(0.2);
    EXPECT_TRUE(UpdaterOf("park").cleaned);
    EXPECT_FLOAT_EQ(progress, (2048 + 512) / 3072.f);

    UpdaterOf("telvo").Finish();
    Run(0.2);
    EXPECT_THAT(TakeNotes(), ElementsAre("finish"));
    EXPECT_EQ(UpdaterOf("home").starts, 0);
}

TEST_F(HotFixTest, FailedCheckIsReportedAndRepeated) {
    using Texts = std::map<std::string, std::string>;
    const Texts all = cloud->texts;
    const struct {
        const char* what;
        std::function<void()> harm;
        /// Whether the failure is only reported after the timeout for checks, 15 seconds.
        bool afterTimeout;
        std::string message;
    } cases[] = {
        {"no list", [&] { cloud->texts.erase("PreloadingPersonalSpace"); }, true, "progress timeout"},
        {"a broken stream", [&] { cloud->texts.clear(), cloud->broken = true; }, false, "Disconnected"},
        {"no first data", [&] { cloud->texts.erase("cloud-control-count"); }, true, "progress timeout"},
        {"no address", [&] { cloud->texts["hotfix"] = ""; }, false, "hotfix message == null"},
        {"a check that hangs",
         [&] { creator->prepare = [](FakeUpdater& u) { u.checked = u.Assets().ResourceDir() != "park"; }; },
         true, "progress timeout"},
        {"a broken-off update that can't go on",
         [&] { creator->prepare = [](FakeUpdater& u) { u.unfinished = true, u.error = "status 503"; }; },
         false, "status 503"},
        {"the main check hangs",
         [&] { creator->prepare = [](FakeUpdater& u) { u.checked = u.Assets().ResourceDir() != "telvo"; }; },
         true, "progress timeout"},
    };
    for (const auto& [what, harm, afterTimeout, message] : cases) {
        SCOPED_TRACE(what);
        harm();
        manager->StartHotFix();
        Run(14.5);
        EXPECT_EQ(notes.empty(), afterTimeout);
        Run(1);
        EXPECT_THAT(TakeNotes(), ElementsAre("error 0 " + message));

        // Without the fault, the next attempt succeeds.
        cloud->texts = all;
        cloud->broken = false;
        creator->prepare = nullptr;
        error->StartRetry();
        Run(1);
        EXPECT_THAT(TakeNotes(), ElementsAre("finish"));
    }
}

TEST_F(HotFixTest, WaitsUntilCloudControlIsConnected) {
    // The third attempt to connect succeeds. There is one every two seconds, the first one at once.
    cloud->away = 3;
    manager->StartHotFix();
    Run(3.5);
    EXPECT_THAT(TakeNotes(), ElementsAre());
    Run(2);
    EXPECT_THAT(TakeNotes(), ElementsAre("finish"));
}

TEST_F(HotFixTest, StalledDownloadIsStoppedAndRepeated) {
    FakeUpdater& home = AcceptUpdateOfAll();

    // A download may be without progress for seven seconds.
    Run(6);
    home.progress = 0.1f;
    Run(6.5);
    home.busy = true;  // no progress is reported while a large file is verified
    Run(20);
    home.busy = false;
    Run(6.5);
    EXPECT_THAT(TakeNotes(), ElementsAre("start 3"));
    Run(1);
    EXPECT_THAT(TakeNotes(), ElementsAre("error 0 progress timeout"));
    EXPECT_EQ(home.stops, 1);

    // It starts again two seconds after the user has agreed.
    error->StartRetry();
    Run(1.5);
    EXPECT_EQ(home.starts, 1);
    Run(1);
    EXPECT_EQ(home.starts, 2);

    // The next error comes with the number of retries.
    home.error = "MD5 check failed";
    home.Finish();
    Run(0.2);
    EXPECT_THAT(TakeNotes(), ElementsAre("error 1 MD5 check failed"));
}

TEST_F(HotFixTest, DisposeStopsTheUpdateAtAnyMoment) {
    // The first download fails, the second one runs.
    FakeUpdater& home = AcceptUpdateOfAll();
    Run(0.5);
    home.error = "MD5 check failed";
    home.Finish();
    Run(0.2);
    TakeNotes();
    home.error.clear();
    error->StartRetry();
    Run(2.5);
    ASSERT_TRUE(home.running);

    // The application's other tasks go on.
    const TaskHandle other = Utility::App::Instance()->StartTask([]() -> Task<> { co_await Seconds(100); }());
    manager->Dispose();
    EXPECT_FALSE(home.running);
    EXPECT_TRUE(other.Running());
    Run(20);
    EXPECT_THAT(TakeNotes(), ElementsAre());

    // The next start counts its retries from 0. A callback may call Dispose() even before StartHotFix() has
    // returned.
    cloud->texts.clear();
    cloud->broken = true;
    onError = [this] { manager->Dispose(); };
    manager->StartHotFix();
    EXPECT_THAT(TakeNotes(), ElementsAre("error 0 Disconnected"));

    // Nothing is left that could try again.
    error->StartRetry();
    Run(1);
    EXPECT_THAT(TakeNotes(), ElementsAre());
}

TEST_F(HotFixTest, RefusedUpdateQuitsTheClient) {
    creator->prepare = [](FakeUpdater& updater) { updater.total = updater.update = 1; };
    manager->StartHotFix();
    Run(0.5);
    offer->CancelUpdate();
    EXPECT_FALSE(app.IsRunning());
    Run(1);
    EXPECT_EQ(UpdaterOf("home").starts, 0);
}

}  // namespace engine::test
