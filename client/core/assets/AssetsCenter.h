#pragma once

#include <functional>
#include <string>

#include "client/framework/PathUtils.h"
#include "client/framework/Singleton.h"
#include "engine/net/Http.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Finds the catalog keys of shipped assets by name, and downloads small files.
class AssetsCenter : public VR::Singleton2<AssetsCenter> {
public:
    static std::string GetAssetsPath(const std::string& name) {
        return APPFramework::Utility::PathUtils::GetAssetsPath(name);
    }

    /// Downloads a file. Calls `callback` after a failure, too; the response may then be incomplete or empty.
    void LoadAssetsAsync(engine::HttpHeaders headers, std::string url,
                         std::function<void(const engine::HttpAnswer&)> callback);

    BOOST_DESCRIBE_CLASS(AssetsCenter, (VR::Singleton2<AssetsCenter>), (), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
