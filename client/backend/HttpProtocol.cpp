#include "client/backend/HttpProtocol.h"

#include "client/backend/Deployment.h"
#include "client/framework/ServiceManager.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::RestApi::Protocol {

using namespace Environment::Protocol;

namespace {

auto Environments() { return APPFramework::ServiceManager::Get<IEnvironmentManager>(); }

/// Returns whether this is the client for developers.
bool IsDeveloperClient() { return Environments()->Version() == RunVersion::DEVELOP; }

}  // namespace

/// Returns an address of the chosen environment. `key` is the member of EnvironmentConfig that contains it.
std::string HttpProtocol::Base(std::string Config::*key) {
    if (const auto entry = Environments()->CurEnvironmentConfig()) return (*entry).*key;

    // Log this only once, since every request asks for an address.
    static bool isLogged = false;
    if (!isLogged) {
        isLogged = true;
        engine::LogError("The environment table has no servers for the chosen environment");
    }
    return {};
}

/// Returns an empty text if `base` is empty, so that no request goes to an address without a server.
std::string HttpProtocol::Join(const std::string& base, const std::string& path) {
    return base.empty() ? base : base + path;
}

std::string HttpProtocol::CUSTOM_DEVELOP_CDN_DOMAIN() {
    return Base(IsDeveloperClient() ? &Config::develop_cdn_domain_develop
                                    : &Config::develop_cdn_domain_normal);
}

std::string HttpProtocol::PROXY_DEVELOPER_PROJECTS_URL(const std::string& develop_id) {
    return Join(CUSTOM_BUSINESS_DOMAIN(),
                "/ostrel/api/v2/vr/sandbox/client/projects?develop_id=" + develop_id);
}

std::string HttpProtocol::AVATAR_QUERY(uint64_t user_id) {
    return Join(GET_AVATAR_HEADS(), "?user_id=" + std::to_string(user_id));
}

std::string HttpProtocol::CUSTOM_DEVELOP_ASSETS_AK_SK_URL() {
    const std::string version = IsDeveloperClient() ? "develop" : "online";
    return Join(CUSTOM_BUSINESS_DOMAIN(), "/ostrel/api/v2/sandbox/client/resource/vum/acquire/" + version);
}

std::string HttpProtocol::SpaceMapConfigUrl() {
    const int32_t environment = Environments()->Environment();
    const bool isAudit = environment == TEST_ENVIRONMENT_AUDIT || environment == ONLINE_ENVIRONMENT_AUDIT;
    const std::string stage = isAudit ? "audit" : "online";
    return Join(CUSTOM_BUSINESS_DOMAIN(), "/ostrel/api/v2/vr/client/space_map/list?stage=" + stage);
}

std::string HttpProtocol::SpaceShareLink() {
    const int32_t environment = Environments()->Environment();
    const bool isTest = environment == DEVELOP_ENVIRONMENT || environment == TEST_ENVIRONMENT;
    const Deployment deployment = Deployment::Read();
    return Join(isTest ? deployment.testShareDomain : deployment.shareDomain, "/ostrel/app/share/vr");
}

}  // namespace Telvo::Zuzi::QEL::RestApi::Protocol
