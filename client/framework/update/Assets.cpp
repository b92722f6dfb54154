#include "client/framework/update/Assets.h"

#include "client/framework/PathUtils.h"
#include "client/framework/ServiceManager.h"

namespace Telvo::APPFramework {

namespace Core {

bool StaysInFolder(std::string_view path) {
    constexpr std::string_view BackslashAndNull("\\\0", 2);
    const bool hasForbiddenCharacter = path.find_first_of(BackslashAndNull) != path.npos;
    if (hasForbiddenCharacter) return false;

    // Check the names between the slashes, one after the other.
    while (true) {
        const size_t slash = path.find('/');
        const std::string_view name = path.substr(0, slash);
        if (name.empty() || name == "." || name == "..") return false;

        const bool isLastName = slash == path.npos;
        if (isLastName) return true;
        path.remove_prefix(slash + 1);
    }
}

GetTelvoVumBucket::GetTelvoVumBucket(const std::string& urlPrefix) {
    m_VumBucket.vumPathPrefix = urlPrefix;
    m_isDone = true;
}

}  // namespace Core

namespace Impl {

Assets::Assets(std::string url, std::string folder, bool hasShippedVersion, engine::AddressCheck check)
    : IAssets(std::move(url), std::move(folder), hasShippedVersion),
      local(Utility::PathUtils::GetPersistentDataPath(resourceDir)),
      m_urlCheck(std::move(check)) {
    // `root` is the first folder in the path, `name` is the rest.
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

std::shared_ptr<Protocol::IAssets> AssetsCreator::CreateAssets(const std::string& path, bool /*isInternal*/) {
    // Without an address, the package is never updated.
    return std::make_shared<Assets>(/*url=*/"", path, /*hasShippedVersion=*/false);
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
