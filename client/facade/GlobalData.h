#pragma once

#include <memory>
#include <string>
#include <vector>

#include "client/facade/NetworkPlayer.h"
#include "client/framework/Singleton.h"

namespace Telvo::VR::Vask {

/// Data about the client and the user, for scene scripts.
class GlobalData : public Singleton<GlobalData> {
public:
    /// Always MobilePhone once the client has started, so it doesn't tell which device the user has.
    EnumPlatformType Platform = EnumPlatformType::VR;
    // The next two fields are only for scripts: the client doesn't set them.
    std::shared_ptr<UserInfo> CurrentUser;
    bool AllowSkiffApp = false;
    /// Web hosts from which video screens in the world may play films. If the list is empty, all hosts are
    /// allowed.
    std::vector<std::string> PlayerWhiteDomains;
    /// The local player; null until the user has entered a space.
    std::shared_ptr<NetworkPlayer> Me;
    std::string Pipeline = "lumo";
};

}  // namespace Telvo::VR::Vask
