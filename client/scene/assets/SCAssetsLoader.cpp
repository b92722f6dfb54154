#include "client/scene/assets/SCAssetsLoader.h"

#include "client/backend/HttpStatus.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

using engine::Catalog;

void SCAddressablesImpl::LogFailure(const char* step, const std::string& reason) {
    engine::LogError("[SC][SCAddressablesImpl][{0} FAIL  OperationException{1}", step, reason);
}

void SCAddressablesImpl::StartDownloadItem(const SCDownloadItem& item, Callback cb) {
    APPFramework::Utility::App::Instance()->StartTask(Download(item, std::move(cb)));
}

engine::Task<> SCAddressablesImpl::Download(SCDownloadItem item, Callback cb) {
    constexpr double Pause = 0.1, Rest = 2;
    const auto catalog = Catalog::OfSpace().LoadCatalog(item.Path);
    co_await catalog;
    if (catalog->Status() != engine::LoadStatus::Succeeded) {
        LogFailure("LoadCatalog] LoadStatus", catalog->Error());
        cb({DownloadStatus::FAIL, 0});
        co_return;
    }
    for (int left = 3; true; --left) {
        const auto download = Catalog::OfSpace().Download(item.Key, item.Path);
        while (!download->Done()) {
            cb({DownloadStatus::DOWNLOAD, download->Progress()});
            co_await engine::Seconds(Pause);
        }
        if (download->Status() == engine::LoadStatus::Succeeded) co_return cb({DownloadStatus::SUCCESS, 1});
        LogFailure("StartDownloadItem] DownloadDependenciesAsync", download->Error());
        const std::optional<int64_t> status = download->NetworkStatus();
        if (!status || RestApi::Protocol::IsPermanentError(*status) || left == 0)
            co_return cb({DownloadStatus::FAIL, 0});
        // Try again, since the connection may come back. Files that have arrived are kept.
        co_await engine::Seconds(Rest);
    }
}

bool SCAddressablesImpl::ClearCache(const SCDownloadItem& item) {
    Catalog::OfSpace().ClearCached(item.Key, item.Path);
    return true;
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
