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

/// Adds POST /control/voices, with which developers can try out bans. It needs the control key. In the body,
/// `role` is the name of a player. With {"role":"NAME","words":["x"]}, the player's voice room reports that
/// the player has said these forbidden words. With {"role":"NAME","ban":60}, nobody in any space hears the
/// player for 60 seconds, and the player gets no token for the voice room of any space in that time.
void AddVoiceControl(LocalServer& server, const std::shared_ptr<world::Town>& town,
                     const std::shared_ptr<rooms::Rooms>& rooms) {
    const auto onPost = [town, rooms](const Request& request, Reply reply) {
        const Json command = ParseJson(request.body);
        const auto found = std::find_if(town->roles.begin(), town->roles.end(), [&](const auto& entry) {
            const bool hasClient = entry.second.visit != nullptr;
            return hasClient && command.at("role") == entry.second.name;
        });
        if (found == town->roles.end()) throw std::invalid_argument("no player with this name is online");

        auto& [id, role] = *found;
        if (command.contains("ban")) {
            role.bannedUntil = UtcMilliseconds() + command["ban"].get<uint64_t>() * 1000;
            rooms->Mute(id, role.bannedUntil);
        } else {
            // When the client gets this report, it asks the world server to mute the player.
            const Json report = {{"type", "audio"}, {"result", {{"words", command.at("words")}}}};
            const bool isSent = rooms->SendMessage(id, report.dump());
            if (!isSent) throw std::invalid_argument("the player is in no voice room");
        }
        reply.Send("done\n");
    };
    server.Route("POST", "/control/voices", RequireControlKey(server, onPost));
}

/// Adds the residents, the theatre and the town's guide to the world, and updates them from then on.
void StartWorldUpdates(LocalServer& server, const std::shared_ptr<world::Town>& town) {
    constexpr const world::Space& square = world::SpaceWithScene("Plaza");
    town->people = std::make_shared<LiveFile>(server.Options(), "people.json");
    const auto residents = std::make_shared<world::Residents>(*town, square, server.Options().residents);
    UpdateRegularly(server, residents, std::make_shared<world::Venue>(*town, server),
                    std::make_shared<world::TownGuide>(*town, square.CopyId(), server.Options()),
                    std::make_shared<world::ResidentFriendships>(*town));
}

/// Adds the WebSocket of the voice rooms, and starts the server's own sounds and pictures there.
std::shared_ptr<rooms::Rooms> AddVoiceRooms(LocalServer& server) {
    const auto rooms = std::make_shared<rooms::Rooms>(server);
    const auto programme = std::make_shared<rooms::Programme>(server, *rooms);
    // The handler also keeps `programme` alive.
    server.OnSocket("/rooms",
                    [rooms, programme](const Request&, Socket socket) { rooms->AcceptSocket(socket); });
    return rooms;
}

/// Adds the route from which clients download voice messages.
void AddVoiceMessages(LocalServer& server, const std::shared_ptr<world::Messenger>& messenger) {
    server.Route("GET", "/voices/*", [messenger](const Request& request, Reply reply) {
        const std::string wav = messenger->ReadVoice(request.path);
        if (wav.empty()) {
            reply.Status(404).Send("no such message\n");
            return;
        }
        // Don't use SendFile(), which would write the file's name to the log. Only the two users who talk to
        // each other may know it.
        reply.Send(wav, "audio/wav");
    });
}

}  // namespace

/// Adds the world that users share. The client's native libraries connect to its WebSocket, /world, and to
/// that of its voice rooms, /rooms (see outside/libs). Also adds the routes for portraits, the coin shop,
/// voice messages and bans.
void AddWorld(LocalServer& server) {
    const auto town = std::make_shared<world::Town>(server.Options().contentFolder,
                                                    server.Options().rolesFile, server.Options().log);
    world::AddPortraits(server, town);
    world::AddShop(server, town);
    StartWorldUpdates(server, town);

    const std::shared_ptr<rooms::Rooms> rooms = AddVoiceRooms(server);
    AddVoiceControl(server, town, rooms);

    const auto messenger = std::make_shared<world::Messenger>(*town, server);
    AddVoiceMessages(server, messenger);

    server.OnSocket("/world", [&server, town, rooms, messenger](const Request&, Socket socket) {
        const auto visit = std::make_shared<world::Visit>(*town, server, *rooms, *messenger, socket);
        socket.OnMessage([visit](const std::string& message, bool) { visit->Receive(message); });
        // `visit = visit` makes the captured pointer non-const, so that it can be reset.
        socket.OnClose([visit = visit, town](int code, const std::string&) mutable {
            // Clients that leave send a close message. Without one, the connection has broken, and the client
            // may come back.
            constexpr int WithoutCloseMessage = 1006;
            if (code == WithoutCloseMessage) visit->OnConnectionLost();
            // Release the last reference to the visit before `town`, which the visit's destructor uses.
            visit.reset();
        });
    });
}

}  // namespace outside
