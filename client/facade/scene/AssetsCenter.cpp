#include "client/facade/scene/AssetsCenter.h"

void AssetsCenter::LoadAssetsAsync(engine::HttpHeaders headers, std::string url,
                                   std::function<void(const engine::HttpAnswer&)> callback) {
    auto onResponse = [callback = std::move(callback)](const engine::HttpAnswer& response) {
        if (!callback) return;
        if (response.Succeeded()) {
            callback(response);
            return;
        }

        // The server may have sent an error page, which isn't the file that the script wants.
        engine::HttpAnswer failure = response;
        failure.body.clear();
        callback(failure);
    };
    Telvo::Zuzi::QEL::MetaCore::AssetsCenter::Instance()->LoadAssetsAsync(std::move(headers), std::move(url),
                                                                          std::move(onResponse));
}
