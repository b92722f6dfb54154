#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

namespace engine {

/// Cuts a stream of bytes into messages, each of which ends with a zero byte. Longer ones than allowed are
/// left out: any page can make the browser say them.
class MessageCutter {
public:
    explicit MessageCutter(size_t longest = 64u << 20) : m_longest(longest) {}

    /// Where the stream's next bytes go; good until the next call.
    char* Room(size_t bytes);
    /// So many bytes have come. Gives each whole message to `take`.
    void Add(size_t bytes, const std::function<void(std::string_view)>& take);

private:
    size_t m_longest;
    std::vector<char> m_bytes;
    size_t m_filled = 0;
    /// What comes belongs to a message that is too long.
    bool m_skips = false;
};

/// A browser's process and the pipe to it. The process ends when the pipe closes, and so with this one,
/// however it ends.
///
/// A thread of its own reads and writes, so that nobody ever waits for the browser.
class BrowserPipe {
public:
    /// Gets each message on the pipe's thread.
    using Take = std::function<void(std::string_view message)>;

    /// The program reads its messages from file 3 and writes to file 4. Throws std::runtime_error when it
    /// can't be started.
    BrowserPipe(const std::vector<std::string>& command, Take take);
    ~BrowserPipe();

    /// From any thread.
    void Send(std::string_view message);
    /// The process is gone, or says what can't be understood.
    bool Ended() const { return m_ended; }

private:
    void Run();
    bool Read();
    void Write();
    void Wake();

    Take m_take;
    MessageCutter m_cutter;
    int m_process = 0;
    int m_input = -1, m_output = -1, m_wake = -1;
    std::mutex m_mutex;
    /// What waits, and what is being written; both keep their memory.
    std::string m_waiting, m_writing;
    size_t m_written = 0;
    std::atomic<bool> m_ended{false}, m_closing{false};
    std::thread m_thread;
};

}  // namespace engine
