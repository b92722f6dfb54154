#include "outside/server/routes/Routes.h"

namespace outside {

/// A WebSocket at /echo that returns each message as it came.
void AddEcho(LocalServer& server) {
    server.OnSocket("/echo", [](const Request&, Socket socket) {
        socket.OnMessage([socket](const std::string& message, bool binary) {
            binary ? socket.SendBinary(message) : socket.SendText(message);
        });
    });
}

}  // namespace outside
