#include "outside/server/world/Town.h"

#include <algorithm>
#include <charconv>
#include <fstream>
#include <nlohmann/json.hpp>

#include "outside/server/Clock.h"
#include "outside/server/Encoding.h"
#include "outside/server/File.h"
#include "outside/server/LiveFile.h"
#include "outside/server/world/Visit.h"

namespace outside::world {

void Set(object::MsgGameObjectID& id, uint64_t number, object::EnumGameObjectType type) {
    id.set_nid(number);
    id.set_etype(type);
}

void Set(object::MsgVarVector3& vector, const Vector& value) {
    vector.set_x(value[0]);
    vector.set_y(value[1]);
    vector.set_z(value[2]);
}

namespace {

/// Sets a variable of a player or an object. `value`: the message that belongs to `type`.
void SetVariable(object::MsgVarPool& variables, const std::string& name, object::EnumVarType type,
                 const google::protobuf::Message& value) {
    object::MsgVarAny& variable = *(*variables.mutable_mapallvars())[name].mutable_anyvar();
    variable.set_etype(type);
    variable.set_byval(value.SerializeAsString());
}

/// Adds the paths between the waypoints of `places`. Each path has the indexes of two waypoints. If it's
/// narrow, two numbers follow: the free space on its left and on its right, in metres.
void AddPaths(Places& places, const nlohmann::json& paths) {
    places.neighbours.resize(places.waypoints.size());
    for (const auto& path : paths) {
        const size_t from = path[0], to = path[1];
        places.neighbours.at(from).push_back(to);
        places.neighbours.at(to).push_back(from);

        const bool isNarrow = path.size() >= 4;
        if (!isNarrow) continue;
        // The left side is on the right of those who walk back.
        places.roomOnTheRight[{to, from}] = path[2];
        places.roomOnTheRight[{from, to}] = path[3];
    }
}

/// Reads the client's table of items. Returns what a new role owns: the first item of each type. The key is
/// the item's id, and the value is how many the role has, which is always 1.
std::map<uint64_t, uint64_t> FirstItemOfEachType(const std::filesystem::path& table) {
    // Items that don't say their type have this one, as in the client.
    constexpr int DefaultType = 1;
    std::ifstream stream(table);
    const auto items = nlohmann::ordered_json::parse(stream, nullptr, /*allow_exceptions=*/false);
    std::map<uint64_t, uint64_t> firstItems;
    std::set<int> types;
    for (const auto& [id, item] : items.items()) {
        if (!item.is_object()) continue;
        const bool isFirst = types.insert(item.value("ItemType", DefaultType)).second;
        if (isFirst) firstItems[std::strtoull(id.c_str(), nullptr, 10)] = 1;
    }
    return firstItems;
}

/// Returns the highest role id in the text of a roles file, even if the file is damaged.
uint64_t HighestRoleId(std::string_view text) {
    constexpr std::string_view Key = "\"id\":";
    uint64_t highest = 0;
    size_t key = text.find(Key);
    while (key != text.npos) {
        // In a file that was edited by hand, the number may be in quotation marks.
        const size_t number = std::min(text.find_first_not_of(" \"", key + Key.size()), text.size());
        uint64_t id = 0;
        std::from_chars(text.data() + number, text.data() + text.size(), id);
        highest = std::max(highest, id);
        key = text.find(Key, number);
    }
    return highest;
}

/// Reads a role as SaveRoles() has written it. Throws a JSON exception if something is missing or has the
/// wrong type.
Role ReadRole(const nlohmann::json& json) {
    Role role;
    role.id = json.at("id");
    role.account = json.at("account");
    role.name = json.at("name");
    role.gender = json.at("gender");
    role.staticId = json.at("staticId");
    role.faceMode = json.at("faceMode");
    role.faces = FromBase64(json.at("faces").get<std::string>()).value_or("");
    role.equipment = json.at("equipment");
    role.surface = json.at("surface");
    role.coins = json.value("coins", role.coins);
    role.relations = Relations::FromJson(json.value("relations", nlohmann::json::object()));
    return role;
}

/// Returns the path of a copy of a damaged roles file. The copies are beside the file, and have numbers from
/// 1 on.
std::filesystem::path DamagedCopy(const std::filesystem::path& rolesFile, size_t number) {
    return rolesFile.string() + ".damaged" + std::to_string(number);
}

/// Returns the copies that earlier runs have made of damaged roles files, the latest last.
std::vector<std::filesystem::path> FindDamagedCopies(const std::filesystem::path& rolesFile) {
    std::vector<std::filesystem::path> copies;
    std::filesystem::path next = DamagedCopy(rolesFile, 1);
    while (std::filesystem::exists(next)) {
        copies.push_back(next);
        next = DamagedCopy(rolesFile, copies.size() + 1);
    }
    return copies;
}

/// Copies a damaged roles file, since the next change to a role overwrites it. `text`: the file's content.
/// `copies`: the earlier copies, the latest last.
void CopyDamagedFile(const std::filesystem::path& rolesFile, const std::string& text,
                     const std::vector<std::filesystem::path>& copies) {
    const bool isCopied = !copies.empty() && ReadFile(copies.back()) == text;
    if (!isCopied) WriteFile(DamagedCopy(rolesFile, copies.size() + 1), text);
}

}  // namespace

void SetText(object::MsgVarPool& variables, const std::string& name, const std::string& value) {
    object::MsgVarString text;
    text.set_strval(value);
    SetVariable(variables, name, object::String, text);
}

void SetNumber(object::MsgVarPool& variables, const std::string& name, int64_t value) {
    object::MsgVarNumber number;
    number.set_i64val(value);
    SetVariable(variables, name, object::Number, number);
}

void SetFloat(object::MsgVarPool& variables, const std::string& name, double value) {
    object::MsgVarFloat number;
    number.set_fval(value);
    SetVariable(variables, name, object::Float, number);
}

Places Places::Read(const std::filesystem::path& file) {
    Places places;
    std::ifstream stream(file);
    // `json` isn't const, so that operator[] returns null for a list that the file doesn't have.
    auto json = nlohmann::json::parse(stream, nullptr, /*allow_exceptions=*/false);
    if (json.is_object()) {
        for (const auto& start : json["starts"]) places.starts.push_back({start["position"], start["turn"]});
        for (const auto& seat : json["seats"])
            places.seats.push_back({{seat["position"], seat["turn"]}, seat["number"]});
        for (const auto& place : json["standing"])
            places.standing.push_back({{place["position"], place["turn"]}, place["woman"]});
        for (const auto& place : json["places"]) places.waypoints.push_back(place);
        AddPaths(places, json["paths"]);
    }

    // Every scene has at least one position to arrive at, and one path.
    if (places.starts.empty()) places.starts.push_back({});
    if (places.waypoints.empty()) {
        places.waypoints = {{-4, 0, 4}, {4, 0, 4}};
        places.neighbours = {{1}, {0}};
    }
    return places;
}

Town::Town(const std::filesystem::path& content, const std::filesystem::path& rolesFile, const Log& log)
    : content(content),
      looks({content / "assets"}),
      startingItems(FirstItemOfEachType(content / "assets" / "cfg" / "BackpackTypeConfig.json")),
      m_rolesFile(rolesFile) {
    for (const Space& space : Spaces)
        places[space.scene] = Places::Read(content / "scenes" / (space.scene + std::string(".places.json")));
    ReadRoles(log);
}

/// Loads the roles of users. If some of them can't be read, loads the others and keeps a copy of the file.
void Town::ReadRoles(const Log& log) {
    if (m_rolesFile.empty()) return;
    const std::string text = ReadFile(m_rolesFile);
    const auto list = nlohmann::json::parse(text, nullptr, /*allow_exceptions=*/false);
    bool isDamaged = !list.is_array();
    for (const auto& json : list) {
        try {
            Role role = ReadRole(json);
            // Items aren't saved.
            role.items = startingItems;
            roles[role.id] = std::move(role);
        } catch (const nlohmann::json::exception&) {
            // Somebody may have edited the file by hand. Skip roles that can't be read, and load the others.
            isDamaged = true;
        }
    }

    // A new role must not get the id of a role that can't be read, or it would also get that role's friends
    // and messages. Some of these ids may only be in copies from earlier runs.
    ReserveIdsUpTo(HighestRoleId(text));
    const std::vector<std::filesystem::path> copies = FindDamagedCopies(m_rolesFile);
    for (const std::filesystem::path& copy : copies) ReserveIdsUpTo(HighestRoleId(ReadFile(copy)));

    // The text is empty if there's no file yet.
    const bool hasUnreadableRoles = isDamaged && !text.empty();
    if (!hasUnreadableRoles) return;
    CopyDamagedFile(m_rolesFile, text, copies);
    if (log)
        log(m_rolesFile.string() +
            ": some roles can't be read; the latest copy of the file, which ends in \".damaged\" and a "
            "number, still has them");
}

void Town::SaveRoles() const {
    if (m_rolesFile.empty()) return;
    auto list = nlohmann::ordered_json::array();
    for (const auto& [id, role] : roles) {
        if (role.IsResident()) continue;
        list.push_back({{"id", id},
                        {"account", role.account},
                        {"name", role.name},
                        {"gender", role.gender},
                        {"staticId", role.staticId},
                        {"faceMode", role.faceMode},
                        {"faces", ToBase64(role.faces)},
                        {"equipment", role.equipment},
                        {"surface", role.surface},
                        {"coins", role.coins},
                        {"relations", role.relations.ToJson()}});
    }
    WriteFile(m_rolesFile, list.dump(2) + "\n");
}

Role& Town::AddRole(const std::string& account, const std::string& name, int gender) {
    ++m_lastRoleId;
    Role& role = roles[m_lastRoleId];
    role.id = m_lastRoleId;
    role.account = account;
    role.name = name;
    role.gender = gender;
    return role;
}

Role& Town::AddResident(size_t number, const std::string& name, bool isWoman) {
    // Each number has two ids: first the man's, then the woman's.
    const uint64_t id = FirstResident + 2 * number + (isWoman ? 1 : 0);
    Role& role = roles[id];
    role.id = id;
    role.name = name;
    role.gender = isWoman;
    // Friends and friend requests are saved only with the users' roles. Copy the resident's from there.
    for (const auto& [user, other] : roles) role.relations.RestoreFromUser(id, user, other.relations);
    return role;
}

nlohmann::ordered_json Town::BehaviourOf(const Role& resident, const char* key) const {
    if (!people) return nullptr;
    const nlohmann::ordered_json& all = people->Read();
    for (const std::string& name : {resident.name, std::string("others")}) {
        const auto person = all.find(name);
        const bool hasValue = person != all.end() && person->is_object() && person->contains(key);
        if (hasValue) return person->at(key);
    }
    return nullptr;
}

void Town::NoteMessage(const Role& writer, Role& resident) {
    // Some residents send a friend request to those who have written to them.
    resident.writers.try_emplace(writer.id, UtcMilliseconds());
    StartTalk(writer, resident.id);
}

void Town::StartTalk(const Role& user, uint64_t resident, int steps) {
    // A client can send any id, also that of an object or of another user.
    Role* role = FindRole(resident);
    if (!role || !role->IsResident()) return;

    // This doesn't shorten a talk that lasts longer, such as a call.
    int& stepsLeft = role->talkStepsLeft[user.id];
    stepsLeft = std::max(stepsLeft, steps);
}

Role* Town::FindRole(uint64_t id) {
    const auto found = roles.find(id);
    return found == roles.end() ? nullptr : &found->second;
}

bool Town::IsSeatTaken(uint64_t copyId, uint32_t seat) const {
    return std::any_of(entities.begin(), entities.end(), [&](const auto& entry) {
        return entry.second.copy == copyId && entry.second.seat == seat;
    });
}

Places::Seat Town::FindSpawnPoint(const Space& space) const {
    const Places& scene = places.at(space.scene);
    for (const Places::Seat& seat : scene.seats) {
        if (!IsSeatTaken(space.CopyId(), seat.number)) return seat;
    }

    // Players without a seat arrive at the starting positions in turn.
    static size_t arrivals = 0;
    const Places::Start& start = scene.starts[arrivals % scene.starts.size()];
    ++arrivals;
    constexpr uint32_t NoSeat = 0;
    return {start, NoSeat};
}

std::vector<Entity> Town::ObjectsPlacedBy(const Role& role) const {
    std::vector<Entity> objects;
    for (const auto& [id, entity] : entities) {
        if (entity.IsPlacedBy(role)) objects.push_back(entity);
    }
    return objects;
}

template <typename Send>
void Town::ForEachClientIn(uint64_t copyId, Send&& send) {
    for (Visit* visit : visits) {
        if (visit->GetsEventsFrom(copyId)) send(*visit);
    }
}

void Town::Add(const Entity& entity) {
    Entity& added = entities[entity.id];
    added = entity;
    SendUpdate(added);
}

void Town::SendUpdate(const Entity& entity, object::EnumWalkAction action) {
    proto::SCMsgNearbyUpd update;
    object::MsgAnyMapObject& changed = *update.add_arraddorupdobjs();
    changed = Describe(entity);
    if (action != object::WalkAction_None)
        changed.mutable_msgplayer()->mutable_msgchar()->mutable_msgmapobj()->set_eaction(action);

    ForEachClientIn(entity.copy, [&](Visit& visit) {
        const bool isOwnClient = entity.role && visit.CurrentRole() == entity.role;
        if (!isOwnClient) visit.SendEvent(Visit::NearbyUpd, update);
    });
}

/// Removes a player, a resident or an object from its space, and tells the clients there. A player's own
/// client isn't told: this event is only about others.
void Town::Remove(uint64_t id) {
    const auto found = entities.find(id);
    if (found == entities.end()) return;
    const uint64_t copyId = found->second.copy;
    proto::SCMsgNearbyUpd update;
    Set(*update.add_arrdelids(), id, found->second.role ? object::Player : object::Npc);
    entities.erase(found);

    ForEachClientIn(copyId, [&](Visit& visit) {
        const bool isOwnClient = visit.CurrentRole() && visit.CurrentRole()->id == id;
        if (!isOwnClient) visit.SendEvent(Visit::NearbyUpd, update);
    });
}

/// Moves a player or a resident, and tells the clients in the space. A player's own client has sent the
/// movement, so it needn't be told.
void Town::MoveEntity(Entity& entity, Vector position, Vector direction) {
    proto::CSCliPlayerWalkReq walk;
    Set(*walk.mutable_msgplayerid(), entity.id, object::Player);
    Set(*walk.mutable_msgdir(), direction);
    Set(*walk.mutable_msgstartpos(), entity.position);
    Set(*walk.mutable_msgendpos(), position);
    entity.position = position;
    entity.direction = direction;

    ForEachClientIn(entity.copy, [&](Visit& visit) {
        const bool isOwnClient = visit.CurrentRole() == entity.role;
        if (!isOwnClient) visit.SendEvent(Visit::Walked, walk);
    });
}

// --- Descriptions

object::MsgPlayer Town::DescribeRole(const Role& role, const Vector& position, const Vector& direction,
                                     uint32_t seat) {
    object::MsgPlayer player;
    object::MsgChar& character = *player.mutable_msgchar();
    object::MsgGameMapObject& mapObject = *character.mutable_msgmapobj();
    Set(*mapObject.mutable_msgobject()->mutable_instanceid(), role.id, object::Player);
    mapObject.mutable_msgobject()->set_strname(role.name);
    Set(*mapObject.mutable_msgposdir()->mutable_msgposition(), position);
    Set(*mapObject.mutable_msgposdir()->mutable_msgdirection(), direction);
    character.set_egender(static_cast<object::EnumGameObjectGender>(role.gender));
    character.set_staticid(role.staticId);
    player.set_clitype(role.platform);
    // Set this even if it's 0: the player may have stood up.
    player.set_nsitno(seat);
    player.set_facemodeid(role.faceMode);
    player.set_strheadicon(role.headIcon);
    player.set_equipment(role.equipment);
    player.set_strsurfaceex(role.surface);
    player.set_nuserid(role.id);

    // Clients know coins as the currency with this id.
    constexpr uint64_t Coins = 1;
    object::MsgCurrency& coins = (*player.mutable_mapcurrency())[Coins];
    coins.set_nid(Coins);
    coins.set_nnum(role.coins);

    // Create the next parts even if they stay empty: clients have null for parts that the message lacks.
    mapObject.mutable_msgobject()->mutable_varpool();
    player.mutable_msgtask();
    player.mutable_msgtaskactivity();
    object::MsgPackItems& items = *player.mutable_msgpackitems();
    for (const auto& [id, count] : role.items) {
        object::MsgPackItem& item = (*items.mutable_mappackitems())[id];
        item.set_nid(id);
        item.set_nstaticid(id);
        item.set_nnum(count);
    }
    return player;
}

namespace {

/// Describes a player or resident to other players' clients.
object::MsgPlayer DescribePlayer(const Entity& entity) {
    object::MsgPlayer player =
        Town::DescribeRole(*entity.role, entity.position, entity.direction, entity.seat);
    // Only the player's own client gets its coins and items.
    player.clear_mapcurrency();
    player.mutable_msgpackitems()->clear_mappackitems();

    object::MsgGameMapObject& mapObject = *player.mutable_msgchar()->mutable_msgmapobj();
    for (const auto& [part, moved] : entity.bodyPartPoses) {
        object::MsgBodyPartPosDir& pose = *mapObject.add_msgsubposdirs();
        pose.set_bodypart(moved.bodypart());
        *pose.mutable_msgposdir() = moved.msgposdir();
    }
    return player;
}

/// Describes an object that isn't a player or resident.
object::MsgNpc DescribeObject(const Entity& entity) {
    object::MsgNpc npc;
    if (entity.owner) Set(*npc.mutable_ownerid(), entity.owner, object::Player);
    object::MsgChar& character = *npc.mutable_msgchar();
    character.set_staticid(entity.staticId);
    object::MsgGameMapObject& mapObject = *character.mutable_msgmapobj();
    Set(*mapObject.mutable_msgobject()->mutable_instanceid(), entity.id, object::Npc);
    mapObject.mutable_msgobject()->set_strname(entity.name);
    Set(*mapObject.mutable_msgposdir()->mutable_msgposition(), entity.position);
    Set(*mapObject.mutable_msgposdir()->mutable_msgdirection(), entity.direction);

    object::MsgVarPool& variables = *mapObject.mutable_msgobject()->mutable_varpool();
    if (!entity.look.empty()) SetText(variables, "npc.avatar_id", entity.look);
    for (const auto& [variable, text] : entity.texts) SetText(variables, variable, text);
    SetFloat(variables, "usr.scale", entity.scale);
    return npc;
}

}  // namespace

/// Describes an entity to clients: a player or a resident, both of which have a role, or an object.
object::MsgAnyMapObject Town::Describe(const Entity& entity) {
    object::MsgAnyMapObject description;
    if (entity.role)
        *description.mutable_msgplayer() = DescribePlayer(entity);
    else
        *description.mutable_msgnpc() = DescribeObject(entity);
    return description;
}

}  // namespace outside::world
