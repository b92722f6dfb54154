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

/// Kinds of voice rooms. `Near`: guests speak, and choose whom they hear. `Call`: all guests hear each other.
/// `Background`: guests hear only the server's sounds, which have positions in the space. `Live`: guests get
/// only the server's show, if they ask for it.
enum class Kind { Near, Call, Background, Live };

/// Type of a binary message from the server to a guest.
enum class Content : char { Sound = 'S', Picture = 'P' };

/// Passes on sounds and pictures between the guests of each voice room.
///
/// A guest is a player in a room, and has a WebSocket of its own to /rooms. It sends the room's name, the
/// player's id (as "role") and its token. The server responds with "joined" or "refused":
///
///     {"room":"near-10101","role":10000001,"token":"..."}       {"joined":true}
///
/// In a background room, the response also has a list "sounds". Each sound has the "id" of its sender, its
/// "place" in the space, its "volume", and "near", the distance in metres up to which it has this volume.
///
/// After that, a guest can send the ids of those whom it wants to hear, {"hear":[10000002,100017]}, and the
/// server can send a message for the client, {"message":"..."}. A binary message from a guest is an Opus
/// packet. A binary message to a guest consists of a letter (see Content), the sender's id as 8 bytes, and an
/// Opus packet or a picture. A picture consists of width and height as 2 bytes each, luma, and then blue and
/// red chroma in turn for every two by two pixels. Numbers are little-endian.
class Rooms : public std::enable_shared_from_this<Rooms> {
public:
    explicit Rooms(const LocalServer& server) : m_server(server) {}

    /// Handles a new WebSocket at /rooms.
    void AcceptSocket(Socket socket);

    /// Returns a new token with which only this player can enter the room. The player's latest tokens stay
    /// valid, too, because a client may ask for several before it receives the first.
    std::string IssueToken(const std::string& room, Kind kind, uint64_t player);
    /// Call this when a player leaves a space. Removes the player from all rooms except calls, and makes the
    /// player's tokens for these rooms invalid.
    void RemovePlayer(uint64_t player);
    /// Closes the room of a call that has ended: disconnects its guests, and makes all tokens for the room
    /// invalid.
    void Close(const std::string& room);
    /// Makes a room repeat everything that is said in it, a little later. The repetition seems to come from
    /// `resident`, a character that the server controls.
    void EnableEcho(const std::string& room, uint64_t resident);

    /// Mutes a player in the rooms of Kind::Near until this time, in milliseconds since 1970. Until then, the
    /// player can't write in chat channels either (see world/Chat.cpp).
    void Mute(uint64_t player, uint64_t until) { m_mutedUntil[player] = until; }
    uint64_t MutedUntil(uint64_t player) const {
        const auto found = m_mutedUntil.find(player);
        return found == m_mutedUntil.end() ? 0 : found->second;
    }
    /// Sends a message to a player's client, through the rooms of Kind::Near and Kind::Call in which the
    /// player is. Returns false if the player is in none.
    bool SendMessage(uint64_t player, const std::string& message) const;

    /// Sets the fields that the server adds to {"joined":true} for guests of this kind of room.
    void SetJoinData(Kind kind, nlohmann::json more) { m_joinData[kind] = std::move(more); }
    bool IsOccupied(Kind kind) const;
    /// Sends a sound or a picture to all rooms of this kind.
    void SendToRooms(Kind kind, Content content, uint64_t from, std::string_view bytes) const;

private:
    /// Says which room the guest of a WebSocket has entered, and as which player. Empty until the guest has
    /// entered. `entryNumber` is different for each entry into a room.
    struct Membership {
        std::string room;
        uint64_t player = 0, entryNumber = 0;
    };
    struct Guest {
        Socket socket;
        uint64_t entryNumber;
        /// Ids of the players and other senders that the guest has asked to hear.
        std::set<uint64_t> hears;
    };
    struct Room {
        Kind kind;
        /// The tokens with which each player can enter this room, by player id. The latest token is the last.
        std::map<uint64_t, std::vector<std::string>> tokens;
        /// The guests, by player id.
        std::map<uint64_t, Guest> guests;
        /// Id of the resident who repeats what is said in this room; 0 if nobody does.
        uint64_t echoingResident = 0;
    };

    void EnterRoom(const Socket& socket, Membership& membership, const nlohmann::json& request);
    void HandleMessage(const Socket& socket, Membership& membership, const std::string& message);
    void ForwardSound(const Membership& membership, const std::string& packet);
    void LeaveRoom(const Membership& membership);
    Guest* Find(const Membership& membership);
    static bool IsValidToken(const Room& room, uint64_t player, const std::string& token);
    static void SendToGuests(const Room& room, Content content, uint64_t from, std::string_view bytes);

    const LocalServer& m_server;
    std::map<std::string, Room> m_rooms;
    /// Until when players are muted, in milliseconds since 1970, by player id.
    std::map<uint64_t, uint64_t> m_mutedUntil;
    /// The fields that SetJoinData() has set.
    std::map<Kind, nlohmann::json> m_joinData;
    uint64_t m_lastEntryNumber = 0;
};

}  // namespace outside::rooms
