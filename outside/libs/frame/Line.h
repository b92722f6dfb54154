#pragma once

#include <atomic>
#include <chrono>
#include <mutex>
#include <string>
#include <string_view>

/// A WebSocket to the local server, over plain TCP: whole messages in both directions.
///
/// One thread connects and receives, another may send meanwhile. Every failure is an end of the line. Nothing
/// here outlasts its limit or Close(), whatever the server does or leaves undone.
class Line {
public:
    using Time = std::chrono::steady_clock::time_point;
    static constexpr Time Never = Time::max();

    Line();
    ~Line();
    Line(const Line&) = delete;
    Line& operator=(const Line&) = delete;

    /// `address`: "http://127.0.0.1:8080/path". False when nobody answers.
    bool Connect(const std::string& address, Time limit);
    /// Doesn't wait: what the system has no room for leaves during Receive().
    bool Send(std::string_view message, bool binary = false);
    /// Something hasn't left yet.
    bool IsBehind();
    /// Blocks. False at the end of the line, also when the server has fallen silent and doesn't even answer a
    /// ping.
    bool Receive(std::string& message, Time limit = Never);
    /// Ends it, also under a blocked call, and before it was connected. From any thread.
    void Close();

private:
    bool Open(const std::string& host, const std::string& port, Time limit);
    /// Until the socket can do `events`.
    bool Wait(short events, Time limit) const;
    bool WaitForBytes(Time limit);
    /// Each time that something has left, there are so many seconds `more`.
    bool AwaitBytes(Time limit, std::chrono::seconds more);
    bool SendFrame(int kind, std::string_view bytes);
    /// Both need the mutex.
    bool Put(std::string_view bytes);
    bool Flush();
    /// The next `size` bytes at the end of `bytes`.
    bool Read(size_t size, std::string& bytes, Time limit);

    std::mutex m_sending;
    /// The frame in the making, and what hasn't left yet.
    std::string m_frame, m_left;
    /// Readable once the line is closed, and when something has to leave.
    const int m_end, m_more;
    int m_socket = -1;
    /// Its owner has ended it.
    std::atomic<bool> m_closed{false};
    /// What has arrived and wasn't read yet begins at `m_read`.
    std::string m_arrived;
    size_t m_read = 0;
};
