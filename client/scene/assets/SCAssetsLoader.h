#pragma once

#include <functional>

#include "client/framework/App.h"
#include "engine/assets/Catalog.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

// --- What is asked for, and how it goes

enum class SCAssetsType { AssetsBundle = 0, Addressable = 1, AppFramework = 2, Dll = 3 };
enum class DownloadStatus { DEFAULT = -1, PAUSE = 0, DOWNLOAD = 1, WAIT = 2, FAIL = 3, SUCCESS = 4, ASK = 5 };
enum class LoadStatus { DEFAULT = -1, DOWNLOAD = 0, FAIL = 1, SUCCESS = 2 };

struct SCDownloadItem {
    SCAssetsType Type;
    /// The component's catalog on this device.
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
    /// 0 to 1.
    float Progress;
    /// None until it's there.
    engine::Asset<T> ResultObj{};
};

class ISCDownloader {
public:
    using Callback = std::function<void(const SCDownloadResult&)>;

    virtual ~ISCDownloader() = default;

    /// Reports how far it is, about ten times a second, and once how it ended.
    virtual void StartDownloadItem(const SCDownloadItem& item, Callback cb) = 0;
    /// A download can't be stopped: it answers that it waits.
    virtual void StopDownloadItem(const SCDownloadItem& items, Callback cb) = 0;
    virtual bool ClearCache(const SCDownloadItem& item) = 0;
};

/// Over the engine's catalogs.
class SCAddressablesImpl final : public ISCDownloader {
public:
    void StartDownloadItem(const SCDownloadItem& item, Callback cb) override;
    void StopDownloadItem(const SCDownloadItem&, Callback cb) override { cb({DownloadStatus::WAIT, 0}); }
    bool ClearCache(const SCDownloadItem& item) override;

    /// Downloads first. The asset is let go after the last callback: who needs it longer keeps its handle.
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
    template <typename T>
    static void LoadObj(const SCDownloadItem& item, std::function<void(const SCLoaderResult<T>&)> cb) {
        const auto loaded = [cb](engine::LoadingOf<engine::Asset<T>>& load) {
            if (load.Result()) return cb({LoadStatus::SUCCESS, 1, load.Result()});
            LogFailure("LoadObj] LoadAssetAsync", load.Error());
            cb({LoadStatus::FAIL, 0});
        };
        engine::Catalog::Shared().LoadAsset<T>(item.Key, item.Path)->Then(loaded);
    }
    static engine::Task<> Download(SCDownloadItem item, Callback cb);
    static void LogFailure(const char* step, const std::string& reason);
};

/// Brings what components are made of onto the device and into memory. Every request ends with one result
/// that is final; what isn't in a catalog fails.
class SCAssetsLoader : public VR::Singleton<SCAssetsLoader> {
public:
    template <typename T>
    void LoadAsset(SCAssetsType type, const std::string& path, const std::string& key,
                   std::function<void(const SCLoaderResult<T>&)> cb) {
        if (type == SCAssetsType::Addressable && !key.empty()) {
            addressableImpl.LoadAsset<T>({type, path, key}, std::move(cb));
            return;
        }
        engine::LogError("[SC][SCAssetsLoader][LoadAsset] null key: or a type without a loader");
        cb({LoadStatus::FAIL, 0});
    }
    /// Only what catalogs brought can be cleared by its key.
    bool ClearCache(SCAssetsType type, const std::string& key) {
        return type == SCAssetsType::Addressable && addressableImpl.ClearCache({type, "", key});
    }
    bool ClearAllCache() { return engine::Catalog::ClearDownloads(); }

private:
    SCAddressablesImpl addressableImpl;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
