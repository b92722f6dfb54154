#include "client/facade/scene/AssetsCenter.h"

void AssetsCenter::LoadAssetsAsync(engine::HttpHeaders headers, std::string url,
                                   std::function<void(const engine::HttpAnswer&)> callback) {
    auto onResponse = [callback = std::move(callback)](const engine::HttpAnswer& response) {
        if (!callback) return;
        if (response.Succeeded()) {
            callback(response);
            return;
        }

        // After a failure, the body may be an error page. Remove it, or scripts would take it for the file.
        engine::HttpAnswer failure = response;
        failure.body.clear();
        callback(failure);
    };
    Telvo::Zuzi::QEL::MetaCore::AssetsCenter::Instance()->LoadAssetsAsync(std::move(headers), std::move(url),
                                                                          std::move(onResponse));
}
