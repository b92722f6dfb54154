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
        packages.push_back(assets->ResourceDir() + (assets->UseLocalConfig() ? ", also shipped" : ""));
        auto updater = std::make_shared<FakeUpdater>(assets);
        if (prepare) prepare(*updater);
        return updaters[assets->ResourceDir()] = updater;
    }

    /// The packages that have got an updater. "also shipped": a version of the package comes with the client.
    Lines packages;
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
            [this] { reports.push_back("finished"); },
            [this](auto given) {
                offer = given;
                reports.push_back(
                    Format("{0} of {1} KB are missing", given->UpdateSize(), given->TotalSize()));
            },
            [this](auto given) {
                error = given;
                reports.push_back(
                    Format("error after {0} retries: {1}", given->RetryTimes(), given->errorMessage));
                if (onError) onError();
            },
            [this](float part) { progress = part; },
            [this](float size) { reports.push_back(Format("download starts, {0} KB in total", size)); });
    }
    ~HotFixTest() override {
        ServiceManager::ClearService();
        Settings::Get().data.clear();
    }

    void Run(double seconds) {
        for (double left = seconds; left > 0; left -= 0.1) app.RunFrame(0.1);
    }
    /// Returns what the manager has reported since the last call.
    Lines TakeReports() { return std::exchange(reports, {}); }
    FakeUpdater& UpdaterOf(const std::string& package) { return *creator->updaters.at(package); }
    /// Starts an update of all three packages, of one kilobyte each. The user hasn't accepted it yet.
    void OfferUpdateOfAll() {
        creator->prepare = [](FakeUpdater& updater) { updater.total = updater.update = 1024; };
        manager->StartHotFix();
        Run(0.5);
    }
    /// Starts the same update, and accepts it. Returns the updater of the first package, which is
    /// downloading.
    FakeUpdater& StartDownload() {
        OfferUpdateOfAll();
        offer->StartUpdate();
        Run(0.2);
        TakeReports();
        return UpdaterOf("home");
    }
    /// Ends a download with an error.
    void Fail(FakeUpdater& updater) {
        updater.error = "MD5 check failed";
        updater.Finish();
        Run(0.2);
    }

    const std::shared_ptr<FakeCloud> cloud = std::make_shared<FakeCloud>();
    const std::shared_ptr<FakeCreator> creator = std::make_shared<FakeCreator>();
    const std::shared_ptr<HotFix::HotFixManager> manager = std::make_shared<HotFix::HotFixManager>();
    std::shared_ptr<HotFix::UserChooseHotFixUpdate> offer;
    std::shared_ptr<HotFix::HotfixUpdateError> error;
    Lines reports;
    float progress = -1;
    std::function<void()> onError;
};

TEST_F(HotFixTest, UpdateFinishesAtOnceIfNoPackageNeedsIt) {
    manager->StartHotFix();
    Run(0.5);
    EXPECT_THAT(TakeReports(), ElementsAre("finished"));
    EXPECT_THAT(creator->packages, ElementsAre("home", "park", "telvo, also shipped"));

    // Cloud control names no packages.
    creator->packages.clear();
    cloud->texts.erase("hotfix");
    for (const char* list : {"", "no JSON", R"({"resourceDirs":5})"}) {
        cloud->texts["PreloadingPersonalSpace"] = list;
        manager->StartHotFix();
        Run(0.5);
        EXPECT_THAT(TakeReports(), ElementsAre("finished")) << list;
    }
    EXPECT_THAT(creator->packages, ElementsAre());
}

TEST_F(HotFixTest, ExceptionIsReportedAndTheUserCanTryAgain) {
    creator->prepare = [](FakeUpdater&) { throw std::runtime_error("no room"); };
    manager->StartHotFix();
    Run(0.5);
    EXPECT_THAT(TakeReports(), ElementsAre("error after 0 retries: no room"));

    creator->prepare = nullptr;
    error->StartRetry();
    Run(0.5);
    EXPECT_THAT(TakeReports(), ElementsAre("finished"));
}

TEST_F(HotFixTest, OwnPackageIsOnlyLoadedFromKnownServers) {
    const auto isLoadedFrom = [this](const std::string& address) {
        cloud->texts["hotfix"] = address;
        creator->packages.clear();
        manager->StartHotFix();
        Run(0.5);
        EXPECT_THAT(TakeReports(), ElementsAre("finished")) << address;
        return creator->packages.back() == "telvo, also shipped";
    };
    // The fixture's environment has two servers for packages: "https://content" and
    // "http://127.0.0.1:8080/cdn".
    for (const char* address :
         {"https://content/main", "http://127.0.0.1:8080/cdn", "http://127.0.0.1:8080/cdn/main/1.0"})
        EXPECT_TRUE(isLoadedFrom(address)) << address;

    const std::pair<const char*, const char*> others[] = {
        {"another folder", "http://127.0.0.1:8080/cdn2/main"},
        {"folder with users' files", "http://127.0.0.1:8080/files/main"},
        {"way to another folder", "http://127.0.0.1:8080/cdn/../files"},
        {"encoded way to another folder", "http://127.0.0.1:8080/cdn/.%2E/files"},
        {"another port", "https://content:444/main"},
        {"another port of a local server", "http://127.0.0.1:8081/main"},
        {"no encryption", "http://content:443/main"},
        {"another host", "https://content.elsewhere/main"},
        {"no scheme", "content/main"},
        {"local file", "/tmp/main"},
    };
    for (const auto& [what, address] : others) EXPECT_FALSE(isLoadedFrom(address)) << what;
}

TEST_F(HotFixTest, KnownServersCannotRedirectToUnknownOnes) {
    manager->StartHotFix();
    Run(0.5);
    const auto ofSpace = MetaEntrance::TelvoAssetsCreator().CreateAssets("park", /*isInternal=*/false);
    for (const AddressCheck& allows : {UpdaterOf("telvo").Assets().GetUrlCheck(), ofSpace->GetUrlCheck()}) {
        EXPECT_TRUE(allows("https://content/main/lamp..dll"));  // the dots are only a part of the name
        EXPECT_FALSE(allows("https://elsewhere/main/lamp.dll"));
    }
}

TEST_F(HotFixTest, PackagesAreDownloadedOneAfterAnother) {
    creator->prepare = [](FakeUpdater& updater) {
        constexpr int64_t Kilobyte = 1024;
        const std::string package = updater.Assets().ResourceDir();
        if (package == "home") updater.total = 5 * Kilobyte;  // nothing is missing
        if (package == "park") updater.total = 6 * Kilobyte, updater.update = 4 * Kilobyte;
        if (package == "telvo") updater.total = 4 * Kilobyte, updater.update = 2 * Kilobyte;
    };
    manager->StartHotFix();
    Run(1);
    EXPECT_THAT(TakeReports(), ElementsAre("6 of 10 KB are missing"));

    // Nothing is downloaded until the user agrees.
    Run(60);
    EXPECT_EQ(UpdaterOf("park").starts, 0);
    offer->StartUpdate();
    Run(0.2);
    EXPECT_THAT(TakeReports(), ElementsAre("download starts, 10 KB in total"));
    EXPECT_EQ(UpdaterOf("park").starts, 1);
    EXPECT_EQ(UpdaterOf("telvo").starts, 0);

    // Of the 10 KB, 4 were there from the start, and 2 have been downloaded.
    UpdaterOf("park").progress = 0.5;
    Run(0.2);
    EXPECT_FLOAT_EQ(progress, 0.6f);

    UpdaterOf("park").Finish();
    Run(0.2);
    EXPECT_TRUE(UpdaterOf("park").cleaned);
    EXPECT_EQ(UpdaterOf("telvo").starts, 1);
    EXPECT_FLOAT_EQ(progress, 0.8f);

    UpdaterOf("telvo").Finish();
    Run(0.2);
    EXPECT_THAT(TakeReports(), ElementsAre("finished"));
    EXPECT_EQ(UpdaterOf("home").starts, 0);
}

TEST_F(HotFixTest, FailedCheckIsReportedAndTheUserCanTryAgain) {
    const std::string Timeout = "progress timeout";
    const struct {
        const char* what;
        std::function<void()> harm;
        std::string message;
    } cases[] = {
        {"no list of packages", [&] { cloud->texts.erase("PreloadingPersonalSpace"); }, Timeout},
        {"a broken connection to cloud control", [&] { cloud->texts.clear(), cloud->broken = true; },
         "Disconnected"},
        {"no data from cloud control", [&] { cloud->texts.erase("cloud-control-count"); }, Timeout},
        {"an empty address of the client's own package", [&] { cloud->texts["hotfix"] = ""; },
         "hotfix message == null"},
        {"the check of another package hangs",
         [&] { creator->prepare = [](FakeUpdater& u) { u.checked = u.Assets().ResourceDir() != "park"; }; },
         Timeout},
        {"the check of the client's own package hangs",
         [&] { creator->prepare = [](FakeUpdater& u) { u.checked = u.Assets().ResourceDir() != "telvo"; }; },
         Timeout},
        {"an earlier update was interrupted, and the server fails",
         [&] { creator->prepare = [](FakeUpdater& u) { u.unfinished = true, u.error = "status 503"; }; },
         "status 503"},
    };
    const std::map<std::string, std::string> usualTexts = cloud->texts;
    for (const auto& [what, harm, message] : cases) {
        SCOPED_TRACE(what);
        harm();
        manager->StartHotFix();
        // Only a timeout takes long: 15 seconds.
        Run(14.5);
        EXPECT_EQ(reports.empty(), message == Timeout);
        Run(1);
        EXPECT_THAT(TakeReports(), ElementsAre("error after 0 retries: " + message));

        // The fault ends, and the user tries again.
        cloud->texts = usualTexts;
        cloud->broken = false;
        creator->prepare = nullptr;
        error->StartRetry();
        Run(1);
        EXPECT_THAT(TakeReports(), ElementsAre("finished"));
    }
}

TEST_F(HotFixTest, UpdateWaitsForTheConnectionToCloudControl) {
    // The client tries to connect at once, after two seconds and after four seconds.
    cloud->attemptsUntilConnected = 3;
    manager->StartHotFix();
    Run(3.5);
    EXPECT_THAT(TakeReports(), ElementsAre());
    Run(2);
    EXPECT_THAT(TakeReports(), ElementsAre("finished"));
}

TEST_F(HotFixTest, DownloadWithoutProgressIsStoppedAndCanBeRepeated) {
    // A download may be without progress for seven seconds, and longer while it verifies a large file.
    FakeUpdater& updater = StartDownload();
    Run(6);
    updater.progress = 0.1f;
    Run(6.5);
    updater.busy = true;
    Run(20);
    updater.busy = false;
    Run(6.5);
    EXPECT_THAT(TakeReports(), ElementsAre());
    Run(1);
    EXPECT_THAT(TakeReports(), ElementsAre("error after 0 retries: progress timeout"));
    EXPECT_EQ(updater.stops, 1);

    // The download starts again two seconds after the user has agreed.
    error->StartRetry();
    Run(1.5);
    EXPECT_EQ(updater.starts, 1);
    Run(1);
    EXPECT_EQ(updater.starts, 2);
    Fail(updater);
    EXPECT_THAT(TakeReports(), ElementsAre("error after 1 retries: MD5 check failed"));
}

TEST_F(HotFixTest, DisposeStopsOnlyTheUpdateAndForgetsItsRetries) {
    FakeUpdater& updater = StartDownload();
    Fail(updater);
    error->StartRetry();
    Run(2.5);
    ASSERT_TRUE(updater.running);
    TakeReports();

    const TaskHandle other = Utility::App::Instance()->StartTask([]() -> Task<> { co_await Seconds(100); }());
    manager->Dispose();
    EXPECT_FALSE(updater.running);
    EXPECT_TRUE(other.Running());
    Run(20);
    EXPECT_THAT(TakeReports(), ElementsAre());

    // The next update counts its retries from 0.
    Fail(StartDownload());
    EXPECT_THAT(TakeReports(), ElementsAre("error after 0 retries: MD5 check failed"));
}

TEST_F(HotFixTest, UpdateCanBeDisposedWhileItReportsAnError) {
    cloud->texts.clear();
    cloud->broken = true;
    onError = [this] { manager->Dispose(); };
    manager->StartHotFix();
    EXPECT_THAT(TakeReports(), ElementsAre("error after 0 retries: Disconnected"));

    // Trying again has no effect any more.
    error->StartRetry();
    Run(1);
    EXPECT_THAT(TakeReports(), ElementsAre());
}

TEST_F(HotFixTest, RefusedUpdateQuitsTheClientWithoutADownload) {
    OfferUpdateOfAll();
    offer->CancelUpdate();
    EXPECT_FALSE(app.IsRunning());
    Run(1);
    EXPECT_EQ(UpdaterOf("home").starts, 0);
}

}  // namespace engine::test
