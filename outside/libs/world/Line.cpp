#include "outside/libs/world/Line.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>
#include <random>

namespace {

constexpr int Text = 1, Closing = 8, Ping = 9, Pong = 10;  // kinds of frames
constexpr uint64_t LongestMessage = 64u << 20;

/// Host and port of "http://host:port/path".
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

int OpenSocket(const std::string& host, const std::string& port) {
    addrinfo hints{}, *found = nullptr;
    hints.ai_socktype = SOCK_STREAM;
    if (getaddrinfo(host.c_str(), port.c_str(), &hints, &found) != 0) return -1;
    int opened = -1;
    for (const addrinfo* one = found; one && opened < 0; one = one->ai_next) {
        opened = socket(one->ai_family, one->ai_socktype | SOCK_CLOEXEC, one->ai_protocol);
        if (opened >= 0 && connect(opened, one->ai_addr, one->ai_addrlen) != 0) {
            close(opened);
            opened = -1;
        }
    }
    freeaddrinfo(found);
    const int yes = 1;
    if (opened >= 0) setsockopt(opened, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    return opened;
}

bool SendAll(int socket, std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t sent = send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent <= 0) return false;
        bytes.remove_prefix(static_cast<size_t>(sent));
    }
    return true;
}

}  // namespace

Line::~Line() {
    if (m_socket >= 0) close(m_socket);
}

void Line::Close() {
    if (m_socket < 0) return;
    // With a farewell, so that the server doesn't take it for a broken line.
    SendFrame(Closing, std::string_view("\x03\xE8", 2));
    shutdown(m_socket, SHUT_RDWR);
}

bool Line::Connect(const std::string& address) {
    std::string host, port, path;
    if (!SplitAddress(address, host, port, path)) return false;
    m_socket = OpenSocket(host, port);
    if (m_socket < 0) return false;
    // The server is ours, so the key may be any, and its echo needn't be checked.
    const std::string opening =
        "GET " + path + " HTTP/1.1\r\nHost: " + host + ":" + port +
        "\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Version: 13\r\n"
        "Sec-WebSocket-Key: cWVsYiBzdGFuZC1pbiEhIQ==\r\n\r\n";
    if (!SendAll(m_socket, opening)) return false;
    std::string answer;
    for (char c; answer.find("\r\n\r\n") == std::string::npos; answer += c) {
        if (answer.size() > 65536 || !ReadAll(&c, 1)) return false;
    }
    return answer.find(" 101 ") != std::string::npos;
}

bool Line::ReadAll(char* bytes, size_t size) {
    while (size > 0) {
        const ssize_t count = recv(m_socket, bytes, size, 0);
        if (count <= 0) return false;
        bytes += count;
        size -= static_cast<size_t>(count);
    }
    return true;
}

bool Line::Send(std::string_view text) { return SendFrame(Text, text); }

bool Line::SendFrame(int kind, std::string_view bytes) {
    std::string frame(1, static_cast<char>(0x80 | kind));
    const size_t size = bytes.size();
    const int digits = size < 126 ? 0 : size < 65536 ? 2 : 8;
    frame += static_cast<char>(0x80 | (digits == 0 ? size : digits == 2 ? 126 : 127));
    for (int i = digits; i-- > 0;) frame += static_cast<char>(size >> (8 * i));
    static thread_local std::minstd_rand random(std::random_device{}());
    char mask[4];
    for (char& c : mask) frame += c = static_cast<char>(random());
    for (size_t i = 0; i < size; ++i) frame += static_cast<char>(bytes[i] ^ mask[i % 4]);
    std::lock_guard lock(m_sending);
    return SendAll(m_socket, frame);
}

bool Line::Receive(std::string& message) {
    message.clear();
    for (;;) {
        char head[2];
        if (!ReadAll(head, 2)) return false;
        const int kind = head[0] & 0x0F;
        uint64_t size = head[1] & 0x7F;
        if (size >= 126) {
            const size_t digits = size == 126 ? 2 : 8;
            char bytes[8];
            if (!ReadAll(bytes, digits)) return false;
            size = 0;
            for (size_t i = 0; i < digits; ++i) size = size << 8 | static_cast<uint8_t>(bytes[i]);
        }
        if (size + message.size() > LongestMessage) return false;
        std::string part(size, '\0');
        if (!ReadAll(part.data(), size)) return false;
        if (kind == Closing) return false;
        if (kind == Ping) SendFrame(Pong, part);
        if (kind >= Closing) continue;
        message += part;
        if (head[0] & 0x80) return true;
    }
}
