#pragma once

#include "client/avatar/clients/NetworkManager_SCI.h"
#include "client/backend/HttpProtocol.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Client of the service that creates an avatar from the user's description in one sentence.
class NetworkManager_SCI : public LOM::Moxel::NetworkManager_SCI<NetworkManager_SCI> {
    friend InnerClassSingleton;
    NetworkManager_SCI()
        : LOM::Moxel::NetworkManager_SCI<NetworkManager_SCI>(
              RestApi::Protocol::HttpProtocol::ONE_WORD_2_AVATAR()) {}
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
