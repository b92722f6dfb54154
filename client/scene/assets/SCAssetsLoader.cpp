#include "client/scene/assets/SCAssetsLoader.h"

#include "client/backend/HttpStatus.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

using engine::Catalog;

namespace {

/// Returns whether another try may succeed, since the connection may come back.
bool HasTemporaryError(const engine::LoadRequest& download) {
    // There is no status if the error has nothing to do with the network.
    const std::optional<int64_t> status = download.NetworkStatus();
    return status && !RestApi::Protocol::IsPermanentError(*status);
}

}  // namespace

void SCAddressablesImpl::LogFailure(const char* function, const char* operation, const std::string& reason) {
    engine::LogError("[SC][SCAddressablesImpl][{0}] {1} FAIL  OperationException{2}", function, operation,
                     reason);
}

void SCAddressablesImpl::StartDownloadItem(const SCDownloadItem& item, Callback cb) {
    APPFramework::Utility::App::Instance()->StartTask(Download(item, std::move(cb)));
}

/// Tries once to download an asset from the catalog file `item.Path`. Calls `cb` only with the progress, and
/// returns the request when it's over.
engine::Task<std::shared_ptr<engine::LoadRequest>> SCAddressablesImpl::TryDownload(SCDownloadItem item,
                                                                                   Callback cb) {
    constexpr double SecondsBetweenReports = 0.1;
    const auto download = Catalog::OfSpace().Download(item.Key, item.Path);
    while (!download->Done()) {
        cb({DownloadStatus::DOWNLOAD, download->Progress()});
        co_await engine::Seconds(SecondsBetweenReports);
    }
    co_return download;
}

/// Downloads an asset from the catalog file `item.Path`. Calls `cb` with the progress, and at last once with
/// SUCCESS or FAIL.
engine::Task<> SCAddressablesImpl::Download(SCDownloadItem item, Callback cb) {
    const auto catalog = Catalog::OfSpace().LoadCatalog(item.Path);
    co_await catalog;
    if (catalog->Status() != engine::LoadStatus::Succeeded) {
        LogFailure("LoadCatalog", "LoadStatus", catalog->Error());
        cb({DownloadStatus::FAIL, 0});
        co_return;
    }

    constexpr double SecondsBetweenTries = 2;
    int retriesLeft = 3;
    while (true) {
        engine::Task<std::shared_ptr<engine::LoadRequest>> attempt = TryDownload(item, cb);
        const auto download = co_await std::move(attempt);
        if (download->Status() == engine::LoadStatus::Succeeded) {
            cb({DownloadStatus::SUCCESS, 1});
            co_return;
        }
        LogFailure("StartDownloadItem", "DownloadDependenciesAsync", download->Error());

        const bool canRetry = retriesLeft > 0 && HasTemporaryError(*download);
        if (!canRetry) {
            cb({DownloadStatus::FAIL, 0});
            co_return;
        }
        // Files that have arrived are kept for the next try.
        --retriesLeft;
        co_await engine::Seconds(SecondsBetweenTries);
    }
}

bool SCAddressablesImpl::ClearCache(const SCDownloadItem& item) {
    Catalog::OfSpace().ClearCached(item.Key, item.Path);
    return true;
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
