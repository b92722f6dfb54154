#include "client/avatar/Assembly.h"

#include "client/avatar/face/DeveloperTools.h"
#include "client/avatar/kit/BlendShapeModel.h"
#include "client/avatar/service/AvatarService.h"
#include "client/avatar/service/CustomizeAvatarService.h"
#include "client/framework/ServiceFetcher.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL::Avatar {

using APPFramework::Core::ServiceFetcher;
using CustomizeAvatar::CustomizeAvatarService;
using CustomizeAvatar::Protocol::ICustomizeAvatarService;

class AvatarServiceFetcher : public ServiceFetcher<Protocol::IAvatarService, AvatarService> {};
class CustomizeAvatarServiceFetcher : public ServiceFetcher<ICustomizeAvatarService, CustomizeAvatarService> {
};

void RegisterAvatarTypes() {
    using engine::ComponentType;
    ComponentType::Register<::GetNodeInfoPath>();
    ComponentType::Register<::OnClickChangeColorComponent>();
    ComponentType::Register<::SkyBoxController>();
    ComponentType::Register<LOM::Ivra::BlendShapeModel>();
    ComponentType::Register<LOM::Ivra::Follow>();
}

APPFramework::Assembly AvatarServices() {
    return APPFramework::Assembly::Of<AvatarServiceFetcher, CustomizeAvatarServiceFetcher>(
        "Telvo.Zuzi.QEL.Avatar");
}

}  // namespace Telvo::Zuzi::QEL::Avatar
