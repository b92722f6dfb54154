#pragma once

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <set>
#include <string>
#include <vector>

#include "client/protocol/world_biz_object.pb.h"
#include "client/protocol/world_protocal_define.pb.h"
#include "outside/looks/LookGenerator.h"
#include "outside/server/world/Friendships.h"
#include "outside/server/world/Spaces.h"

namespace outside {
class LiveFile;
}

namespace outside::world {

namespace object = ::QELBase::Proto::GameObject;

class Visit;

using Vector = std::array<float, 3>;

/// A character in the world: one that a user has created, or a resident, which the server plays.
struct Role {
    /// Values of `staticId`: a man's body and a woman's.
    static constexpr uint64_t Man = 100, Woman = 101;
    /// Values of `platform`.
    static constexpr uint32_t Headset = 0, PhoneOrDesktop = 1;

    uint64_t id = 0;
    /// `account`: the account to which the role belongs; empty for residents.
    std::string account, name;
    /// As in EnumGameObjectGender: 0 for men, 1 for women.
    int gender = 0;
    uint64_t staticId = 0;
    // The role's look, in the formats of the client.
    uint32_t faceMode = 0;
    std::string faces, equipment, surface;
    /// The role's portrait, in the format that clients expect.
    std::string headIcon;
    uint64_t coins = 100;
    std::map<uint64_t, uint64_t> items;
    Relations relations;
    /// Only for residents: the users who have just written to this resident, with the time of their message
    /// in milliseconds since 1970. The resident may send them a friend request.
    std::map<uint64_t, uint64_t> writers;
    /// Only for residents: the users who are talking with this resident, with the number of half seconds
    /// until the talk counts as over. If such a user is near, the resident stops and turns to them.
    std::map<uint64_t, int> talkStepsLeft;
    /// End of the role's ban from the voice rooms of all spaces, in milliseconds since 1970.
    uint64_t bannedUntil = 0;
    /// How often the role has been muted because its user has said prohibited words.
    uint32_t timesMuted = 0;
    /// Limits how fast the role can write. Each message moves this time one second ahead, and the server
    /// refuses messages if the time is too far in the future. This is a steady clock, since the system's
    /// clock may be changed.
    std::chrono::steady_clock::time_point writesUntil;
    uint32_t platform = PhoneOrDesktop;
    /// The client that plays this role; null if there's none.
    Visit* visit = nullptr;

    bool IsResident() const { return account.empty(); }
    bool IsOnline() const { return visit || IsResident(); }
};

/// A player, a resident or an object in a space.
struct Entity {
    uint64_t id = 0;
    Role* role = nullptr;
    uint32_t staticId = 0;
    /// Id of the role that may change this object; 0 if there's none.
    uint64_t owner = 0;
    /// Whether any player in the space may become the owner and then move this object. No player can remove a
    /// shared object.
    bool isShared = false;
    /// Name and look of an object. Players and residents have theirs in `role`.
    std::string name, look;
    /// Other text variables that clients get with the object, by name.
    std::map<std::string, std::string> texts;
    double scale = 1;
    Vector position{}, direction{};
    /// Id of the space's copy in which this is; see Space::CopyId().
    uint64_t copy = 0;
    /// Number of the seat on which the role sits; 0 if it doesn't sit.
    uint32_t seat = 0;
    /// Only for headset users: the latest poses of head and hands, by EnumBodyPart.
    std::map<int, proto::CSCliBodyPartChgPosReq> bodyPartPoses;
    /// Runs a command that a client has sent to this object. Empty if the object has no commands of its own.
    std::function<void(const std::string& command)> onCommand;

    bool IsInSameSpaceAs(const Entity& other) const { return copy == other.copy; }
    /// Returns whether `other` has placed this object in the space.
    bool IsPlacedBy(const Role& other) const { return owner == other.id && !isShared; }
};

/// Positions in a scene: where players arrive, where some residents always stand, and a network of paths on
/// which the others walk.
struct Places {
    struct Start {
        Vector position;
        float turn;
    };
    struct Standing : Start {
        bool isWoman;
    };
    /// A seat for a player who arrives. The best seats come first in `seats`. When all are taken, players
    /// arrive at one of the `starts`, and stand.
    struct Seat : Start {
        uint32_t number;
    };
    std::vector<Start> starts;
    std::vector<Seat> seats;
    std::vector<Standing> standing;
    std::vector<Vector> waypoints;
    std::vector<std::vector<size_t>> neighbours;
    /// Only for narrow paths, by the indexes of two waypoints: the free space in metres to the right of a
    /// resident who walks from the first to the second.
    std::map<std::pair<size_t, size_t>, float> roomOnTheRight;

    /// Reads a scene's .places.json file. If there's no such file, returns one position to arrive at and one
    /// short path.
    static Places Read(const std::filesystem::path& file);
};

/// The state of the world that all clients share: the roles (characters), and what is in the spaces.
class Town {
public:
    static constexpr uint64_t WorldId = 1;

    using Log = std::function<void(const std::string& line)>;
    /// `rolesFile` is the file in which the users' roles are saved. If it's empty, they aren't saved.
    explicit Town(const std::filesystem::path& content, const std::filesystem::path& rolesFile = {},
                  const Log& log = {});

    const std::filesystem::path content;
    /// Positions in each scene, by the scene's name.
    std::map<std::string, Places> places;
    /// Creates the residents' looks.
    looks::LookGenerator looks;
    /// The items that each new role (a user's character) owns: how many of each, by the item's id. For each
    /// item type in the client's table of items, a role gets one item, the first of that type. Items aren't
    /// saved, so after a restart of the server all roles own just these again.
    std::map<uint64_t, uint64_t> startingItems;
    std::map<uint64_t, Role> roles;
    std::map<uint64_t, Entity> entities;
    /// Portraits of the residents, the assistant and the town's guide, by id: the name of one of the client's
    /// icons, or the path of a picture on this server.
    std::map<uint64_t, std::string> portraits;
    /// Returns a role's portrait in the format that clients expect, or an empty string if the role has none.
    std::function<std::string(const Role&)> headIconOf = [](const Role&) { return std::string(); };
    /// The file answers/people.json, which says what residents say and do. Null if the town runs without a
    /// server.
    std::shared_ptr<LiveFile> people;
    Friendships friendships{*this};
    /// Id of the resident who accepts calls; 0 if there are no residents.
    uint64_t callableResident = 0;
    std::set<Visit*> visits;
    /// A visit (a client's session) whose connection broke. With the text `resumeToken`, the client can
    /// continue the visit over a new connection.
    struct InterruptedVisit {
        std::string resumeToken;
        /// The role's id; 0 if the client hadn't chosen one yet.
        uint64_t role = 0;
        /// Id of the space's copy in which the player was; 0 if the player wasn't in a space.
        uint64_t copyId = 0;
        /// Whether the client had already received the players and objects in the space.
        bool gotSpaceEvents = false;
        /// The player in the space.
        Entity entity;
        std::vector<Entity> placedObjects;
        /// Objects that were in the space when the connection broke. A client that returns is told which of
        /// them have been removed meanwhile.
        std::set<uint64_t> objects;
        std::set<std::string> channels;
        std::chrono::steady_clock::time_point since = std::chrono::steady_clock::now();
    };
    /// Visits whose connection broke, by account.
    std::map<std::string, InterruptedVisit> interruptedVisits;

    /// Returns an id for a new object.
    uint64_t NewId() { return ++m_lastObjectId; }
    Role& AddRole(const std::string& account, const std::string& name, int gender);
    /// Makes sure that new roles of users get ids above `id`.
    void ReserveIdsUpTo(uint64_t id) { m_lastRoleId = std::max(m_lastRoleId, id); }
    /// Adds a resident. A resident with the same number and gender gets the same id in every run.
    Role& AddResident(size_t number, const std::string& name, bool isWoman);
    /// Returns the value of `key` in people.json for this resident, or if it has none, the value for
    /// "others". Returns null if there's neither.
    nlohmann::ordered_json BehaviourOf(const Role& resident, const char* key) const;
    /// Call this when a user has written to a resident. The resident turns to a user who is near, and may
    /// send a friend request later.
    void NoteMessage(const Role& writer, Role& resident);
    /// Makes a resident stop and turn to a user who is near, for at least `steps` half seconds. If several
    /// users nearby talk with the resident, it turns to the one whose talk has the most time left.
    void StartTalk(const Role& user, uint64_t resident, int steps = 30);
    /// Saves the users' roles; the server creates the residents anew in each run. Call this after each change
    /// to a role. Throws std::runtime_error if saving fails.
    void SaveRoles() const;
    Role* FindRole(uint64_t id);
    /// Returns where the next player arrives in the space: on the first free seat, or standing if all seats
    /// are taken.
    Places::Seat FindSpawnPoint(const Space& space) const;
    bool IsSeatTaken(uint64_t copyId, uint32_t seat) const;
    /// Returns the objects that the role has placed.
    std::vector<Entity> ObjectsPlacedBy(const Role& role) const;

    /// Adds a player, a resident or an object to its space, and tells all clients there.
    void Add(const Entity& entity);
    void Remove(uint64_t id);
    /// Sends the new state of a player, a resident or an object to the clients in its space, except the
    /// player's own. `action` says whether a player jumps up or lands.
    void SendUpdate(const Entity& entity, object::EnumWalkAction action = object::WalkAction_None);
    void MoveEntity(Entity& entity, Vector position, Vector direction);

    /// Calls `send` for each client that gets events from this copy of a space.
    template <typename Send>
    void ForEachClientIn(uint64_t copyId, Send&& send);

    static object::MsgAnyMapObject Describe(const Entity& entity);
    /// Describes a role, with its coins and items. Leave out the other arguments if the role isn't in a
    /// space.
    static object::MsgPlayer DescribeRole(const Role& role, const Vector& position = {},
                                          const Vector& direction = {}, uint32_t seat = 0);

private:
    void ReadRoles(const Log& log);

    std::filesystem::path m_rolesFile;
    // Residents, objects and users' roles have separate ranges of ids. The ids of roles stay the same in
    // every run, so an object must never get one of them.
    static constexpr uint64_t FirstResident = 100'001;
    uint64_t m_lastObjectId = 200'000;
    /// New roles of users get higher ids than this one.
    uint64_t m_lastRoleId = 10'000'000;
};

void Set(object::MsgGameObjectID& id, uint64_t number, object::EnumGameObjectType type);
void Set(object::MsgVarVector3& vector, const Vector& value);

// The next three functions set a variable of a player or an object. Clients get it under this name.

void SetText(object::MsgVarPool& variables, const std::string& name, const std::string& value);
void SetNumber(object::MsgVarPool& variables, const std::string& name, int64_t value);
void SetFloat(object::MsgVarPool& variables, const std::string& name, double value);

}  // namespace outside::world
