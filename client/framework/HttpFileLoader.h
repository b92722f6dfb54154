#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>

#include "client/framework/CheckProcedure.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::APPFramework::Utility {

/// Downloads one address into one file on a worker thread, going on where an earlier try stopped.
///
///     const auto loader = HttpFileLoader::Create(url, path);
///     loader->RegiestProcessCallback([](float done) { ... });
///     co_await loader;
///     if (!loader->ErrorMessage.empty()) loader->Retry();
///
/// The callbacks run on the main thread. A failed run keeps the bytes that it got. The download ends silently
/// when nobody holds the loader any more, or when `m_isDone` is set before its end.
class HttpFileLoader : public CheckProcedure, public std::enable_shared_from_this<HttpFileLoader> {
public:
    using Headers = engine::OrderedMap<std::string, std::string>;

    /// For the answer and for each piece of it, in milliseconds.
    static inline int TIME_OUT = 5000;

    /// Begins at once. Throws an ArgumentMissingError for an empty address or path.
    static std::shared_ptr<HttpFileLoader> Create(std::string fileUrl, std::string storePath,
                                                  Headers headers = {});

    /// Empty, or why the run ended. Complete once the wait is over.
    std::string ErrorMessage;

    /// After a successful end.
    void RegiestCompleteCallback(std::function<void()> callback) { m_Complete = std::move(callback); }
    /// After each piece, with the part done.
    void RegiestProcessCallback(std::function<void(float)> callback) { m_Process = std::move(callback); }
    /// Starts again after the run has ended.
    void Retry();

private:
    HttpFileLoader(std::string fileUrl, std::string storePath, Headers headers);
    void Begin();
    void Progressed(float done);
    void Ended(const std::string& error);

    const std::string m_FileUrl, m_StorePath;
    const Headers m_Headers;
    std::function<void()> m_Complete;
    std::function<void(float)> m_Process;
    /// Ends the run that is under way.
    std::shared_ptr<std::atomic<bool>> m_unwanted;
};

}  // namespace Telvo::APPFramework::Utility
