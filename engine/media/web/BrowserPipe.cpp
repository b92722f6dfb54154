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
/// Number of bytes to read at once.
constexpr size_t ReadSize = 256u << 10;

/// Throws an exception. `what`: the action or program that has failed. `error`: a value of `errno`.
[[noreturn]] void Fail(const char* what, int error) {
    throw std::runtime_error(Format("{0}: {1}", what, std::generic_category().message(error)));
}

/// A pipe whose ends aren't inherited by processes that are started later. The browser exits only when the
/// pipe is closed in all processes.
struct Pipe {
    /// Indices of the `ends`.
    static constexpr size_t ReadEnd = 0, WriteEnd = 1;

    Pipe() {
        if (pipe2(ends, O_CLOEXEC) != 0) Fail("Can't create a pipe to the browser", errno);
        // Move the pipe's ends to higher file descriptors, since the browser needs 3 and 4 for its own ends.
        constexpr int LowestDescriptor = 10;
        for (int& end : ends) {
            const int moved = fcntl(end, F_DUPFD_CLOEXEC, LowestDescriptor);
            close(end);
            end = moved;
        }
        fcntl(ends[WriteEnd], F_SETPIPE_SZ, PipeSize);
    }
    ~Pipe() {
        for (const int end : ends) {
            if (end >= 0) close(end);
        }
    }
    /// Returns one of the ends, which the caller has to close from now on.
    int Release(size_t index) { return std::exchange(ends[index], -1); }

    int ends[2];
};

/// Starts the browser and returns its process ID. `input` and `output` are the ends of the pipes from which
/// the browser reads and to which it writes.
int StartProcess(const std::vector<std::string>& command, int input, int output) {
    // The const_cast is safe: posix_spawnp() doesn't change the arguments.
    std::vector<char*> arguments;
    for (const std::string& argument : command) arguments.push_back(const_cast<char*>(argument.c_str()));
    arguments.push_back(nullptr);

    // The browser expects its pipes at these file descriptors.
    constexpr int BrowserInput = 3, BrowserOutput = 4;
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, input, BrowserInput);
    posix_spawn_file_actions_adddup2(&files, output, BrowserOutput);
    // In the browser's process, close everything else that it inherits from the client: files, connections
    // and ports.
    posix_spawn_file_actions_addclosefrom_np(&files, BrowserOutput + 1);
    // Discard what the browser prints, since it may contain addresses with secrets.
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
    constexpr int LowerPriority = 5;
    setpriority(PRIO_PROCESS, static_cast<id_t>(process), LowerPriority);
    return process;
}

}  // namespace

// --- MessageCutter

char* MessageCutter::PrepareBuffer(size_t bytes) {
    if (m_buffer.size() < m_filledBytes + bytes) m_buffer.resize(m_filledBytes + bytes);
    return m_buffer.data() + m_filledBytes;
}

void MessageCutter::Add(size_t bytes, const std::function<void(std::string_view)>& take) {
    // Bytes from earlier calls contain no zero, so search only the new ones.
    size_t searchBegin = m_filledBytes;
    m_filledBytes += bytes;

    size_t messageBegin = 0;
    while (const void* zero = std::memchr(m_buffer.data() + searchBegin, 0, m_filledBytes - searchBegin)) {
        const auto messageEnd = static_cast<size_t>(static_cast<const char*>(zero) - m_buffer.data());
        const std::string_view message(m_buffer.data() + messageBegin, messageEnd - messageBegin);
        // Whether this is only the rest of a message whose beginning has been dropped.
        const bool isRest = std::exchange(m_isDroppingMessage, false);
        if (!isRest && message.size() <= m_longest) take(message);
        messageBegin = messageEnd + 1;
        searchBegin = messageBegin;
    }

    // Move the incomplete message to the beginning of the buffer.
    m_filledBytes -= messageBegin;
    if (messageBegin > 0) std::memmove(m_buffer.data(), m_buffer.data() + messageBegin, m_filledBytes);

    // If that message is too long, drop what has arrived of it. The next calls do the same with the rest.
    const bool isTooLong = m_isDroppingMessage || m_filledBytes > m_longest;
    if (!isTooLong) return;
    // When dropping begins, free the buffer, which has grown large.
    if (!m_isDroppingMessage) m_buffer = {};
    m_isDroppingMessage = true;
    m_filledBytes = 0;
}

// --- BrowserPipe

BrowserPipe::BrowserPipe(const std::vector<std::string>& command, MessageCallback callback)
    : m_onMessage(std::move(callback)) {
    Pipe toBrowser, fromBrowser;
    m_process = StartProcess(command, toBrowser.ends[Pipe::ReadEnd], fromBrowser.ends[Pipe::WriteEnd]);
    // Keep the client's ends. The destructors of the two pipes close the other ends, of which the browser has
    // copies.
    m_output = toBrowser.Release(Pipe::WriteEnd);
    m_input = fromBrowser.Release(Pipe::ReadEnd);
    // One thread serves both ends in turn, so neither may block it.
    for (const int end : {m_output, m_input}) fcntl(end, F_SETFL, O_NONBLOCK);

    m_wakeEvent = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    m_thread = std::thread([this] { Run(); });
}

BrowserPipe::~BrowserPipe() {
    m_closing = true;
    Wake();
    m_thread.join();
    close(m_wakeEvent);

    // Kill the browser. It would exit by itself, but might write to its folder until then. The negative ID
    // stands for its whole process group.
    kill(-m_process, SIGKILL);
    waitpid(m_process, nullptr, 0);
}

void BrowserPipe::Send(std::string_view message) {
    {
        std::lock_guard lock(m_mutex);
        // Discard messages if the browser has stopped reading them.
        constexpr size_t MostWaitingBytes = 16u << 20;
        if (m_ended || m_waiting.size() > MostWaitingBytes) return;
        // Each message ends with a zero byte.
        m_waiting.append(message);
        m_waiting.push_back('\0');
    }
    Wake();
}

/// Ends the background thread's wait in WaitAndRead().
void BrowserPipe::Wake() {
    const uint64_t one = 1;
    [[maybe_unused]] const auto written = write(m_wakeEvent, &one, sizeof one);
}

/// The background thread: reads and writes until the browser exits or the destructor runs.
void BrowserPipe::Run() {
    // Block SIGPIPE. If the browser has exited, write() then returns an error instead of ending the client.
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);

    const bool hasThrown = !CatchAndLog("Browser", [this] {
        while (!m_closing) {
            const bool isOpen = WaitAndRead();
            if (!isOpen) return;
            Write();
        }
    });
    // When the destructor runs, the end is expected.
    if (!m_closing)
        LogWarning(hasThrown ? "The connection to the browser has failed"
                             : "The browser has exited unexpectedly");
    m_ended = true;
    close(m_input);
    close(m_output);
}

/// Blocks until the browser has sent something or can receive more, or until Wake() is called. Then reads
/// what has arrived, and calls `m_onMessage` for each complete message. Returns false if the browser has
/// closed the pipe.
bool BrowserPipe::WaitAndRead() {
    pollfd files[] = {{m_wakeEvent, POLLIN, 0}, {m_input, POLLIN, 0}, {m_output, POLLOUT, 0}};
    const pollfd &wake = files[0], &input = files[1];
    // Without anything to write, leave out `m_output`: it is ready for writing, so poll() would return at
    // once.
    const bool hasMoreToWrite = m_written < m_writing.size();
    const nfds_t count = hasMoreToWrite ? 3 : 2;
    constexpr int NoTimeout = -1;
    if (poll(files, count, NoTimeout) < 0) return errno == EINTR;

    if (wake.revents) {
        // Reading resets `m_wakeEvent`, so that the next poll() blocks again.
        uint64_t wakeCount;
        [[maybe_unused]] const auto size = read(m_wakeEvent, &wakeCount, sizeof wakeCount);
    }

    if (!input.revents) return true;
    const ssize_t bytes = read(m_input, m_cutter.PrepareBuffer(ReadSize), ReadSize);
    if (bytes < 0) return errno == EAGAIN || errno == EINTR;
    const bool isClosed = bytes == 0;
    if (isClosed) return false;
    m_cutter.Add(static_cast<size_t>(bytes), m_onMessage);
    return true;
}

/// Writes as much as the pipe can take now. Run() calls this again for the rest.
void BrowserPipe::Write() {
    const bool isAllWritten = m_written == m_writing.size();
    if (isAllWritten) {
        // Continue with the messages that have been sent meanwhile.
        m_writing.clear();
        m_written = 0;
        std::lock_guard lock(m_mutex);
        m_writing.swap(m_waiting);
    }
    if (m_writing.empty()) return;

    const ssize_t bytes = write(m_output, m_writing.data() + m_written, m_writing.size() - m_written);
    // If writing fails because the browser has exited, WaitAndRead() finds that out.
    if (bytes > 0) m_written += static_cast<size_t>(bytes);
}

}  // namespace engine
