#pragma once

#include "outside/server/Answer.h"
#include "outside/server/Site.h"
#include "outside/server/Wire.h"

#include <boost/asio/steady_timer.hpp>

#include <chrono>
#include <memory>
#include <string>

namespace outside {

/// One connection from its first byte to its last: reads a request, lets the route answer it, sends the
/// answer with the faults of its path, and goes on with the next one.
///
/// An idle one stays open as long as its client likes: that is how the server knows who still needs it.
class Connection {
public:
    Connection(Wire wire, Site& site);
    ~Connection();

    net::awaitable<void> Run();

private:
    using Message = beast::http::request<beast::http::string_body>;

    net::awaitable<Message> ReadMessage();
    net::awaitable<void> Respond(Message message, Request request);
    void CallRoute(const Request& request);
    void ForgetAnswer();
    net::awaitable<void> SendAnswer(const Request& request);
    net::awaitable<void> SendWhole(const Request& request);
    net::awaitable<void> SendStream(bool withBody);
    /// Only the bytes in the middle are body, which faults count and change.
    net::awaitable<void> Send(std::string before, std::string body = "", std::string behind = "");

    /// Until the handler has said more or the time is over.
    net::awaitable<void> Wait(std::chrono::milliseconds time);
    /// Until the client leaves.
    net::awaitable<void> Stall();

    Wire m_wire;
    Site& m_site;
    net::steady_timer m_changed;
    beast::flat_buffer m_received;

    // Of the request in hand:
    std::shared_ptr<Answer> m_answer;
    Fault m_fault;
    std::string m_route;
    uint64_t m_bodySent = 0;
    Held m_held;
};

}  // namespace outside
