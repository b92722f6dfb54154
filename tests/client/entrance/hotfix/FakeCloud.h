#pragma once

#include <algorithm>
#include <map>

#include "client/backend/EnvironmentManager.h"
#include "client/backend/ICloudControllerManager.h"
#include "client/framework/ServiceManager.h"

namespace engine::test {

using namespace Telvo::APPFramework;
using Telvo::Zuzi::QEL::CloudController::Protocol::GRPCChannelStatusMsg;
using Telvo::Zuzi::QEL::CloudController::Protocol::ICloudControllerManager;
using Telvo::Zuzi::QEL::CloudController::Protocol::IPEndPoint;

/// Fake cloud control (the client's remote configuration) that serves only `texts`. A request for any other
/// text gets no response or, if `broken` is true, the status Disconnected.
class FakeCloud : public ICloudControllerManager {
public:
    void Init(const IPEndPoint&, const std::string&, const std::string&, const std::string&,
              const std::string&, const std::string&, const std::string&, const std::string&,
              const std::string&, const std::string&) override {}
    void Dispose() override {}
    void Subscribe(const std::string&, Callback) override {}
    void UnSubscribe(const std::string&, const Callback&) override {}
    void GetCloudControl(const std::string& name, Callback callBack) override {
        const auto found = texts.find(name);
        if (attemptsUntilConnected > 0) return;
        if (found != texts.end())
            callBack(found->second, GRPCChannelStatusMsg::Connected);
        else if (broken)
            callBack("", GRPCChannelStatusMsg::Disconnected);
    }
    bool CheckHasConfig(const std::string& name) override {
        return attemptsUntilConnected == 0 && texts.contains(name);
    }
    bool CheckHasTaskURL(const std::string&) override { return false; }
    void SwitchEnviroment(const IPEndPoint&) override {}
    void Disconnect() override {}
    void Reconnect() override { attemptsUntilConnected = std::max(attemptsUntilConnected - 1, 0); }
    bool IsStarted() override { return attemptsUntilConnected == 0; }

    std::map<std::string, std::string> texts;
    bool broken = false;
    /// Number of Reconnect() calls until cloud control is connected.
    int attemptsUntilConnected = 0;
};

/// Makes the test's object `service` available as the service for `Interface`.
template <typename Interface>
class Provide : public Core::CachedServiceFetcher<Interface> {
public:
    static inline std::shared_ptr<Interface> service;
    static Core::ServiceProviderAttribute Provider() {
        return {Interface::Reference().Module(), Interface::Reference().Name()};
    }

protected:
    std::shared_ptr<Interface> CreateService() override { return service; }
};
template <typename Interface, typename Service>
void Register(const std::shared_ptr<Service>& service) {
    Provide<Interface>::service = service;
    ServiceManager::RegisterService(std::make_shared<Provide<Interface>>());
}

/// Registers an environment, a set of servers. `packages` and `worlds` are the URLs from which packages may
/// be downloaded, and `files` is the URL of the users' files.
inline void RegisterEnvironment(const std::string& packages, const std::string& worlds = "",
                                const std::string& files = "") {
    namespace Environment = Telvo::Zuzi::QEL::Environment;
    const auto environment = std::make_shared<Environment::EnvironmentManager>();
    environment->ParseConfig(
        Format(R"({"envs":[{"id":7,"internal_cdn_domain":"{0}","develop_cdn_domain_normal":"{1}",
                            "s3_endpoint":"{2}"}]})",
               packages, worlds, files));
    Register<Environment::Protocol::IEnvironmentManager>(environment);
}

}  // namespace engine::test
