#include "client/core/assets/AssetsCenter.h"

#include "engine/base/Log.h"
#include "engine/net/HttpRequest.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

/// Downloads a file and passes the response to `callback`, also after a failure.
engine::Task<> DownloadFile(engine::HttpCall call, std::function<void(const engine::HttpAnswer&)> callback) {
    const auto request = engine::HttpRequest::Send(std::move(call));
    co_await request;
    if (!request->Answer().Succeeded()) engine::LogError("#####:{0}", request->Answer().error);
    if (callback) callback(request->Answer());
}

}  // namespace

void AssetsCenter::LoadAssetsAsync(engine::HttpHeaders headers, std::string url,
                                   std::function<void(const engine::HttpAnswer&)> callback) {
    StartTask(DownloadFile({.url = std::move(url), .headers = std::move(headers)}, std::move(callback)));
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
