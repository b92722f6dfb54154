#include "outside/libs/frame/WebSocketClient.h"

#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <iterator>
#include <random>

using namespace std::chrono_literals;

namespace {

/// Kinds of WebSocket frames. Those from `Closing` on are control frames, which can arrive between the frames
/// of a message.
constexpr int Text = 1, Binary = 2, Closing = 8, Ping = 9, Pong = 10;
/// The first byte of a frame holds its kind and the flag `LastFrame`: the message ends with this frame. The
/// second byte holds the content's size and the flag `Masked`: the content is combined with a random mask, as
/// in all frames from a client.
constexpr int KindBits = 0x0F, LastFrame = 0x80, SizeBits = 0x7F, Masked = 0x80;
/// Values that the second byte holds in place of the size if the size follows in 2 or 8 bytes of its own.
constexpr size_t SizeIn2Bytes = 126, SizeIn8Bytes = 127;

/// Upper limits in bytes, for a message, the content of a control frame, and the server's response to the
/// request for a WebSocket.
constexpr uint64_t LongestMessage = 64u << 20, LongestControl = 125;
constexpr size_t LongestResponse = 64u << 10;
/// If the server has sent nothing for this time, it gets a ping. If it still sends nothing for the same time
/// again, the connection ends.
constexpr auto Silence = 4s;

/// Splits an address such as "http://host:port/path" into its parts. Without a port, it's 80; without a path,
/// it's "/". Returns false if the address doesn't begin with "http://" or has no host.
bool SplitAddress(const std::string& address, std::string& host, std::string& port, std::string& path) {
    constexpr std::string_view Scheme = "http://";
    if (!address.starts_with(Scheme)) return false;

    const size_t slash = std::min(address.find('/', Scheme.size()), address.size());
    const bool hasPath = slash < address.size();
    path = hasPath ? address.substr(slash) : "/";

    host = address.substr(Scheme.size(), slash - Scheme.size());
    const size_t colon = std::min(host.find(':'), host.size());
    const bool hasPort = colon < host.size();
    port = hasPort ? host.substr(colon + 1) : "80";
    host.resize(colon);
    return !host.empty();
}

/// Returns the timeout in milliseconds with which poll() ends at `limit`. It's 0 if `limit` has passed.
int PollTimeout(WebSocketClient::Time limit) {
    constexpr int Forever = -1;
    constexpr int64_t Longest = 1 << 30;  // fits into an int
    if (limit == WebSocketClient::Never) return Forever;
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(limit - std::chrono::steady_clock::now());
    return static_cast<int>(std::clamp<int64_t>(left.count(), 0, Longest));
}

/// Returns whether a socket that was still connecting has succeeded.
bool HasConnected(int socket) {
    int error = 0;
    socklen_t size = sizeof error;
    return getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0;
}

/// Adds the second byte of a frame, and the bytes for the size if it needs some of its own.
void AppendSize(std::string& frame, size_t size) {
    // The second byte's value: the size itself if it's small enough.
    size_t code = size;
    int sizeBytes = 0;
    if (size > 0xFFFF) {
        code = SizeIn8Bytes;
        sizeBytes = 8;
    } else if (size >= SizeIn2Bytes) {
        code = SizeIn2Bytes;
        sizeBytes = 2;
    }
    frame += static_cast<char>(Masked | code);
    // The most significant byte comes first.
    for (int i = sizeBytes; i-- > 0;) frame += static_cast<char>(size >> (8 * i));
}

/// Adds a random mask, and then the content, combined with the mask.
void AppendMasked(std::string& frame, std::string_view content) {
    static thread_local std::minstd_rand random(std::random_device{}());
    char mask[4];
    for (char& byte : mask) {
        byte = static_cast<char>(random());
        frame += byte;
    }
    for (size_t i = 0; i < content.size(); ++i) frame += static_cast<char>(content[i] ^ mask[i % 4]);
}

}  // namespace

WebSocketClient::WebSocketClient()
    : m_endEvent(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      m_sendEvent(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

WebSocketClient::~WebSocketClient() {
    if (m_socket >= 0) {
        // No frame can follow half a message.
        const bool canSendFrame = m_unsent.empty();
        // Send a closing frame only if the client has called Close(). Without this frame, the server assumes
        // that the connection has broken, and lets the user continue the session over a new one.
        constexpr std::string_view NormalClosure("\x03\xE8", 2);  // the number 1000
        if (m_closed && canSendFrame) SendFrame(Closing, NormalClosure);
        close(m_socket);
    }
    close(m_sendEvent);
    close(m_endEvent);
}

void WebSocketClient::Close() {
    m_closed = true;
    eventfd_write(m_endEvent, 1);
}

/// Blocks until the socket is ready for `events`. Returns false after `limit` or Close().
bool WebSocketClient::WaitForSocket(short events, Time limit) const {
    const int timeout = PollTimeout(limit);
    pollfd polled[] = {{m_socket, events, 0}, {m_endEvent, POLLIN, 0}};
    const pollfd& endEvent = polled[1];

    // Repeat the call if a signal has interrupted it.
    int ready = 0;
    do {
        ready = poll(polled, std::size(polled), timeout);
    } while (ready < 0 && errno == EINTR);

    const bool hasEnded = endEvent.revents != 0;
    return ready > 0 && !hasEnded;
}

/// Opens the TCP connection.
bool WebSocketClient::Open(const std::string& host, const std::string& port, Time limit) {
    addrinfo hints{};
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* addresses = nullptr;
    if (getaddrinfo(host.c_str(), port.c_str(), &hints, &addresses) != 0) return false;

    // A host can have several addresses. Try them in turn until one of them accepts the connection.
    bool isOpen = false;
    for (const addrinfo* address = addresses; address && !isOpen; address = address->ai_next) {
        // Close the socket with which the previous address has failed.
        if (m_socket >= 0) close(m_socket);
        m_socket = socket(address->ai_family, address->ai_socktype | SOCK_CLOEXEC | SOCK_NONBLOCK,
                          address->ai_protocol);
        if (m_socket < 0) continue;

        isOpen = connect(m_socket, address->ai_addr, address->ai_addrlen) == 0;
        // The socket doesn't block, so it may still be connecting.
        const bool isConnecting = !isOpen && errno == EINPROGRESS;
        if (isConnecting && WaitForSocket(POLLOUT, limit)) isOpen = HasConnected(m_socket);
    }
    freeaddrinfo(addresses);
    if (!isOpen) return false;

    // Send small messages at once, instead of collecting them.
    const int enabled = 1;
    setsockopt(m_socket, IPPROTO_TCP, TCP_NODELAY, &enabled, sizeof enabled);
    return true;
}

bool WebSocketClient::Connect(const std::string& address, Time limit) {
    std::string host, port, path;
    return SplitAddress(address, host, port, path) && Open(host, port, limit) &&
           SwitchToWebSocket(host, port, path, limit);
}

/// Asks the server to use the connection as a WebSocket from now on. Returns false if it doesn't agree.
bool WebSocketClient::SwitchToWebSocket(const std::string& host, const std::string& port,
                                        const std::string& path, Time limit) {
    // Any key will do, and the server's reply to it isn't checked, because the other side is always the local
    // server.
    const std::string request =
        "GET " + path + " HTTP/1.1\r\nHost: " + host + ":" + port +
        "\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Version: 13\r\n"
        "Sec-WebSocket-Key: cWVsYiBzdGFuZC1pbiEhIQ==\r\n\r\n";
    if (!WriteBytes(request)) return false;

    // The response ends with an empty line. What follows it belongs to the first WebSocket frame, so read
    // only one byte at a time.
    std::string response;
    while (!response.ends_with("\r\n\r\n")) {
        if (response.size() > LongestResponse) return false;
        if (!Read(1, response, limit)) return false;
    }
    constexpr auto SwitchingProtocols = " 101 ";
    return response.find(SwitchingProtocols) != std::string::npos;
}

/// Blocks until there are bytes to receive. Returns false if the connection has to end, for example after
/// `limit`. Without a limit, this is the case when the server doesn't answer a ping.
bool WebSocketClient::WaitForBytes(Time limit) {
    constexpr auto NoExtension = 0s;
    if (limit != Never) return FlushUntilReadable(limit, NoExtension);

    // While the server still takes unsent bytes, this waits longer than `Silence`.
    if (FlushUntilReadable(std::chrono::steady_clock::now() + Silence, Silence)) return true;
    // The server has been silent. Ask whether it's still there.
    if (!SendFrame(Ping, "")) return false;
    return FlushUntilReadable(std::chrono::steady_clock::now() + Silence, Silence);
}

/// Blocks until the server has sent something, and sends the bytes in `m_unsent` in the meantime. Returns
/// false after `limit` or Close(), or if sending fails. Each time the server takes some of our bytes, it gets
/// at least `extension` more time.
bool WebSocketClient::FlushUntilReadable(Time limit, std::chrono::seconds extension) {
    while (true) {
        pollfd polled[] = {{m_socket, POLLIN, 0}, {m_endEvent, POLLIN, 0}, {m_sendEvent, POLLIN, 0}};
        pollfd& connection = polled[0];
        const pollfd& endEvent = polled[1];
        const pollfd& sendEvent = polled[2];
        {
            std::lock_guard lock(m_sending);
            if (!m_unsent.empty()) connection.events |= POLLOUT;
        }

        const int ready = poll(polled, std::size(polled), PollTimeout(limit));
        const bool isInterrupted = ready < 0 && errno == EINTR;
        if (isInterrupted) continue;
        const bool hasEnded = endEvent.revents != 0;
        if (ready <= 0 || hasEnded) return false;

        // Another thread has left bytes in `m_unsent`. Reset the event; the next round sends them.
        if (sendEvent.revents != 0) {
            eventfd_t ignored;
            eventfd_read(m_sendEvent, &ignored);
        }

        const bool isWritable = connection.revents & POLLOUT;
        if (isWritable) {
            std::lock_guard lock(m_sending);
            if (!Flush()) return false;
            // The server still takes bytes, so give it more time.
            limit = std::max(limit, std::chrono::steady_clock::now() + extension);
        }

        // An error counts as readable, too: the caller gets it from recv().
        const bool isReadable = connection.revents & ~POLLOUT;
        if (isReadable) return true;
    }
}

/// Adds the next `size` received bytes to `bytes`. Returns false if they don't arrive in time.
bool WebSocketClient::Read(size_t size, std::string& bytes, Time limit) {
    while (true) {
        const size_t count = std::min(size, m_arrived.size() - m_readCount);
        bytes.append(m_arrived, m_readCount, count);
        m_readCount += count;
        size -= count;
        if (size == 0) return true;

        if (!ReceiveBytes(limit)) return false;
    }
}

/// Replaces the bytes in `m_arrived`, which have all been read, with the next ones. Blocks until there are
/// some, and returns false if the connection has to end.
bool WebSocketClient::ReceiveBytes(Time limit) {
    // Receive into a buffer of fixed size, because the length that a frame announces can't be trusted.
    constexpr size_t BufferSize = 64u << 10;
    m_arrived.resize(BufferSize);
    m_readCount = 0;

    ssize_t received = -1;
    while (WaitForBytes(limit)) {
        received = recv(m_socket, m_arrived.data(), m_arrived.size(), 0);
        const bool hasToRepeat = received < 0 && (errno == EAGAIN || errno == EINTR);
        if (!hasToRepeat) break;
    }

    m_arrived.resize(static_cast<size_t>(std::max<ssize_t>(received, 0)));
    return received > 0;
}

/// Sends as much of `m_unsent` as the socket takes without blocking. Returns false only if the connection has
/// failed. `m_sending` must be locked, as for WriteBytes().
bool WebSocketClient::Flush() {
    size_t sentBytes = 0;
    bool hasFailed = false;
    while (sentBytes < m_unsent.size()) {
        const ssize_t sent =
            send(m_socket, m_unsent.data() + sentBytes, m_unsent.size() - sentBytes, MSG_NOSIGNAL);
        if (sent >= 0) {
            sentBytes += static_cast<size_t>(sent);
        } else if (errno != EINTR) {
            const bool isBufferFull = errno == EAGAIN;
            hasFailed = !isBufferFull;
            break;
        }
    }
    m_unsent.erase(0, sentBytes);
    return !hasFailed;
}

/// Sends the bytes, or leaves them in `m_unsent` for the receiving thread. Returns false if the connection
/// has failed, or if the server takes the bytes too slowly. `m_sending` must be locked, except while the
/// connection is being opened, when no other thread sends.
bool WebSocketClient::WriteBytes(std::string_view bytes) {
    const bool hasEarlierBytes = !m_unsent.empty();
    m_unsent += bytes;
    // The receiving thread sends these bytes after the earlier ones. Give up if the server takes them too
    // slowly.
    if (hasEarlierBytes) return m_unsent.size() <= LongestMessage;

    if (!Flush()) return false;
    // Wake up the receiving thread, so that it sends the rest.
    if (!m_unsent.empty()) eventfd_write(m_sendEvent, 1);
    return true;
}

bool WebSocketClient::Send(std::string_view message, bool binary) {
    if (SendFrame(binary ? Binary : Text, message)) return true;
    // End the connection: part of the message may have been sent, so no other message can follow.
    eventfd_write(m_endEvent, 1);
    return false;
}

bool WebSocketClient::HasUnsent() {
    std::lock_guard lock(m_sending);
    return !m_unsent.empty();
}

bool WebSocketClient::SendFrame(int kind, std::string_view bytes) {
    std::lock_guard lock(m_sending);
    m_frame.assign(1, static_cast<char>(LastFrame | kind));
    AppendSize(m_frame, bytes.size());
    AppendMasked(m_frame, bytes);
    return WriteBytes(m_frame);
}

bool WebSocketClient::Receive(std::string& message, Time limit) {
    message.clear();
    // A message can consist of several frames.
    while (true) {
        FrameHead head;
        if (!ReadFrameHead(head, limit)) return false;

        const bool isControlFrame = head.kind >= Closing;
        if (isControlFrame) {
            if (!HandleControlFrame(head, limit)) return false;
            continue;
        }

        const bool isTooLong = head.size > LongestMessage - message.size();
        if (isTooLong || !Read(head.size, message, limit)) return false;
        if (head.isLast) return true;
    }
}

bool WebSocketClient::ReadFrameHead(FrameHead& head, Time limit) {
    std::string bytes;
    if (!Read(2, bytes, limit)) return false;
    head.kind = bytes[0] & KindBits;
    head.isLast = bytes[0] & LastFrame;
    head.size = bytes[1] & SizeBits;
    const bool hasSizeBytes = head.size >= SizeIn2Bytes;
    if (!hasSizeBytes) return true;

    std::string sizeBytes;
    if (!Read(head.size == SizeIn2Bytes ? 2 : 8, sizeBytes, limit)) return false;
    // The most significant byte comes first.
    head.size = 0;
    for (const char byte : sizeBytes) head.size = head.size << 8 | static_cast<uint8_t>(byte);
    return true;
}

/// Reads the content of a control frame, and answers a ping. Returns false if the connection has to end.
bool WebSocketClient::HandleControlFrame(const FrameHead& head, Time limit) {
    const bool isTooLong = head.size > LongestControl;
    if (head.kind == Closing || isTooLong) return false;

    std::string content;
    if (!Read(head.size, content, limit)) return false;
    // The answer to a ping has the same content.
    if (head.kind == Ping) return SendFrame(Pong, content);
    return true;
}
