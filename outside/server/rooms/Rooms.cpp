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

constexpr size_t MostTokens = 12;
constexpr auto EchoDelay = std::chrono::milliseconds(1200);
/// While this many messages wait to be sent to a guest, further sounds and pictures for the guest are
/// dropped.
constexpr size_t LongestWait = 100;

bool IsOpusPacket(const std::string& packet) {
    if (packet.empty() || packet.size() > SoundLoop::LongestPacket) return false;
    opus_int16 sizes[48];
    return opus_packet_parse(reinterpret_cast<const unsigned char*>(packet.data()),
                             static_cast<opus_int32>(packet.size()), nullptr, nullptr, sizes, nullptr) > 0;
}

}  // namespace

std::string Rooms::IssueToken(const std::string& room, Kind kind, uint64_t role) {
    std::vector<std::string>& tokens =
        m_rooms.try_emplace(room, Room{kind, {}, {}}).first->second.tokens[role];
    if (tokens.size() == MostTokens) tokens.erase(tokens.begin());
    return tokens.emplace_back(RandomKey(16));
}

void Rooms::RemoveRole(uint64_t role) {
    for (auto& [name, room] : m_rooms) {
        if (room.kind == Kind::Call) continue;
        room.tokens.erase(role);
        if (const auto guest = room.guests.find(role); guest != room.guests.end()) {
            guest->second.socket.Close();
            room.guests.erase(guest);
        }
    }
}

void Rooms::Close(const std::string& name) {
    const auto room = m_rooms.find(name);
    if (room == m_rooms.end()) return;
    for (const auto& [role, guest] : room->second.guests) guest.socket.Close();
    m_rooms.erase(room);
}

void Rooms::EnableEcho(const std::string& room, uint64_t resident) {
    if (const auto found = m_rooms.find(room); found != m_rooms.end()) found->second.echo = resident;
}

bool Rooms::SendMessage(uint64_t role, const std::string& message) const {
    bool told = false;
    for (const auto& [name, room] : m_rooms) {
        const auto guest = room.guests.find(role);
        if (guest == room.guests.end() || (room.kind != Kind::Near && room.kind != Kind::Call)) continue;
        guest->second.socket.SendText(Json{{"message", message}}.dump());
        told = true;
    }
    return told;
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

void Rooms::SendToGuests(const Room& room, Content content, uint64_t from, std::string_view bytes) {
    std::string message(1, static_cast<char>(content));
    for (int i = 0; i < 8; ++i) message += static_cast<char>(from >> (8 * i));
    message += bytes;
    const bool all = room.kind == Kind::Call || room.kind == Kind::Background;
    for (const auto& [role, guest] : room.guests) {
        if (role != from && (all || guest.hears.contains(from)) &&
            guest.socket.QueuedMessages() < LongestWait)
            guest.socket.SendBinary(message);
    }
}

// --- Messages from guests

void Rooms::AcceptSocket(Socket socket) {
    const auto seat = std::make_shared<Seat>();
    socket.OnMessage([self = shared_from_this(), socket, seat](const std::string& message, bool binary) {
        if (binary)
            self->ForwardSound(*seat, message);
        else
            self->HandleMessage(socket, *seat, message);
    });
    socket.OnClose([self = shared_from_this(), seat](int, const std::string&) { self->LeaveRoom(*seat); });
}

void Rooms::HandleMessage(const Socket& socket, Seat& seat, const std::string& message) {
    if (message.size() > limits::Request) throw std::length_error("a message is too long");
    const Json wish = ParseJson<Json>(message, false);
    try {
        if (wish.is_object() && wish.contains("room")) return EnterRoom(socket, seat, wish);
        if (Guest* guest = Find(seat); guest && wish.is_object() && wish.contains("hear"))
            guest->hears = wish.at("hear").get<std::set<uint64_t>>();
    } catch (const Json::exception&) {
        // Ignore messages in another format.
    }
}

void Rooms::EnterRoom(const Socket& socket, Seat& seat, const Json& wish) {
    const std::string name = wish.at("room"), token = wish.at("token");
    const uint64_t role = wish.at("role");
    const auto room = m_rooms.find(name);
    const auto refuse = [&] {
        socket.SendText(R"({"refused":true})");
        socket.Close();
    };
    if (room == m_rooms.end()) return refuse();
    const auto rights = room->second.tokens.find(role);
    if (rights == room->second.tokens.end() ||
        std::ranges::find(rights->second, token) == rights->second.end())
        return refuse();
    LeaveRoom(seat);
    auto& guests = room->second.guests;
    // Close the player's earlier connection. It may have broken without the server having noticed.
    if (const auto before = guests.find(role); before != guests.end()) before->second.socket.Close();
    seat = {name, role, ++m_lastNumber};
    guests.insert_or_assign(role, Guest{socket, seat.number, {}});
    Json joined = {{"joined", true}};
    if (const auto more = m_descriptions.find(room->second.kind); more != m_descriptions.end())
        joined.update(more->second);
    socket.SendText(joined.dump());
}

void Rooms::ForwardSound(const Seat& seat, const std::string& packet) {
    if (!Find(seat) || !IsOpusPacket(packet)) return;
    const Room& room = m_rooms.at(seat.room);
    if (room.kind != Kind::Near && room.kind != Kind::Call) return;
    const auto silenced = m_silenced.find(seat.role);
    if (room.kind == Kind::Near && silenced != m_silenced.end() && UtcMilliseconds() < silenced->second)
        return;
    SendToGuests(room, Content::Sound, seat.role, packet);
    if (room.echo == 0) return;
    m_server.After(EchoDelay, [this, name = seat.room, packet] {
        const auto found = m_rooms.find(name);
        if (found != m_rooms.end()) SendToGuests(found->second, Content::Sound, found->second.echo, packet);
    });
}

void Rooms::LeaveRoom(const Seat& seat) {
    if (Find(seat)) m_rooms.at(seat.room).guests.erase(seat.role);
}

Rooms::Guest* Rooms::Find(const Seat& seat) {
    const auto room = m_rooms.find(seat.room);
    if (room == m_rooms.end()) return nullptr;
    const auto guest = room->second.guests.find(seat.role);
    return guest != room->second.guests.end() && guest->second.number == seat.number ? &guest->second
                                                                                     : nullptr;
}

}  // namespace outside::rooms
