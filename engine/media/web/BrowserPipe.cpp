#include "engine/media/web/BrowserPipe.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <system_error>
#include <utility>

#include "engine/base/Log.h"

namespace engine {

namespace {

/// Capacity of a pipe in bytes. Large enough for a picture of a page, so that the browser doesn't block while
/// it sends one.
constexpr int PipeSize = 1 << 20;
constexpr size_t ReadSize = 256u << 10;

[[noreturn]] void Fail(const char* what, int error) {
    throw std::runtime_error(Format("{0}: {1}", what, std::generic_category().message(error)));
}

/// A pipe whose ends aren't inherited by processes that are started later. The browser exits only when the
/// pipe is closed in all processes.
struct Pipe {
    Pipe() {
        if (pipe2(ends, O_CLOEXEC) != 0) Fail("Can't create a pipe to the browser", errno);
        // Move the pipe's ends to higher file descriptors, since the browser needs 3 and 4 for its own ends.
        for (int& end : ends) {
            const int high = fcntl(end, F_DUPFD_CLOEXEC, 10);
            close(end);
            end = high;
        }
        fcntl(ends[1], F_SETPIPE_SZ, PipeSize);
    }
    ~Pipe() {
        for (const int end : ends) {
            if (end >= 0) close(end);
        }
    }
    int Release(int index) { return std::exchange(ends[index], -1); }

    int ends[2];
};

int Start(const std::vector<std::string>& command, int input, int output) {
    std::vector<char*> arguments;
    for (const std::string& argument : command) arguments.push_back(const_cast<char*>(argument.c_str()));
    arguments.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, input, 3);
    posix_spawn_file_actions_adddup2(&files, output, 4);
    // In the browser's process, close everything else that it inherits from the client: files, connections
    // and ports.
    posix_spawn_file_actions_addclosefrom_np(&files, 5);
    // Discard the browser's output, since it may contain addresses with secrets.
    for (const int terminal : {STDOUT_FILENO, STDERR_FILENO})
        posix_spawn_file_actions_addopen(&files, terminal, "/dev/null", O_WRONLY, 0);
    // Start the browser in a process group of its own, or Ctrl-C would end it before the client.
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP);
    pid_t process = 0;
    const int error = posix_spawnp(&process, arguments[0], &files, &attributes, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&files);
    posix_spawnattr_destroy(&attributes);
    if (error) Fail(arguments[0], error);
    // Give the browser a lower priority than the client, which needs the processor most while a space opens.
    setpriority(PRIO_PROCESS, static_cast<id_t>(process), 5);
    return process;
}

}  // namespace

// --- MessageCutter

char* MessageCutter::PrepareBuffer(size_t bytes) {
    if (m_bytes.size() < m_filled + bytes) m_bytes.resize(m_filled + bytes);
    return m_bytes.data() + m_filled;
}

void MessageCutter::Add(size_t bytes, const std::function<void(std::string_view)>& take) {
    size_t begin = 0, looked = m_filled;
    m_filled += bytes;
    while (const void* end = std::memchr(m_bytes.data() + looked, 0, m_filled - looked)) {
        const auto length = static_cast<size_t>(static_cast<const char*>(end) - m_bytes.data()) - begin;
        if (!std::exchange(m_skips, false) && length <= m_longest) take({m_bytes.data() + begin, length});
        begin += length + 1;
        looked = begin;
    }
    m_filled -= begin;
    if (begin > 0) std::memmove(m_bytes.data(), m_bytes.data() + begin, m_filled);
    if (m_filled <= m_longest && !m_skips) return;
    if (!m_skips) m_bytes = {};
    m_skips = true;
    m_filled = 0;
}

// --- BrowserPipe

BrowserPipe::BrowserPipe(const std::vector<std::string>& command, MessageCallback callback)
    : m_callback(std::move(callback)) {
    Pipe to, from;
    m_process = Start(command, to.ends[0], from.ends[1]);
    m_output = to.Release(1);
    m_input = from.Release(0);
    for (const int end : {m_output, m_input}) fcntl(end, F_SETFL, O_NONBLOCK);
    m_wake = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    m_thread = std::thread([this] { Run(); });
}

BrowserPipe::~BrowserPipe() {
    m_closing = true;
    Wake();
    m_thread.join();
    close(m_wake);
    // Kill the browser. It would exit by itself, but might write to its folder until then.
    kill(-m_process, SIGKILL);
    waitpid(m_process, nullptr, 0);
}

void BrowserPipe::Send(std::string_view message) {
    {
        std::lock_guard lock(m_mutex);
        // Discard messages if the browser has stopped reading them.
        if (m_ended || m_waiting.size() > 16u << 20) return;
        m_waiting.append(message);
        m_waiting.push_back('\0');
    }
    Wake();
}

void BrowserPipe::Wake() {
    const uint64_t one = 1;
    [[maybe_unused]] const auto written = write(m_wake, &one, sizeof one);
}

void BrowserPipe::Run() {
    // Block SIGPIPE. If the browser has exited, write() then returns an error instead of ending the client.
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);

    const bool whole = CatchAndLog("Browser", [this] {
        while (!m_closing && Read()) Write();
    });
    if (!m_closing)
        LogWarning(whole ? "The browser has exited unexpectedly"
                         : "The connection to the browser has failed");
    m_ended = true;
    close(m_input);
    close(m_output);
}

/// Blocks until there is something to read or write, and then reads. Returns false if the pipe is closed.
bool BrowserPipe::Read() {
    const bool writes = m_written < m_writing.size();
    pollfd files[] = {{m_wake, POLLIN, 0}, {m_input, POLLIN, 0}, {m_output, POLLOUT, 0}};
    if (poll(files, writes ? 3 : 2, -1) < 0) return errno == EINTR;
    uint64_t count;
    if (files[0].revents) [[maybe_unused]]
        const auto woken = read(m_wake, &count, sizeof count);
    if (!files[1].revents) return true;
    const ssize_t bytes = read(m_input, m_cutter.PrepareBuffer(ReadSize), ReadSize);
    if (bytes <= 0) return bytes < 0 && (errno == EAGAIN || errno == EINTR);
    m_cutter.Add(static_cast<size_t>(bytes), m_callback);
    return true;
}

void BrowserPipe::Write() {
    if (m_written == m_writing.size()) {
        m_writing.clear();
        m_written = 0;
        std::lock_guard lock(m_mutex);
        m_writing.swap(m_waiting);
    }
    if (m_written == m_writing.size()) return;
    const ssize_t bytes = write(m_output, m_writing.data() + m_written, m_writing.size() - m_written);
    if (bytes > 0) m_written += static_cast<size_t>(bytes);
}

}  // namespace engine
