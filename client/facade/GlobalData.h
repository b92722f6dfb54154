#pragma once

#include <memory>
#include <string>
#include <vector>

#include "client/facade/NetworkPlayer.h"
#include "client/framework/Singleton.h"

namespace Telvo::VR::Vask {

/// What scene scripts find out about the client and its user.
class GlobalData : public Singleton<GlobalData> {
public:
    /// MobilePhone on every device, once the client has begun.
    EnumPlatformType Platform = EnumPlatformType::VR;
    /// The session module's to fill in, like the next two.
    std::shared_ptr<UserInfo> CurrentUser;
    bool AllowSkiffApp = false;
    /// The hosts that video screens in the world play from.
    std::vector<std::string> PlayerWhiteDomains;
    /// The own player; none before it stands in a space.
    std::shared_ptr<NetworkPlayer> Me;
    std::string Pipeline = "lumo";
};

}  // namespace Telvo::VR::Vask
