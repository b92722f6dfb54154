#pragma once

#include "client/avatar/Assembly.h"
#include "client/avatar/clothes/AvatarClothingPropsManager.h"
#include "client/avatar/service/IAvatarService.h"
#include "client/config/ConfigManager.h"
#include "client/config/LoadAllConfigOperation.h"
#include "client/config/items/ClothingProps.h"
#include "client/config/tasks/TaskConfig.h"
#include "client/core/GlobalData.h"
#include "client/framework/ServiceManager.h"
#include "engine/scene/Application.h"

/// Loads what figures need: the avatar service, the tables for clothes, and the list of items that a server
/// would send.
inline void LoadFigureTables(engine::Application& app) {
    namespace QEL = Telvo::Zuzi::QEL;
    using QEL::Config::Define::BackPack::ClothingPropsModelsZData;
    using Telvo::APPFramework::ServiceManager;
    std::shared_ptr<QEL::Avatar::Protocol::IAvatarService> service;
    if (!ServiceManager::TryGet(service))
        ServiceManager::RegisterServiceByAssembly(QEL::Avatar::AvatarServices());
    const auto tables = QEL::Config::Protocol::ConfigManagerFactory::Create();
    // Leave out these tables, since they'd send requests to a server.
    using namespace QEL::Config::Define::Task;
    const auto load = tables->LoadAllConfig(
        "cfg/index.json", {engine::TypeName<TaskConfig>(), engine::TypeName<TaskActivityConfig>()});
    app.RunUntil([&] { return !load->KeepWaiting(); });
    QEL::MetaCore::GlobalData::Instance().MainConfig = tables;

    auto& clothes = QEL::Avatar::Protocol::AvatarClothingPropsManager::Instance();
    for (const auto& [id, item] : tables->GetConfig<ClothingPropsModelsZData>()->modelsDict)
        clothes.staticIDInfoDict.Set(id, *item);
    clothes.LoadSaveInfos();
    app.RunUntil([&] { return !clothes.quickstaticIDInfoDict.Empty(); });
}

/// Removes everything that LoadFigureTables() has loaded. Call this at the end of a test, because that data
/// outlives the application.
inline void ForgetFigureTables() {
    namespace QEL = Telvo::Zuzi::QEL;
    Telvo::APPFramework::ServiceManager::ClearService();
    QEL::MetaCore::GlobalData::Instance().MainConfig = nullptr;
    auto& clothes = QEL::Avatar::Protocol::AvatarClothingPropsManager::Instance();
    clothes.staticIDInfoDict.Clear();
    clothes.quickstaticIDInfoDict.Clear();
    clothes.quicModelDict.Clear();
    clothes.saveModelDict.Clear();
}
