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

/// What an update has to download.
struct Plan {
    UpdateItems files;
    /// Sizes in bytes: of all files of the new version, and of those to download.
    int64_t totalSize = 0, updateSize = 0;
};

/// Compares the files on the device with those of the published version.
Plan MakePlan(const UpdateItems& localFiles, const UpdateItems& publishedFiles) {
    Plan plan;
    for (const auto& [path, item] : publishedFiles) {
        plan.totalSize += item.Size;
        const UpdateItemInfo* known = localFiles.Find(path);
        const bool isUpToDate = known && known->Md5 == item.Md5 && !item.Md5.empty();
        if (isUpToDate) continue;
        plan.files.Set(path, item);
        plan.updateSize += item.Size;
    }
    LoggerUtils::Log("total update size:" + std::to_string(plan.updateSize));
    return plan;
}

/// Returns whether `local` has files without a checksum. Such files are damaged, or were about to be replaced
/// when an update was interrupted.
bool HasDamagedFiles(const UpdateItems& local) {
    return std::any_of(local.begin(), local.end(),
                       [](const auto& entry) { return entry.second.Md5.empty(); });
}

/// Returns whether the client was shipped with a newer version than the one on the device. A version that
/// doesn't exist is empty.
bool IsShippedNewer(const std::string& shippedVersion, const std::string& localVersion) {
    if (shippedVersion.empty()) return false;
    return localVersion.empty() || ParseVersion(shippedVersion) > ParseVersion(localVersion);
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

/// Returns the subfolders that contain other packages, with a slash at the end. `paths` are the files in a
/// package's folder.
std::vector<std::string> FindOtherPackages(const std::vector<std::string>& paths) {
    // Each package has a version list directly in its folder.
    const std::string listInSubfolder = std::string("/") + HotfixUpdate::VersionConfig;
    std::vector<std::string> otherPackages;
    for (const std::string& path : paths) {
        if (path.ends_with(listInSubfolder))
            otherPackages.push_back(path.substr(0, path.size() - listInSubfolder.size() + 1));
    }
    return otherPackages;
}

/// Deletes files that aren't in `kept`, but only those that updates have written: bundles, and ".part" files
/// that a killed process has left. Skips subfolders with other packages.
void Clean(const std::string& folder, const UpdateItems& kept) {
    if (kept.Empty()) return;
    const std::vector<std::string> paths = engine::files::List(folder);
    const std::vector<std::string> otherPackages = FindOtherPackages(paths);
    for (const std::string& path : paths) {
        const bool isFromUpdate = path.ends_with(".bundle") || path.ends_with(".part");
        if (!isFromUpdate) continue;
        const bool isInOtherPackage =
            std::any_of(otherPackages.begin(), otherPackages.end(),
                        [&](const std::string& subfolder) { return path.starts_with(subfolder); });
        if (!isInOtherPackage && !kept.Has(path)) engine::files::Remove(folder + "/" + path);
    }
}

/// Completes an update: deletes files that the new version doesn't have, and saves the new version's list.
/// Old bundles are kept for now, because the current scene may still need them.
void CompleteUpdate(const std::string& oldVersion, UpdateItems oldFiles, const UpdateItems& newFiles,
                    const std::string& listPath, const std::string& newList) {
    std::vector<std::string> filesToDelete;
    for (auto& [path, item] : oldFiles) {
        const bool isKept = newFiles.Has(path) || path.ends_with(".bundle");
        if (isKept) continue;
        filesToDelete.push_back(item.LocalPath);
        item.Md5.clear();
    }

    // First save a list in which the files to delete have no checksum. If the process is killed before all of
    // them are deleted, the next update doesn't rely on these files: it downloads those that its version
    // needs.
    if (!filesToDelete.empty()) Save(listPath, VersionList::Write(oldVersion, oldFiles, /*unfinished=*/true));
    for (const std::string& path : filesToDelete) std::remove(path.c_str());
    Save(listPath, newList);
}

/// Returns the folder of the downloaded package that contains `path`, or std::nullopt if there is none.
/// `path` may be the package's folder itself.
std::optional<std::string> FindPackageFolder(const std::string& path) {
    // Go up to the nearest folder with a version list.
    std::string folder = path;
    while (!engine::files::Exists(folder + "/" + HotfixUpdate::VersionConfig)) {
        const bool mayBeInPackage = folder.starts_with(Utility::PathUtils::GetPersistentDataPath(""));
        if (!mayBeInPackage) return std::nullopt;
        folder.resize(folder.rfind('/'));
    }
    return folder;
}

/// Returns the text of a package's version list in which the file `path` has no checksum, or none of the
/// files if `path` is the package's folder. Returns std::nullopt if the list doesn't contain the file.
std::optional<std::string> MarkInVersionList(const std::string& listPath, const std::string& folder,
                                             const std::string& path) {
    VersionList list = VersionList::Parse(engine::files::Read(listPath), "", folder);
    bool hasMarked = false;
    for (auto& [name, item] : list.files) {
        const bool isDamaged = path == folder || path == item.LocalPath;
        if (!isDamaged) continue;
        item.Md5.clear();
        hasMarked = true;
    }
    if (!hasMarked) return std::nullopt;

    // Without its catalog, the package can't be used at all. So mark it like one whose update was
    // interrupted.
    const bool isUnfinished = list.unfinished || path == folder + "/catalog.json";
    return VersionList::Write(list.version, list.files, isUnfinished);
}

/// Updates that were stopped but may still access files, by the folder of their package. Main thread only.
std::map<std::string, std::weak_ptr<void>> s_stoppedUpdates;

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
        m_syncedFiles = files;
    }
    bool HasLostData() const { return m_error != 0; }
    /// Returns how many files are certainly stored on the disk: `files` of the last successful Sync() call.
    size_t SyncedFiles() const { return m_syncedFiles; }

private:
    const std::string m_folder;
    const int m_file;
    /// The `errno` of the first failure, or 0.
    int m_error;
    size_t m_syncedFiles = 0;
};

/// Paths and addresses of the version lists.
struct HotfixUpdate::Places {
    /// Path of the version list that was shipped with the client. Empty if the package has no shipped
    /// version.
    std::string shippedListPath;
    /// Path of the version list on the device.
    std::string localListPath;
    /// Path and web address of the package's folder.
    std::string folder, netRoot;
    /// Text of the published version list, as the server has sent it, or std::nullopt if it couldn't be
    /// downloaded.
    std::optional<std::string> publishedText;
};

/// Result of comparing the version lists. StoreResult() copies it to the members of HotfixUpdate.
struct HotfixUpdate::CheckResult {
    /// Version of the package on the device.
    std::string localVersion = "0.0.0.0";
    /// Files on the device, and files of the published version.
    UpdateItems localFiles, publishedFiles;
    /// Text of the published version list, without a flag that marks it as unfinished. Empty if it couldn't
    /// be downloaded.
    std::string publishedList;
    /// Sizes in bytes: of all files of the published version, and of those to download.
    int64_t totalSize = 0, updateSize = 0;
    bool needUpdate = false, unfinished = false;
    /// Whether the update only replaces damaged files, because the device has the published version already.
    bool onlyRepairs = false;
    std::string error;
};

/// The version list that was shipped with the client. Both members are empty if there is none.
struct HotfixUpdate::ShippedList {
    std::string text;
    VersionList list;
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

    m_listPath = assets->GetLocal() + "/" + VersionConfig;
    const bool isEverUpdated = !assets->GetUrlPath().empty();
    if (isEverUpdated) {
        // The check deletes and writes files in the package's folder, so refuse a folder outside the
        // persistent data folder.
        if (StaysInFolder(assets->ResourceDir())) {
            co_await CheckVersions();
        } else {
            m_ErrorMessage = "The package's folder isn't below the folder for persistent data";
            LoggerUtils::LogError("HotfixUpdate::StartStep error - " + m_ErrorMessage);
        }
    }
    m_isDone = true;
}

HotfixUpdate::Places HotfixUpdate::FindPlaces() const {
    Places places;
    places.localListPath = m_listPath;
    places.folder = assets->GetLocal();
    places.netRoot = assets->GetUrlPath();
    if (assets->UseLocalConfig())
        places.shippedListPath = Utility::PathUtils::GetStreamingFilePath("local") + "/" + VersionConfig;
    return places;
}

engine::Task<> HotfixUpdate::CheckVersions() {
    Places places = FindPlaces();
    const std::string remote = places.netRoot + "/" + VersionConfig;
    LoggerUtils::Log("HotfixUpdate::StartStep networkConfigPath:" + remote);

    const auto fetch = std::make_shared<LoadFile>(remote, assets->GetUrlCheck());
    co_await fetch;
    m_ErrorMessage = fetch->ErrorMessage();
    // After an error, ignore the content: it may be an error page instead of a version list.
    if (m_ErrorMessage.empty()) places.publishedText = fetch->Content();

    // Wait until no stopped update accesses the package's files any more.
    while (IsReserved()) co_await engine::NextFrame();

    const auto comparison =
        engine::RunInBackground([places = std::move(places)] { return CompareVersionLists(places); });
    // Stop() cancels the comparison, or waits for its end.
    m_comparison = comparison;
    CheckResult result = co_await comparison;
    StoreResult(std::move(result));
}

/// Compares the version lists. Runs on another thread, so it uses nothing but its argument. If an error ends
/// the comparison early, the result contains the error and what was found out before.
HotfixUpdate::CheckResult HotfixUpdate::CompareVersionLists(const Places& places) {
    CheckResult result;
    result.publishedList = places.publishedText.value_or("");
    try {
        engine::files::CreateFolder(places.folder);
        std::string localVersion;
        if (std::optional<VersionList> local = ReadLocalList(places)) {
            localVersion = local->version;
            result.localVersion = local->version;
            result.localFiles = std::move(local->files);
            result.unfinished = local->unfinished;
        }

        ShippedList shipped;
        if (!places.shippedListPath.empty()) {
            shipped = ReadShippedList(places);
            const std::string& shippedVersion = shipped.list.version;
            LoggerUtils::Log("HotfixUpdate::StartStep test 1 " + shippedVersion + " " + localVersion);
            if (IsShippedNewer(shippedVersion, localVersion)) RevertToShipped(places, shipped, result);
        }

        if (places.publishedText) CompareWithPublished(places, shipped, result);
    } catch (const std::exception& error) {
        result.error = error.what();
    }
    return result;
}

std::optional<VersionList> HotfixUpdate::ReadLocalList(const Places& places) {
    if (!engine::files::Exists(places.localListPath)) return std::nullopt;
    try {
        const std::string text = engine::files::Read(places.localListPath);
        VersionList list = VersionList::Parse(text, places.netRoot, places.folder);
        // Throws if the version is invalid.
        if (!list.version.empty()) ParseVersion(list.version);
        return list;
    } catch (const std::exception& error) {
        // Treat a damaged list like a missing one. The files that it contained are then downloaded again.
        LoggerUtils::LogError(std::string("The local version list is damaged: ") + error.what());
        return std::nullopt;
    }
}

HotfixUpdate::ShippedList HotfixUpdate::ReadShippedList(const Places& places) {
    ShippedList shipped;
    shipped.text = Utility::PathUtils::GetDataFromStreamingAssets(places.shippedListPath).value_or("");
    if (!shipped.text.empty()) shipped.list = VersionList::Parse(shipped.text, places.netRoot, places.folder);
    return shipped;
}

void HotfixUpdate::RevertToShipped(const Places& places, ShippedList& shipped, CheckResult& result) {
    Remove(places.folder);
    Save(places.localListPath, RemoveUnfinishedFlag(shipped.text, shipped.list));
    result.localVersion = shipped.list.version;
    result.localFiles = std::move(shipped.list.files);
    result.unfinished = false;
}

void HotfixUpdate::CompareWithPublished(const Places& places, ShippedList& shipped, CheckResult& result) {
    VersionList published = VersionList::Parse(*places.publishedText, places.netRoot, places.folder);
    // Only the client itself marks packages as unfinished, so ignore such a mark in the published list.
    result.publishedList = RemoveUnfinishedFlag(*places.publishedText, published);
    LoggerUtils::Log("HotfixUpdate::StartStep test 2 " + result.localVersion + " " + published.version);
    const std::vector<int32_t> publishedVersion = ParseVersion(published.version);

    // If the device has a newer version than the shipped one, but the published version is older than both,
    // the version on the device was withdrawn. So go back to the shipped version.
    const std::string& shippedVersion = shipped.list.version;
    const bool isWithdrawn = !shippedVersion.empty() && result.localVersion != shippedVersion &&
                             publishedVersion < ParseVersion(shippedVersion);
    if (isWithdrawn) RevertToShipped(places, shipped, result);

    const bool isNew = result.localVersion.empty() || publishedVersion > ParseVersion(result.localVersion);
    const bool isDamaged = !isNew && !result.unfinished && HasDamagedFiles(result.localFiles);
    result.onlyRepairs = isDamaged && publishedVersion == ParseVersion(result.localVersion);
    // An interrupted or damaged package is updated to any published version, even to an older one.
    const bool mustUpdate = isNew || result.unfinished || isDamaged;

    result.publishedFiles = std::move(published.files);
    PlanDownload(mustUpdate, result);
    // If there are files to download, change nothing yet: the old version stays in use until all of them have
    // arrived.
    if (!result.needUpdate) FinishWithoutDownload(places, mustUpdate, result);
}

void HotfixUpdate::PlanDownload(bool mustUpdate, CheckResult& result) {
    // Without an update, compare the published list with itself: only the total size is needed then.
    const UpdateItems& knownFiles = mustUpdate ? result.localFiles : result.publishedFiles;
    const Plan plan = MakePlan(knownFiles, result.publishedFiles);
    result.totalSize = plan.totalSize;
    result.updateSize = plan.updateSize;
    result.needUpdate = mustUpdate && !plan.files.Empty();
}

void HotfixUpdate::FinishWithoutDownload(const Places& places, bool mustUpdate, CheckResult& result) {
    // An empty published list leaves a package that can be used as it is.
    const bool isPublishedEmpty = result.publishedFiles.Empty();
    if (isPublishedEmpty && !result.unfinished) return;

    // If the package must be updated although no files are missing, an update was killed before its last
    // step, or the new version only removes files. Complete the update here.
    if (mustUpdate)
        CompleteUpdate(result.localVersion, result.localFiles, result.publishedFiles, places.localListPath,
                       result.publishedList);
    result.unfinished = false;
    Clean(places.folder, mustUpdate ? result.publishedFiles : result.localFiles);
}

void HotfixUpdate::StoreResult(CheckResult result) {
    m_localVersion = std::move(result.localVersion);
    LocalList = std::move(result.localFiles);
    NetworkList = std::move(result.publishedFiles);
    m_publishedList = std::move(result.publishedList);
    _totalSize = result.totalSize;
    _updateSize = result.updateSize;
    NeedUpdate = result.needUpdate;
    Unfinished = result.unfinished;
    m_onlyRepairs = result.onlyRepairs;

    // A damaged version list counts as an error only if the package on the device can't be used.
    const bool isPackageUnusable = Unfinished || LocalList.Empty();
    if (m_ErrorMessage.empty() && isPackageUnusable) m_ErrorMessage = result.error;

    if (result.error.empty()) return;
    LoggerUtils::Log("Json 解析失败");
    LoggerUtils::LogError("HotfixUpdate::StartStep error - " + result.error + " \n");
}

UpdateItems HotfixUpdate::GetUpdateList() {
    // An earlier attempt may have noticed that the disk lost downloaded files. Download them again.
    if (m_disk && m_disk->HasLostData()) DropLostFiles();

    Plan plan = MakePlan(LocalList, NetworkList);
    _totalSize = plan.totalSize;
    _updateSize = plan.updateSize;
    CurrentDownloadSize = 0;
    return std::move(plan.files);
}

void HotfixUpdate::DropLostFiles() {
    // The disk may have lost all files that have arrived since the last successful Disk::Sync(). Earlier
    // files are safe, and the version list on the device contains them.
    for (size_t i = m_disk->SyncedFiles(); i < m_arrived.size(); ++i) {
        UpdateItemInfo& lost = LocalList[m_arrived[i]];
        std::remove(lost.LocalPath.c_str());
        lost.Md5.clear();
    }
    m_arrived.clear();
    m_disk = nullptr;
}

engine::Task<bool> HotfixUpdate::SwitchToNewVersion() {
    constexpr double TimeoutSeconds = 7;
    const auto fetch =
        std::make_shared<LoadFile>(assets->GetUrlPath() + "/" + VersionConfig, assets->GetUrlCheck());
    const auto hasAnswer = [fetch] { return !fetch->KeepWaiting(); };
    const auto wait = engine::UntilOrTimeout(TimeoutSeconds, hasAnswer);
    co_await wait;
    const bool hasTimedOut = !wait->Result();
    if (hasTimedOut || !fetch->ErrorMessage().empty()) co_return false;
    co_return UseIfNewVersion(fetch->Content());
}

bool HotfixUpdate::UseIfNewVersion(const std::string& listText) {
    try {
        VersionList list = VersionList::Parse(listText, assets->GetUrlPath(), assets->GetLocal());
        if (list.files.Empty()) return false;
        const std::string knownVersion = VersionList::Parse(m_publishedList, "", "").version;
        if (list.version == knownVersion) return false;

        m_publishedList = RemoveUnfinishedFlag(listText, list);
        NetworkList = std::move(list.files);
        // The device doesn't have this version yet, so the update no longer only replaces damaged files.
        m_onlyRepairs = false;
        return true;
    } catch (const std::exception& error) {
        LoggerUtils::LogError(std::string("The published version list is damaged: ") + error.what());
        return false;
    }
}

/// Marks `files` as incomplete in the version list. Returns a function that saves this list on the device.
/// That function is called just before the first file is replaced.
std::function<void()> HotfixUpdate::BeginUpdate(const UpdateItems& files) {
    // Until the update has succeeded, the package may have files of two versions. An update that only
    // replaces damaged files brings no other version.
    Unfinished = !m_onlyRepairs;

    // Until a file has arrived, list it without a checksum.
    for (const auto& [path, item] : files) {
        UpdateItemInfo& known = LocalList[path];
        known = item;
        known.Md5.clear();
    }

    // Keep an existing Disk: the operating system reports lost data only once, so a new Disk wouldn't notice
    // an earlier loss.
    if (!m_disk) m_disk = std::make_shared<Disk>(assets->GetLocal());

    // The list also contains files that arrived in earlier attempts. Sync() makes sure that they are on the
    // disk before the list is saved.
    return [disk = m_disk, fileCount = m_arrived.size(), listPath = m_listPath,
            listText = CreateVersionJsonString()] {
        disk->Sync(fileCount);
        Save(listPath, listText);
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
    const auto syncFiles = [disk = m_disk, fileCount = m_arrived.size()] { disk->Sync(fileCount); };
    const std::string& path = m_listPath;

    if (!loadComplete) {
        // Save the old version's list, with the files that have arrived so far.
        return engine::RunInBackground([syncFiles, path, text = CreateVersionJsonString()] {
            syncFiles();
            Save(path, text);
        });
    }

    // All files have arrived. Complete the update with the published list, `text`.
    return engine::RunInBackground([syncFiles, path, version = m_localVersion, local = LocalList,
                                    network = NetworkList, text = m_publishedList] {
        syncFiles();
        CompleteUpdate(version, local, network, path, text);
    });
}

std::string HotfixUpdate::CreateVersionJsonString() const {
    return VersionList::Write(m_localVersion, LocalList, Unfinished);
}

void HotfixUpdate::MarkDamaged(const std::string& path) {
    const std::optional<std::string> folder = FindPackageFolder(path);
    if (!folder) return;

    // Read the list inside files::Change(), because an update may want to write it at the same time. The
    // update then has to wait until the marked list is saved.
    const std::string listPath = *folder + "/" + VersionConfig;
    const auto markFiles = [&] { return MarkInVersionList(listPath, *folder, path); };
    engine::CatchAndLog(path, [&] { engine::files::Change(listPath, markFiles); });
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
    s_stoppedUpdates[assets->GetLocal()] = update;
}

bool HotfixUpdate::IsReserved() const {
    const auto found = s_stoppedUpdates.find(assets->GetLocal());
    return found != s_stoppedUpdates.end() && !found->second.expired();
}

}  // namespace Telvo::APPFramework::Core
