#include "client/backend/EnvironmentManager.h"

#include "client/backend/ICloudControllerManager.h"
#include "client/framework/PathUtils.h"
#include "client/framework/ServiceManager.h"
#include "engine/base/JsonMapping.h"
#include "engine/base/Log.h"
#include "engine/net/HttpRequest.h"

namespace Telvo::Zuzi::QEL::Environment {

using APPFramework::Utility::PathUtils;
using CloudController::Protocol::GRPCChannelStatusMsg;
using CloudController::Protocol::ICloudControllerManager;

std::vector<EnvironmentManager::Entry> EnvironmentManager::EnvironmentConfigList() const {
    std::vector<Entry> list;
    for (const auto& [id, entry] : m_table) list.push_back(entry);
    return list;
}

EnvironmentManager::Entry EnvironmentManager::CurEnvironmentConfig() const {
    const Entry* entry = m_table.Find(m_environment);
    return entry ? *entry : nullptr;
}

void EnvironmentManager::ParseConfig(const std::string& text) {
    // Callers pass an empty text if there is no table to read.
    if (text.empty()) return;
    engine::CatchAndLog("Environment table", [&] {
        const auto list = engine::FromJson<Protocol::EnvironmentConfigList>(engine::JsonData::Parse(text));
        for (const auto& entry : list.envs) {
            m_table.Set(entry.id, std::make_shared<Protocol::EnvironmentConfig>(entry));
        }
    });
}

engine::Task<> EnvironmentManager::InitLocalConfig() { return LoadLocalConfig(shared_from_this()); }

/// Replaces the table of environments with the shipped one.
engine::Task<> EnvironmentManager::LoadLocalConfig(std::shared_ptr<EnvironmentManager> self) {
    self->m_table.Clear();
    self->m_shippedCopy.reset();
    // HttpRequest also reads local files.
    const auto request =
        engine::HttpRequest::Send({.url = PathUtils::GetStreamingFilePath("envConfig.json")});
    co_await request;
    if (!request->Answer().Succeeded())
        engine::LogError("Can't read the shipped environment table, envConfig.json");
    // If the file couldn't be read, this text is empty, and the table stays empty.
    self->ParseConfig(request->Answer().body);
}

engine::Task<> EnvironmentManager::InitCloudConfig() { return RequestCloudConfig(shared_from_this()); }

/// Changes the table of environments as cloud control, the remote configuration, says in its text `config`.
/// Ends when cloud control has answered, or when the stream to it isn't open.
engine::Task<> EnvironmentManager::RequestCloudConfig(std::shared_ptr<EnvironmentManager> self) {
    const auto cloud = APPFramework::ServiceManager::Get<ICloudControllerManager>();
    const auto hasAnswer = std::make_shared<bool>(false);
    // Capture no references: this callback may run again after the task has ended, if the server sends the
    // table later.
    cloud->GetCloudControl(config, [self, hasAnswer](const std::string& text, GRPCChannelStatusMsg) {
        // Copy the shipped table before the text changes it for the first time.
        if (!self->m_shippedCopy) self->m_shippedCopy = self->EnvironmentConfigList();
        self->ParseConfig(text);
        *hasAnswer = true;
    });
    while (!*hasAnswer && cloud->IsStarted()) co_await engine::NextFrame();
}

}  // namespace Telvo::Zuzi::QEL::Environment
