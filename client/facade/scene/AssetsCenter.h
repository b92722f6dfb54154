#pragma once

#include <functional>
#include <string>

#include "client/core/assets/AssetsCenter.h"

inline namespace OwnSymbols {

/// Finds the catalog keys of shipped templates, and downloads small files, for scene scripts.
///
///     const auto show = [](const engine::HttpAnswer& answer) { Show(answer.body); };
///     AssetsCenter::Instance()->LoadAssetsAsync({}, url, show);
class AssetsCenter : public Telvo::VR::Singleton2<AssetsCenter> {
public:
    static std::string GetAssetsPath(const std::string& name) {
        return Telvo::Zuzi::QEL::MetaCore::AssetsCenter::GetAssetsPath(name);
    }

    /// Downloads a file, then calls `callback`, even if the download has failed. After a failure, the
    /// answer's body is empty, even if the server has sent an error page.
    void LoadAssetsAsync(engine::HttpHeaders headers, std::string url,
                         std::function<void(const engine::HttpAnswer&)> callback);

    BOOST_DESCRIBE_CLASS(AssetsCenter, (Telvo::VR::Singleton2<AssetsCenter>), (), (), ())
};

}  // namespace OwnSymbols
