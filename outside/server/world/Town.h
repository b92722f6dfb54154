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
#include "outside/looks/Composer.h"
#include "outside/server/world/Friendships.h"
#include "outside/server/world/Spaces.h"

namespace outside {
class LiveFile;
}

namespace outside::world {

namespace object = ::QELBase::Proto::GameObject;

class Visit;

using Vector = std::array<float, 3>;

/// A character that an account plays, or one that plays by itself.
struct Role {
    /// Bodies, as clients number them.
    static constexpr uint64_t Man = 100, Woman = 101;

    uint64_t id = 0;
    /// The account is empty for who lives here.
    std::string account, name;
    int gender = 0;
    uint64_t staticId = 0;
    uint32_t faceMode = 0;
    std::string faces, equipment, surface;
    /// Its portrait, as clients read it.
    std::string headIcon;
    uint64_t coins = 100;
    std::map<uint64_t, uint64_t> items;
    Relations relations;
    /// Of one who lives here: who has written to them lately, and when.
    std::map<uint64_t, uint64_t> writers;
    /// The same one's: who talks with them, and for how many more of their steps.
    std::map<uint64_t, int> partners;
    /// Until then its voice isn't wanted in any space, in milliseconds since 1970.
    uint64_t bannedUntil = 0;
    uint32_t timesSilenced = 0;
    /// When it has had a second for each line that it wrote. The clock on the wall may be set meanwhile.
    std::chrono::steady_clock::time_point writesUntil;
    /// 0 with a headset, 1 with a phone.
    uint32_t platform = 1;
    /// While it is signed in.
    Visit* visit = nullptr;

    bool LivesHere() const { return account.empty(); }
    bool IsHere() const { return visit || LivesHere(); }
};

/// Something that stands in a space: a role, or an object that somebody placed.
struct Being {
    uint64_t id = 0;
    Role* role = nullptr;
    uint32_t staticId = 0;
    /// Who may change it; 0 is nobody.
    uint64_t owner = 0;
    /// Anybody near may become the owner, who moves it then. Nobody takes it away.
    bool isShared = false;
    /// Of one that is no role.
    std::string name, look;
    /// What the world says of it beside that, by the variable's name.
    std::map<std::string, std::string> texts;
    double scale = 1;
    Vector position{}, direction{};
    uint64_t copy = 0;
    /// The number of the seat on which a role sits; 0 is none.
    uint32_t seat = 0;
    /// Head and hands of somebody with a headset, as they were last.
    std::map<int, proto::CSCliBodyPartChgPosReq> parts;
    /// Of a thing that does something when it's told to.
    std::function<void(const std::string& command)> obey;

    /// The role has placed it.
    bool IsThingOf(const Role& other) const { return owner == other.id && !isShared; }
};

/// The places of a scene where people begin, where some always stand, and those between which the others
/// walk.
struct Places {
    struct Start {
        Vector position;
        float turn;
    };
    struct Standing : Start {
        bool isWoman;
    };
    /// For those who arrive, the best first. When all are taken, people stand.
    struct Seat : Start {
        uint32_t number;
    };
    std::vector<Start> starts;
    std::vector<Seat> seats;
    std::vector<Standing> standing;
    std::vector<Vector> places;
    std::vector<std::vector<size_t>> neighbours;
    /// Metres free on the right of who goes from one place to another, where that is less than usual.
    std::map<std::pair<size_t, size_t>, float> narrow;

    /// An empty place of its own for a missing file.
    static Places Read(const std::filesystem::path& file);
};

/// Everything that all visits share: roles, spaces and what stands in them.
class Town {
public:
    static constexpr uint64_t WorldId = 1;

    using Log = std::function<void(const std::string& line)>;
    /// `kept` is where the users' roles are kept from one run to the next; empty: nowhere.
    explicit Town(const std::filesystem::path& content, const std::filesystem::path& kept = {},
                  const Log& log = {});

    const std::filesystem::path content;
    /// By scene.
    std::map<std::string, Places> places;
    /// Of those who live here.
    looks::Composer looks;
    /// What a new role has: one item of each kind that the client ships.
    std::map<uint64_t, uint64_t> welcome;
    std::map<uint64_t, Role> roles;
    std::map<uint64_t, Being> beings;
    /// Of those who live here, by id: the name of a head icon, or the path of a picture that the server has.
    std::map<uint64_t, std::string> portraits;
    /// A role's portrait, as clients read it; the empty text for who has none.
    std::function<std::string(const Role&)> headIconOf = [](const Role&) { return std::string(); };
    /// answers/people.json: what those who live here say and do. None in a town without a server.
    std::shared_ptr<LiveFile> people;
    Friendships friendships{*this};
    /// The one of them who takes calls.
    uint64_t answersCalls = 0;
    std::set<Visit*> visits;
    /// Visits whose line broke, by account, with the text that lets them go on.
    struct Broken {
        std::string resume;
        uint64_t role, copy;
        /// It had been shown who stands there.
        bool active;
        Being being;
        std::vector<Being> things;
        /// What stood there: things that are gone by then are reported at the return.
        std::set<uint64_t> objects;
        std::set<std::string> channels;
        std::chrono::steady_clock::time_point since = std::chrono::steady_clock::now();
    };
    std::map<std::string, Broken> broken;

    uint64_t NewId() { return ++m_lastId; }
    Role& AddRole(const std::string& account, const std::string& name, int gender);
    /// No new role gets an id up to this one.
    void Reserve(uint64_t id) { m_lastUser = std::max(m_lastUser, id); }
    /// One who lives here. The same person, by number and gender, has the same id in every run.
    Role& AddResident(size_t number, const std::string& name, bool isWoman);
    /// What people.json says of a resident under this name, or else of all others; null for nothing.
    nlohmann::ordered_json Manner(const Role& resident, const char* what) const;
    /// Somebody has written to a resident, who may want to become friends then.
    void Wrote(const Role& writer, Role& resident);
    /// Has a resident stop and turn to a user who is near, for so many half seconds at least, unless somebody
    /// near talks with them for longer.
    void Address(const Role& user, uint64_t resident, int steps = 30);
    /// Writes what changed in a user's role. Throws std::runtime_error.
    void KeepRoles() const;
    Role* FindRole(uint64_t id);
    /// Where the next one arrives in the space: on the first free seat, if it has seats.
    Places::Seat FindPlace(const Space& space) const;
    bool IsSeatTaken(uint64_t copy, uint32_t seat) const;
    /// What the role has placed.
    std::vector<Being> ThingsOf(const Role& role) const;

    /// Puts it there and tells all who see it.
    void Enter(const Being& being);
    void Leave(uint64_t id);
    /// Tells all who see it of its new state, and of a jump that it begins or ends.
    void Changed(const Being& being, object::EnumWalkAction action = object::WalkAction_None);
    void Walk(Being& being, Vector position, Vector direction);

    /// To everybody whose own role stands in the copy and is active.
    template <typename Send>
    void EachWatcher(uint64_t copy, Send&& send);

    static object::MsgAnyMapObject Describe(const Being& being);
    static object::MsgPlayer DescribeRole(const Role& role, const Vector& position, const Vector& direction,
                                          uint32_t seat = 0);

private:
    void ReadRoles(const Log& log);
    /// Keeps a copy of it, since the next change writes over it.
    void SaveDamaged(const std::string& text, const Log& log);

    std::filesystem::path m_kept;
    // Roles keep their ids from run to run, so nothing else gets them in any run.
    static constexpr uint64_t FirstResident = 100'001;
    uint64_t m_lastId = 200'000;
    uint64_t m_lastUser = 10'000'000;
};

void Set(object::MsgGameObjectID& id, uint64_t number, object::EnumGameObjectType type);
void Set(object::MsgVarVector3& vector, const Vector& value);

}  // namespace outside::world
