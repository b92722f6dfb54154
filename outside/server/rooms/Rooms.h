#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include <nlohmann/json.hpp>

#include "outside/server/LocalServer.h"

namespace outside::rooms {

/// In a near room everybody speaks and is heard by who asks for it, in a call everybody hears everybody. The
/// other two only bring what the server plays: sounds that stand in a space, and a show that is asked for.
enum class Kind { Near, Call, Background, Live };

/// What a message from the server to a guest carries.
enum class Content : char { Sound = 'S', Picture = 'P' };

/// Carries sounds and pictures between those who are in the same room.
///
/// Each guest has a WebSocket of its own, at /rooms. It says who it is and shows its token, and hears
/// "joined" or "refused":
///
///     {"room":"near-10101","role":10000001,"token":"..."}       {"joined":true}
///
/// In a background room "joined" brings a list "sounds", each with the "id" from which it comes, its "place"
/// in the space, its "volume", and "near", the metres up to which it is that loud.
///
/// From then on a guest may say whom it wants to hear, {"hear":[10000002,100017]}, and the server may have a
/// message for its host, {"message":"..."}. A binary message from a guest is an Opus packet. One to a guest
/// is a letter, see Content, who it comes from as 8 bytes, the lowest first, and an Opus packet or a picture:
/// width and height as 2 bytes each, luma, then blue and red in turn for every two by two pixels.
class Rooms : public std::enable_shared_from_this<Rooms> {
public:
    explicit Rooms(const LocalServer& server) : m_server(server) {}

    /// Somebody is at the door.
    void Open(Socket socket);

    /// The text with which this role, and nobody else, enters this room. The ones before stay good for as
    /// many requests as a client may send before it sees the first answer.
    std::string Admit(const std::string& room, Kind kind, uint64_t role);
    /// For a role that leaves its space: the way back is closed too. Calls go on.
    void Dismiss(uint64_t role);
    /// The end of a call.
    void Close(const std::string& room);
    /// In this room, what anybody says comes back as from `resident`, a little later.
    void Echo(const std::string& room, uint64_t resident);

    /// In near rooms nobody hears the role until then, in milliseconds since 1970.
    void Silence(uint64_t role, uint64_t until) { m_silenced[role] = until; }
    uint64_t SilencedUntil(uint64_t role) const {
        const auto found = m_silenced.find(role);
        return found == m_silenced.end() ? 0 : found->second;
    }
    /// A message from the rooms in which the role speaks. False when it's in none.
    bool Tell(uint64_t role, const std::string& message) const;

    /// Guests of this kind of room are told it as they come in.
    void Describe(Kind kind, nlohmann::json more) { m_descriptions[kind] = std::move(more); }
    bool Occupied(Kind kind) const;
    /// To all rooms of the kind.
    void Play(Kind kind, Content content, uint64_t from, std::string_view bytes) const;

private:
    /// Where a socket sits; none before it was let in.
    struct Seat {
        std::string room;
        uint64_t role = 0, number = 0;
    };
    struct Guest {
        Socket socket;
        uint64_t number;
        std::set<uint64_t> hears;
    };
    struct Room {
        Kind kind;
        /// The latest ones last.
        std::map<uint64_t, std::vector<std::string>> tokens;
        std::map<uint64_t, Guest> guests;
        uint64_t echo = 0;
    };

    void Enter(const Socket& socket, Seat& seat, const nlohmann::json& wish);
    void Read(const Socket& socket, Seat& seat, const std::string& message);
    void Speak(const Seat& seat, const std::string& packet);
    void Leave(const Seat& seat);
    /// None when another line has taken the seat.
    Guest* Find(const Seat& seat);
    static void Send(const Room& room, Content content, uint64_t from, std::string_view bytes);

    const LocalServer& m_server;
    std::map<std::string, Room> m_rooms;
    std::map<uint64_t, uint64_t> m_silenced;
    std::map<Kind, nlohmann::json> m_descriptions;
    uint64_t m_lastNumber = 0;
};

}  // namespace outside::rooms
