#pragma once

#include "outside/server/Answer.h"
#include "outside/server/Site.h"
#include "outside/server/TcpStream.h"

#include <boost/asio/steady_timer.hpp>

#include <chrono>
#include <memory>
#include <string>

namespace outside {

/// Serves one client connection: reads a request, calls its route, sends the response, and continues with the
/// next request. Also simulates the errors that are set for the path (see Fault).
///
/// Idle connections have no timeout, because an open connection keeps the server from ending by itself (see
/// ServerOptions::linger).
class Connection {
public:
    Connection(TcpStream stream, Site& site);
    ~Connection();

    net::awaitable<void> Run();

private:
    using Message = beast::http::request<beast::http::string_body>;

    net::awaitable<Message> ReadMessage();
    net::awaitable<void> Respond(Message message, Request request);
    net::awaitable<void> ServeSocket(Message opening, Request request, LocalServer::SocketHandler handler);
    void CallRoute(const Request& request);
    void EndRequest();
    /// Returns whether a handler still has a Reply for the current request, and so can still respond to it.
    bool CanHandlerRespond() const { return m_answer.use_count() > 1; }
    net::awaitable<void> SendAnswer(const Request& request);
    net::awaitable<void> SendWholeBody(const Request& request);
    net::awaitable<void> SendStream(bool withBody);
    net::awaitable<void> Send(std::string before, std::string body = "", std::string behind = "");

    net::awaitable<void> Wait(std::chrono::milliseconds time);
    net::awaitable<void> WaitForDisconnect();
    void CloseToFreeMemory();

    TcpStream m_stream;
    Site& m_site;
    /// The timer for Wait(). It is cancelled when `m_answer` has changed.
    net::steady_timer m_waitTimer;
    /// Bytes that have arrived and aren't parsed yet.
    beast::flat_buffer m_received;

    // State of the current request:
    std::shared_ptr<Answer> m_answer;
    Fault m_fault;
    /// The route's method and path.
    std::string m_routeForLog;
    /// Number of bytes of the response body that are sent.
    uint64_t m_sentBodyBytes = 0;
    MemoryUse m_memoryUse;
};

}  // namespace outside
