#pragma once

#include <functional>
#include <string>

#include "client/framework/PathUtils.h"
#include "client/framework/Singleton.h"
#include "engine/net/Http.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// From the names of shipped assets to their catalog keys, and small files from any address.
class AssetsCenter : public VR::Singleton2<AssetsCenter> {
public:
    static std::string GetAssetsPath(const std::string& name) {
        return APPFramework::Utility::PathUtils::GetAssetsPath(name);
    }

    /// Calls back in any case: after a failure with whatever came, possibly nothing.
    void LoadAssetsAsync(engine::HttpHeaders headers, std::string url,
                         std::function<void(const engine::HttpAnswer&)> callback);

    BOOST_DESCRIBE_CLASS(AssetsCenter, (VR::Singleton2<AssetsCenter>), (), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
