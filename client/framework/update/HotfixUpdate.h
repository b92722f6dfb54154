#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "client/framework/CheckProcedure.h"
#include "client/framework/update/Assets.h"
#include "client/framework/update/VersionList.h"
#include "engine/scene/Background.h"

namespace Telvo::APPFramework::Core {

/// Checks a package for updates. Compares three version lists, each of which contains a version's files and
/// their checksums: the one that was shipped with the client, the one on the device, and the published one on
/// the server. The result is a list of files to download. The check starts in the constructor, and a task can
/// await its end.
///
/// During an update, this object also maintains the version list on the device. Only that list tells which
/// files the device has; the files themselves aren't examined. Main thread only. Long lists are processed on
/// other threads.
class HotfixUpdate : public Utility::CheckProcedure {
public:
    static constexpr const char* VersionConfig = "version_config.json";

    explicit HotfixUpdate(std::shared_ptr<Protocol::IAssets> assets);
    /// Cancels a running check.
    ~HotfixUpdate() override { Stop(); }

    /// Cancels a running check, and sets `m_isDone`. The check doesn't access any files afterwards.
    void Stop();
    const Protocol::IAssets& Package() const { return *assets; }

    bool NeedUpdate = false;
    /// Whether an update was interrupted and no other one has succeeded since. The package may then have
    /// files of two versions.
    bool Unfinished = false;
    /// `LocalList`: files in the version list on the device. `NetworkList`: files in the published version
    /// list.
    UpdateItems LocalList, NetworkList;
    /// Returns why the published version list couldn't be downloaded, or an empty text if it could. A damaged
    /// list counts as an error only if the package on the device can't be used: if it has no files, or if an
    /// update was interrupted.
    const std::string& ErrorMessage() const { return m_ErrorMessage; }

    int64_t TotalSize() const { return _totalSize; }
    int64_t UpdateSize() const { return _updateSize; }
    /// Size of the files that the running update has downloaded, in bytes.
    int64_t CurrentDownloadSize = 0;

    /// Returns the files that are still to be downloaded, and updates TotalSize(), UpdateSize() and
    /// CurrentDownloadSize.
    UpdateItems GetUpdateList();
    /// Downloads the published version list again. If another version has been published, replaces
    /// `NetworkList` and returns true. Then call GetUpdateList() and BeginUpdate() again.
    engine::Task<bool> SwitchToNewVersion();
    /// Prepares an update that will download `files`. Returns a function that marks these files in the
    /// version list on the device, so that an interrupted update can be recognised later. Call that function
    /// before the first file is replaced. It can be called on any thread.
    std::function<void()> BeginUpdate(const UpdateItems& files);
    /// Adds a downloaded file to `LocalList`, from which the version list on the device is written.
    void UpdateLocalList(const std::string& key);
    /// Writes the version list on the device. Works on another thread, and first waits until the disk has
    /// stored all downloaded files. If `loadComplete` is false, the list has the old version and the files
    /// that have arrived so far. If `loadComplete` is true, first deletes files that only the old version
    /// had, except bundles, and then writes the published list. Call this only after BeginUpdate().
    std::shared_ptr<engine::BackgroundWork<void>> UpdateLocalFile(bool loadComplete) const;
    std::string CreateVersionJsonString() const;
    /// Marks a file as damaged, so that the next update downloads it again. Without the mark, the update
    /// would trust the version list, which says that the file was downloaded. If `path` is a package's
    /// folder, marks all files of the package. The package stays in use until the update, unless its catalog
    /// is damaged. Does nothing for a file that wasn't downloaded by an update.
    static void MarkDamaged(const std::string& path);
    /// Returns whether an update of the package was interrupted or files of it are marked as damaged,
    /// according to the version list on the device.
    static bool IsUnfinished(const Protocol::IAssets& package);
    /// Deletes a package, beginning with its version list: if the process is killed meanwhile, no list
    /// remains that contains deleted files.
    static void Remove(const std::string& folder);
    /// Deletes the whole package if an update of it was interrupted. Call this if the package can't be
    /// updated any more: the interrupted update would never be completed.
    static void DeleteIfUnfinished(const Protocol::IAssets& package);
    /// Deletes bundles that the published version list doesn't contain, and incomplete files of killed
    /// updates. Call this after an update.
    void CleanOldBundles() const;

    /// Reserves the package's files for an update that was stopped but may still access them. Until `update`
    /// is destroyed, no check examines the files, and no other update of the package starts.
    void ReserveFiles(const std::shared_ptr<void>& update) const;
    /// Returns whether a stopped update has reserved the package's files; see ReserveFiles().
    bool AreFilesReserved() const;

private:
    class Disk;
    struct Places;
    struct CheckResult;
    struct ShippedList;

    engine::Task<> StartStep();
    engine::Task<> CheckVersions();
    Places FindPlaces() const;
    static CheckResult CompareVersionLists(const Places& places);
    static std::optional<VersionList> ReadLocalList(const Places& places);
    static ShippedList ReadShippedList(const Places& places);
    static void RevertToShipped(const Places& places, ShippedList& shipped, CheckResult& result);
    static void ApplyPublishedList(const Places& places, ShippedList& shipped, CheckResult& result);
    static void PlanDownload(bool mustUpdate, CheckResult& result);
    static void FinishWithoutDownload(const Places& places, bool mustUpdate, CheckResult& result);
    void StoreResult(CheckResult result);
    bool UseIfNewVersion(const std::string& listText);
    void DropLostFiles();

    const std::shared_ptr<Protocol::IAssets> assets;
    /// Version of the package on the device. During an update, the version list on the device still contains
    /// this old version.
    std::string m_localVersion;
    int64_t _totalSize = 0, _updateSize = 0;
    /// Path of the version list on the device.
    std::string m_listPath;
    /// Text of the published version list.
    std::string m_publishedText;
    /// The disk that stores the package. Null until BeginUpdate() is called.
    std::shared_ptr<Disk> m_disk;
    /// Keys of the files that have been downloaded since BeginUpdate() created `m_disk`.
    std::vector<std::string> m_arrivedKeys;
    /// Whether the device already has the published version, so that an update only replaces damaged files.
    bool m_onlyRepairs = false;
    std::string m_ErrorMessage;
    engine::TaskHandle m_check;
    std::shared_ptr<engine::BackgroundWork<CheckResult>> m_comparison;
};

}  // namespace Telvo::APPFramework::Core
