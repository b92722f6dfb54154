#pragma once

#include "outside/server/LocalServer.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace outside {

/// Cloud control: pushes named configurations over gRPC, at a port of its own.
///
/// Make it beside a server, and end it first: its callers count as the server's. Who calls must
/// sign with the server's pair. Every function may be called from any thread.
class CloudControl {
public:
    /// Takes another port when this one is taken; 0 takes a free one. `secure` speaks TLS with a certificate
    /// of the server's authority.
    explicit CloudControl(LocalServer& server, uint16_t port = 0, bool secure = false);
    /// Breaks all streams.
    ~CloudControl();

    uint16_t Port() const;

    /// A text for everybody who is there or calls later.
    void Push(const std::string& name, const std::string& content);
    /// The same for any bytes: a TaskResponse with all its fields, or a damaged one.
    void PushBytes(const std::string& message);
    /// Ends all streams behind what was pushed, properly or with an error.
    void EndStreams(bool properly);

    /// What callers have said so far, each a TaskRequest.
    std::vector<std::string> Requests() const;

private:
    class Service;
    std::unique_ptr<Service> m_service;
};

/// What every client waits for at its start: where its content comes from. The server has started.
void PushConfigurations(const LocalServer& server, CloudControl& cloud);

}  // namespace outside
