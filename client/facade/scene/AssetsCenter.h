#pragma once

#include <functional>
#include <string>

#include "client/core/assets/AssetsCenter.h"

inline namespace OwnSymbols {

/// From the names of shipped templates to their catalog keys, and small files from any address, for scene
/// scripts.
///
///     const auto show = [](const engine::HttpAnswer& answer) { Show(answer.body); };
///     AssetsCenter::Instance()->LoadAssetsAsync({}, url, show);
class AssetsCenter : public Telvo::VR::Singleton2<AssetsCenter> {
public:
    static std::string GetAssetsPath(const std::string& name) {
        return Telvo::Zuzi::QEL::MetaCore::AssetsCenter::GetAssetsPath(name);
    }

    /// Calls back in any case, after a failure with no text: an error page is no answer.
    void LoadAssetsAsync(engine::HttpHeaders headers, std::string url,
                         std::function<void(const engine::HttpAnswer&)> callback);

    BOOST_DESCRIBE_CLASS(AssetsCenter, (Telvo::VR::Singleton2<AssetsCenter>), (), (), ())
};

}  // namespace OwnSymbols
