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
#include <random>

using namespace std::chrono_literals;

namespace {

constexpr int Text = 1, Binary = 2, Closing = 8, Ping = 9, Pong = 10;  // kinds of WebSocket frames
constexpr uint64_t LongestMessage = 64u << 20, LongestControl = 125;
constexpr size_t LongestOpening = 64u << 10;
/// If the server has sent nothing for this time, it gets a ping. If it still sends nothing for the same time
/// again, the connection ends.
constexpr auto Silence = 4s;

/// Splits an address such as "http://host:port/path" into its parts. Without a port, it's 80; without a path,
/// it's "/". Returns false if the address doesn't begin with "http://" or has no host.
bool SplitAddress(const std::string& address, std::string& host, std::string& port, std::string& path) {
    const size_t begin = address.find("://");
    if (begin == std::string::npos || address.substr(0, begin) != "http") return false;
    const size_t slash = std::min(address.find('/', begin + 3), address.size());
    host = address.substr(begin + 3, slash - begin - 3);
    path = slash < address.size() ? address.substr(slash) : "/";
    const size_t colon = host.find(':');
    port = colon == std::string::npos ? "80" : host.substr(colon + 1);
    host.resize(std::min(colon, host.size()));
    return !host.empty();
}

}  // namespace

WebSocketClient::WebSocketClient()
    : m_endEvent(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      m_sendEvent(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

WebSocketClient::~WebSocketClient() {
    if (m_socket >= 0) {
        // Send a closing frame only after Close(). Without this frame, the server assumes that the connection
        // has broken, and lets the user continue the session over a new one.
        if (m_closed && m_left.empty()) SendFrame(Closing, std::string_view("\x03\xE8", 2));
        close(m_socket);
    }
    close(m_sendEvent);
    close(m_endEvent);
}

void WebSocketClient::Close() {
    m_closed = true;
    eventfd_write(m_endEvent, 1);
}

bool WebSocketClient::Wait(short events, Time limit) const {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(limit - std::chrono::steady_clock::now());
    const int milliseconds =
        limit == Never ? -1 : static_cast<int>(std::clamp<int64_t>(left.count(), 0, 1 << 30));
    pollfd either[] = {{m_socket, events, 0}, {m_endEvent, POLLIN, 0}};
    int ready;
    do ready = poll(either, 2, milliseconds);
    while (ready < 0 && errno == EINTR);
    return ready > 0 && either[1].revents == 0;
}

bool WebSocketClient::Open(const std::string& host, const std::string& port, Time limit) {
    addrinfo hints{}, *found = nullptr;
    hints.ai_socktype = SOCK_STREAM;
    if (getaddrinfo(host.c_str(), port.c_str(), &hints, &found) != 0) return false;
    bool open = false;
    for (const addrinfo* one = found; one && !open; one = one->ai_next) {
        if (m_socket >= 0) close(m_socket);
        m_socket = socket(one->ai_family, one->ai_socktype | SOCK_CLOEXEC | SOCK_NONBLOCK, one->ai_protocol);
        if (m_socket < 0) continue;
        open = connect(m_socket, one->ai_addr, one->ai_addrlen) == 0;
        if (open || errno != EINPROGRESS || !Wait(POLLOUT, limit)) continue;
        int error = 0;
        socklen_t size = sizeof error;
        open = getsockopt(m_socket, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0;
    }
    freeaddrinfo(found);
    const int yes = 1;
    if (open) setsockopt(m_socket, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    return open;
}

bool WebSocketClient::Connect(const std::string& address, Time limit) {
    std::string host, port, path;
    if (!SplitAddress(address, host, port, path) || !Open(host, port, limit)) return false;
    // Any key will do, and the server's reply to it isn't checked, because the other side is always the local
    // server.
    const std::string opening =
        "GET " + path + " HTTP/1.1\r\nHost: " + host + ":" + port +
        "\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Version: 13\r\n"
        "Sec-WebSocket-Key: cWVsYiBzdGFuZC1pbiEhIQ==\r\n\r\n";
    if (!WriteBytes(opening)) return false;
    std::string answer;
    while (!answer.ends_with("\r\n\r\n")) {
        if (answer.size() > LongestOpening || !Read(1, answer, limit)) return false;
    }
    return answer.find(" 101 ") != std::string::npos;
}

bool WebSocketClient::WaitForBytes(Time limit) {
    if (limit != Never) return FlushUntilReadable(limit, 0s);
    const auto within = [] { return std::chrono::steady_clock::now() + Silence; };
    return FlushUntilReadable(within(), Silence) ||
           (SendFrame(Ping, "") && FlushUntilReadable(within(), Silence));
}

bool WebSocketClient::FlushUntilReadable(Time limit, std::chrono::seconds more) {
    while (true) {
        pollfd any[] = {{m_socket, POLLIN, 0}, {m_endEvent, POLLIN, 0}, {m_sendEvent, POLLIN, 0}};
        {
            std::lock_guard lock(m_sending);
            if (!m_left.empty()) any[0].events |= POLLOUT;
        }
        const auto left =
            std::chrono::ceil<std::chrono::milliseconds>(limit - std::chrono::steady_clock::now());
        const int ready = poll(any, 3, static_cast<int>(std::clamp<int64_t>(left.count(), 0, 1 << 30)));
        if (ready < 0 && errno == EINTR) continue;
        if (ready <= 0 || any[1].revents != 0) return false;
        eventfd_t ignored;
        if (any[2].revents != 0) eventfd_read(m_sendEvent, &ignored);
        if (any[0].revents & POLLOUT) {
            std::lock_guard lock(m_sending);
            if (!Flush()) return false;
            limit = std::max(limit, std::chrono::steady_clock::now() + more);
        }
        if (any[0].revents & ~POLLOUT) return true;
    }
}

bool WebSocketClient::Read(size_t size, std::string& bytes, Time limit) {
    while (true) {
        const size_t count = std::min(size, m_arrived.size() - m_read);
        bytes.append(m_arrived, m_read, count);
        m_read += count;
        size -= count;
        if (size == 0) return true;
        // Receive into a buffer of fixed size, because the length that a frame announces can't be trusted.
        m_arrived.resize(64u << 10);
        m_read = 0;
        ssize_t received = -1;
        while (WaitForBytes(limit)) {
            received = recv(m_socket, m_arrived.data(), m_arrived.size(), 0);
            if (received >= 0 || (errno != EAGAIN && errno != EINTR)) break;
        }
        m_arrived.resize(static_cast<size_t>(std::max<ssize_t>(received, 0)));
        if (received <= 0) return false;
    }
}

bool WebSocketClient::Flush() {
    ssize_t sent = 0;
    size_t all = 0;
    while (all < m_left.size() && (sent >= 0 || errno == EINTR)) {
        sent = send(m_socket, m_left.data() + all, m_left.size() - all, MSG_NOSIGNAL);
        if (sent > 0) all += static_cast<size_t>(sent);
    }
    m_left.erase(0, all);
    return sent >= 0 || errno == EAGAIN;
}

bool WebSocketClient::WriteBytes(std::string_view bytes) {
    const bool first = m_left.empty();
    m_left += bytes;
    if (!first) return m_left.size() <= LongestMessage;
    if (!Flush()) return false;
    if (!m_left.empty()) eventfd_write(m_sendEvent, 1);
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
    return !m_left.empty();
}

bool WebSocketClient::SendFrame(int kind, std::string_view bytes) {
    std::lock_guard lock(m_sending);
    std::string& frame = m_frame;
    frame.assign(1, static_cast<char>(0x80 | kind));
    const size_t size = bytes.size();
    const int digits = size < 126 ? 0 : size < 65536 ? 2 : 8;
    frame += static_cast<char>(0x80 | (digits == 0 ? size : digits == 2 ? 126 : 127));
    for (int i = digits; i-- > 0;) frame += static_cast<char>(size >> (8 * i));
    static thread_local std::minstd_rand random(std::random_device{}());
    char mask[4];
    for (char& c : mask) frame += c = static_cast<char>(random());
    for (size_t i = 0; i < size; ++i) frame += static_cast<char>(bytes[i] ^ mask[i % 4]);
    return WriteBytes(frame);
}

bool WebSocketClient::Receive(std::string& message, Time limit) {
    message.clear();
    for (;;) {
        std::string head;
        if (!Read(2, head, limit)) return false;
        const int kind = head[0] & 0x0F;
        uint64_t size = head[1] & 0x7F;
        if (size >= 126) {
            std::string digits;
            if (!Read(size == 126 ? 2 : 8, digits, limit)) return false;
            size = 0;
            for (const char digit : digits) size = size << 8 | static_cast<uint8_t>(digit);
        }
        if (kind >= Closing) {
            std::string control;
            if (kind == Closing || size > LongestControl || !Read(size, control, limit)) return false;
            if (kind == Ping && !SendFrame(Pong, control)) return false;
            continue;
        }
        if (size > LongestMessage - message.size() || !Read(size, message, limit)) return false;
        if (head[0] & 0x80) return true;
    }
}
