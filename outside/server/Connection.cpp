#include "outside/server/Connection.h"

#include "outside/server/Delivery.h"
#include "outside/server/SocketSession.h"
#include "outside/server/Text.h"

#include <boost/asio/write.hpp>
#include <boost/beast/http.hpp>

#include <algorithm>
#include <array>
#include <cstdio>
#include <limits>
#include <utility>

namespace outside {

namespace http = beast::http;
using namespace std::chrono_literals;

namespace {

constexpr uint64_t kPiece = 256 << 10;

/// Thrown to close the connection at once: the client has disconnected, or a fault or a handler asks for it.
struct Ended {};

Request Translate(http::request<http::string_body>& message, bool secure) {
    Request request;
    request.method = std::string(message.method_string());
    request.target = std::string(message.target());
    request.path = DecodePercent(request.target.substr(0, request.target.find('?')));
    for (const auto& field : message) {
        request.headers.emplace_back(std::string(field.name_string()), std::string(field.value()));
    }
    request.body = std::move(message.body());
    request.secure = secure;
    return request;
}

}  // namespace

Connection::Connection(TcpStream stream, Site& site)
    : m_stream(std::move(stream)),
      m_site(site),
      m_changed(m_stream.get_executor()),
      m_memoryUse(site.memoryUse, [this] {
          m_site.log("connection: closed, because too much unsent or incomplete data was waiting in memory");
          m_stream.Close();
      }) {
    ++m_site.connections;
}

Connection::~Connection() {
    ForgetAnswer();
    --m_site.connections;
    m_site.quietSince = std::chrono::steady_clock::now();
}

net::awaitable<void> Connection::Run() {
    try {
        if (m_stream.IsSecure()) co_await m_stream.Handshake();
        bool goesOn = true;
        while (goesOn) {
            Message message = co_await ReadMessage();
            Request request = Translate(message, m_stream.IsSecure());
            goesOn = message.keep_alive();
            co_await Respond(std::move(message), std::move(request));
        }
    } catch (const Ended&) {
    } catch (const boost::system::system_error& error) {
        if (error.code() != http::error::end_of_stream) m_site.log("connection: " + error.code().message());
    } catch (const std::exception& error) {
        m_site.log(std::string("connection: ") + error.what());
    }
    m_stream.Close();
}

net::awaitable<Connection::Message> Connection::ReadMessage() {
    http::request_parser<http::string_body> parser;
    parser.body_limit(limits::Message);
    parser.header_limit(limits::Head);
    co_await http::async_read_header(m_stream, m_received, parser, net::use_awaitable);
    if (EqualsIgnoringCase(parser.get()[http::field::expect], "100-continue")) {
        co_await Send("HTTP/1.1 100 Continue\r\n\r\n");
    }
    while (!parser.is_done()) {
        co_await http::async_read_some(m_stream, m_received, parser, net::use_awaitable);
        m_memoryUse.Set(parser.get().body().size());
    }
    co_return parser.release();
}

net::awaitable<void> Connection::Respond(Message message, Request request) {
    m_site.Remember(request);
    m_fault = m_site.TakeFault(request.path);
    m_bodySent = 0;
    // If no route knows the path, log only its first part: the rest may contain a token.
    m_route = request.method + " " + request.path.substr(0, request.path.find('/', 1)) + " (unknown)";
    if (m_fault.late > 0ms) co_await Wait(m_fault.late);
    if (m_fault.silent) co_await Stall();

    m_answer = std::make_shared<Answer>();
    m_answer->wake = [this, body = request.body.size()] {
        m_memoryUse.Set(body + m_answer->Size());
        m_changed.cancel();
    };
    auto* socket = beast::websocket::is_upgrade(message) ? m_site.sockets.Find(request.path) : nullptr;
    if (m_fault.status) {
        Reply(m_answer).Status(m_fault.status).Send("simulated error\n");
    } else if (!m_fault.redirect.empty()) {
        Reply(m_answer).Redirect(m_fault.redirect);
    } else if (socket) {
        m_site.log("socket " + socket->first);
        // Refuse to open a WebSocket if the request has a body. The body would stay in memory as long as the
        // WebSocket is open, and `m_memoryUse` couldn't close that connection.
        if (!request.body.empty()) throw Ended();
        auto session = std::make_shared<SocketSession>(std::move(m_stream), m_site);
        co_await session->Run(std::move(message), std::move(request), socket->second);
        throw Ended();
    } else {
        CallRoute(request);
    }
    co_await SendAnswer(request);
    ForgetAnswer();
    if (m_fault.lengthError) throw Ended();
}

void Connection::ForgetAnswer() {
    if (!m_answer) return;
    m_answer->gone = true;
    m_answer->wake = nullptr;
    m_answer = nullptr;
    m_memoryUse.Set(0);
}

void Connection::CallRoute(const Request& request) {
    auto* route = m_site.routes.Find(request.method + " " + request.path);
    if (!route && request.method == "HEAD") route = m_site.routes.Find("GET " + request.path);
    if (!route) {
        Reply(m_answer).Status(404).Send("there is no route for " + request.method + " " + request.path +
                                         "\n");
        return;
    }
    m_route = route->first;
    try {
        LocalServer::Handler handler = route->second;  // a copy, since it may replace its own route
        handler(request, Reply(m_answer));
    } catch (const std::exception& error) {
        Reply(m_answer).Status(500).Send(std::string(error.what()) + "\n");
    }
}

net::awaitable<void> Connection::SendAnswer(const Request& request) {
    while (!m_answer->ended && !m_answer->streamed) {
        if (m_answer.use_count() > 1) {
            co_await Wait(1s);
        } else {
            Reply(m_answer).Status(500).Send("the handler sent no response\n");
        }
    }
    if (m_answer->wholeBody) {
        co_await SendWholeBody(request);
    } else if (m_answer->streamed) {
        co_await SendStream(request.method != "HEAD");
    } else {
        throw Ended();  // aborted before the first byte
    }
}

net::awaitable<void> Connection::SendWholeBody(const Request& request) {
    std::string range = request.method == "GET" ? request.Header("Range") : "";
    Delivery delivery = PlanDelivery(*m_answer, range, m_fault);
    std::string file = m_answer->file.empty() ? "" : " " + m_answer->file;
    m_site.log(m_route + " " + std::to_string(delivery.status) + file);
    if (request.method == "HEAD" || delivery.count == 0) {
        co_await Send(std::move(delivery.head));
        co_return;
    }
    // With a speed limit, send 20 pieces per second.
    const uint64_t largest = m_fault.speed ? std::clamp<uint64_t>(m_fault.speed / 20, 1, kPiece) : kPiece;
    while (delivery.count > 0) {
        std::string piece = m_answer->wholeBody->read(delivery.from, std::min(delivery.count, largest));
        if (piece.empty()) throw Ended();  // the file has become shorter meanwhile
        delivery.from += piece.size();
        delivery.count -= piece.size();
        const std::chrono::milliseconds pause(m_fault.speed ? 1000 * piece.size() / m_fault.speed : 0);
        co_await Send(std::exchange(delivery.head, ""), std::move(piece));
        if (pause > 0ms) co_await Wait(pause);
    }
}

net::awaitable<void> Connection::SendStream(bool withBody) {
    m_site.log(m_route + " " + std::to_string(m_answer->status) + " (streamed)");
    bool chunked = FindHeader(m_answer->headers, "Content-Length").empty();
    co_await Send(StreamHead(*m_answer));
    while (withBody) {
        while (!m_answer->pieces.empty()) {
            std::string piece = std::move(m_answer->pieces.front());
            m_answer->pieces.pop_front();
            char size[24] = "";
            if (chunked) std::snprintf(size, sizeof size, "%zx\r\n", piece.size());
            co_await Send(size, std::move(piece), chunked ? "\r\n" : "");
            // The piece is no longer in memory: let wake() update `m_memoryUse`.
            m_answer->wake();
        }
        if (m_answer->aborted) throw Ended();
        if (m_answer->ended) break;
        if (m_answer.use_count() == 1) throw Ended();  // no handler is left that could end it
        co_await Wait(1s);
    }
    if (chunked && withBody) co_await Send("0\r\n\r\n");
}

net::awaitable<void> Connection::Send(std::string before, std::string body, std::string behind) {
    constexpr uint64_t never = std::numeric_limits<uint64_t>::max();
    uint64_t limit = std::min(m_fault.cutAfter.value_or(never), m_fault.stallAfter.value_or(never));
    bool stops = m_bodySent + body.size() > limit;
    if (stops) {
        body.resize(limit - m_bodySent);
        behind.clear();
    }
    if (m_fault.otherBytes) std::for_each(body.begin(), body.end(), [](char& byte) { byte ^= 1; });
    m_bodySent += body.size();
    std::array<net::const_buffer, 3> all = {net::buffer(before), net::buffer(body), net::buffer(behind)};
    co_await net::async_write(m_stream, all, net::use_awaitable);
    if (stops && m_fault.cutAfter == limit) throw Ended();
    if (stops) co_await Stall();
}

net::awaitable<void> Connection::Wait(std::chrono::milliseconds time) {
    auto end = std::chrono::steady_clock::now() + time;
    while (std::chrono::steady_clock::now() < end) {
        // Nothing is read during the wait, so check regularly whether the client has disconnected.
        m_changed.expires_at(std::min(end, std::chrono::steady_clock::now() + 200ms));
        auto [woken] = co_await m_changed.async_wait(net::as_tuple(net::use_awaitable));
        if (m_stream.PeerHasGone()) throw Ended();
        if (woken) co_return;
    }
}

net::awaitable<void> Connection::Stall() {
    for (;;) co_await Wait(1h);
}

}  // namespace outside
