#pragma once

#include <functional>

#include "client/framework/App.h"
#include "engine/assets/Catalog.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

// --- Requests and their results

enum class SCAssetsType { AssetsBundle = 0, Addressable = 1, AppFramework = 2, Dll = 3 };
enum class DownloadStatus { DEFAULT = -1, PAUSE = 0, DOWNLOAD = 1, WAIT = 2, FAIL = 3, SUCCESS = 4, ASK = 5 };
enum class LoadStatus { DEFAULT = -1, DOWNLOAD = 0, FAIL = 1, SUCCESS = 2 };

struct SCDownloadItem {
    SCAssetsType Type;
    /// Local path of the catalog file that lists the asset `Key`.
    std::string Path;
    std::string Key;
};

struct SCDownloadResult {
    DownloadStatus Status;
    float Progress;
};

template <typename T>
struct SCLoaderResult {
    LoadStatus Status;
    /// Download progress, from 0 to 1.
    float Progress;
    /// The asset if `Status` is SUCCESS, otherwise null.
    engine::Asset<T> ResultObj{};
};

class ISCDownloader {
public:
    using Callback = std::function<void(const SCDownloadResult&)>;

    virtual ~ISCDownloader() = default;

    /// Starts a download. Calls `cb` with the progress about ten times a second, and once with the outcome.
    virtual void StartDownloadItem(const SCDownloadItem& item, Callback cb) = 0;
    /// Downloads can't be stopped: this only calls `cb` with the status WAIT.
    virtual void StopDownloadItem(const SCDownloadItem& items, Callback cb) = 0;
    /// Deletes the downloaded files of the asset `item.Key`. Returns whether this downloader can do that.
    virtual bool ClearCache(const SCDownloadItem& item) = 0;
};

/// Downloads and loads assets through the engine's catalogs.
class SCAddressablesImpl final : public ISCDownloader {
public:
    void StartDownloadItem(const SCDownloadItem& item, Callback cb) override;
    void StopDownloadItem(const SCDownloadItem&, Callback cb) override { cb({DownloadStatus::WAIT, 0}); }
    bool ClearCache(const SCDownloadItem& item) override;

    /// Downloads and then loads an asset. The asset is released after the last callback. To keep it longer,
    /// store a copy of `ResultObj`.
    template <typename T>
    void LoadAsset(const SCDownloadItem& item, std::function<void(const SCLoaderResult<T>&)> cb) {
        StartDownloadItem(item, [item, cb](const SCDownloadResult& report) {
            if (report.Status == DownloadStatus::DOWNLOAD)
                cb({LoadStatus::DOWNLOAD, report.Progress});
            else if (report.Status == DownloadStatus::FAIL)
                cb({LoadStatus::FAIL, report.Progress});
            else if (report.Status == DownloadStatus::SUCCESS)
                LoadObj<T>(item, cb);
        });
    }

private:
    /// Loads a downloaded asset into memory.
    template <typename T>
    static void LoadObj(const SCDownloadItem& item, std::function<void(const SCLoaderResult<T>&)> cb) {
        const auto onLoaded = [cb](engine::LoadRequestOf<engine::Asset<T>>& load) {
            if (load.Result()) {
                cb({LoadStatus::SUCCESS, 1, load.Result()});
            } else {
                LogFailure("LoadObj", "LoadAssetAsync", load.Error());
                cb({LoadStatus::FAIL, 0});
            }
        };
        engine::Catalog::OfSpace().LoadAsset<T>(item.Key, item.Path)->Then(onLoaded);
    }
    static engine::Task<> Download(SCDownloadItem item, Callback cb);
    static engine::Task<std::shared_ptr<engine::LoadRequest>> TryDownload(SCDownloadItem item, Callback cb);
    static void LogFailure(const char* function, const char* operation, const std::string& reason);
};

/// Downloads the assets of components and loads them into memory. Every request ends with exactly one SUCCESS
/// or FAIL. Requests for assets that aren't in a catalog fail.
class SCAssetsLoader : public VR::Singleton<SCAssetsLoader> {
public:
    template <typename T>
    void LoadAsset(SCAssetsType type, const std::string& path, const std::string& key,
                   std::function<void(const SCLoaderResult<T>&)> cb) {
        if (type == SCAssetsType::Addressable && !key.empty()) {
            addressableImpl.LoadAsset<T>({type, path, key}, std::move(cb));
            return;
        }
        engine::LogError("[SC][SCAssetsLoader][LoadAsset] The key is empty, or the type unsupported");
        cb({LoadStatus::FAIL, 0});
    }
    /// Deletes the downloaded files of the asset `key`. Only assets from a catalog can be deleted; for
    /// others, returns false.
    bool ClearCache(SCAssetsType type, const std::string& key) {
        // Without the path of a catalog, the key is looked up in all catalogs.
        const SCDownloadItem item{.Type = type, .Path = "", .Key = key};
        return type == SCAssetsType::Addressable && addressableImpl.ClearCache(item);
    }
    bool ClearAllCache() { return engine::Catalog::ClearDownloads(); }

private:
    SCAddressablesImpl addressableImpl;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
