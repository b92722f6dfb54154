#include "client/scene/assets/SCAssetsLoader.h"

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
    constexpr double Pause = 0.1;
    const auto catalog = Catalog::Shared().LoadCatalog(item.Path);
    co_await catalog;
    if (catalog->Status() != engine::LoadStatus::Succeeded) {
        LogFailure("LoadCatalog] LoadStatus", catalog->Error());
        cb({DownloadStatus::FAIL, 0});
        co_return;
    }
    const auto download = Catalog::Shared().Download(item.Key, item.Path);
    while (!download->Done()) {
        cb({DownloadStatus::DOWNLOAD, download->Progress()});
        co_await engine::Seconds(Pause);
    }
    const bool succeeded = download->Status() == engine::LoadStatus::Succeeded;
    if (!succeeded) LogFailure("StartDownloadItem] DownloadDependenciesAsync", download->Error());
    cb({succeeded ? DownloadStatus::SUCCESS : DownloadStatus::FAIL, succeeded ? 1.0f : 0.0f});
}

bool SCAddressablesImpl::ClearCache(const SCDownloadItem& item) {
    Catalog::Shared().ClearCached(item.Key, item.Path);
    return true;
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
