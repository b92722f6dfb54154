#include "outside/server/rooms/Rooms.h"
#include "outside/server/Json.h"

#include <opus/opus.h>

#include <algorithm>
#include <stdexcept>

#include "outside/server/Certificate.h"
#include "outside/server/Clock.h"
#include "outside/server/rooms/SoundLoop.h"

namespace outside::rooms {

using Json = nlohmann::json;

namespace {

/// Number of tokens that a player can have for one room.
constexpr size_t MostTokens = 12;
constexpr auto EchoDelay = std::chrono::milliseconds(1200);
/// While this many messages wait to be sent to a guest, further sounds and pictures for the guest are
/// dropped.
constexpr size_t MostQueuedMessages = 100;

/// Returns whether guests can speak in rooms of this kind. In the others, only the server sends something.
bool CanSpeakIn(Kind kind) { return kind == Kind::Near || kind == Kind::Call; }

/// Returns whether `packet` can be a sound from a client.
bool IsOpusPacket(const std::string& packet) {
    if (packet.empty() || packet.size() > SoundLoop::LongestPacket) return false;

    // A packet has at most 48 frames. Their sizes aren't needed, but the function requires the array.
    opus_int16 frameSizes[48];
    const int frameCount = opus_packet_parse(
        reinterpret_cast<const unsigned char*>(packet.data()), static_cast<opus_int32>(packet.size()),
        /*out_toc=*/nullptr, /*frames=*/nullptr, frameSizes, /*payload_offset=*/nullptr);
    return frameCount > 0;
}

}  // namespace

std::string Rooms::IssueToken(const std::string& name, Kind kind, uint64_t player) {
    // The first token for a room also creates the room.
    Room& room = m_rooms.try_emplace(name, Room{kind, {}, {}}).first->second;

    // The player's latest tokens stay valid, because a client may ask for several before it receives
    // the first.
    std::vector<std::string>& tokens = room.tokens[player];
    if (tokens.size() == MostTokens) tokens.erase(tokens.begin());
    return tokens.emplace_back(RandomKey(16));
}

void Rooms::RemovePlayer(uint64_t player) {
    for (auto& [name, room] : m_rooms) {
        // Calls go on when a player leaves the space.
        if (room.kind == Kind::Call) continue;
        room.tokens.erase(player);
        if (const auto guest = room.guests.find(player); guest != room.guests.end()) {
            guest->second.socket.Close();
            room.guests.erase(guest);
        }
    }
}

void Rooms::Close(const std::string& name) {
    const auto room = m_rooms.find(name);
    if (room == m_rooms.end()) return;
    for (const auto& [player, guest] : room->second.guests) guest.socket.Close();
    m_rooms.erase(room);  // and the room's tokens
}

void Rooms::EnableEcho(const std::string& room, uint64_t resident) {
    if (const auto found = m_rooms.find(room); found != m_rooms.end())
        found->second.echoingResident = resident;
}

bool Rooms::SendMessage(uint64_t player, const std::string& message) const {
    bool isSent = false;
    for (const auto& [name, room] : m_rooms) {
        if (!CanSpeakIn(room.kind)) continue;
        const auto guest = room.guests.find(player);
        if (guest == room.guests.end()) continue;
        guest->second.socket.SendText(Json{{"message", message}}.dump());
        isSent = true;
    }
    return isSent;
}

bool Rooms::IsOccupied(Kind kind) const {
    return std::any_of(m_rooms.begin(), m_rooms.end(), [&](const auto& entry) {
        return entry.second.kind == kind && !entry.second.guests.empty();
    });
}

void Rooms::SendToRooms(Kind kind, Content content, uint64_t from, std::string_view bytes) const {
    for (const auto& [name, room] : m_rooms) {
        if (room.kind == kind) SendToGuests(room, content, from, bytes);
    }
}

/// Sends a sound or a picture to the guests of a room, except its sender `from`.
void Rooms::SendToGuests(const Room& room, Content content, uint64_t from, std::string_view bytes) {
    // The message begins with its type and the sender's id, which has 8 bytes, the lowest first.
    std::string message(1, static_cast<char>(content));
    for (int i = 0; i < 8; ++i) message += static_cast<char>(from >> (8 * i));
    message += bytes;

    // In Kind::Near and Kind::Live, guests choose whom they hear.
    const bool isForAll = room.kind == Kind::Call || room.kind == Kind::Background;
    for (const auto& [player, guest] : room.guests) {
        if (player == from) continue;
        const bool isWanted = isForAll || guest.hears.contains(from);
        // If a guest's connection is too slow, drop the message instead of queuing it.
        if (isWanted && guest.socket.QueuedMessages() < MostQueuedMessages) guest.socket.SendBinary(message);
    }
}

// --- Messages from guests

void Rooms::AcceptSocket(Socket socket) {
    // Empty until the guest enters a room.
    const auto membership = std::make_shared<Membership>();
    socket.OnMessage(
        [self = shared_from_this(), socket, membership](const std::string& message, bool binary) {
            if (binary)
                self->ForwardSound(*membership, message);
            else
                self->HandleMessage(socket, *membership, message);
        });
    socket.OnClose(
        [self = shared_from_this(), membership](int, const std::string&) { self->LeaveRoom(*membership); });
}

/// Handles a JSON message: the client wants to enter a room, or says whom it wants to hear.
void Rooms::HandleMessage(const Socket& socket, Membership& membership, const std::string& message) {
    if (message.size() > limits::Request)
        throw std::length_error("a message is too long");  // closes the connection
    const Json request = ParseJson<Json>(message, /*throws=*/false);
    if (!request.is_object()) return;
    try {
        if (request.contains("room")) {
            EnterRoom(socket, membership, request);
        } else if (request.contains("hear")) {
            Guest* const guest = Find(membership);
            if (guest) guest->hears = request.at("hear").get<std::set<uint64_t>>();
        }
    } catch (const Json::exception&) {
        // Ignore messages in another format.
    }
}

/// Lets a guest enter the room that `request` names. If the token is wrong, closes the connection.
void Rooms::EnterRoom(const Socket& socket, Membership& membership, const Json& request) {
    const std::string name = request.at("room"), token = request.at("token");
    const uint64_t player = request.at("role");
    const auto found = m_rooms.find(name);
    const bool isAllowed = found != m_rooms.end() && IsValidToken(found->second, player, token);
    if (!isAllowed) {
        socket.SendText(R"({"refused":true})");
        socket.Close();
        return;
    }

    // A connection is in one room at a time.
    LeaveRoom(membership);

    // Close the player's earlier connection. It may have broken without the server having noticed.
    Room& room = found->second;
    const auto earlier = room.guests.find(player);
    if (earlier != room.guests.end()) earlier->second.socket.Close();

    // The entry number tells this connection from the earlier one, which may still send something.
    ++m_lastEntryNumber;
    membership = {name, player, m_lastEntryNumber};
    room.guests.insert_or_assign(player, Guest{socket, membership.entryNumber, {}});

    // Guests of a background room also get the list of its sounds (see Programme).
    Json response = {{"joined", true}};
    const auto joinData = m_joinData.find(room.kind);
    if (joinData != m_joinData.end()) response.update(joinData->second);
    socket.SendText(response.dump());
}

bool Rooms::IsValidToken(const Room& room, uint64_t player, const std::string& token) {
    const auto tokens = room.tokens.find(player);
    return tokens != room.tokens.end() && std::ranges::find(tokens->second, token) != tokens->second.end();
}

/// Sends a guest's sound to the others in the room. Drops it if the guest may not speak there.
void Rooms::ForwardSound(const Membership& membership, const std::string& packet) {
    if (!Find(membership) || !IsOpusPacket(packet)) return;
    const Room& room = m_rooms.at(membership.room);
    if (!CanSpeakIn(room.kind)) return;

    // Muted players can still talk in calls.
    if (room.kind == Kind::Near) {
        const auto until = m_mutedUntil.find(membership.player);
        const bool isMuted = until != m_mutedUntil.end() && UtcMilliseconds() < until->second;
        if (isMuted) return;
    }
    SendToGuests(room, Content::Sound, membership.player, packet);

    if (room.echoingResident == 0) return;
    // The player has called a resident (a server-controlled character), who repeats what the player says.
    auto repeat = [this, name = membership.room, packet] {
        // The room may have been closed in the meantime.
        const auto found = m_rooms.find(name);
        if (found == m_rooms.end()) return;
        SendToGuests(found->second, Content::Sound, found->second.echoingResident, packet);
    };
    m_server.After(EchoDelay, std::move(repeat));
}

void Rooms::LeaveRoom(const Membership& membership) {
    if (Find(membership)) m_rooms.at(membership.room).guests.erase(membership.player);
}

/// Returns the guest to whom `membership` belongs, or null if the guest has left or has entered again over
/// another connection.
Rooms::Guest* Rooms::Find(const Membership& membership) {
    const auto room = m_rooms.find(membership.room);
    if (room == m_rooms.end()) return nullptr;
    const auto guest = room->second.guests.find(membership.player);
    if (guest == room->second.guests.end()) return nullptr;
    const bool hasEnteredAgain = guest->second.entryNumber != membership.entryNumber;
    return hasEnteredAgain ? nullptr : &guest->second;
}

}  // namespace outside::rooms
