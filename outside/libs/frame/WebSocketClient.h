#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

/// A WebSocket connection to the local server, over plain TCP. It sends and receives whole messages.
///
/// One thread connects and receives, while another one may send. Any error ends the connection. A call never
/// takes longer than its limit, and Close() ends a call that blocks. Only looking up the server's name may
/// take longer.
class WebSocketClient {
public:
    using Time = std::chrono::steady_clock::time_point;
    static constexpr Time Never = Time::max();

    WebSocketClient();
    ~WebSocketClient();
    WebSocketClient(const WebSocketClient&) = delete;
    WebSocketClient& operator=(const WebSocketClient&) = delete;

    /// Connects to an address such as "http://127.0.0.1:8080/path". Returns false if the server doesn't
    /// accept the connection before `limit`.
    bool Connect(const std::string& address, Time limit);
    /// Sends a message without blocking. Bytes that don't fit into the socket's send buffer are sent later,
    /// during Receive().
    bool Send(std::string_view message, bool binary = false);
    /// Returns whether part of an earlier message still has to be sent.
    bool HasUnsent();
    /// Blocks until a message has arrived. Returns false after `limit`, or if the connection has ended.
    /// Without a limit, the connection also ends if the server sends nothing for some seconds and doesn't
    /// answer a ping.
    bool Receive(std::string& message, Time limit = Never);
    /// Ends the connection and all blocked calls. May be called on any thread, even before Connect().
    void Close();

private:
    /// The first bytes of a WebSocket frame. `kind`: text, binary or a control frame. `isLast`: whether the
    /// message ends with this frame. `size`: length of the content, which follows.
    struct FrameHead {
        int kind = 0;
        bool isLast = false;
        uint64_t size = 0;
    };

    bool Open(const std::string& host, const std::string& port, Time limit);
    bool SwitchToWebSocket(const std::string& host, const std::string& port, const std::string& path,
                           Time limit);
    bool WaitForSocket(short events, Time limit) const;
    bool WaitForBytes(Time limit);
    bool FlushUntilReadable(Time limit, std::chrono::seconds extension);
    bool SendFrame(int kind, std::string_view bytes);
    bool WriteBytes(std::string_view bytes);
    bool Flush();
    bool ReadFrameHead(FrameHead& head, Time limit);
    bool HandleControlFrame(const FrameHead& head, Time limit);
    bool Read(size_t size, std::string& bytes, Time limit);
    bool ReceiveBytes(Time limit);

    /// Protects `m_frame` and `m_unsent`.
    std::mutex m_sending;
    /// `m_frame`: the WebSocket frame that is being built. `m_unsent`: bytes that still have to be sent.
    std::string m_frame, m_unsent;
    /// Event descriptors that wake up a thread waiting for the socket. `m_endEvent`: the connection is over.
    /// `m_sendEvent`: there are bytes to send.
    const int m_endEvent, m_sendEvent;
    int m_socket = -1;
    /// Whether Close() was called.
    std::atomic<bool> m_closed{false};
    /// The received bytes. The first `m_readCount` of them have already been read.
    std::string m_arrived;
    size_t m_readCount = 0;
};
