#include "outside/server/routes/Routes.h"
#include "outside/server/world/Portraits.h"
#include "outside/server/world/Residents.h"
#include "outside/server/world/Visit.h"

namespace outside {

namespace {

void Walk(LocalServer& server, const std::shared_ptr<world::Residents>& residents) {
    server.After(std::chrono::milliseconds(500), [&server, residents] {
        residents->Step();
        Walk(server, residents);
    });
}

}  // namespace

/// The worlds' WebSocket at /world, for the native library (see outside/libs/world), and the portraits of
/// those who live there.
void AddWorld(LocalServer& server) {
    const auto town = std::make_shared<world::Town>(server.Options().contentFolder, server.Options().roles);
    world::AddPortraits(server, town);
    Walk(server,
         std::make_shared<world::Residents>(*town, world::Town::Spaces[0].copy, server.Options().residents));
    server.OnSocket("/world", [&server, town](const Request&, Socket socket) {
        const auto visit = std::make_shared<world::Visit>(*town, server, socket);
        socket.OnMessage([visit](const std::string& message, bool) { visit->Receive(message); });
        socket.OnClose([visit = visit, town](int code, const std::string&) mutable {
            if (code == 1006) visit->Break();
            visit.reset();
        });
    });
}

}  // namespace outside
