#include "client/entrance/TelvoAssetsCreator.h"

#include <algorithm>

#include "client/backend/HttpProtocol.h"
#include "client/backend/IEnvironmentManager.h"
#include "client/framework/App.h"
#include "client/framework/ServiceManager.h"
#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

namespace {

/// Returns whether `address` is the folder `folder` or something in it. If `folder` has no path, returns true
/// for everything on its server.
bool LiesBelow(const engine::Url& address, const engine::Url& folder) {
    const bool isSameServer = address.host == folder.host && address.port == folder.port;
    if (!isSameServer) return false;

    // Compare the paths with a slash at their ends. Otherwise "/cdn2" would lie below "/cdn".
    const std::string folderPath = folder.path.ends_with('/') ? folder.path : folder.path + "/";
    return (address.path + "/").starts_with(folderPath);
}

/// Returns whether the path contains ".." as the name of a folder, also in encoded form: servers decode a
/// path before they resolve it.
bool HasDotDot(std::string path) {
    // With a slash at the end, a ".." in the last place is found like any other.
    path = engine::ToLower(path) + "/";

    // Decode dots and slashes. Backslashes count as slashes.
    for (const auto& [code, sign] : {std::pair("%2e", "."), {"%2f", "/"}, {"%5c", "/"}, {"\\", "/"}})
        path = engine::ReplaceAll(path, code, sign);

    return path.find("/../") != path.npos;
}

/// Returns the servers from which the client may download content packages, for all environments.
std::vector<engine::Url> PackageServers() {
    std::vector<engine::Url> servers;
    const auto environments = APPFramework::ServiceManager::Get<Environment::Protocol::IEnvironmentManager>();
    for (const auto& environment : environments->ShippedConfigList()) {
        for (const std::string* domain :
             {&environment->internal_cdn_domain, &environment->develop_cdn_domain_normal,
              &environment->develop_cdn_domain_develop, &environment->develop_cdn_domain_audit}) {
            if (const auto server = engine::Url::Parse(*domain)) servers.push_back(*server);
        }
    }
    return servers;
}

}  // namespace

/// Returns an object that describes the content package in the folder `path`. `isInternal`: whether that is
/// the client's own package, not one for a space.
std::shared_ptr<APPFramework::Protocol::IAssets> TelvoAssetsCreator::CreateAssets(const std::string& path,
                                                                                  bool isInternal) {
    using APPFramework::Impl::VumAssets;
    // HotFixManager has already updated the client's own package, so it gets no download address here.
    if (isInternal) return std::make_shared<VumAssets>(/*url=*/"", path, /*hasShippedVersion=*/true);

    const std::string address = RestApi::Protocol::HttpProtocol::CUSTOM_DEVELOP_CDN_DOMAIN() + "/" + path +
                                "/" + APPFramework::Utility::App::Target();
    return std::make_shared<VumAssets>(address, path, /*hasShippedVersion=*/false, PackageServerCheck());
}

engine::AddressCheck TelvoAssetsCreator::PackageServerCheck() {
    return [packageServers = PackageServers()](const std::string& packageAddress) {
        const auto address = engine::Url::Parse(packageAddress);
        if (!address || !address->IsSecure() || HasDotDot(address->path)) return false;
        return std::ranges::any_of(packageServers,
                                   [&](const auto& server) { return LiesBelow(*address, server); });
    };
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
