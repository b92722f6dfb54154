#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

namespace engine {

/// Splits a stream of bytes into messages, each of which ends with a zero byte. Skips messages of more than
/// `longest` bytes, since any page can make the browser send huge ones.
class MessageCutter {
public:
    explicit MessageCutter(size_t longest = 64u << 20) : m_longest(longest) {}

    /// Returns memory for the next bytes of the stream. It is valid until the next call of PrepareBuffer() or
    /// Add().
    char* PrepareBuffer(size_t bytes);
    /// Processes `bytes` bytes that were written to the memory from PrepareBuffer(). Calls `take` for each
    /// complete message.
    void Add(size_t bytes, const std::function<void(std::string_view)>& take);

private:
    size_t m_longest;
    std::vector<char> m_buffer;
    size_t m_filledBytes = 0;
    /// Whether the next bytes belong to a message that is too long.
    bool m_isDroppingMessage = false;
};

/// A browser process and the pipe to it. The browser exits when the pipe closes, so it never outlives the
/// client, even after a crash.
///
/// A background thread reads and writes, so that callers never wait for the browser.
class BrowserPipe {
public:
    /// Callback for each message from the browser. Runs on the background thread.
    using MessageCallback = std::function<void(std::string_view message)>;

    /// Starts the browser, which has to read messages from file descriptor 3 and write to 4. Throws a
    /// std::runtime_error if it can't be started.
    BrowserPipe(const std::vector<std::string>& command, MessageCallback callback);
    ~BrowserPipe();

    /// Queues a message, which a background thread writes to the browser. Can be called from any thread.
    void Send(std::string_view message);
    /// Returns true once the browser has exited, or the callback has thrown an exception.
    bool Ended() const { return m_ended; }

private:
    void Run();
    bool WaitAndRead();
    void Write();
    void Wake();

    MessageCallback m_onMessage;
    MessageCutter m_cutter;
    int m_process = 0;
    /// File descriptors: the client's ends of the two pipes, and an event that ends the wait in
    /// WaitAndRead().
    int m_input = -1, m_output = -1, m_wakeEvent = -1;
    std::mutex m_mutex;
    /// `m_waiting`: messages to write next. `m_writing`: messages that are being written. They are swapped,
    /// so that both keep their memory.
    std::string m_waiting, m_writing;
    /// Number of bytes of `m_writing` that have been written.
    size_t m_written = 0;
    std::atomic<bool> m_ended{false}, m_closing{false};
    std::thread m_thread;
};

}  // namespace engine
