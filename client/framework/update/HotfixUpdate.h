#pragma once

#include <functional>
#include <memory>
#include <string>

#include "client/framework/CheckProcedure.h"
#include "client/framework/update/Assets.h"
#include "client/framework/update/VersionList.h"
#include "engine/scene/Background.h"

namespace Telvo::APPFramework::Core {

/// The version check of one package: compares the lists that were shipped, that stand on the device and that
/// the network has, and says which files to load. Begins when it's made; a task waits for it.
///
/// Afterwards it keeps the device's list while files arrive. That list alone says what is there: files are
/// not looked at. Main thread only; the work on long lists happens beside it.
class HotfixUpdate : public Utility::CheckProcedure {
public:
    static constexpr const char* VersionConfig = "version_config.json";

    explicit HotfixUpdate(std::shared_ptr<Protocol::IAssets> assets);
    /// Ends a running check.
    ~HotfixUpdate() override { Stop(); }

    /// Ends a running check, which then counts as done. No file is touched afterwards.
    void Stop();
    const Protocol::IAssets& Package() const { return *assets; }

    bool NeedUpdate = false;
    /// An update was broken off, and nothing has completed it so far: files of two versions may be there.
    bool Unfinished = false;
    /// In list order.
    UpdateItems LocalList, NetworkList;
    /// The fetch's error; empty when it succeeded. A list that can't be read is one only where the package
    /// can't be used without it: when nothing of it is here, or when it's unfinished.
    const std::string& ErrorMessage() const { return m_ErrorMessage; }

    int64_t TotalSize() const { return _totalSize; }
    int64_t UpdateSize() const { return _updateSize; }
    /// Bytes of the files that the running update has brought.
    int64_t CurrentDownloadSize = 0;

    /// What is still to load. Counts the sizes anew.
    UpdateItems GetUpdateList();
    /// Whether another version has taken the place of the one that was found; from then on, that one is
    /// loaded.
    engine::Task<bool> HasMovedOn();
    /// An update begins that brings these files. The answer notes that on the device, on any thread; none may
    /// be replaced before.
    std::function<void()> BeginUpdate(const UpdateItems& files);
    /// Notes that the file has arrived.
    void UpdateLocalList(const std::string& key);
    /// Writes the device's list, beside the main thread and once the disk has all files: what has arrived
    /// under the old version or, at the end, the network's list; what only the old version had goes before.
    /// Only after BeginUpdate().
    std::shared_ptr<engine::BackgroundWork<void>> UpdateLocalFile(bool loadComplete) const;
    std::string CreateVersionJsonString() const;
    /// Has the next check of a package load this file anew, or all files when it's the package's folder: the
    /// list only says what was loaded once. Until then the package stays in use, but for one whose catalog is
    /// damaged. Harmless for a file that no update has brought.
    static void Doubt(const std::string& path);
    /// Whether the device's list speaks of an update that was broken off, or of doubt.
    static bool IsUnfinished(const Protocol::IAssets& package);
    /// Deletes a package. Its list goes first: after a kill it would name files that are gone.
    static void Remove(const std::string& folder);
    /// For a package that no update can complete any more: when one was broken off, all of it goes.
    static void DropUnfinished(const Protocol::IAssets& package);
    /// After an update: deletes the bundles that the network's list doesn't name, and what a killed update
    /// left half written.
    void CleanOldBundles() const;

    /// This update of the package was stopped, and may touch files until it is gone: no check looks at them
    /// before, and no other update begins.
    void ReserveFor(const std::shared_ptr<void>& update) const;
    bool IsReserved() const;

private:
    class Disk;
    struct Places;
    struct Findings;

    engine::Task<> StartStep();
    static void Compare(Places& places, Findings& found);
    void Adopt(Findings found);

    const std::shared_ptr<Protocol::IAssets> assets;
    /// What a list written here has as its version.
    std::string m_localHightestVersion;
    int64_t _totalSize = 0, _updateSize = 0;
    std::string m_localPersistentConfigPath;
    std::string m_netConfig;
    /// Since an update has begun.
    std::shared_ptr<Disk> m_disk;
    /// What updates have brought since then.
    std::vector<std::string> m_arrived;
    /// The device has the network's version already, and an update only replaces damaged files.
    bool m_repairs = false;
    std::string m_ErrorMessage;
    engine::TaskHandle m_check;
    std::shared_ptr<engine::BackgroundWork<Findings>> m_comparing;
};

}  // namespace Telvo::APPFramework::Core
