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

/// Appends to a file and reports a full disk or the like as a FileError.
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
        if (!m_file.write(bytes, static_cast<std::streamsize>(count)).flush()) Fail();
        m_size += count;
    }

private:
    void Open(std::ios::openmode mode) {
        errno = 0;
        m_file.open(m_path, std::ios::binary | std::ios::out | mode);
        if (!m_file) Fail();
    }
    [[noreturn]] void Fail() { throw engine::FileError::FromErrno(errno, m_path); }

    std::string m_path;
    std::ofstream m_file;
    uint64_t m_size = 0;
};

std::string ThreadId() {
    std::ostringstream text;
    text << std::this_thread::get_id();
    return text.str();
}

void Trace(int step) {
    LoggerUtils::Log(engine::Format("Hello I am HttpFileLoader{0}. My Thread ID is :{1}", step, ThreadId()));
}

/// One run at a time has a file: one that nobody wants any more may still write. For the main thread.
std::shared_ptr<std::mutex> LockOf(const std::string& path) {
    static std::map<std::string, std::weak_ptr<std::mutex>> locks;
    std::shared_ptr<std::mutex> lock = locks[path].lock();
    if (!lock) locks[path] = lock = std::make_shared<std::mutex>();
    return lock;
}

/// One run on its worker thread. `report` gets the part done and answers whether to go on.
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
    // A server that ignores the range sends everything from the start.
    if (stream.Offset() == 0)
        target.Restart();
    else if (stream.Offset() != target.Size())
        throw engine::NetworkError("The answer begins at another byte");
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
    // The queue must stand before the worker reports to it.
    VR::Loom::Current();
    if (fileUrl.empty()) throw engine::ArgumentMissingError("fileUrl");
    if (storePath.empty()) throw engine::ArgumentMissingError("storePath");
    const std::shared_ptr<HttpFileLoader> loader(
        new HttpFileLoader(std::move(fileUrl), std::move(storePath), std::move(headers)));
    const bool traces = loader->m_Headers.Empty();
    if (traces) Trace(1);
    loader->Begin();
    if (traces) Trace(2);
    return loader;
}

void HttpFileLoader::Begin() {
    engine::HttpCall call{.url = m_FileUrl, .secureOnly = true};
    for (const auto& [name, value] : m_Headers) call.headers.Set(name, value);
    // Whoever stops a run may begin the next one before the first hears of it.
    if (m_unwanted) *m_unwanted = true;
    m_unwanted = std::make_shared<std::atomic<bool>>(false);
    std::thread([call, path = m_StorePath, self = weak_from_this(), unwanted = m_unwanted,
                 file = LockOf(m_StorePath)] {
        const std::lock_guard lock(*file);
        Trace(3);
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
                if (done >= 0) tell([done](HttpFileLoader& loader) { loader.Progressed(done); });
                return !self.expired() && !*unwanted;
            });
        } catch (const std::exception& failure) {
            error = failure.what();
            LoggerUtils::LogError(error);
        }
        tell([error](HttpFileLoader& loader) { loader.Ended(error); });
    }).detach();
}

void HttpFileLoader::Progressed(float done) {
    process = done;
    if (m_Process) m_Process(process);
}

void HttpFileLoader::Ended(const std::string& error) {
    ErrorMessage = error;
    m_isDone = true;
    if (!error.empty()) return;
    process = 1;
    if (m_Complete) m_Complete();
}

void HttpFileLoader::Retry() {
    ErrorMessage.clear();
    m_isDone = false;
    Begin();
}

}  // namespace Telvo::APPFramework::Utility
