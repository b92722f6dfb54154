#pragma once

#include <cstdlib>
#include <map>
#include <thread>

#include "client/framework/App.h"
#include "client/framework/update/AssetsDownloader.h"
#include "engine/base/Crypto.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "outside/publish/Publish.h"
#include "outside/server/LocalServer.h"
#include "tests/engine/scene/Recorder.h"

namespace engine::test {

using namespace Telvo::APPFramework;

/// Contents of files, by path.
using Files = std::map<std::string, std::string>;

/// Fixture with a client that has its own, empty folders, and a server for the package "home". Nothing is
/// published yet. Most tests publish a version with Publish() and install it with CheckAndUpdate().
class UpdateTest : public SceneTest {
protected:
    UpdateTest() {
        char pattern[] = "/tmp/ostrel-update-XXXXXX";
        folder = mkdtemp(pattern);
        Settings::Get().data = folder + "/data";
        Settings::Get().content = folder + "/shipped";
        server.ServeFolder("/content", folder + "/www");
        server.Start();
        home = folders::Persistent() + "/home";
    }
    ~UpdateTest() override {
        Settings::Get().data.clear();
        Settings::Get().content.clear();
        files::Remove(folder);
    }

    /// Publishes these files as a version of the package, in place of the version before. Bundles get their
    /// checksum in their name. If `version` is empty, the package gets the next version number, or stays as
    /// it is if no file has changed.
    void Publish(const std::string& version, const Files& content) const {
        const std::string source = folder + "/source";
        files::Remove(source);
        for (const auto& [path, bytes] : content) files::Write(source + "/" + path, bytes);
        outside::Publish(source, folder + "/www", version);
    }
    /// Returns the version list that the server has now.
    std::string PublishedList() const { return files::Read(folder + "/www/version_config.json"); }

    std::shared_ptr<Impl::AssetsDownloader> MakeUpdater(bool useShipped = false) const {
        return std::make_shared<Impl::AssetsDownloader>(
            std::make_shared<Impl::VumAssets>(server.Url("/content"), "home", useShipped));
    }
    /// Runs frames until `condition` returns true, with pauses for other threads. Fails after about 30
    /// seconds.
    void RunFramesUntil(const std::function<bool()>& condition) {
        for (int i = 0; i < 30000 && !condition(); ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            app.RunFrame(0.001);
        }
        ASSERT_TRUE(condition());
    }
    void CheckForUpdate(const std::shared_ptr<Impl::AssetsDownloader>& updater) {
        Utility::App::Instance()->StartTask(updater->CheckUpdate());
        RunFramesUntil([&] { return updater->CheckUpdateDone(); });
    }
    void RunUpdate(const std::shared_ptr<Impl::AssetsDownloader>& updater) {
        updater->StartUpdate();
        RunFramesUntil([&] { return updater->isDone(); });
    }
    /// Checks for an update and installs it. Returns the error, which is empty after a success.
    std::string CheckAndUpdate() {
        const auto updater = MakeUpdater();
        CheckForUpdate(updater);
        if (updater->NeedUpdate()) RunUpdate(updater);
        return updater->ErrorMessage();
    }
    /// Returns the requests since the last call: method, path, and the range if there is one.
    Lines TakeRequests() {
        const auto all = server.Requests();
        Lines lines;
        for (size_t i = m_seen; i < all.size(); ++i) {
            const std::string range = all[i].Header("Range");
            lines.push_back(all[i].method + " " + all[i].path.substr(9) + (range.empty() ? "" : " " + range));
        }
        m_seen = all.size();
        return lines;
    }
    /// Reads the client's version list. Returns its version, followed by the files that are on the device
    /// according to the list.
    Lines ListedFiles() const {
        const auto list = Core::VersionList::Parse(files::Read(home + "/version_config.json"), "", "");
        Lines lines{list.version};
        for (const auto& [path, item] : list.files) {
            if (!item.Md5.empty()) lines.push_back(path);
        }
        return lines;
    }
    /// Returns the package's files on the device.
    Files InstalledFiles() const {
        Files found;
        for (const std::string& path : files::List(home)) found[path] = files::Read(home + "/" + path);
        return found;
    }

    /// `folder`: this test's own folder, with the published files in "www" and the shipped ones in "shipped".
    /// `home`: the package's folder on the device.
    std::string folder, home;
    outside::LocalServer server;

private:
    size_t m_seen = 0;
};

}  // namespace engine::test
