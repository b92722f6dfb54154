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

/// Calls Update() on all `parts` every half second.
template <typename... Parts>
void UpdateRegularly(LocalServer& server, const std::shared_ptr<Parts>&... parts) {
    server.After(std::chrono::milliseconds(500), [&server, parts...] {
        // Schedule the next round before this one, so that an exception doesn't end all rounds.
        UpdateRegularly(server, parts...);
        (parts->Update(), ...);
    });
}

/// Adds POST /control/voices, which needs the control key. In the body, `role` is the name of a player. With
/// {"role":"NAME","words":["x"]}, the player's voice room reports that the player has said these forbidden
/// words. With {"role":"NAME","ban":60}, nobody in any space hears the player for 60 seconds, and the player
/// gets no token for the voice room of any space in that time.
void AddVoiceControl(LocalServer& server, const std::shared_ptr<world::Town>& town,
                     const std::shared_ptr<rooms::Rooms>& rooms) {
    server.Route(
        "POST", "/control/voices", WithControlKey(server, [town, rooms](const Request& request, Reply reply) {
            const Json order = ParseJson(request.body);
            const auto role = std::find_if(town->roles.begin(), town->roles.end(), [&](const auto& one) {
                return one.second.visit && order.at("role") == one.second.name;
            });
            if (role == town->roles.end()) throw std::invalid_argument("no player with this name is online");
            if (order.contains("ban")) {
                role->second.bannedUntil = UtcMilliseconds() + order["ban"].get<uint64_t>() * 1000;
                rooms->Silence(role->first, role->second.bannedUntil);
            } else {
                const Json heard = {{"type", "audio"}, {"result", {{"words", order.at("words")}}}};
                if (!rooms->SendMessage(role->first, heard.dump()))
                    throw std::invalid_argument("the player is in no voice room");
            }
            reply.Send("done\n");
        }));
}

}  // namespace

/// Adds the WebSockets of the world server, /world, and of its voice rooms, /rooms. The client's native
/// libraries connect to them (see outside/libs). Also adds portraits, the coin shop and voice messages.
void AddWorld(LocalServer& server) {
    const auto town = std::make_shared<world::Town>(server.Options().contentFolder,
                                                    server.Options().rolesFile, server.Options().log);
    world::AddPortraits(server, town);
    world::AddShop(server, town);
    constexpr const world::Space& square = world::SpaceWithScene("Plaza");
    town->people = std::make_shared<LiveFile>(server.Options(), "people.json");
    const auto residents = std::make_shared<world::Residents>(*town, square, server.Options().residents);
    UpdateRegularly(server, residents, std::make_shared<world::Venue>(*town, server),
                    std::make_shared<world::TownGuide>(*town, square.CopyId(), server.Options()),
                    std::make_shared<world::ResidentFriendships>(*town));
    const auto rooms = std::make_shared<rooms::Rooms>(server);
    const auto programme = std::make_shared<rooms::Programme>(server, *rooms);
    server.OnSocket("/rooms",
                    [rooms, programme](const Request&, Socket socket) { rooms->AcceptSocket(socket); });
    AddVoiceControl(server, town, rooms);
    const auto messenger = std::make_shared<world::Messenger>(*town, server);
    server.Route("GET", "/voices/*", [messenger](const Request& request, Reply reply) {
        const std::string wav = messenger->ReadVoice(request.path);
        if (wav.empty()) return (void)reply.Status(404).Send("no such message\n");
        // Don't use SendFile(), which would write the file's name to the log. Only the two users who talk to
        // each other may know it.
        reply.Send(wav, "audio/wav");
    });
    server.OnSocket("/world", [&server, town, rooms, messenger](const Request&, Socket socket) {
        const auto visit = std::make_shared<world::Visit>(*town, server, *rooms, *messenger, socket);
        socket.OnMessage([visit](const std::string& message, bool) { visit->Receive(message); });
        socket.OnClose([visit = visit, town](int code, const std::string&) mutable {
            if (code == 1006) visit->OnConnectionLost();
            visit.reset();
        });
    });
}

}  // namespace outside
