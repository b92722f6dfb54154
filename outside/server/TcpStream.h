#pragma once

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/ssl.hpp>
#include <boost/beast/websocket.hpp>
#include <boost/beast/websocket/ssl.hpp>

#include <netinet/tcp.h>

#include <memory>

namespace outside {

namespace net = boost::asio;
namespace beast = boost::beast;
using net::ip::tcp;

/// A TCP connection with or without TLS. This is one type for both, so that the code that uses it is compiled
/// only once.
class TcpStream {
public:
    using executor_type = tcp::socket::executor_type;

    explicit TcpStream(tcp::socket socket) : m_plain(std::make_unique<tcp::socket>(std::move(socket))) {}
    TcpStream(tcp::socket socket, net::ssl::context& tls)
        : m_secure(std::make_unique<Secure>(std::move(socket), tls)) {}

    bool IsSecure() const { return m_secure != nullptr; }
    tcp::socket& TcpSocket() { return m_secure ? m_secure->next_layer() : *m_plain; }
    executor_type get_executor() { return TcpSocket().get_executor(); }

    /// Closes the connection. The client still receives everything that was sent before.
    void Close() {
        const bool isTakenOver = !m_plain && !m_secure;
        if (isTakenOver) return;  // a WebSocket uses the connection now, see SocketSession

        beast::error_code ignored;
        TcpSocket().shutdown(tcp::socket::shutdown_send, ignored);
        TcpSocket().close(ignored);
    }

    /// Performs the TLS handshake. Call this only if IsSecure() returns true.
    net::awaitable<void> Handshake() {
        return m_secure->async_handshake(net::ssl::stream_base::server, net::use_awaitable);
    }

    /// Returns whether the client has disconnected. This works even while some of its data is still unread.
    bool HasClientDisconnected() {
        tcp_info info{};
        socklen_t size = sizeof info;
        const bool hasFailed =
            getsockopt(TcpSocket().native_handle(), IPPROTO_TCP, TCP_INFO, &info, &size) != 0;
        return hasFailed || info.tcpi_state != TCP_ESTABLISHED;
    }

    /// Asio and Beast call this function to receive data.
    template <class Buffers, class Handler>
    void async_read_some(const Buffers& buffers, Handler&& handler) {
        if (m_secure)
            m_secure->async_read_some(buffers, std::forward<Handler>(handler));
        else
            m_plain->async_read_some(buffers, std::forward<Handler>(handler));
    }

    /// Asio and Beast call this function to send data.
    template <class Buffers, class Handler>
    void async_write_some(const Buffers& buffers, Handler&& handler) {
        if (m_secure)
            m_secure->async_write_some(buffers, std::forward<Handler>(handler));
        else
            m_plain->async_write_some(buffers, std::forward<Handler>(handler));
    }

    /// Beast calls this function and the next one to end a WebSocket.
    template <class Handler>
    friend void async_teardown(beast::role_type role, TcpStream& stream, Handler&& handler) {
        using beast::websocket::async_teardown;
        if (stream.m_secure)
            async_teardown(role, *stream.m_secure, std::forward<Handler>(handler));
        else
            async_teardown(role, *stream.m_plain, std::forward<Handler>(handler));
    }
    friend void beast_close_socket(TcpStream& stream) { stream.Close(); }

private:
    using Secure = beast::ssl_stream<tcp::socket>;
    std::unique_ptr<tcp::socket> m_plain;
    std::unique_ptr<Secure> m_secure;
};

}  // namespace outside
