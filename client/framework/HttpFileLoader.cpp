#include "client/framework/HttpFileLoader.h"

#include <atomic>
#include <filesystem>
#include <fstream>
#include <map>
#include <mutex>
#include <sstream>
#include <thread>

#include "client/framework/LoggerUtils.h"
#include "client/framework/Loom.h"
#include "engine/base/Errors.h"
#include "engine/net/HttpStream.h"

namespace Telvo::APPFramework::Utility {

namespace {

constexpr size_t PieceSize = 512;

/// The file that a download is written to. Throws a FileError if it can't be written, for example because the
/// disk is full.
class Target {
public:
    explicit Target(std::string path) : m_path(std::move(path)) {
        std::error_code ignored;
        m_size = std::filesystem::exists(m_path, ignored) ? std::filesystem::file_size(m_path, ignored) : 0;
        Open(std::ios::app);
    }
    uint64_t Size() const { return m_size; }
    /// Deletes the file's contents, so that the download starts from the beginning.
    void Truncate() {
        m_file.close();
        m_size = 0;
        Open(std::ios::trunc);
    }
    void Append(const char* bytes, size_t count) {
        errno = 0;  // so that ThrowFileError() doesn't report an older error
        m_file.write(bytes, static_cast<std::streamsize>(count));
        m_file.flush();
        if (!m_file) ThrowFileError();
        m_size += count;
    }

private:
    void Open(std::ios::openmode mode) {
        errno = 0;  // so that ThrowFileError() doesn't report an older error
        m_file.open(m_path, std::ios::binary | std::ios::out | mode);
        if (!m_file) ThrowFileError();
    }
    [[noreturn]] void ThrowFileError() { throw engine::FileError::FromErrno(errno, m_path); }

    std::string m_path;
    std::ofstream m_file;
    uint64_t m_size = 0;
};

std::string ThreadId() {
    std::ostringstream text;
    text << std::this_thread::get_id();
    return text.str();
}

/// Steps of a download, with their numbers in the log.
enum class LogStep { BeforeStart = 1, AfterStart = 2, OnDownloadThread = 3 };

/// Logs which thread runs a step.
void LogThreadId(LogStep step) {
    const int number = static_cast<int>(step);
    LoggerUtils::Log(
        engine::Format("Hello I am HttpFileLoader{0}. My Thread ID is :{1}", number, ThreadId()));
}

/// Returns the mutex for a file. Each download keeps the mutex locked while it runs, because a cancelled
/// download of the same file may still be writing. Main thread only.
std::shared_ptr<std::mutex> GetFileMutex(const std::string& path) {
    static std::map<std::string, std::weak_ptr<std::mutex>> mutexes;
    std::shared_ptr<std::mutex> mutex = mutexes[path].lock();
    if (!mutex) {
        mutex = std::make_shared<std::mutex>();
        mutexes[path] = mutex;
    }
    return mutex;
}

/// Returns whether `target` has at least as many bytes as the file on the server.
bool HasWholeFile(const Target& target, const engine::HttpCall& call, std::chrono::milliseconds timeout) {
    // Only the size is needed, so the response's body isn't read.
    engine::HttpStream stream(timeout);
    stream.Open(call);
    return stream.Length() && target.Size() >= *stream.Length();
}

/// Requests the part of the file that `target` doesn't have yet. If the server sends the whole file instead,
/// empties `target`.
void RequestRest(engine::HttpStream& stream, engine::HttpCall call, Target& target) {
    if (target.Size() > 0) call.SetRange(target.Size());
    stream.Open(std::move(call));
    if (stream.Offset() == 0)
        target.Truncate();
    else if (stream.Offset() != target.Size())
        throw engine::NetworkError("The response begins at the wrong byte");
}

/// Downloads the file on the calling thread. Returns early if `isCancelled` returns true. `onProgress` gets
/// the progress, from 0 to 1.
void Download(const engine::HttpCall& call, const std::string& path, const std::function<bool()>& isCancelled,
              const std::function<void(float)>& onProgress) {
    // The download may have been cancelled while it waited for an earlier one of the same file.
    if (isCancelled()) return;
    const std::chrono::milliseconds timeout(HttpFileLoader::TIME_OUT);
    Target target(path);

    // An earlier download may have left a part of the file, or all of it.
    if (target.Size() > 0 && HasWholeFile(target, call, timeout)) return;
    engine::HttpStream stream(timeout);
    RequestRest(stream, call, target);

    // The response contains only the part of the file that `target` doesn't have yet.
    const uint64_t missingBytes = stream.Length().value_or(0);
    const auto totalBytes = static_cast<double>(target.Size() + missingBytes);
    char piece[PieceSize];
    while (const size_t count = stream.Read(piece, sizeof piece)) {
        if (isCancelled()) return;
        target.Append(piece, count);
        if (totalBytes > 0) onProgress(static_cast<float>(static_cast<double>(target.Size()) / totalBytes));
    }
}

}  // namespace

/// Connects the thread of one download with the loader on the main thread. Events that arrive after the
/// download was cancelled are dropped.
class HttpFileLoader::LoaderLink {
public:
    LoaderLink(std::weak_ptr<HttpFileLoader> loader, std::shared_ptr<std::atomic<bool>> cancelled)
        : m_loader(std::move(loader)), m_cancelled(std::move(cancelled)) {}

    bool IsCancelled() const { return m_loader.expired() || *m_cancelled; }
    /// Calls `event` with the loader, on the main thread. Drops the event if the download was cancelled.
    template <typename Event>
    void Send(Event event) const {
        VR::Loom::QueueOnMainThread([loader = m_loader, cancelled = m_cancelled, event] {
            const auto receiver = loader.lock();
            const bool isWanted = receiver && !receiver->m_isDone && !*cancelled;
            if (isWanted) {
                event(*receiver);
            } else {
                // Tell the download's thread to stop. A caller may have cancelled the download by setting
                // `m_isDone`, which the thread doesn't see.
                *cancelled = true;
            }
        });
    }

private:
    std::weak_ptr<HttpFileLoader> m_loader;
    std::shared_ptr<std::atomic<bool>> m_cancelled;
};

HttpFileLoader::HttpFileLoader(std::string fileUrl, std::string storePath, Headers headers)
    : m_FileUrl(std::move(fileUrl)), m_StorePath(std::move(storePath)), m_Headers(std::move(headers)) {}

std::shared_ptr<HttpFileLoader> HttpFileLoader::Create(std::string fileUrl, std::string storePath,
                                                       Headers headers) {
    // This only creates Loom's component if there is none yet. The download works without it, because the
    // queue for the callbacks belongs to the engine.
    VR::Loom::Current();
    if (fileUrl.empty()) throw engine::ArgumentMissingError("fileUrl");
    if (storePath.empty()) throw engine::ArgumentMissingError("storePath");
    const std::shared_ptr<HttpFileLoader> loader(
        new HttpFileLoader(std::move(fileUrl), std::move(storePath), std::move(headers)));

    // Only downloads without headers log these two steps.
    const bool logsStart = loader->m_Headers.Empty();
    if (logsStart) LogThreadId(LogStep::BeforeStart);
    loader->StartDownload();
    if (logsStart) LogThreadId(LogStep::AfterStart);
    return loader;
}

/// Downloads the file on a new thread. Cancels an earlier download of this loader.
void HttpFileLoader::StartDownload() {
    engine::HttpCall call{.url = m_FileUrl, .secureOnly = true};
    for (const auto& [name, value] : m_Headers) call.headers.Set(name, value);

    // Cancel the previous download of this loader. Its thread may still be running if a caller has cancelled
    // it just before Retry(). Each download has its own flag, so the new one isn't cancelled.
    if (m_cancelled) *m_cancelled = true;
    m_cancelled = std::make_shared<std::atomic<bool>>(false);

    const LoaderLink loaderLink(weak_from_this(), m_cancelled);
    std::thread([call, path = m_StorePath, loaderLink, fileMutex = GetFileMutex(m_StorePath)] {
        // Wait until an earlier download has stopped writing to the file.
        const std::lock_guard lock(*fileMutex);
        LogThreadId(LogStep::OnDownloadThread);
        RunDownload(call, path, loaderLink);
    }).detach();
}

/// Downloads the file on the calling thread, and reports the progress and the end to the loader.
void HttpFileLoader::RunDownload(const engine::HttpCall& call, const std::string& path,
                                 const LoaderLink& loaderLink) {
    const auto isCancelled = [&] { return loaderLink.IsCancelled(); };
    const auto onProgress = [&](float progress) {
        loaderLink.Send([progress](HttpFileLoader& loader) { loader.OnProgress(progress); });
    };

    std::string error;
    try {
        Download(call, path, isCancelled, onProgress);
    } catch (const std::exception& failure) {
        error = failure.what();
        LoggerUtils::LogError(error);
    }
    loaderLink.Send([error](HttpFileLoader& loader) { loader.OnEnded(error); });
}

void HttpFileLoader::OnProgress(float progress) {
    process = progress;
    if (m_onProgress) m_onProgress(process);
}

/// Called when the download has ended. `error` is empty after a success. There is no callback for failures:
/// the task that waits for this loader reads ErrorMessage.
void HttpFileLoader::OnEnded(const std::string& error) {
    ErrorMessage = error;
    m_isDone = true;
    if (!error.empty()) return;
    process = 1;  // the progress: all of the file has arrived
    if (m_onComplete) m_onComplete();
}

void HttpFileLoader::Retry() {
    ErrorMessage.clear();
    m_isDone = false;
    StartDownload();
}

}  // namespace Telvo::APPFramework::Utility
