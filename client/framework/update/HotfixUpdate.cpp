#include "client/framework/update/HotfixUpdate.h"

#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/PathUtils.h"
#include "client/framework/update/LoadFile.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"

namespace Telvo::APPFramework::Core {

using Utility::LoggerUtils;

namespace {

struct Plan {
    UpdateItems files;
    int64_t total = 0, update = 0;
};

Plan MakePlan(const UpdateItems& local, const UpdateItems& network) {
    Plan plan;
    for (const auto& [path, item] : network) {
        plan.total += item.Size;
        const UpdateItemInfo* known = local.Find(path);
        if (known && known->Md5 == item.Md5) continue;
        plan.files.Set(path, item);
        plan.update += item.Size;
    }
    LoggerUtils::Log("total update size:" + std::to_string(plan.update));
    return plan;
}

/// Only what an update wrote itself: bundles, and the ".part" that a killed process leaves beside a file.
void Clean(const std::string& folder, const UpdateItems& kept) {
    if (kept.Empty()) return;
    for (const std::string& path : engine::files::List(folder)) {
        const bool ours = path.ends_with(".bundle") || path.ends_with(".part");
        if (ours && !kept.Has(path)) engine::files::Remove(folder + "/" + path);
    }
}

}  // namespace

/// Where the lists are.
struct HotfixUpdate::Places {
    /// Empty when the package doesn't use the shipped one.
    std::string shipped;
    std::string local, folder, netRoot;
    std::string netText;
};

struct HotfixUpdate::Findings {
    std::string version = "0.0.0.0";
    UpdateItems local, network;
    int64_t total = 0, update = 0;
    bool needUpdate = false;
    std::string error;
};

HotfixUpdate::HotfixUpdate(std::shared_ptr<Protocol::IAssets> package) : assets(std::move(package)) {
    m_check = Utility::App::Instance()->StartTask(StartStep());
}

void HotfixUpdate::Stop() {
    m_check.Stop();
    if (m_comparing) m_comparing->End();
    m_isDone = true;
}

engine::Task<> HotfixUpdate::StartStep() {
    engine::Task<> authentication = assets->GetUrlAuthentication();
    if (authentication)
        co_await std::move(authentication);
    else
        co_await engine::NextFrame();

    const auto places = std::make_shared<Places>();
    places->netRoot = assets->GetUrlPath();
    places->folder = assets->GetLocal();
    places->local = m_localPersistentConfigPath = places->folder + "/" + VersionConfig;
    if (places->netRoot.empty()) {
        m_isDone = true;
        co_return;
    }
    // The check deletes and writes below this folder.
    if (!StaysInFolder(assets->ResourceDir())) {
        m_ErrorMessage = "The package's folder is none";
        LoggerUtils::LogError("HotfixUpdate::StartStep error - " + m_ErrorMessage);
        m_isDone = true;
        co_return;
    }
    const std::string remote = places->netRoot + "/" + VersionConfig;
    LoggerUtils::Log("HotfixUpdate::StartStep networkConfigPath:" + remote);
    if (assets->UseLocalConfig())
        places->shipped = Utility::PathUtils::GetStreamingFilePath("local") + "/" + VersionConfig;

    const auto fetch = std::make_shared<LoadFile>(remote);
    co_await fetch;
    m_ErrorMessage = fetch->ErrorMessage();
    m_netConfig = places->netText = fetch->Content();

    m_comparing = engine::Background([places] {
        Findings found;
        try {
            Compare(*places, found);
        } catch (const std::exception& error) {
            found.error = error.what();
        }
        return found;
    });
    const auto comparing = m_comparing;
    Adopt(co_await comparing);
    m_isDone = true;
}

/// Runs beside the main thread, so it knows only what it's given.
void HotfixUpdate::Compare(const Places& places, Findings& found) {
    namespace files = engine::files;
    files::CreateFolder(places.folder);
    std::string localVersion;
    if (files::Exists(places.local)) {
        // A damaged list is as good as none: what it should have said is loaded again.
        try {
            VersionList list = VersionList::Parse(files::Read(places.local), places.netRoot, places.folder);
            if (!list.version.empty()) ParseVersion(list.version);
            found.version = localVersion = list.version;
            found.local = std::move(list.files);
        } catch (const std::exception& error) {
            LoggerUtils::LogError(std::string("The local version list is damaged: ") + error.what());
        }
    }
    if (!places.shipped.empty()) {
        const std::string text = Utility::PathUtils::GetDataFromStreamingAssets(places.shipped).value_or("");
        VersionList list;
        if (!text.empty()) list = VersionList::Parse(text, places.netRoot, places.folder);
        LoggerUtils::Log("HotfixUpdate::StartStep test 1 " + list.version + " " + localVersion);
        if (!list.version.empty() &&
            (localVersion.empty() || ParseVersion(list.version) > ParseVersion(localVersion))) {
            files::Remove(places.folder);
            files::Write(places.local, text);
            found.version = list.version;
            found.local = std::move(list.files);
        }
    }
    if (places.netText.empty()) return;
    VersionList list = VersionList::Parse(places.netText, places.netRoot, places.folder);
    LoggerUtils::Log("HotfixUpdate::StartStep test 2 " + found.version + " " + list.version);
    const bool newer = found.version.empty() || ParseVersion(list.version) > ParseVersion(found.version);
    found.network = std::move(list.files);
    const Plan plan = MakePlan(newer ? found.local : found.network, found.network);
    found.total = plan.total;
    found.update = plan.update;
    found.needUpdate = !plan.files.Empty();
    // Until all of a new version is there, the old one is in use.
    if (found.needUpdate || found.network.Empty()) return;
    // Everything is there, but an update was killed before its last step, or the new version only leaves out.
    if (newer) files::Write(places.local, places.netText);
    Clean(places.folder, newer ? found.network : found.local);
}

void HotfixUpdate::Adopt(Findings found) {
    m_localHightestVersion = std::move(found.version);
    LocalList = std::move(found.local);
    NetworkList = std::move(found.network);
    _totalSize = found.total;
    _updateSize = found.update;
    NeedUpdate = found.needUpdate;
    if (found.error.empty()) return;
    LoggerUtils::Log("Json 解析失败");
    LoggerUtils::LogError("HotfixUpdate::StartStep error - " + found.error + " \n");
}

UpdateItems HotfixUpdate::GetUpdateList() {
    Plan plan = MakePlan(LocalList, NetworkList);
    _totalSize = plan.total;
    _updateSize = plan.update;
    CurrentDownloadSize = 0;
    return std::move(plan.files);
}

void HotfixUpdate::UpdateLocalList(const std::string& key) {
    if (const UpdateItemInfo* item = NetworkList.Find(key)) LocalList.Set(key, *item);
}

std::shared_ptr<engine::BackgroundWork<void>> HotfixUpdate::UpdateLocalFile(bool loadComplete) const {
    return engine::Background(
        [path = m_localPersistentConfigPath, text = loadComplete ? m_netConfig : CreateVersionJsonString()] {
            engine::files::Write(path, text);
        });
}

std::string HotfixUpdate::CreateVersionJsonString() const {
    return VersionList::Write(m_localHightestVersion, LocalList);
}

void HotfixUpdate::CleanOldBundles() const { Clean(assets->GetLocal(), NetworkList); }

}  // namespace Telvo::APPFramework::Core
