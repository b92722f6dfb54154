#pragma once

#include <cstdlib>
#include <filesystem>

#include "client/framework/Assembly.h"
#include "client/framework/ServiceManager.h"
#include "client/framework/modules/AssetsManager.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/scene/Application.h"

/// Makes the theatre's package available, as if the client had downloaded it. Uses the package that the build
/// has published.
class TheatrePackage {
public:
    TheatrePackage() {
        using namespace Telvo::APPFramework;
        char pattern[] = "/tmp/ostrel-theatre-XXXXXX";
        m_folder = mkdtemp(pattern);
        engine::Settings::Get().data = m_folder;
        std::filesystem::create_directory_symlink(BUILD_FOLDER "/packages/theatre/Android",
                                                  engine::folders::Persistent() + "/theatre");
        ServiceManager::ClearService();
        ServiceManager::RegisterServiceByAssembly(FrameworkServices());
        m_manager = ServiceManager::Get<Telvo::APPFramework::Protocol::IAssetsManager>();
        m_manager->Init("Hotfix.dll", "Hotfix.pdb", false);
        m_manager->SetAssets(std::make_shared<Impl::Assets>("", "theatre", false));
        m_manager->LoadScript();
    }
    ~TheatrePackage() {
        Telvo::APPFramework::ServiceManager::ClearService();
        engine::Settings::Get().data.clear();
        engine::files::Remove(m_folder);
    }

    void Open(engine::Application& app) const {
        const auto load = m_manager->LoadSceneAsync("Theatre", engine::SceneMode::Single);
        load->Wait();
        app.RunUntil([&] { return load->Done(); });
    }

private:
    std::string m_folder;
    std::shared_ptr<Telvo::APPFramework::Protocol::IAssetsManager> m_manager;
};
