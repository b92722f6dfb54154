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
#include "engine/scene/Answer.h"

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

/// Files without a checksum were about to be replaced, or have turned out to be damaged.
bool LacksAny(const UpdateItems& local) {
    return std::any_of(local.begin(), local.end(),
                       [](const auto& entry) { return entry.second.Md5.empty(); });
}

/// A published list, as the device may keep it: only the device itself knows of an update that was broken
/// off.
std::string WithoutMark(const std::string& text, const VersionList& list) {
    return list.unfinished ? VersionList::Write(list.version, list.files) : text;
}

/// Also a power failure leaves the list before or this one.
void Save(const std::string& path, const std::string& list) {
    engine::files::Change(path, [&] { return list; });
}

/// Nothing when there is none, or none that can be read.
VersionList ListOf(const Protocol::IAssets& package) {
    const std::string path = package.GetLocal() + "/" + HotfixUpdate::VersionConfig;
    VersionList list;
    engine::Guarded(path, [&] {
        if (engine::files::Exists(path)) list = VersionList::Parse(engine::files::Read(path), "", "");
    });
    return list;
}

/// Only what an update wrote itself: bundles, and the ".part" that a killed process leaves beside a file.
/// Other packages may lie in subfolders.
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

/// The last step of an update, after which only the new version counts. Bundles that it doesn't have stay for
/// now: what is shown just now may still need those.
void Finish(const std::string& version, UpdateItems local, const UpdateItems& network,
            const std::string& listPath, const std::string& list) {
    std::vector<std::string> dropped;
    for (auto& [path, item] : local) {
        if (network.Has(path) || path.ends_with(".bundle")) continue;
        dropped.push_back(item.LocalPath);
        item.Md5.clear();
    }
    // After a kill in here an older version, or a later one, may want them again.
    if (!dropped.empty()) Save(listPath, VersionList::Write(version, local, true));
    for (const std::string& path : dropped) std::remove(path.c_str());
    Save(listPath, list);
}

/// Updates that were stopped and may still write, by the folder of their package. Main thread only.
std::map<std::string, std::weak_ptr<void>> s_stopped;

}  // namespace

/// The file system that a package lies on, during one update.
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

    /// Waits until it has all that was written so far, which is so many files of the update: once for many
    /// costs no more than for one. It tells only once of bytes that it lost, and they stay lost for the whole
    /// update.
    void Settle(size_t files) {
        if (m_error == 0 && syncfs(m_file) != 0) m_error = errno;
        if (m_error != 0) throw engine::FileError::FromErrno(m_error, m_folder);
        m_safe = files;
    }
    bool HasLost() const { return m_error != 0; }
    /// How many files it had before it lost any.
    size_t Safe() const { return m_safe; }

private:
    const std::string m_folder;
    const int m_file;
    int m_error;
    size_t m_safe = 0;
};

/// Where the lists are.
struct HotfixUpdate::Places {
    /// Empty when the package doesn't use the shipped one.
    std::string shipped;
    std::string local, folder, netRoot;
    /// None when it can't be had.
    std::optional<std::string> netText;
};

struct HotfixUpdate::Findings {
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

    const auto fetch = std::make_shared<LoadFile>(remote, assets->GetUrlCheck());
    co_await fetch;
    m_ErrorMessage = fetch->ErrorMessage();
    // An error page is no list.
    if (m_ErrorMessage.empty()) places->netText = fetch->Content();

    while (IsReserved()) co_await engine::NextFrame();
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
    Findings found = co_await comparing;
    m_netConfig = places->netText.value_or("");
    Adopt(std::move(found));
    m_isDone = true;
}

/// Runs beside the main thread, so it knows only what it's given.
void HotfixUpdate::Compare(Places& places, Findings& found) {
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
            found.unfinished = list.unfinished;
        } catch (const std::exception& error) {
            LoggerUtils::LogError(std::string("The local version list is damaged: ") + error.what());
        }
    }
    std::string shippedText;
    VersionList shipped;
    const auto goBackToShipped = [&] {
        Remove(places.folder);
        Save(places.local, WithoutMark(shippedText, shipped));
        found.version = shipped.version;
        found.local = std::move(shipped.files);
        found.unfinished = false;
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
    places.netText = WithoutMark(*places.netText, list);
    LoggerUtils::Log("HotfixUpdate::StartStep test 2 " + found.version + " " + list.version);
    const std::vector<int32_t> version = ParseVersion(list.version);
    // Where less is published than was shipped, the device has a version that was withdrawn.
    if (!shipped.version.empty() && found.version != shipped.version &&
        version < ParseVersion(shipped.version))
        goBackToShipped();
    const bool isNew = found.version.empty() || version > ParseVersion(found.version);
    const bool damaged = !isNew && !found.unfinished && LacksAny(found.local);
    found.repairs = damaged && version == ParseVersion(found.version);
    // What is damaged or half done goes on to whatever version there is, also back to the one before.
    const bool other = isNew || found.unfinished || damaged;
    found.network = std::move(list.files);
    const Plan plan = MakePlan(other ? found.local : found.network, found.network);
    found.total = plan.total;
    found.update = plan.update;
    found.needUpdate = other && !plan.files.Empty();
    // Until all of a new version is there, the old one is in use.
    if (found.needUpdate || (found.network.Empty() && !found.unfinished)) return;
    // Everything is there, but an update was killed before its last step, or the new version only leaves out.
    if (other) Finish(found.version, found.local, found.network, places.local, *places.netText);
    found.unfinished = false;
    Clean(places.folder, other ? found.network : found.local);
}

void HotfixUpdate::Adopt(Findings found) {
    m_localHightestVersion = std::move(found.version);
    LocalList = std::move(found.local);
    NetworkList = std::move(found.network);
    _totalSize = found.total;
    _updateSize = found.update;
    NeedUpdate = found.needUpdate;
    Unfinished = found.unfinished;
    m_repairs = found.repairs;
    if (m_ErrorMessage.empty() && (Unfinished || LocalList.Empty())) m_ErrorMessage = found.error;
    if (found.error.empty()) return;
    LoggerUtils::Log("Json 解析失败");
    LoggerUtils::LogError("HotfixUpdate::StartStep error - " + found.error + " \n");
}

UpdateItems HotfixUpdate::GetUpdateList() {
    if (m_disk && m_disk->HasLost()) {
        // What the disk has lost comes anew. What it had before stays: the device's list names it.
        for (size_t i = m_disk->Safe(); i < m_arrived.size(); ++i) {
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

engine::Task<bool> HotfixUpdate::HasMovedOn() {
    constexpr double Patience = 7;
    const auto fetch =
        std::make_shared<LoadFile>(assets->GetUrlPath() + "/" + VersionConfig, assets->GetUrlCheck());
    const auto answered = [fetch] { return !fetch->KeepWaiting(); };
    const auto wait = engine::Within(Patience, answered);
    co_await wait;
    if (!wait->Result() || !fetch->ErrorMessage().empty()) co_return false;
    try {
        VersionList list = VersionList::Parse(fetch->Content(), assets->GetUrlPath(), assets->GetLocal());
        if (list.files.Empty() || list.version == VersionList::Parse(m_netConfig, "", "").version)
            co_return false;
        m_netConfig = WithoutMark(fetch->Content(), list);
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
    // A new one wouldn't hear what it lost before, once somebody else has.
    if (!m_disk) m_disk = std::make_shared<Disk>(assets->GetLocal());
    // The list also names what earlier tries have brought.
    return [disk = m_disk, files = m_arrived.size(), path = m_localPersistentConfigPath,
            text = CreateVersionJsonString()] {
        disk->Settle(files);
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
    // What the list names is there, also after a power failure.
    const auto settle = [disk = m_disk, files = m_arrived.size()] { disk->Settle(files); };
    const std::string& path = m_localPersistentConfigPath;
    if (!loadComplete) {
        return engine::Background([settle, path, text = CreateVersionJsonString()] {
            settle();
            Save(path, text);
        });
    }
    return engine::Background([settle, path, version = m_localHightestVersion, local = LocalList,
                               network = NetworkList, text = m_netConfig] {
        settle();
        Finish(version, local, network, path, text);
    });
}

std::string HotfixUpdate::CreateVersionJsonString() const {
    return VersionList::Write(m_localHightestVersion, LocalList, Unfinished);
}

void HotfixUpdate::Doubt(const std::string& path) {
    std::string folder = path;
    while (!engine::files::Exists(folder + "/" + VersionConfig)) {
        if (!folder.starts_with(Utility::PathUtils::GetPersistentDataPath(""))) return;
        folder.resize(folder.rfind('/'));
    }
    const std::string place = folder + "/" + VersionConfig;
    // An update may write the list just now.
    const auto doubted = [&]() -> std::optional<std::string> {
        VersionList list = VersionList::Parse(engine::files::Read(place), "", folder);
        bool brought = false;
        for (auto& [name, item] : list.files) {
            if (path != folder && path != item.LocalPath) continue;
            item.Md5.clear();
            brought = true;
        }
        if (!brought) return std::nullopt;
        // Nothing of a package can be found without its catalog.
        const bool unfinished = list.unfinished || path == folder + "/catalog.json";
        return VersionList::Write(list.version, list.files, unfinished);
    };
    engine::Guarded(path, [&] { engine::files::Change(place, doubted); });
}

bool HotfixUpdate::IsUnfinished(const Protocol::IAssets& package) {
    const VersionList list = ListOf(package);
    return list.unfinished || LacksAny(list.files);
}

void HotfixUpdate::Remove(const std::string& folder) {
    engine::files::Remove(folder + "/" + VersionConfig);
    engine::files::Remove(folder);
}

void HotfixUpdate::DropUnfinished(const Protocol::IAssets& package) {
    if (!ListOf(package).unfinished) return;
    LoggerUtils::LogError("An update of " + package.ResourceDir() +
                          " was broken off, and nobody completes it");
    engine::Guarded(package.GetLocal(), [&] { Remove(package.GetLocal()); });
}

void HotfixUpdate::CleanOldBundles() const {
    // Without an update the network's list may be that of an older version.
    if (NeedUpdate) Clean(assets->GetLocal(), NetworkList);
}

void HotfixUpdate::ReserveFor(const std::shared_ptr<void>& update) const {
    s_stopped[assets->GetLocal()] = update;
}

bool HotfixUpdate::IsReserved() const {
    const auto found = s_stopped.find(assets->GetLocal());
    return found != s_stopped.end() && !found->second.expired();
}

}  // namespace Telvo::APPFramework::Core
