#include "outside/server/routes/Routes.h"

namespace outside {

/// Adds a WebSocket at /echo that sends each message back unchanged.
void AddEcho(LocalServer& server) {
    server.OnSocket("/echo", [](const Request&, Socket socket) {
        socket.OnMessage([socket](const std::string& message, bool binary) {
            if (binary)
                socket.SendBinary(message);
            else
                socket.SendText(message);
        });
    });
}

}  // namespace outside
