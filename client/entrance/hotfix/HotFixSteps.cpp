#include "client/entrance/hotfix/HotFixSteps.h"

#include <algorithm>

#include "client/backend/ICloudControllerManager.h"
#include "client/backend/IEnvironmentManager.h"
#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/ServiceManager.h"
#include "engine/base/JsonData.h"
#include "engine/base/Text.h"
#include "engine/net/Url.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::HotFix {

using APPFramework::ServiceManager;
using APPFramework::Utility::LoggerUtils;
using CloudController::Protocol::GRPCChannelStatusMsg;
using CloudController::Protocol::ICloudControllerManager;

namespace {

constexpr const char* MainConfig = "hotfix";

std::shared_ptr<ICloudControllerManager> Cloud() { return ServiceManager::Get<ICloudControllerManager>(); }

std::string ErrorOf(GRPCChannelStatusMsg status) {
    return status == GRPCChannelStatusMsg::Disconnected ? engine::EnumName(status) : "";
}

/// Whether an address is that of a folder or lies below it. One without a path holds its whole server.
bool LiesBelow(const engine::Url& address, const std::string& folder) {
    const auto home = engine::Url::Parse(folder);
    if (!home || address.host != home->host || address.port != home->port) return false;
    const std::string path = home->path.ends_with('/') ? home->path : home->path + "/";
    return (address.path + "/").starts_with(path);
}

/// Code comes from there, and configurations come in plain text: whoever is on their way could name any
/// place, also one where users keep files. So only the package servers that the client was shipped with
/// count.
bool IsKnown(const std::string& text) {
    using Environment::Protocol::EnvironmentConfig;
    const auto address = engine::Url::Parse(text);
    if (!address || !address->IsSecure()) return false;
    // Servers decode dots before they look where a path leads.
    const std::string path = engine::ReplaceAll(engine::ToLower(address->path), "%2e", ".");
    if (path.find("..") != path.npos) return false;
    const auto environments = ServiceManager::Get<Environment::Protocol::IEnvironmentManager>();
    return std::ranges::any_of(environments->ShippedConfigList(), [&](const auto& entry) {
        constexpr std::string EnvironmentConfig::*Homes[] = {
            &EnvironmentConfig::internal_cdn_domain, &EnvironmentConfig::develop_cdn_domain_normal,
            &EnvironmentConfig::develop_cdn_domain_develop, &EnvironmentConfig::develop_cdn_domain_audit};
        return std::ranges::any_of(Homes, [&](auto home) { return LiesBelow(*address, (*entry).*home); });
    });
}

}  // namespace

std::shared_ptr<CheckPreloadSpace> CheckPreloadSpace::Create() {
    const auto step = std::make_shared<CheckPreloadSpace>();
    // The answer may come after the step was given up.
    Cloud()->GetCloudControl(
        "PreloadingPersonalSpace",
        [weak = std::weak_ptr(step)](const std::string& text, GRPCChannelStatusMsg status) {
            const auto step = weak.lock();
            if (!step) return;
            step->Read(text);
            step->error = ErrorOf(status);
            step->m_isDone = true;
        });
    return step;
}

void CheckPreloadSpace::Read(const std::string& text) {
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
        // No configuration is an empty text, and quite usual.
    }
}

CheckInitDataReady::CheckInitDataReady() {
    m_poll = APPFramework::Utility::App::Instance()->StartTask(Poll());
}

engine::Task<> CheckInitDataReady::Poll() {
    constexpr double Pause = 2;
    for (double next = 0;; co_await engine::Seconds(0.2)) {
        const bool begun = Cloud()->CheckHasConfig("cloud-control-count");
        if (begun && !Cloud()->CheckHasTaskURL(MainConfig)) break;
        // Nobody else opens a line anew that broke.
        const double now = engine::Application::Get().clock.Time();
        if (begun || Cloud()->IsStarted() || now < next) continue;
        Cloud()->Reconnect();
        next = now + Pause;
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
    Cloud()->GetCloudControl(
        MainConfig, [weak = std::weak_ptr(step)](const std::string& text, GRPCChannelStatusMsg status) {
            const auto step = weak.lock();
            if (!step) return;
            LoggerUtils::Log("config name == hotfix value == " + text);
            if (IsKnown(text))
                step->hotFixUrl = text;
            else if (!text.empty())
                LoggerUtils::LogError("No server that this client knows; its content isn't updated");
            step->error = text.empty() ? "hotfix message == null" : ErrorOf(status);
            step->m_isDone = true;
        });
    return step;
}

void HotfixUpdateError::StopUpdate() { engine::Application::Get().Quit(); }

void UserChooseHotFixUpdate::CancelUpdate() { engine::Application::Get().Quit(); }

}  // namespace Telvo::Zuzi::QEL::HotFix
