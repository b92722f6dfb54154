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
        const UpdateItemInfo* local = localFiles.Find(path);
        // A local file without a checksum is damaged or incomplete.
        const bool isUpToDate = local && local->Md5 == item.Md5 && !item.Md5.empty();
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
        if (engine::files::Exists(path)) list = VersionList::Parse(engine::files::Read(path));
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
        if (path.ends_with(listInSubfolder)) otherPackages.push_back(path.substr(0, path.rfind('/') + 1));
    }
    return otherPackages;
}

/// Deletes files that aren't in `kept`, but only those that updates have written: bundles, and ".part" files
/// that a killed process has left. Skips subfolders with other packages.
void Clean(const std::string& folder, const UpdateItems& kept) {
    // A version list may contain only a version. Then it isn't known which files the package needs.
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
                    const std::string& listPath, const std::string& newListText) {
    std::vector<std::string> filesToDelete;
    for (auto& [path, item] : oldFiles) {
        const bool isKept = newFiles.Has(path) || path.ends_with(".bundle");
        if (isKept) continue;
        filesToDelete.push_back(item.LocalPath);
        item.Md5.clear();
    }

    // First save a list in which the files to delete have no checksum. If the process is killed before all of
    // them are deleted, the next update then doesn't rely on these files.
    if (!filesToDelete.empty()) Save(listPath, VersionList::Write(oldVersion, oldFiles, /*unfinished=*/true));
    for (const std::string& path : filesToDelete) std::remove(path.c_str());
    Save(listPath, newListText);
}

/// Returns the folder of the downloaded package that contains `path`, or std::nullopt if there is none.
/// `path` may be the package's folder itself.
std::optional<std::string> FindPackageFolder(const std::string& path) {
    // Go up to the nearest folder with a version list. All packages are below the persistent data folder.
    std::string folder = path;
    while (!engine::files::Exists(folder + "/" + HotfixUpdate::VersionConfig)) {
        const bool isInDataFolder = folder.starts_with(Utility::PathUtils::GetPersistentDataPath(""));
        if (!isInDataFolder) return std::nullopt;
        folder.resize(folder.rfind('/'));
    }
    return folder;
}

/// Marks the file `path` as damaged in a package's version list, by clearing its checksum. If `path` is the
/// package's folder, marks all files. Returns the list's new text, or std::nullopt if there's no such file.
std::optional<std::string> MarkInVersionList(const std::string& listPath, const std::string& folder,
                                             const std::string& path) {
    VersionList list = VersionList::Parse(engine::files::Read(listPath), /*netRoot=*/"", folder);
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
        m_syncedFileCount = files;
    }
    bool HasLostData() const { return m_error != 0; }
    /// Returns how many files are certainly stored on the disk: `files` of the last successful Sync() call.
    size_t SyncedFileCount() const { return m_syncedFileCount; }

private:
    const std::string m_folder;
    const int m_file;
    /// The `errno` of the first failure, or 0.
    int m_error;
    size_t m_syncedFileCount = 0;
};

/// What CompareVersionLists() needs: paths and addresses of the version lists, and the published list.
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
    /// Version of the package on the device. "0.0.0.0" if there is none.
    std::string localVersion = "0.0.0.0";
    /// Files on the device, and files of the published version.
    UpdateItems localFiles, publishedFiles;
    /// Text of the published version list, without a flag that marks it as unfinished. Empty if it couldn't
    /// be downloaded.
    std::string publishedText;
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
        co_await engine::NextFrame();  // don't begin inside the constructor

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
    // UseLocalConfig() tells whether a version of the package was shipped with the client.
    if (assets->UseLocalConfig())
        places.shippedListPath = Utility::PathUtils::GetStreamingFilePath("local") + "/" + VersionConfig;
    return places;
}

/// Main part of StartStep(): downloads the published version list, and compares it with the others.
engine::Task<> HotfixUpdate::CheckVersions() {
    Places places = FindPlaces();
    const std::string remote = places.netRoot + "/" + VersionConfig;
    LoggerUtils::Log("HotfixUpdate::StartStep networkConfigPath:" + remote);

    const auto fetch = std::make_shared<LoadFile>(remote, assets->GetUrlCheck());
    co_await fetch;
    m_ErrorMessage = fetch->ErrorMessage();
    // After an error, ignore the content: it may be an error page instead of a version list.
    if (m_ErrorMessage.empty()) places.publishedText = fetch->Content();

    // An update that was stopped reserves the files for as long as it may still access them.
    while (AreFilesReserved()) co_await engine::NextFrame();

    const auto comparison =
        engine::RunInBackground([places = std::move(places)] { return CompareVersionLists(places); });
    m_comparison = comparison;  // for Stop()
    CheckResult result = co_await comparison;
    StoreResult(std::move(result));
}

/// Compares the version lists, and updates the package if that needs no download. Runs on another thread, so
/// it uses nothing but its argument. After an error, the result contains it and what was found out before.
HotfixUpdate::CheckResult HotfixUpdate::CompareVersionLists(const Places& places) {
    CheckResult result;
    result.publishedText = places.publishedText.value_or("");
    try {
        engine::files::CreateFolder(places.folder);
        std::optional<VersionList> local = ReadLocalList(places);
        const std::string localVersion = local ? local->version : "";
        if (local) {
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

        if (places.publishedText) ApplyPublishedList(places, shipped, result);
    } catch (const std::exception& error) {
        result.error = error.what();
    }
    return result;
}

/// Returns the version list on the device, or std::nullopt if there is none or it's damaged.
std::optional<VersionList> HotfixUpdate::ReadLocalList(const Places& places) {
    if (!engine::files::Exists(places.localListPath)) return std::nullopt;
    try {
        const std::string text = engine::files::Read(places.localListPath);
        VersionList list = VersionList::Parse(text, places.netRoot, places.folder);
        // An invalid version makes ParseVersion() throw. The list then counts as damaged.
        if (!list.version.empty()) ParseVersion(list.version);
        return list;
    } catch (const std::exception& error) {
        // Treat a damaged list like a missing one. The files that it contained are then downloaded again.
        LoggerUtils::LogError(std::string("The local version list is damaged: ") + error.what());
        return std::nullopt;
    }
}

/// Returns the version list that was shipped with the client, or an empty one if it can't be read.
HotfixUpdate::ShippedList HotfixUpdate::ReadShippedList(const Places& places) {
    ShippedList shipped;
    shipped.text = Utility::PathUtils::GetDataFromStreamingAssets(places.shippedListPath).value_or("");
    if (!shipped.text.empty()) shipped.list = VersionList::Parse(shipped.text, places.netRoot, places.folder);
    return shipped;
}

/// Deletes the downloaded package and saves the shipped version list in its place, so that the shipped
/// version is in use. Stores that version in `result`.
void HotfixUpdate::RevertToShipped(const Places& places, ShippedList& shipped, CheckResult& result) {
    // The client uses the shipped files wherever there are no downloaded ones.
    Remove(places.folder);
    Save(places.localListPath, RemoveUnfinishedFlag(shipped.text, shipped.list));
    result.localVersion = shipped.list.version;
    result.localFiles = std::move(shipped.list.files);
    result.unfinished = false;
}

/// Finds out what an update to the published version has to download, and stores it in `result`. If nothing
/// is missing, completes the update and cleans the package's folder.
void HotfixUpdate::ApplyPublishedList(const Places& places, ShippedList& shipped, CheckResult& result) {
    VersionList published = VersionList::Parse(*places.publishedText, places.netRoot, places.folder);
    // Only the client itself marks packages as unfinished, so ignore such a mark in the published list.
    result.publishedText = RemoveUnfinishedFlag(*places.publishedText, published);
    LoggerUtils::Log("HotfixUpdate::StartStep test 2 " + result.localVersion + " " + published.version);
    const std::vector<int32_t> publishedVersion = ParseVersion(published.version);

    // If a version was shipped, the device has that one or a newer one. If the published version is older
    // than both, the newer one was withdrawn. So go back to the shipped version.
    const std::string& shippedVersion = shipped.list.version;
    const bool hasNewerThanShipped = !shippedVersion.empty() && result.localVersion != shippedVersion;
    const bool isWithdrawn = hasNewerThanShipped && publishedVersion < ParseVersion(shippedVersion);
    if (isWithdrawn) RevertToShipped(places, shipped, result);

    const bool isNew = result.localVersion.empty() || publishedVersion > ParseVersion(result.localVersion);
    const bool isDamaged = !isNew && !result.unfinished && HasDamagedFiles(result.localFiles);
    result.onlyRepairs = isDamaged && publishedVersion == ParseVersion(result.localVersion);
    // An interrupted or damaged package is updated to any published version, even to an older one.
    const bool mustUpdate = isNew || result.unfinished || isDamaged;

    result.publishedFiles = std::move(published.files);
    PlanDownload(mustUpdate, result);
    // While files are missing, change nothing: the old version stays in use until all of them have arrived.
    if (!result.needUpdate) FinishWithoutDownload(places, mustUpdate, result);
}

/// Stores in `result` whether files have to be downloaded, and the sizes. `mustUpdate`: whether the package
/// on the device must be updated to the published version.
void HotfixUpdate::PlanDownload(bool mustUpdate, CheckResult& result) {
    // Without an update, only the total size is needed. So compare the published list with itself.
    const UpdateItems& knownFiles = mustUpdate ? result.localFiles : result.publishedFiles;
    const Plan plan = MakePlan(knownFiles, result.publishedFiles);
    result.totalSize = plan.totalSize;
    result.updateSize = plan.updateSize;
    result.needUpdate = mustUpdate && !plan.files.Empty();
}

/// Completes an update that has nothing to download, and cleans the package's folder. `mustUpdate`: see
/// PlanDownload().
void HotfixUpdate::FinishWithoutDownload(const Places& places, bool mustUpdate, CheckResult& result) {
    // If the published list is empty, CompleteUpdate() would delete the package's files. Allow that only if
    // the package can't be used anyway.
    const bool isPublishedEmpty = result.publishedFiles.Empty();
    if (isPublishedEmpty && !result.unfinished) return;

    // An update may be necessary although no files are missing: an earlier one was killed before its last
    // step, or the new version only removes files.
    if (mustUpdate)
        CompleteUpdate(result.localVersion, result.localFiles, result.publishedFiles, places.localListPath,
                       result.publishedText);
    result.unfinished = false;
    const UpdateItems& currentFiles = mustUpdate ? result.publishedFiles : result.localFiles;
    Clean(places.folder, currentFiles);
}

void HotfixUpdate::StoreResult(CheckResult result) {
    m_localVersion = std::move(result.localVersion);
    LocalList = std::move(result.localFiles);
    NetworkList = std::move(result.publishedFiles);
    m_publishedText = std::move(result.publishedText);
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
    // An earlier download may have failed because the disk has lost files. Download them again.
    if (m_disk && m_disk->HasLostData()) DropLostFiles();

    Plan plan = MakePlan(LocalList, NetworkList);
    _totalSize = plan.totalSize;
    _updateSize = plan.updateSize;
    CurrentDownloadSize = 0;
    return std::move(plan.files);
}

/// Deletes the downloaded files that the disk may have lost, so that they are downloaded again.
void HotfixUpdate::DropLostFiles() {
    // Files that arrived before the last successful Disk::Sync() are safe. All later ones may be lost.
    for (size_t i = m_disk->SyncedFileCount(); i < m_arrivedKeys.size(); ++i) {
        UpdateItemInfo& lost = LocalList[m_arrivedKeys[i]];
        std::remove(lost.LocalPath.c_str());
        lost.Md5.clear();  // marks the file as missing
    }
    m_arrivedKeys.clear();
    m_disk = nullptr;  // BeginUpdate() creates a new Disk, which doesn't report this loss again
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

/// Makes the update download the version in `listText`, a published version list. Returns false and changes
/// nothing if that's the current update's version, or if the list has no files or is damaged.
bool HotfixUpdate::UseIfNewVersion(const std::string& listText) {
    try {
        VersionList list = VersionList::Parse(listText, assets->GetUrlPath(), assets->GetLocal());
        if (list.files.Empty()) return false;
        const std::string currentVersion = VersionList::Parse(m_publishedText).version;
        if (list.version == currentVersion) return false;

        m_publishedText = RemoveUnfinishedFlag(listText, list);
        NetworkList = std::move(list.files);
        // The device doesn't have this version yet, so the update no longer only replaces damaged files.
        m_onlyRepairs = false;
        return true;
    } catch (const std::exception& error) {
        LoggerUtils::LogError(std::string("The published version list is damaged: ") + error.what());
        return false;
    }
}

std::function<void()> HotfixUpdate::BeginUpdate(const UpdateItems& files) {
    // If the update is interrupted, the package may have files of two versions. But an update that only
    // replaces damaged files brings no other version.
    Unfinished = !m_onlyRepairs;

    // Until a file has arrived, list it without a checksum.
    for (const auto& [path, item] : files) {
        UpdateItemInfo& listed = LocalList[path];
        listed = item;
        listed.Md5.clear();
    }

    // Keep an existing Disk: the system reports a loss only once, so a new Disk wouldn't know of it.
    if (!m_disk) m_disk = std::make_shared<Disk>(assets->GetLocal());

    // The list also contains files from earlier attempts. Make sure that the disk has stored them first.
    return [disk = m_disk, fileCount = m_arrivedKeys.size(), listPath = m_listPath,
            listText = CreateVersionJsonString()] {
        disk->Sync(fileCount);
        Save(listPath, listText);
    };
}

void HotfixUpdate::UpdateLocalList(const std::string& key) {
    const UpdateItemInfo* item = NetworkList.Find(key);
    if (!item) return;
    LocalList.Set(key, *item);
    m_arrivedKeys.push_back(key);
}

std::shared_ptr<engine::BackgroundWork<void>> HotfixUpdate::UpdateLocalFile(bool loadComplete) const {
    // Sync the files before the list is saved, or listed files could be missing after a power failure.
    const auto syncFiles = [disk = m_disk, fileCount = m_arrivedKeys.size()] { disk->Sync(fileCount); };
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
                                    network = NetworkList, text = m_publishedText] {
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

    // Read the list inside files::Change(): an update that wants to write it meanwhile then has to wait.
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

bool HotfixUpdate::AreFilesReserved() const {
    const auto found = s_stoppedUpdates.find(assets->GetLocal());
    return found != s_stoppedUpdates.end() && !found->second.expired();
}

}  // namespace Telvo::APPFramework::Core
