#include "samples/GalleryIcons.h"

#include "client/backend/IEnvironmentManager.h"
#include "client/core/assets/AtlasManager.h"
#include "client/framework/ServiceManager.h"
#include "engine/base/Settings.h"
#include "engine/ui/widgets/Image.h"

using namespace Telvo::Zuzi::QEL;
using engine::ui::Image;
using Telvo::APPFramework::ServiceManager;

void GalleryIcons::OnStarted() {
    MetaCore::AtlasManager::Instance()->Init();
    StartTask(ShowIcons());
    if (!engine::Settings::Get().deployment.empty()) StartTask(ShowDownload());
}

/// Shows in each image below this object the icon that it's named after.
engine::Task<> GalleryIcons::ShowIcons() {
    const auto atlases = engine::Ref(MetaCore::AtlasManager::Instance());
    // Wait until the pictures that contain all icons have loaded.
    co_await engine::Until([atlases] { return atlases->IconAtlas && atlases->HeadIconAtlas; });
    for (Image* image : Owner().GetComponentsBelow<Image>()) {
        const std::string& name = image->Owner().Name();
        const bool isHeadIcon = atlases->HeadIconNameSet.contains(name);
        image->SetSprite(isHeadIcon ? atlases->GetHeadIconSprite(name) : atlases->GetIconSprite(name));
    }
}

/// Shows a picture from the local server.
engine::Task<> GalleryIcons::ShowDownload() {
    // Read the server's address.
    ServiceManager::RegisterServiceStatic();
    const auto environments = ServiceManager::Get<Environment::Protocol::IEnvironmentManager>();
    environments->SetEnvironment(Environment::Protocol::ONLINE_ENVIRONMENT);
    co_await environments->InitLocalConfig();
    if (const auto servers = environments->CurEnvironmentConfig()) {
        MetaCore::AtlasManager::Instance()->SetWWWImage(
            download->GetComponent<Image>(), servers->internal_cdn_domain + "/content/assets/HeadIcons.png");
    }
}
