#include "client/avatar/service/Assembly.h"

#include "client/avatar/service/AvatarService.h"
#include "client/avatar/service/CustomizeAvatarService.h"
#include "client/framework/ServiceFetcher.h"

namespace Telvo::Zuzi::QEL {

using APPFramework::Core::ServiceFetcher;

namespace CustomizeAvatar {

class CustomizeAvatarServiceFetcher
    : public ServiceFetcher<Protocol::ICustomizeAvatarService, CustomizeAvatarService> {};

}  // namespace CustomizeAvatar

namespace Avatar {

class AvatarServiceFetcher : public ServiceFetcher<Protocol::IAvatarService, AvatarService> {};

APPFramework::Assembly AvatarServices() {
    return APPFramework::Assembly::Of<AvatarServiceFetcher, CustomizeAvatar::CustomizeAvatarServiceFetcher>(
        "Telvo.Zuzi.QEL.Avatar");
}

}  // namespace Avatar

}  // namespace Telvo::Zuzi::QEL
