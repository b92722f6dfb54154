#pragma once

#include "outside/server/LocalServer.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace outside {

/// The cloud-control service: pushes named configurations to clients over gRPC, at a port of its own.
///
/// Create this after the LocalServer and destroy it first, because its connections count as connections of
/// that server. Clients must sign with the server's key pair. All functions can be called from any thread.
class CloudControl {
public:
    /// Listens on `port`, or on a free one if `port` is 0 or taken. `secure` turns on TLS, with a certificate
    /// from the server's own certificate authority.
    explicit CloudControl(LocalServer& server, uint16_t port = 0, bool secure = false);
    /// Cancels all streams.
    ~CloudControl();

    uint16_t Port() const;

    /// Sends a configuration to all clients that are connected now, and to those that connect later.
    void Push(const std::string& name, const std::string& content);
    /// Sends `message` unchanged to the same clients as Push(). With this, a test can send a TaskResponse
    /// with any fields, or a damaged one.
    void PushBytes(const std::string& message);
    /// Ends all streams after everything that was pushed is sent. If `properly` is false, they end with an
    /// error.
    void EndStreams(bool properly);

    /// Returns the messages from clients so far. Each is a serialized TaskRequest.
    std::vector<std::string> Requests() const;

private:
    class Service;
    std::unique_ptr<Service> m_service;
};

/// Pushes what every client waits for at its start, such as the address of its content. Call this after the
/// server has started.
void PushConfigurations(const LocalServer& server, CloudControl& cloud);

}  // namespace outside
