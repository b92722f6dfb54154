#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>

#include "client/framework/CheckProcedure.h"
#include "engine/base/OrderedMap.h"

namespace engine {
struct HttpCall;
}

namespace Telvo::APPFramework::Utility {

/// Downloads a file on a worker thread. If an earlier download was interrupted, continues where it stopped.
///
///     const auto loader = HttpFileLoader::Create(url, path);
///     loader->RegiestProcessCallback([](float done) { ... });
///     co_await loader;
///     if (!loader->ErrorMessage.empty()) loader->Retry();
///
/// The callbacks run on the main thread. If the download fails, the file keeps the bytes that have arrived.
/// To cancel the download, release all references to the loader or set `m_isDone`. No callback runs after
/// that.
class HttpFileLoader : public CheckProcedure, public std::enable_shared_from_this<HttpFileLoader> {
public:
    using Headers = engine::OrderedMap<std::string, std::string>;

    /// Timeout in milliseconds: for the response headers, and then again for each piece of the body.
    static inline int TIME_OUT = 5000;

    /// Creates a loader and starts the download. Throws an ArgumentMissingError if the address or the path is
    /// empty.
    static std::shared_ptr<HttpFileLoader> Create(std::string fileUrl, std::string storePath,
                                                  Headers headers = {});

    /// Reason why the download has failed, or empty if it has succeeded. Set when the download ends.
    std::string ErrorMessage;

    /// Sets a callback for the end of a successful download.
    void RegiestCompleteCallback(std::function<void()> callback) { m_onComplete = std::move(callback); }
    /// Sets a callback that gets the progress, from 0 to 1, whenever a piece of the file has arrived.
    void RegiestProcessCallback(std::function<void(float)> callback) { m_onProgress = std::move(callback); }
    /// Starts the download again after it has failed or was cancelled.
    void Retry();

private:
    class LoaderLink;

    HttpFileLoader(std::string fileUrl, std::string storePath, Headers headers);
    void StartDownload();
    static void RunDownload(const engine::HttpCall& call, const std::string& path,
                            const LoaderLink& loaderLink);
    void OnProgress(float progress);
    void OnEnded(const std::string& error);

    const std::string m_FileUrl, m_StorePath;
    const Headers m_Headers;
    std::function<void()> m_onComplete;
    std::function<void(float)> m_onProgress;
    /// Flag that cancels the running download when it's set to true. Each download has its own flag.
    std::shared_ptr<std::atomic<bool>> m_cancelled;
};

}  // namespace Telvo::APPFramework::Utility
