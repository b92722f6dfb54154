#include "client/facade/scene/AssetsCenter.h"

void AssetsCenter::LoadAssetsAsync(engine::HttpHeaders headers, std::string url,
                                   std::function<void(const engine::HttpAnswer&)> callback) {
    Telvo::Zuzi::QEL::MetaCore::AssetsCenter::Instance()->LoadAssetsAsync(
        std::move(headers), std::move(url),
        [callback = std::move(callback)](const engine::HttpAnswer& answer) {
            if (!callback) return;
            if (answer.Succeeded()) return callback(answer);
            engine::HttpAnswer failure = answer;
            failure.body.clear();
            callback(failure);
        });
}
