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

    /// Adds a file to those that were shipped with the client.
    void Ship(const std::string& path, const std::string& bytes) const {
        files::Write(folder + "/shipped/config/" + path, bytes);
    }
    /// Publishes these files as a version of the package, in place of the version before. Bundles get their
    /// checksum in their name, see BundleName().
    void Publish(const std::string& version, const Files& content) const {
        const std::string source = folder + "/source";
        files::Remove(source);
        for (const auto& [path, bytes] : content) files::Write(source + "/" + path, bytes);
        outside::Publish(source, folder + "/www", version);
    }
    /// Publishes these files under the next version number. Does nothing if no file has changed.
    void PublishNextVersion(const Files& content) const { Publish(/*version=*/"", content); }
    /// Returns the name of the published file if "NAME.bundle" is published with these bytes.
    static std::string BundleName(const std::string& name, const std::string& bytes) {
        return name + "_" + ToHex(Md5(bytes)) + ".bundle";
    }
    /// Returns the version list that the server has now.
    std::string PublishedList() const { return files::Read(folder + "/www/version_config.json"); }

    /// Runs frames until `condition` returns true, with pauses for other threads. Fails after about 30
    /// seconds.
    void RunFramesUntil(const std::function<bool()>& condition) {
        for (int i = 0; i < 30000 && !condition(); ++i) RunSlowFrame();
        ASSERT_TRUE(condition());
    }
    /// Runs 100 frames, so that other threads have time for what they must not do.
    void RunFramesForAWhile() {
        for (int i = 0; i < 100; ++i) RunSlowFrame();
    }
    /// Returns an updater for the package. `path`: the package's path on the server.
    std::shared_ptr<Impl::AssetsDownloader> MakeUpdater(const std::string& path = "/content") const {
        return std::make_shared<Impl::AssetsDownloader>(
            std::make_shared<Impl::VumAssets>(server.Url(path), "home", /*hasShippedVersion=*/false));
    }
    void CheckForUpdate(const std::shared_ptr<Impl::AssetsDownloader>& updater) {
        Utility::App::Instance()->StartTask(updater->CheckUpdate());
        RunFramesUntil([&] { return updater->CheckUpdateDone(); });
    }
    /// Checks for an update. Returns the updater, with which RunUpdate() can install it.
    std::shared_ptr<Impl::AssetsDownloader> CheckForUpdate() {
        const auto updater = MakeUpdater();
        CheckForUpdate(updater);
        return updater;
    }
    void RunUpdate(const std::shared_ptr<Impl::AssetsDownloader>& updater) {
        updater->StartUpdate();
        RunFramesUntil([&] { return updater->isDone(); });
    }
    /// Checks for an update and installs it. Returns the error, which is empty after a success.
    std::string CheckAndUpdate() {
        const auto updater = CheckForUpdate();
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
    /// Returns the package's files on the device.
    Files InstalledFiles() const {
        Files found;
        for (const std::string& path : files::List(home)) found[path] = files::Read(home + "/" + path);
        return found;
    }
    /// Returns `content` and the published version list, which an update also installs.
    Files WithVersionList(Files content) const {
        content["version_config.json"] = PublishedList();
        return content;
    }
    /// InstalledVersion() returns the package's version according to the version list on the device, and
    /// ListedFiles() the files that are complete according to it.
    std::string InstalledVersion() const { return ReadInstalledList().version; }
    Lines ListedFiles() const {
        const Core::VersionList list = ReadInstalledList();
        Lines paths;
        for (const auto& [path, item] : list.files) {
            if (!item.Md5.empty()) paths.push_back(path);
        }
        return paths;
    }

    /// `folder`: this test's own folder, with the published files in "www" and the shipped ones in "shipped".
    /// `home`: the package's folder on the device.
    std::string folder, home;
    outside::LocalServer server;

private:
    /// Runs a frame, with a pause for other threads.
    void RunSlowFrame() {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        app.RunFrame(0.001);
    }
    Core::VersionList ReadInstalledList() const {
        return Core::VersionList::Parse(files::Read(home + "/version_config.json"));
    }

    size_t m_seen = 0;
};

}  // namespace engine::test
