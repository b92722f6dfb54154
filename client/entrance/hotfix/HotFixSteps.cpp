#include "client/entrance/hotfix/HotFixSteps.h"

#include "client/backend/ICloudControllerManager.h"
#include "client/entrance/TelvoAssetsCreator.h"
#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/ServiceManager.h"
#include "engine/base/JsonData.h"
#include "engine/base/Text.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::HotFix {

using APPFramework::ServiceManager;
using APPFramework::Utility::LoggerUtils;
using CloudController::Protocol::GRPCChannelStatusMsg;
using CloudController::Protocol::ICloudControllerManager;

namespace {

/// Name of the configuration that lists the packages to preload.
constexpr const char* PreloadConfig = "PreloadingPersonalSpace";
/// Name of the configuration that contains the address of the client's own package.
constexpr const char* MainConfig = "hotfix";

std::shared_ptr<ICloudControllerManager> Cloud() { return ServiceManager::Get<ICloudControllerManager>(); }

/// Returns an error text if the connection was lost before the response arrived, otherwise an empty text.
std::string ConnectionErrorOf(GRPCChannelStatusMsg status) {
    return status == GRPCChannelStatusMsg::Disconnected ? engine::EnumName(status) : "";
}

}  // namespace

std::shared_ptr<CheckPreloadSpace> CheckPreloadSpace::Create() {
    const auto step = std::make_shared<CheckPreloadSpace>();
    // Use a weak pointer, since the step may have been destroyed when the response arrives.
    const auto onResponse = [weak = std::weak_ptr(step)](const std::string& text,
                                                         GRPCChannelStatusMsg status) {
        const auto step = weak.lock();
        if (!step) return;
        step->ReadPackageList(text);
        step->error = ConnectionErrorOf(status);
        step->m_isDone = true;
    };
    Cloud()->GetCloudControl(PreloadConfig, onResponse);
    return step;
}

/// Stores the packages that the response lists. Leaves `resourceDirs` null if there is no list.
void CheckPreloadSpace::ReadPackageList(const std::string& text) {
    try {
        const engine::JsonData data = engine::JsonData::Parse(text);
        const engine::JsonData* dirs = data.GetValue("resourceDirs");
        if (!dirs || !dirs->IsArray()) return;
        resourceDirs.emplace();
        for (const engine::JsonData& dir : dirs->Elements()) {
            LoggerUtils::Log("config name == PreloadingPersonalSpace value == " + dir.ToString());
            resourceDirs->push_back(dir.ToString());
        }
    } catch (const engine::JsonError&) {
        // This isn't an error: if the server has no such list, `text` is empty, and there is nothing to
        // preload.
    }
}

CheckInitDataReady::CheckInitDataReady() {
    m_poll = APPFramework::Utility::App::Instance()->StartTask(Poll());
}

engine::Task<> CheckInitDataReady::Poll() {
    constexpr double SecondsBetweenReconnects = 2;
    double nextReconnect = 0;
    while (true) {
        // The server sends this configuration together with its first data.
        const bool hasConfigurations = Cloud()->CheckHasConfig("cloud-control-count");
        // Wait for the address of the client's own package as well. CheckHasTaskURL() returns whether it's
        // still being downloaded.
        if (hasConfigurations && !Cloud()->CheckHasTaskURL(MainConfig)) break;

        // The ICloudControllerManager doesn't reconnect by itself.
        const double now = engine::Now();
        const bool isDisconnected = !hasConfigurations && !Cloud()->IsStarted();
        if (isDisconnected && now >= nextReconnect) {
            Cloud()->Reconnect();
            nextReconnect = now + SecondsBetweenReconnects;
        }
        co_await engine::Seconds(0.2);
    }
    m_isDone = true;
}

std::shared_ptr<CheckMainRes> CheckMainRes::Create() {
    const auto step = std::make_shared<CheckMainRes>();
    if (!Cloud()->CheckHasConfig(MainConfig)) {
        LoggerUtils::Log("没有云控配置 hotfix (有可能是不需要热更主版本数资)");
        step->m_isDone = true;
        return step;
    }

    // Use a weak pointer, since the step may have been destroyed when the response arrives.
    const auto onResponse = [weak = std::weak_ptr(step)](const std::string& text,
                                                         GRPCChannelStatusMsg status) {
        const auto step = weak.lock();
        if (!step) return;
        step->StoreAddress(text);
        // The server has this configuration, so an empty response is an error.
        step->error = text.empty() ? "hotfix message == null" : ConnectionErrorOf(status);
        step->m_isDone = true;
    };
    Cloud()->GetCloudControl(MainConfig, onResponse);
    return step;
}

/// Stores the address of the client's own package, if it's on one of our servers. Packages contain code, so
/// they mustn't come from anywhere else.
void CheckMainRes::StoreAddress(const std::string& url) {
    LoggerUtils::Log("config name == hotfix value == " + url);
    const engine::AddressCheck isOurServer = MetaEntrance::TelvoAssetsCreator::PackageServerCheck();
    if (isOurServer(url)) {
        hotFixUrl = url;
    } else if (!url.empty()) {
        // Only log this. It isn't an error of the step, so the start continues without the update.
        LoggerUtils::LogError(
            "The server for content updates isn't an allowed one, so the content isn't updated");
    }
}

void HotfixUpdateError::StopUpdate() { engine::Application::Get().Quit(); }

void UserChooseHotFixUpdate::CancelUpdate() { engine::Application::Get().Quit(); }

}  // namespace Telvo::Zuzi::QEL::HotFix
