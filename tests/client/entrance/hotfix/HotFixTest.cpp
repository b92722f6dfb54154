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
    Lines Notes() { return std::exchange(notes, {}); }
    FakeUpdater& UpdaterOf(const std::string& dir) { return *creator->updaters.at(dir); }

    const std::shared_ptr<FakeCloud> cloud = std::make_shared<FakeCloud>();
    const std::shared_ptr<FakeCreator> creator = std::make_shared<FakeCreator>();
    const std::shared_ptr<HotFix::HotFixManager> manager = std::make_shared<HotFix::HotFixManager>();
    std::shared_ptr<HotFix::UserChooseHotFixUpdate> offer;
    std::shared_ptr<HotFix::HotfixUpdateError> error;
    Lines notes;
    float progress = -1;
    std::function<void()> onError;
};

TEST_F(HotFixTest, NothingToDoEndsAtOnce) {
    const std::map<std::string, std::string> cases[] = {
        {{"PreloadingPersonalSpace", ""}, {"cloud-control-count", "1"}},
        {{"PreloadingPersonalSpace", "no json"}, {"cloud-control-count", "1"}},
        {{"PreloadingPersonalSpace", R"({"resourceDirs":5})"}, {"cloud-control-count", "1"}},
        cloud->texts};
    for (const auto& texts : cases) {
        cloud->texts = texts;
        manager->StartHotFix();
        Run(0.5);
        EXPECT_THAT(Notes(), ElementsAre("finish"));
    }
    EXPECT_THAT(creator->created, ElementsAre("home", "park", "telvo shipped"));
}

TEST_F(HotFixTest, WhateverGoesWrongIsToldAndTriedAgain) {
    creator->prepare = [](FakeUpdater&) { throw std::runtime_error("no room"); };
    manager->StartHotFix();
    Run(0.5);
    EXPECT_THAT(Notes(), ElementsAre("error 0 no room"));
    creator->prepare = nullptr;
    error->StartRetry();
    Run(0.5);
    EXPECT_THAT(Notes(), ElementsAre("finish"));
}

TEST_F(HotFixTest, OnlyKnownServersBringTheClientsOwnContent) {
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
        EXPECT_THAT(Notes(), ElementsAre("finish")) << address;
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

TEST_F(HotFixTest, LoadsPackageAfterPackage) {
    creator->prepare = [](FakeUpdater& updater) {
        const std::string dir = updater.Assets().ResourceDir();
        updater.total = dir == "park" ? 2048 : 1024;
        updater.update = dir == "home" ? 0 : updater.total / 2;
    };
    manager->StartHotFix();
    Run(1);
    EXPECT_THAT(Notes(), ElementsAre("offer 1.5 of 3"));
    Run(60);
    EXPECT_EQ(UpdaterOf("park").starts, 0);
    offer->StartUpdate();
    Run(0.2);
    EXPECT_THAT(Notes(), ElementsAre("start 3"));
    EXPECT_EQ(UpdaterOf("telvo").starts, 0);
    UpdaterOf("park").progress = 0.5;
    Run(0.2);
    EXPECT_FLOAT_EQ(progress, (1024 + 512 + 512) / 3072.f);
    UpdaterOf("park").Finish();
    Run(0.2);
    EXPECT_TRUE(UpdaterOf("park").cleaned);
    EXPECT_FLOAT_EQ(progress, (2048 + 512) / 3072.f);
    UpdaterOf("telvo").Finish();
    Run(0.2);
    EXPECT_THAT(Notes(), ElementsAre("finish"));
    EXPECT_EQ(UpdaterOf("home").starts, 0);
}

TEST_F(HotFixTest, EveryWaitBeforeTheOfferIsWatched) {
    using Texts = std::map<std::string, std::string>;
    const Texts all = cloud->texts;
    const struct {
        const char* what;
        std::function<void()> harm;
        bool late;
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
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        one.harm();
        manager->StartHotFix();
        Run(14.5);
        EXPECT_EQ(notes.empty(), one.late);
        Run(1);
        EXPECT_THAT(Notes(), ElementsAre("error 0 " + one.message));
        cloud->texts = all;
        cloud->broken = false;
        creator->prepare = nullptr;
        error->StartRetry();
        Run(1);
        EXPECT_THAT(Notes(), ElementsAre("finish"));
    }
}

TEST_F(HotFixTest, AServerThatWasAwayForAMomentIsFound) {
    cloud->away = 3;
    manager->StartHotFix();
    Run(3.5);
    EXPECT_THAT(Notes(), ElementsAre());
    Run(2);
    EXPECT_THAT(Notes(), ElementsAre("finish"));
}

TEST_F(HotFixTest, AStalledDownloadIsStoppedAndTriedAgain) {
    creator->prepare = [](FakeUpdater& updater) { updater.total = updater.update = 1024; };
    manager->StartHotFix();
    Run(0.5);
    offer->StartUpdate();
    Notes();
    FakeUpdater& home = UpdaterOf("home");
    Run(6);
    home.progress = 0.1f;
    Run(6.5);
    home.busy = true;  // no progress is reported while a large file is verified
    Run(20);
    home.busy = false;
    Run(6.5);
    EXPECT_THAT(Notes(), ElementsAre("start 3"));
    Run(1);
    EXPECT_THAT(Notes(), ElementsAre("error 0 progress timeout"));
    EXPECT_EQ(home.stops, 1);
    error->StartRetry();
    Run(1.5);
    EXPECT_EQ(home.starts, 1);
    Run(1);
    EXPECT_EQ(home.starts, 2);
    home.error = "MD5 check failed";
    home.Finish();
    Run(0.2);
    EXPECT_THAT(Notes(), ElementsAre("error 1 MD5 check failed"));

    // Dispose() stops the update, but not the application's other tasks.
    home.error.clear();
    error->StartRetry();
    Run(2.5);
    const TaskHandle other = Utility::App::Instance()->StartTask([]() -> Task<> { co_await Seconds(100); }());
    manager->Dispose();
    EXPECT_FALSE(home.running);
    EXPECT_TRUE(other.Running());
    Run(20);
    EXPECT_THAT(Notes(), ElementsAre());

    // A callback may call Dispose() even before StartHotFix() has returned.
    cloud->texts.clear();
    cloud->broken = true;
    onError = [this] { manager->Dispose(); };
    manager->StartHotFix();
    EXPECT_THAT(Notes(), ElementsAre("error 0 Disconnected"));
    error->StartRetry();
    Run(1);
    EXPECT_THAT(Notes(), ElementsAre());
}

TEST_F(HotFixTest, RefusingQuits) {
    creator->prepare = [](FakeUpdater& updater) { updater.total = updater.update = 1; };
    manager->StartHotFix();
    Run(0.5);
    offer->CancelUpdate();
    EXPECT_FALSE(app.IsRunning());
    Run(1);
    EXPECT_EQ(UpdaterOf("home").starts, 0);
}

}  // namespace engine::test
