#include "client/entrance/TelvoAssetsCreator.h"

#include <algorithm>

#include "client/backend/HttpProtocol.h"
#include "client/backend/IEnvironmentManager.h"
#include "client/framework/App.h"
#include "client/framework/ServiceManager.h"
#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

namespace {

/// Returns whether `address` is the folder `home` or something in it. If `home` has no path, returns true for
/// everything on its server.
bool LiesBelow(const engine::Url& address, const engine::Url& home) {
    if (address.host != home.host || address.port != home.port) return false;
    const std::string path = home.path.ends_with('/') ? home.path : home.path + "/";
    return (address.path + "/").starts_with(path);
}

/// Returns whether the path contains "..", also in encoded form: servers decode a path before they resolve
/// it.
bool HasDotDot(std::string path) {
    path = engine::ToLower(path) + "/";
    for (const auto& [code, sign] : {std::pair("%2e", "."), {"%2f", "/"}, {"%5c", "/"}, {"\\", "/"}})
        path = engine::ReplaceAll(path, code, sign);
    return path.find("/../") != path.npos;
}

}  // namespace

std::shared_ptr<APPFramework::Protocol::IAssets> TelvoAssetsCreator::CreateAssets(const std::string& path,
                                                                                  bool isInternal) {
    if (isInternal) return std::make_shared<APPFramework::Impl::VumAssets>("", path, true);
    const std::string address = RestApi::Protocol::HttpProtocol::CUSTOM_DEVELOP_CDN_DOMAIN() + "/" + path +
                                "/" + APPFramework::Utility::App::Target();
    return std::make_shared<APPFramework::Impl::VumAssets>(address, path, false, PackageServerCheck());
}

engine::AddressCheck TelvoAssetsCreator::PackageServerCheck() {
    using Environment::Protocol::EnvironmentConfig;
    std::vector<engine::Url> homes;
    const auto environments = APPFramework::ServiceManager::Get<Environment::Protocol::IEnvironmentManager>();
    for (const auto& entry : environments->ShippedConfigList()) {
        for (const auto home :
             {&EnvironmentConfig::internal_cdn_domain, &EnvironmentConfig::develop_cdn_domain_normal,
              &EnvironmentConfig::develop_cdn_domain_develop, &EnvironmentConfig::develop_cdn_domain_audit}) {
            if (const auto address = engine::Url::Parse((*entry).*home)) homes.push_back(*address);
        }
    }
    return [homes](const std::string& text) {
        const auto address = engine::Url::Parse(text);
        if (!address || !address->IsSecure() || HasDotDot(address->path)) return false;
        return std::ranges::any_of(homes, [&](const auto& home) { return LiesBelow(*address, home); });
    };
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
