#include "client/framework/update/HotfixUpdate.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <map>
#include <optional>

#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/PathUtils.h"
#include "client/framework/update/LoadFile.h"
#include "engine/base/Errors.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"
#include "engine/scene/AwaitableCallback.h"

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
        if (known && known->Md5 == item.Md5 && !item.Md5.empty()) continue;
        plan.files.Set(path, item);
        plan.update += item.Size;
    }
    LoggerUtils::Log("total update size:" + std::to_string(plan.update));
    return plan;
}

/// Returns whether `local` has files without a checksum. Such files are damaged, or were about to be replaced
/// when an update was interrupted.
bool HasDamagedFiles(const UpdateItems& local) {
    return std::any_of(local.begin(), local.end(),
                       [](const auto& entry) { return entry.second.Md5.empty(); });
}

/// Returns the text of a published version list, without the flag `unfinished` if it's set. This flag marks
/// an interrupted update, so only the client itself may set it.
std::string RemoveUnfinishedFlag(const std::string& text, const VersionList& list) {
    return list.unfinished ? VersionList::Write(list.version, list.files) : text;
}

/// Saves a version list. After a power failure, the file contains either the old list or the new one.
void Save(const std::string& path, const std::string& list) {
    engine::files::Change(path, [&] { return list; });
}

/// Returns the version list on the device. Returns an empty list if there is none or it can't be read.
VersionList LoadVersionList(const Protocol::IAssets& package) {
    const std::string path = package.GetLocal() + "/" + HotfixUpdate::VersionConfig;
    VersionList list;
    engine::CatchAndLog(path, [&] {
        if (engine::files::Exists(path)) list = VersionList::Parse(engine::files::Read(path), "", "");
    });
    return list;
}

/// Deletes files that aren't in `kept`, but only those that updates have written: bundles, and ".part" files
/// that a killed process has left. Skips subfolders with other packages.
void Clean(const std::string& folder, const UpdateItems& kept) {
    if (kept.Empty()) return;
    const std::vector<std::string> paths = engine::files::List(folder);
    const std::string list = std::string("/") + HotfixUpdate::VersionConfig;
    std::vector<std::string> others;
    for (const std::string& path : paths) {
        if (path.ends_with(list)) others.push_back(path.substr(0, path.size() - list.size() + 1));
    }
    for (const std::string& path : paths) {
        const bool ours = (path.ends_with(".bundle") || path.ends_with(".part")) &&
                          std::none_of(others.begin(), others.end(),
                                       [&](const std::string& other) { return path.starts_with(other); });
        if (ours && !kept.Has(path)) engine::files::Remove(folder + "/" + path);
    }
}

/// Completes an update: deletes files that the new version doesn't have, and saves the new version's list.
/// Old bundles are kept for now, because the current scene may still need them.
void CompleteUpdate(const std::string& version, UpdateItems local, const UpdateItems& network,
                    const std::string& listPath, const std::string& list) {
    std::vector<std::string> dropped;
    for (auto& [path, item] : local) {
        if (network.Has(path) || path.ends_with(".bundle")) continue;
        dropped.push_back(item.LocalPath);
        item.Md5.clear();
    }
    // First save a list in which the files to delete have no checksum. If the process is killed before all of
    // them are deleted, the next update doesn't rely on these files: it downloads those that its version
    // needs.
    if (!dropped.empty()) Save(listPath, VersionList::Write(version, local, true));
    for (const std::string& path : dropped) std::remove(path.c_str());
    Save(listPath, list);
}

/// Updates that were stopped but may still access files, by the folder of their package. Main thread only.
std::map<std::string, std::weak_ptr<void>> s_stopped;

}  // namespace

/// The disk on which a package is stored. Makes sure that the files of an update are really written to it.
class HotfixUpdate::Disk {
public:
    explicit Disk(const std::string& folder)
        : m_folder(folder),
          m_file(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)),
          m_error(m_file < 0 ? errno : 0) {}
    ~Disk() {
        if (m_file >= 0) close(m_file);
    }
    Disk(const Disk&) = delete;
    Disk& operator=(const Disk&) = delete;

    /// Blocks until all files that were written so far are stored on the disk. `files` is their number. Call
    /// this once for many files, since it takes no longer than for one.
    ///
    /// Throws a FileError if the disk has lost data, and then again in every later call, since the system
    /// reports a loss only once.
    void Sync(size_t files) {
        if (m_error == 0 && syncfs(m_file) != 0) m_error = errno;
        if (m_error != 0) throw engine::FileError::FromErrno(m_error, m_folder);
        m_safe = files;
    }
    bool HasLostData() const { return m_error != 0; }
    /// Returns how many files are certainly stored on the disk: `files` of the last successful Sync() call.
    size_t SyncedFiles() const { return m_safe; }

private:
    const std::string m_folder;
    const int m_file;
    int m_error;
    size_t m_safe = 0;
};

/// Paths and addresses of the version lists.
struct HotfixUpdate::Places {
    /// Path of the version list that was shipped with the client. Empty if the package has no shipped
    /// version.
    std::string shipped;
    std::string local, folder, netRoot;
    /// Text of the published version list, or std::nullopt if it couldn't be downloaded.
    std::optional<std::string> netText;
};

struct HotfixUpdate::CheckResult {
    std::string version = "0.0.0.0";
    UpdateItems local, network;
    int64_t total = 0, update = 0;
    bool needUpdate = false, unfinished = false, repairs = false;
    std::string error;
};

HotfixUpdate::HotfixUpdate(std::shared_ptr<Protocol::IAssets> package) : assets(std::move(package)) {
    m_check = Utility::App::Instance()->StartTask(StartStep());
}

void HotfixUpdate::Stop() {
    m_check.Stop();
    if (m_comparison) m_comparison->CancelOrWait();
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
    // The check deletes and writes files in the package's folder, so refuse a folder outside the persistent
    // data folder.
    if (!StaysInFolder(assets->ResourceDir())) {
        m_ErrorMessage = "The package's folder isn't below the folder for persistent data";
        LoggerUtils::LogError("HotfixUpdate::StartStep error - " + m_ErrorMessage);
        m_isDone = true;
        co_return;
    }
    const std::string remote = places->netRoot + "/" + VersionConfig;
    LoggerUtils::Log("HotfixUpdate::StartStep networkConfigPath:" + remote);
    if (assets->UseLocalConfig())
        places->shipped = Utility::PathUtils::GetStreamingFilePath("local") + "/" + VersionConfig;

    const auto fetch = std::make_shared<LoadFile>(remote, assets->GetUrlCheck());
    co_await fetch;
    m_ErrorMessage = fetch->ErrorMessage();
    // After an error, ignore the content: it may be an error page instead of a version list.
    if (m_ErrorMessage.empty()) places->netText = fetch->Content();

    while (IsReserved()) co_await engine::NextFrame();
    m_comparison = engine::RunInBackground([places] {
        CheckResult result;
        try {
            CompareVersionLists(*places, result);
        } catch (const std::exception& error) {
            result.error = error.what();
        }
        return result;
    });
    const auto comparison = m_comparison;
    CheckResult result = co_await comparison;
    m_netConfig = places->netText.value_or("");
    StoreResult(std::move(result));
    m_isDone = true;
}

/// Compares the version lists. Runs on another thread, so it uses nothing but its arguments.
void HotfixUpdate::CompareVersionLists(Places& places, CheckResult& result) {
    namespace files = engine::files;
    files::CreateFolder(places.folder);
    std::string localVersion;
    if (files::Exists(places.local)) {
        // Treat a damaged list like a missing one. The files that it contained are then downloaded again.
        try {
            VersionList list = VersionList::Parse(files::Read(places.local), places.netRoot, places.folder);
            if (!list.version.empty()) ParseVersion(list.version);
            result.version = localVersion = list.version;
            result.local = std::move(list.files);
            result.unfinished = list.unfinished;
        } catch (const std::exception& error) {
            LoggerUtils::LogError(std::string("The local version list is damaged: ") + error.what());
        }
    }
    std::string shippedText;
    VersionList shipped;
    const auto goBackToShipped = [&] {
        Remove(places.folder);
        Save(places.local, RemoveUnfinishedFlag(shippedText, shipped));
        result.version = shipped.version;
        result.local = std::move(shipped.files);
        result.unfinished = false;
    };
    if (!places.shipped.empty()) {
        shippedText = Utility::PathUtils::GetDataFromStreamingAssets(places.shipped).value_or("");
        if (!shippedText.empty()) shipped = VersionList::Parse(shippedText, places.netRoot, places.folder);
        LoggerUtils::Log("HotfixUpdate::StartStep test 1 " + shipped.version + " " + localVersion);
        if (!shipped.version.empty() &&
            (localVersion.empty() || ParseVersion(shipped.version) > ParseVersion(localVersion)))
            goBackToShipped();
    }
    if (!places.netText) return;
    VersionList list = VersionList::Parse(*places.netText, places.netRoot, places.folder);
    places.netText = RemoveUnfinishedFlag(*places.netText, list);
    LoggerUtils::Log("HotfixUpdate::StartStep test 2 " + result.version + " " + list.version);
    const std::vector<int32_t> version = ParseVersion(list.version);
    // If the device has a newer version than the shipped one, but the published version is older than both,
    // the version on the device was withdrawn. So go back to the shipped version.
    if (!shipped.version.empty() && result.version != shipped.version &&
        version < ParseVersion(shipped.version))
        goBackToShipped();
    const bool isNew = result.version.empty() || version > ParseVersion(result.version);
    const bool damaged = !isNew && !result.unfinished && HasDamagedFiles(result.local);
    result.repairs = damaged && version == ParseVersion(result.version);
    // An interrupted or damaged package is updated to any published version, even to an older one.
    const bool other = isNew || result.unfinished || damaged;
    result.network = std::move(list.files);
    const Plan plan = MakePlan(other ? result.local : result.network, result.network);
    result.total = plan.total;
    result.update = plan.update;
    result.needUpdate = other && !plan.files.Empty();
    // If there are files to download, change nothing yet: the old version stays in use until all of them have
    // arrived.
    if (result.needUpdate || (result.network.Empty() && !result.unfinished)) return;
    // No files have to be downloaded. If `other` is true, an update was killed before its last step, or the
    // new version only removes files: complete the update here.
    if (other) CompleteUpdate(result.version, result.local, result.network, places.local, *places.netText);
    result.unfinished = false;
    Clean(places.folder, other ? result.network : result.local);
}

void HotfixUpdate::StoreResult(CheckResult result) {
    m_localHightestVersion = std::move(result.version);
    LocalList = std::move(result.local);
    NetworkList = std::move(result.network);
    _totalSize = result.total;
    _updateSize = result.update;
    NeedUpdate = result.needUpdate;
    Unfinished = result.unfinished;
    m_repairs = result.repairs;
    if (m_ErrorMessage.empty() && (Unfinished || LocalList.Empty())) m_ErrorMessage = result.error;
    if (result.error.empty()) return;
    LoggerUtils::Log("Json 解析失败");
    LoggerUtils::LogError("HotfixUpdate::StartStep error - " + result.error + " \n");
}

UpdateItems HotfixUpdate::GetUpdateList() {
    if (m_disk && m_disk->HasLostData()) {
        // Download the files again that the disk may have lost: all that have arrived since the last
        // successful Disk::Sync(). Earlier files are safe, and the version list on the device contains
        // them.
        for (size_t i = m_disk->SyncedFiles(); i < m_arrived.size(); ++i) {
            UpdateItemInfo& lost = LocalList[m_arrived[i]];
            std::remove(lost.LocalPath.c_str());
            lost.Md5.clear();
        }
        m_arrived.clear();
        m_disk = nullptr;
    }
    Plan plan = MakePlan(LocalList, NetworkList);
    _totalSize = plan.total;
    _updateSize = plan.update;
    CurrentDownloadSize = 0;
    return std::move(plan.files);
}

engine::Task<bool> HotfixUpdate::SwitchToNewVersion() {
    constexpr double Patience = 7;
    const auto fetch =
        std::make_shared<LoadFile>(assets->GetUrlPath() + "/" + VersionConfig, assets->GetUrlCheck());
    const auto answered = [fetch] { return !fetch->KeepWaiting(); };
    const auto wait = engine::UntilOrTimeout(Patience, answered);
    co_await wait;
    if (!wait->Result() || !fetch->ErrorMessage().empty()) co_return false;
    try {
        VersionList list = VersionList::Parse(fetch->Content(), assets->GetUrlPath(), assets->GetLocal());
        if (list.files.Empty() || list.version == VersionList::Parse(m_netConfig, "", "").version)
            co_return false;
        m_netConfig = RemoveUnfinishedFlag(fetch->Content(), list);
        NetworkList = std::move(list.files);
        m_repairs = false;
    } catch (const std::exception& error) {
        LoggerUtils::LogError(std::string("The published version list is damaged: ") + error.what());
        co_return false;
    }
    co_return true;
}

std::function<void()> HotfixUpdate::BeginUpdate(const UpdateItems& files) {
    Unfinished = !m_repairs;
    for (const auto& [path, item] : files) {
        UpdateItemInfo& known = LocalList[path];
        known = item;
        known.Md5.clear();
    }
    // Keep an existing Disk: the operating system reports lost data only once, so a new Disk wouldn't notice
    // an earlier loss.
    if (!m_disk) m_disk = std::make_shared<Disk>(assets->GetLocal());
    // `text` also lists files that arrived in earlier attempts. Sync() makes sure that they are on the disk
    // before the list is saved.
    return [disk = m_disk, files = m_arrived.size(), path = m_localPersistentConfigPath,
            text = CreateVersionJsonString()] {
        disk->Sync(files);
        Save(path, text);
    };
}

void HotfixUpdate::UpdateLocalList(const std::string& key) {
    const UpdateItemInfo* item = NetworkList.Find(key);
    if (!item) return;
    LocalList.Set(key, *item);
    m_arrived.push_back(key);
}

std::shared_ptr<engine::BackgroundWork<void>> HotfixUpdate::UpdateLocalFile(bool loadComplete) const {
    // Wait until the files are stored on the disk before saving the version list. Otherwise, listed files
    // could be missing after a power failure.
    const auto settle = [disk = m_disk, files = m_arrived.size()] { disk->Sync(files); };
    const std::string& path = m_localPersistentConfigPath;
    if (!loadComplete) {
        return engine::RunInBackground([settle, path, text = CreateVersionJsonString()] {
            settle();
            Save(path, text);
        });
    }
    return engine::RunInBackground([settle, path, version = m_localHightestVersion, local = LocalList,
                                    network = NetworkList, text = m_netConfig] {
        settle();
        CompleteUpdate(version, local, network, path, text);
    });
}

std::string HotfixUpdate::CreateVersionJsonString() const {
    return VersionList::Write(m_localHightestVersion, LocalList, Unfinished);
}

void HotfixUpdate::MarkDamaged(const std::string& path) {
    std::string folder = path;
    while (!engine::files::Exists(folder + "/" + VersionConfig)) {
        if (!folder.starts_with(Utility::PathUtils::GetPersistentDataPath(""))) return;
        folder.resize(folder.rfind('/'));
    }
    const std::string place = folder + "/" + VersionConfig;
    // Called by files::Change() below, because an update may want to write the list at the same time. The
    // update then has to wait until this function returns.
    const auto markFiles = [&]() -> std::optional<std::string> {
        VersionList list = VersionList::Parse(engine::files::Read(place), "", folder);
        bool found = false;
        for (auto& [name, item] : list.files) {
            if (path != folder && path != item.LocalPath) continue;
            item.Md5.clear();
            found = true;
        }
        if (!found) return std::nullopt;
        // Without its catalog, the package can't be used at all. So mark it like one whose update was
        // interrupted.
        const bool unfinished = list.unfinished || path == folder + "/catalog.json";
        return VersionList::Write(list.version, list.files, unfinished);
    };
    engine::CatchAndLog(path, [&] { engine::files::Change(place, markFiles); });
}

bool HotfixUpdate::IsUnfinished(const Protocol::IAssets& package) {
    const VersionList list = LoadVersionList(package);
    return list.unfinished || HasDamagedFiles(list.files);
}

void HotfixUpdate::Remove(const std::string& folder) {
    engine::files::Remove(folder + "/" + VersionConfig);
    engine::files::Remove(folder);
}

void HotfixUpdate::DeleteIfUnfinished(const Protocol::IAssets& package) {
    if (!LoadVersionList(package).unfinished) return;
    LoggerUtils::LogError("Deleting the package " + package.ResourceDir() +
                          ", because its last update wasn't completed");
    engine::CatchAndLog(package.GetLocal(), [&] { Remove(package.GetLocal()); });
}

void HotfixUpdate::CleanOldBundles() const {
    // Only clean up after an update. Without one, `NetworkList` may belong to an older version than the files
    // on the device.
    if (NeedUpdate) Clean(assets->GetLocal(), NetworkList);
}

void HotfixUpdate::ReserveFiles(const std::shared_ptr<void>& update) const {
    s_stopped[assets->GetLocal()] = update;
}

bool HotfixUpdate::IsReserved() const {
    const auto found = s_stopped.find(assets->GetLocal());
    return found != s_stopped.end() && !found->second.expired();
}

}  // namespace Telvo::APPFramework::Core
