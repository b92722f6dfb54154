#pragma once

#include "client/framework/update/Assets.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Creates the objects that describe content packages, with the address from which each is downloaded. The
/// client's own package gets no address here: HotFixManager has already updated it before the first space
/// opens.
class TelvoAssetsCreator : public APPFramework::Protocol::IAssetsCreator {
public:
    std::shared_ptr<APPFramework::Protocol::IAssets> CreateAssets(const std::string& path,
                                                                  bool isInternal) override;

    /// Returns a function that accepts only addresses on our package servers, as listed in a file that is
    /// shipped with the client. Packages contain code, but their addresses come unencrypted from cloud
    /// control, the remote configuration, so an attacker could replace them. Our own servers for users' files
    /// are refused as well, because anybody can upload a package there.
    static engine::AddressCheck PackageServerCheck();
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
