#pragma once

#include "client/framework/update/Assets.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Knows where content packages come from. The client's own isn't loaded here: the update before the first
/// world sees to it.
class TelvoAssetsCreator : public APPFramework::Protocol::IAssetsCreator {
public:
    std::shared_ptr<APPFramework::Protocol::IAssets> CreateAssets(const std::string& path,
                                                                  bool isInternal) override;

    /// Allows the package servers that the client was shipped with. Code comes from there, and configurations
    /// come in plain text: whoever is on their way could name any place, also one where users keep files.
    static engine::AddressCheck KnownServers();
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
