#include "client/framework/update/Assets.h"

#include "client/framework/PathUtils.h"
#include "client/framework/ServiceManager.h"

namespace Telvo::APPFramework {

namespace Core {

bool StaysInFolder(std::string_view path) {
    if (path.find_first_of(std::string_view("\\\0", 2)) != path.npos) return false;
    while (true) {
        const size_t end = path.find('/');
        const std::string_view name = path.substr(0, end);
        if (name.empty() || name == "." || name == "..") return false;
        if (end == path.npos) return true;
        path.remove_prefix(end + 1);
    }
}

GetTelvoVumBucket::GetTelvoVumBucket(const std::string& urlPrefix) {
    m_VumBucket.vumPathPrefix = urlPrefix;
    m_isDone = true;
}

}  // namespace Core

namespace Impl {

Assets::Assets(std::string url, std::string dir, bool localConfig, engine::AddressCheck check)
    : IAssets(std::move(url), std::move(dir), localConfig),
      local(Utility::PathUtils::GetPersistentDataPath(resourceDir)),
      m_check(std::move(check)) {
    const size_t slash = resourceDir.find('/');
    if (slash == std::string::npos) return;
    root = resourceDir.substr(0, slash);
    name = resourceDir.substr(slash + 1);
}

namespace {

engine::Task<> RequestBucketAccess(std::string urlPrefix) {
    co_await std::make_shared<Core::GetTelvoVumBucket>(urlPrefix);
}

}  // namespace

engine::Task<> VumAssets::GetUrlAuthentication() const { return RequestBucketAccess(urlPath); }

std::shared_ptr<Protocol::IAssets> AssetsCreator::CreateAssets(const std::string& path, bool) {
    return std::make_shared<Assets>("", path, false);
}

}  // namespace Impl

std::shared_ptr<Protocol::IAssets> AssetsFactory::CreateAssets(const std::string& path, bool isInternal) {
    return ServiceManager::Get<Protocol::IAssetsCreator>()->CreateAssets(path, isInternal);
}

std::shared_ptr<Protocol::IAssetsDownloader> AssetsFactory::CreateAssetsDownloader(
    std::shared_ptr<Protocol::IAssets> assets) {
    return ServiceManager::Get<Protocol::IAssetsDownloaderCreator>()->CreateAssetsDownloader(
        std::move(assets));
}

}  // namespace Telvo::APPFramework
