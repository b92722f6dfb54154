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
    void Restart() {
        m_file.close();
        m_size = 0;
        Open(std::ios::trunc);
    }
    void Append(const char* bytes, size_t count) {
        errno = 0;
        if (!m_file.write(bytes, static_cast<std::streamsize>(count)).flush()) ThrowFileError();
        m_size += count;
    }

private:
    void Open(std::ios::openmode mode) {
        errno = 0;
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

void LogThreadId(int step) {
    LoggerUtils::Log(engine::Format("Hello I am HttpFileLoader{0}. My Thread ID is :{1}", step, ThreadId()));
}

/// Returns the mutex for a file. Each download keeps the mutex locked while it runs, because a cancelled
/// download of the same file may still be writing. Main thread only.
std::shared_ptr<std::mutex> GetFileMutex(const std::string& path) {
    static std::map<std::string, std::weak_ptr<std::mutex>> locks;
    std::shared_ptr<std::mutex> lock = locks[path].lock();
    if (!lock) locks[path] = lock = std::make_shared<std::mutex>();
    return lock;
}

/// Downloads the file on the calling thread. `report` gets the progress, or -1 if there is none to report,
/// and returns false if the download was cancelled.
void Download(const engine::HttpCall& call, const std::string& path,
              const std::function<bool(float)>& report) {
    if (!report(-1)) return;
    const std::chrono::milliseconds patience(HttpFileLoader::TIME_OUT);
    Target target(path);
    engine::HttpCall rest = call;
    if (target.Size() > 0) {
        engine::HttpStream whole(patience);
        whole.Open(call);
        if (whole.Length() && target.Size() >= *whole.Length()) return;
        rest.SetRange(target.Size());
    }
    engine::HttpStream stream(patience);
    stream.Open(rest);
    // Start the file again if the server sends all of it (offset 0), although only the missing part was
    // requested.
    if (stream.Offset() == 0)
        target.Restart();
    else if (stream.Offset() != target.Size())
        throw engine::NetworkError("The response begins at the wrong byte");
    const double total = static_cast<double>(target.Size() + stream.Length().value_or(0));
    char piece[PieceSize];
    while (const size_t count = stream.Read(piece, sizeof piece)) {
        if (!report(-1)) return;
        target.Append(piece, count);
        if (total > 0) report(static_cast<float>(static_cast<double>(target.Size()) / total));
    }
}

}  // namespace

HttpFileLoader::HttpFileLoader(std::string fileUrl, std::string storePath, Headers headers)
    : m_FileUrl(std::move(fileUrl)), m_StorePath(std::move(storePath)), m_Headers(std::move(headers)) {}

std::shared_ptr<HttpFileLoader> HttpFileLoader::Create(std::string fileUrl, std::string storePath,
                                                       Headers headers) {
    // Create the Loom component if it doesn't exist yet. This is only a side effect: the download itself
    // doesn't need the component.
    VR::Loom::Current();
    if (fileUrl.empty()) throw engine::ArgumentMissingError("fileUrl");
    if (storePath.empty()) throw engine::ArgumentMissingError("storePath");
    const std::shared_ptr<HttpFileLoader> loader(
        new HttpFileLoader(std::move(fileUrl), std::move(storePath), std::move(headers)));
    const bool traces = loader->m_Headers.Empty();
    if (traces) LogThreadId(1);
    loader->StartDownload();
    if (traces) LogThreadId(2);
    return loader;
}

void HttpFileLoader::StartDownload() {
    engine::HttpCall call{.url = m_FileUrl, .secureOnly = true};
    for (const auto& [name, value] : m_Headers) call.headers.Set(name, value);
    // Cancel the previous download, which may still be running. A caller may have stopped it by setting
    // `m_isDone`, but Retry() has reset `m_isDone`, maybe before the thread noticed it.
    if (m_cancelled) *m_cancelled = true;
    m_cancelled = std::make_shared<std::atomic<bool>>(false);
    std::thread([call, path = m_StorePath, self = weak_from_this(), unwanted = m_cancelled,
                 file = GetFileMutex(m_StorePath)] {
        const std::lock_guard lock(*file);
        LogThreadId(3);
        const auto tell = [&](auto message) {
            VR::Loom::QueueOnMainThread([self, unwanted, message] {
                const auto loader = self.lock();
                if (loader && !loader->m_isDone && !*unwanted)
                    message(*loader);
                else
                    *unwanted = true;
            });
        };
        std::string error;
        try {
            Download(call, path, [&](float done) {
                if (done >= 0) tell([done](HttpFileLoader& loader) { loader.OnProgress(done); });
                return !self.expired() && !*unwanted;
            });
        } catch (const std::exception& failure) {
            error = failure.what();
            LoggerUtils::LogError(error);
        }
        tell([error](HttpFileLoader& loader) { loader.OnEnded(error); });
    }).detach();
}

void HttpFileLoader::OnProgress(float done) {
    process = done;
    if (m_Process) m_Process(process);
}

void HttpFileLoader::OnEnded(const std::string& error) {
    ErrorMessage = error;
    m_isDone = true;
    if (!error.empty()) return;
    process = 1;
    if (m_Complete) m_Complete();
}

void HttpFileLoader::Retry() {
    ErrorMessage.clear();
    m_isDone = false;
    StartDownload();
}

}  // namespace Telvo::APPFramework::Utility
