#pragma once

#include <map>

#include "client/backend/ICloudControllerManager.h"
#include "client/framework/ServiceManager.h"

namespace engine::test {

using namespace Telvo::APPFramework;
using Telvo::Zuzi::QEL::CloudController::Protocol::GRPCChannelStatusMsg;
using Telvo::Zuzi::QEL::CloudController::Protocol::ICloudControllerManager;
using Telvo::Zuzi::QEL::CloudController::Protocol::IPEndPoint;

/// Holds texts; asked for another one, it answers nothing, or that the stream broke.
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
        if (found != texts.end())
            callBack(found->second, GRPCChannelStatusMsg::Connected);
        else if (broken)
            callBack("", GRPCChannelStatusMsg::Disconnected);
    }
    bool CheckHasConfig(const std::string& name) override { return texts.contains(name); }
    bool CheckHasTaskURL(const std::string&) override { return false; }
    void SwitchEnviroment(const IPEndPoint&) override {}
    void Disconnect() override {}
    void Reconnect() override {}
    bool IsStarted() override { return true; }

    std::map<std::string, std::string> texts;
    bool broken = false;
};

/// Makes a service of something that the test holds.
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

}  // namespace engine::test
