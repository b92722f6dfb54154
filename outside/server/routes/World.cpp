#include "outside/server/Clock.h"
#include "outside/server/LiveFile.h"
#include "outside/server/rooms/Programme.h"
#include "outside/server/routes/Control.h"
#include "outside/server/routes/Routes.h"
#include "outside/server/world/Messenger.h"
#include "outside/server/world/Portraits.h"
#include "outside/server/world/Residents.h"
#include "outside/server/world/Shop.h"
#include "outside/server/world/TownGuide.h"
#include "outside/server/world/Venue.h"
#include "outside/server/world/Visit.h"

namespace outside {

namespace {

/// Those who do something by themselves, every half second.
template <typename... Parts>
void Live(LocalServer& server, const std::shared_ptr<Parts>&... parts) {
    server.After(std::chrono::milliseconds(500), [&server, parts...] {
        // One that fails ends nothing but this round.
        Live(server, parts...);
        (parts->Step(), ...);
    });
}

/// POST /control/voices with {"role":"NAME","words":["x"]}: the room says that it has heard them. With
/// {"role":"NAME","ban":60} in place of the words, nobody in any space hears the role for so many seconds, and
/// the next space gives it no token.
void ControlVoices(LocalServer& server, const std::shared_ptr<world::Town>& town,
                   const std::shared_ptr<rooms::Rooms>& rooms) {
    server.Route(
        "POST", "/control/voices", Guarded(server, [town, rooms](const Request& request, Reply reply) {
            const Json order = ParseJson(request.body);
            const auto role = std::find_if(town->roles.begin(), town->roles.end(), [&](const auto& one) {
                return one.second.visit && order.at("role") == one.second.name;
            });
            if (role == town->roles.end()) throw std::invalid_argument("nobody of that name is here");
            if (order.contains("ban")) {
                role->second.bannedUntil = UtcMilliseconds() + order["ban"].get<uint64_t>() * 1000;
                rooms->Silence(role->first, role->second.bannedUntil);
            } else {
                const Json heard = {{"type", "audio"}, {"result", {{"words", order.at("words")}}}};
                if (!rooms->Tell(role->first, heard.dump()))
                    throw std::invalid_argument("the role is in no room");
            }
            reply.Send("done\n");
        }));
}

}  // namespace

/// The worlds' WebSocket at /world and their rooms' at /rooms, for the native libraries (see outside/libs),
/// and the portraits of those who live there.
void AddWorld(LocalServer& server) {
    const auto town = std::make_shared<world::Town>(server.Options().contentFolder, server.Options().roles,
                                                    server.Options().log);
    world::AddPortraits(server, town);
    world::AddShop(server, town);
    constexpr const world::Space& square = world::SpaceWith("Plaza");
    town->people = std::make_shared<LiveFile>(server.Options(), "people.json");
    const auto residents = std::make_shared<world::Residents>(*town, square, server.Options().residents);
    Live(server, residents, std::make_shared<world::Venue>(*town, server),
         std::make_shared<world::TownGuide>(*town, square.Copy(), server.Options()),
         std::make_shared<world::Neighbours>(*town));
    const auto rooms = std::make_shared<rooms::Rooms>(server);
    const auto programme = std::make_shared<rooms::Programme>(server, *rooms);
    server.OnSocket("/rooms", [rooms, programme](const Request&, Socket socket) { rooms->Open(socket); });
    ControlVoices(server, town, rooms);
    const auto messenger = std::make_shared<world::Messenger>(*town, server);
    server.Route("GET", "/voices/*", [messenger](const Request& request, Reply reply) {
        const std::string wav = messenger->ReadVoice(request.path);
        if (wav.empty()) return (void)reply.Status(404).Send("no such message\n");
        // Not as a file: its name stands in the log then, and only those who talk may know it.
        reply.Send(wav, "audio/wav");
    });
    server.OnSocket("/world", [&server, town, rooms, messenger](const Request&, Socket socket) {
        const auto visit = std::make_shared<world::Visit>(*town, server, *rooms, *messenger, socket);
        socket.OnMessage([visit](const std::string& message, bool) { visit->Receive(message); });
        socket.OnClose([visit = visit, town](int code, const std::string&) mutable {
            if (code == 1006) visit->Break();
            visit.reset();
        });
    });
}

}  // namespace outside
