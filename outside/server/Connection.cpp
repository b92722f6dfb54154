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

/// Number of bytes that are read and sent at once, at most.
constexpr uint64_t kMaxPieceSize = 256 << 10;

/// Wait() ends early when the answer has changed, but not when a handler gives up its Reply without a
/// response. So check for that at this interval.
constexpr auto kHandlerCheckInterval = 1s;

/// Thrown to close the connection at once: the client has disconnected, or a fault or a handler asks for it.
struct Ended {};

/// Converts a message to a Request. Moves the body there, so that it isn't in memory twice.
Request ToRequest(http::request<http::string_body>& message, bool secure) {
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

/// Returns the line that goes before a chunk: its size in hexadecimal digits.
std::string ChunkHead(size_t size) {
    char line[24];
    std::snprintf(line, sizeof line, "%zx\r\n", size);
    return line;
}

}  // namespace

Connection::Connection(TcpStream stream, Site& site)
    : m_stream(std::move(stream)),
      m_site(site),
      m_waitTimer(m_stream.get_executor()),
      m_memoryUse(site.memoryUse, [this] { CloseToFreeMemory(); }) {
    ++m_site.connections;
}

Connection::~Connection() {
    EndRequest();
    // The server may end by itself some time after its last connection has closed, see EndWhenQuiet().
    --m_site.connections;
    m_site.quietSince = std::chrono::steady_clock::now();
}

/// Responds to the client's requests, one after the other, until the connection has to close.
net::awaitable<void> Connection::Run() {
    try {
        if (m_stream.IsSecure()) co_await m_stream.Handshake();
        bool isKeptAlive = true;
        while (isKeptAlive) {
            Message message = co_await ReadMessage();
            Request request = ToRequest(message, m_stream.IsSecure());
            isKeptAlive = message.keep_alive();
            co_await Respond(std::move(message), std::move(request));
        }
    } catch (const Ended&) {
        // Only close the connection.
    } catch (const boost::system::system_error& error) {
        // Clients usually disconnect between two requests. Don't log that.
        const bool isNormalEnd = error.code() == http::error::end_of_stream;
        if (!isNormalEnd) m_site.log("connection: " + error.code().message());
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

    // A client that sends this header waits for permission to send the body.
    const bool expectsContinue = EqualsIgnoringCase(parser.get()[http::field::expect], "100-continue");
    if (expectsContinue) co_await Send("HTTP/1.1 100 Continue\r\n\r\n");

    while (!parser.is_done()) {
        co_await http::async_read_some(m_stream, m_received, parser, net::use_awaitable);
        m_memoryUse.Set(parser.get().body().size());
    }
    co_return parser.release();
}

/// Sends the response to one request, or simulates the fault that is set for its path. Throws Ended if the
/// connection has to close afterwards.
net::awaitable<void> Connection::Respond(Message message, Request request) {
    m_site.Remember(request);  // for tests
    m_fault = m_site.TakeFault(request.path);
    m_sentBodyBytes = 0;

    // CallRoute() sets the text for the log. If there is no route for the path, log only the path's first
    // part: the rest may contain a token.
    m_routeForLog = request.method + " " + request.path.substr(0, request.path.find('/', 1)) + " (unknown)";

    if (m_fault.late > 0ms) co_await Wait(m_fault.late);
    if (m_fault.silent) co_await WaitForDisconnect();  // throws when the client has disconnected

    m_answer = std::make_shared<Answer>();
    // The handler's Reply calls this when there is something more to send, or when the response has ended.
    m_answer->onChange = [this, requestSize = request.body.size()] {
        m_memoryUse.Set(requestSize + m_answer->BytesInMemory());
        m_waitTimer.cancel();  // ends Wait()
    };

    auto* socketRoute = beast::websocket::is_upgrade(message) ? m_site.sockets.Find(request.path) : nullptr;
    if (m_fault.status) {
        Reply(m_answer).Status(m_fault.status).Send("simulated error\n");
    } else if (!m_fault.redirect.empty()) {
        Reply(m_answer).Redirect(m_fault.redirect);
    } else if (socketRoute) {
        m_site.log("socket " + socketRoute->first);
        co_await ServeSocket(std::move(message), std::move(request), socketRoute->second);
        throw Ended();  // the WebSocket has taken over `m_stream`
    } else {
        CallRoute(request);
    }

    co_await SendAnswer(request);
    EndRequest();

    // After a wrong Content-Length, the client can't tell where the next response begins.
    if (m_fault.lengthError) throw Ended();
}

/// Opens a WebSocket and returns when it has ended. It takes over `m_stream`, so this connection can't serve
/// further requests.
net::awaitable<void> Connection::ServeSocket(Message opening, Request request,
                                             LocalServer::SocketHandler handler) {
    // Refuse to open a WebSocket if the request has a body. The body would stay in memory as long as the
    // WebSocket is open, and CloseToFreeMemory() can't close a connection that a WebSocket has taken over.
    if (!request.body.empty()) throw Ended();

    auto session = std::make_shared<SocketSession>(std::move(m_stream), m_site);
    co_await session->Run(std::move(opening), std::move(request), std::move(handler));
}

/// Ends the current request. A handler that still has its Reply can't send anything more with it.
void Connection::EndRequest() {
    if (!m_answer) return;
    m_answer->isConnectionDone = true;
    m_answer->onChange = nullptr;
    m_answer = nullptr;
    m_memoryUse.Set(0);
}

/// Calls the handler for the request's method and path, which may respond later. Responds with an error if
/// there is no such handler, or if it throws.
void Connection::CallRoute(const Request& request) {
    auto* route = m_site.routes.Find(request.method + " " + request.path);
    if (!route && request.method == "HEAD") route = m_site.routes.Find("GET " + request.path);
    if (!route) {
        Reply(m_answer).Status(404).Send("there is no route for " + request.method + " " + request.path +
                                         "\n");
        return;
    }

    m_routeForLog = route->first;
    try {
        LocalServer::Handler handler = route->second;  // a copy, since it may replace its own route
        handler(request, Reply(m_answer));
    } catch (const std::exception& error) {
        Reply(m_answer).Status(500).Send(std::string(error.what()) + "\n");
    }
}

/// Waits for the handler's response, and sends it to the client.
net::awaitable<void> Connection::SendAnswer(const Request& request) {
    // Wait until the handler has responded, or has begun to send the body in pieces. If it has given up
    // without a response, respond in its place.
    while (!m_answer->ended && !m_answer->streamed) {
        if (CanHandlerRespond()) {
            co_await Wait(kHandlerCheckInterval);
        } else {
            Reply(m_answer).Status(500).Send("the handler sent no response\n");
        }
    }

    if (m_answer->wholeBody) {
        co_await SendWholeBody(request);
    } else if (m_answer->streamed) {
        const bool withBody = request.method != "HEAD";
        co_await SendStream(withBody);
    } else {
        throw Ended();  // the handler has called Reply::Abort()
    }
}

/// Sends a response whose body is known as a whole. If the client has asked for a range of the body, sends
/// only that.
net::awaitable<void> Connection::SendWholeBody(const Request& request) {
    const std::string range = request.method == "GET" ? request.Header("Range") : "";
    Delivery delivery = PlanDelivery(*m_answer, range, m_fault);

    const std::string file = m_answer->fileName.empty() ? "" : " " + m_answer->fileName;
    m_site.log(m_routeForLog + " " + std::to_string(delivery.status) + file);

    const bool hasOnlyHead = request.method == "HEAD" || delivery.count == 0;
    if (hasOnlyHead) {
        co_await Send(std::move(delivery.head));
        co_return;
    }

    // With a speed limit, send 20 pieces per second.
    const bool isSlowed = m_fault.speed > 0;
    const uint64_t pieceSize =
        isSlowed ? std::clamp<uint64_t>(m_fault.speed / 20, 1, kMaxPieceSize) : kMaxPieceSize;
    while (delivery.count > 0) {
        std::string piece = m_answer->wholeBody->read(delivery.from, std::min(delivery.count, pieceSize));
        if (piece.empty()) throw Ended();  // the file has become shorter meanwhile
        delivery.from += piece.size();
        delivery.count -= piece.size();
        const std::chrono::milliseconds pause(isSlowed ? 1000 * piece.size() / m_fault.speed : 0);

        // Status line and headers go before the first piece only.
        std::string head = std::exchange(delivery.head, "");
        co_await Send(std::move(head), std::move(piece));
        if (pause > 0ms) co_await Wait(pause);
    }
}

/// Sends a response whose body comes piece by piece from the handler. Ends after the last piece.
net::awaitable<void> Connection::SendStream(bool withBody) {
    m_site.log(m_routeForLog + " " + std::to_string(m_answer->status) + " (streamed)");
    const bool isChunked = FindHeader(m_answer->headers, "Content-Length").empty();
    co_await Send(StreamHead(*m_answer));
    if (!withBody) co_return;

    for (;;) {
        while (!m_answer->pieces.empty()) {
            std::string piece = std::move(m_answer->pieces.front());
            m_answer->pieces.pop_front();
            std::string before = isChunked ? ChunkHead(piece.size()) : "";
            std::string behind = isChunked ? "\r\n" : "";
            co_await Send(std::move(before), std::move(piece), std::move(behind));
            // The piece is no longer in memory: let onChange() update `m_memoryUse`.
            m_answer->onChange();
        }
        if (m_answer->aborted) throw Ended();
        if (m_answer->ended) break;
        if (!CanHandlerRespond()) throw Ended();  // nobody is left who could complete the response
        co_await Wait(kHandlerCheckInterval);
    }

    // An empty chunk ends the body.
    if (isChunked) co_await Send("0\r\n\r\n");
}

/// Sends the three texts in this order. `body` is a part of the response body; faults change only this part,
/// and count only its bytes. `before` and `behind` are headers or the marks around a chunk.
net::awaitable<void> Connection::Send(std::string before, std::string body, std::string behind) {
    // A fault can break off the body after a number of bytes. Then send only what comes before that.
    constexpr uint64_t Never = std::numeric_limits<uint64_t>::max();
    const uint64_t maxBodyBytes =
        std::min(m_fault.cutAfter.value_or(Never), m_fault.stallAfter.value_or(Never));
    const bool breaksOff = m_sentBodyBytes + body.size() > maxBodyBytes;
    if (breaksOff) {
        body.resize(maxBodyBytes - m_sentBodyBytes);
        behind.clear();
    }

    if (m_fault.otherBytes) {
        for (char& byte : body) byte ^= 1;  // makes every byte wrong
    }

    m_sentBodyBytes += body.size();
    std::array<net::const_buffer, 3> all = {net::buffer(before), net::buffer(body), net::buffer(behind)};
    co_await net::async_write(m_stream, all, net::use_awaitable);
    if (!breaksOff) co_return;

    const bool closes = m_fault.cutAfter == maxBodyBytes;
    if (closes) throw Ended();
    co_await WaitForDisconnect();  // leaves the connection open, but sends nothing more
}

/// Waits until `m_answer` has changed or `time` has passed. Throws if the client has disconnected.
net::awaitable<void> Connection::Wait(std::chrono::milliseconds time) {
    const auto end = std::chrono::steady_clock::now() + time;
    while (std::chrono::steady_clock::now() < end) {
        // Nothing is read during the wait, so check regularly whether the client has disconnected.
        m_waitTimer.expires_at(std::min(end, std::chrono::steady_clock::now() + 200ms));
        // The timer is cancelled when `m_answer` has changed.
        const auto [cancelled] = co_await m_waitTimer.async_wait(net::as_tuple(net::use_awaitable));
        if (m_stream.HasClientDisconnected()) throw Ended();
        if (cancelled) co_return;
    }
}

/// Waits until the client disconnects, then throws.
net::awaitable<void> Connection::WaitForDisconnect() {
    for (;;) co_await Wait(1h);
}

/// Called by MemoryUse if all connections together hold too much data.
void Connection::CloseToFreeMemory() {
    m_site.log("connection: closed, because too much unsent or incomplete data was waiting in memory");
    m_stream.Close();
}

}  // namespace outside
