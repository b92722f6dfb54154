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

/// Returns the highest role id in the text of a roles file, even if the file is damaged.
uint64_t HighestRoleId(std::string_view text) {
    constexpr std::string_view Key = "\"id\":";
    uint64_t last = 0;
    for (size_t at = text.find(Key); at != text.npos; at = text.find(Key, at)) {
        at = std::min(text.find_first_not_of(" \"", at + Key.size()), text.size());
        uint64_t id = 0;
        std::from_chars(text.data() + at, text.data() + text.size(), id);
        last = std::max(last, id);
    }
    return last;
}

}  // namespace

Places Places::Read(const std::filesystem::path& file) {
    Places read;
    std::ifstream stream(file);
    // `json` isn't const, so that operator[] returns null for a list that the file doesn't have.
    auto json = nlohmann::json::parse(stream, nullptr, false);
    if (json.is_object()) {
        for (const auto& start : json["starts"]) read.starts.push_back({start["position"], start["turn"]});
        for (const auto& seat : json["seats"])
            read.seats.push_back({{seat["position"], seat["turn"]}, seat["number"]});
        for (const auto& place : json["standing"])
            read.standing.push_back({{place["position"], place["turn"]}, place["woman"]});
        for (const auto& place : json["places"]) read.waypoints.push_back(place);
        read.neighbours.resize(read.waypoints.size());
        for (const auto& path : json["paths"]) {
            read.neighbours.at(path[0]).push_back(path[1]);
            read.neighbours.at(path[1]).push_back(path[0]);
            if (path.size() < 4) continue;
            read.narrow[{path[1], path[0]}] = path[2];
            read.narrow[{path[0], path[1]}] = path[3];
        }
    }
    if (read.starts.empty()) read.starts.push_back({});
    if (read.waypoints.empty()) {
        read.waypoints = {{-4, 0, 4}, {4, 0, 4}};
        read.neighbours = {{1}, {0}};
    }
    return read;
}

Town::Town(const std::filesystem::path& content, const std::filesystem::path& rolesFile, const Log& log)
    : content(content), looks({content / "assets"}), m_rolesFile(rolesFile) {
    for (const Space& space : Spaces)
        places[space.scene] = Places::Read(content / "scenes" / (space.scene + std::string(".places.json")));
    std::ifstream stream(content / "assets" / "cfg" / "BackpackTypeConfig.json");
    const auto items = nlohmann::ordered_json::parse(stream, nullptr, false);
    std::set<int> kinds;
    for (const auto& [id, item] : items.items()) {
        if (item.is_object() && kinds.insert(item.value("ItemType", 1)).second)
            startingItems[std::strtoull(id.c_str(), nullptr, 10)] = 1;
    }
    ReadRoles(log);
}

void Town::ReadRoles(const Log& log) {
    const std::string text = ReadFile(m_rolesFile);
    const auto list = nlohmann::json::parse(text, nullptr, false);
    bool isWhole = list.is_array() || text.empty();
    ReserveIdsUpTo(HighestRoleId(text));
    for (const auto& json : list) {
        try {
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
            role.items = startingItems;
            role.relations = Relations::FromJson(json.value("relations", nlohmann::json::object()));
            roles[role.id] = std::move(role);
        } catch (const nlohmann::json::exception&) {
            // Somebody may have edited the file by hand. Skip roles that can't be read, and load the others.
            isWhole = false;
        }
    }
    CopyDamagedFile(isWhole ? "" : text, log);
}

void Town::CopyDamagedFile(const std::string& text, const Log& log) {
    if (m_rolesFile.empty()) return;
    std::filesystem::path copy;
    std::string last;
    for (int number = 1;; ++number) {
        copy = m_rolesFile.string() + ".damaged" + std::to_string(number);
        if (!std::filesystem::exists(copy)) break;
        last = ReadFile(copy);
        ReserveIdsUpTo(HighestRoleId(last));
    }
    if (text.empty()) return;
    if (text != last) WriteFile(copy, text);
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
    Role& role = roles[++m_lastUser];
    role.id = m_lastUser;
    role.account = account;
    role.name = name;
    role.gender = gender;
    return role;
}

Role& Town::AddResident(size_t number, const std::string& name, bool isWoman) {
    const uint64_t id = FirstResident + 2 * number + isWoman;
    Role& role = roles[id];
    role.id = id;
    role.name = name;
    role.gender = isWoman;
    // Friends and friend requests are saved only for users. Restore the resident's from theirs.
    for (const auto& [user, other] : roles) role.relations.Mirror(id, user, other.relations);
    return role;
}

nlohmann::ordered_json Town::BehaviourOf(const Role& resident, const char* what) const {
    if (!people) return nullptr;
    const nlohmann::ordered_json& all = people->Read();
    for (const std::string& name : {resident.name, std::string("others")}) {
        const auto one = all.find(name);
        if (one != all.end() && one->is_object() && one->contains(what)) return one->at(what);
    }
    return nullptr;
}

void Town::NoteMessage(const Role& writer, Role& resident) {
    resident.writers.try_emplace(writer.id, UtcMilliseconds());
    StartTalk(writer, resident.id);
}

void Town::StartTalk(const Role& user, uint64_t resident, int steps) {
    Role* role = FindRole(resident);
    if (!role || !role->IsResident()) return;
    int& left = role->partners[user.id];
    left = std::max(left, steps);
}

Role* Town::FindRole(uint64_t id) {
    const auto found = roles.find(id);
    return found == roles.end() ? nullptr : &found->second;
}

bool Town::IsSeatTaken(uint64_t copy, uint32_t seat) const {
    return std::any_of(entities.begin(), entities.end(), [&](const auto& entry) {
        return entry.second.copy == copy && entry.second.seat == seat;
    });
}

Places::Seat Town::FindSpawnPoint(const Space& space) const {
    const Places& there = places.at(space.scene);
    for (const Places::Seat& seat : there.seats) {
        if (!IsSeatTaken(space.CopyId(), seat.number)) return seat;
    }
    static size_t arrivals = 0;
    return {there.starts[arrivals++ % there.starts.size()], 0};
}

std::vector<Entity> Town::ObjectsPlacedBy(const Role& role) const {
    std::vector<Entity> objects;
    for (const auto& [id, entity] : entities) {
        if (entity.IsPlacedBy(role)) objects.push_back(entity);
    }
    return objects;
}

template <typename Send>
void Town::EachWatcher(uint64_t copy, Send&& send) {
    for (Visit* visit : visits) {
        if (visit->IsActiveIn(copy)) send(*visit);
    }
}

void Town::Add(const Entity& entity) {
    entities[entity.id] = entity;
    SendUpdate(entities[entity.id]);
}

void Town::SendUpdate(const Entity& entity, object::EnumWalkAction action) {
    proto::SCMsgNearbyUpd update;
    object::MsgAnyMapObject& changed = *update.add_arraddorupdobjs();
    changed = Describe(entity);
    if (action != object::WalkAction_None)
        changed.mutable_msgplayer()->mutable_msgchar()->mutable_msgmapobj()->set_eaction(action);
    EachWatcher(entity.copy, [&](Visit& visit) {
        if (visit.CurrentRole() != entity.role || !entity.role) visit.SendEvent(Visit::NearbyUpd, update);
    });
}

void Town::Remove(uint64_t id) {
    const auto found = entities.find(id);
    if (found == entities.end()) return;
    proto::SCMsgNearbyUpd update;
    Set(*update.add_arrdelids(), id, found->second.role ? object::Player : object::Npc);
    const uint64_t copy = found->second.copy;
    entities.erase(found);
    EachWatcher(copy, [&](Visit& visit) {
        if (!visit.CurrentRole() || visit.CurrentRole()->id != id) visit.SendEvent(Visit::NearbyUpd, update);
    });
}

void Town::MoveEntity(Entity& entity, Vector position, Vector direction) {
    proto::CSCliPlayerWalkReq walk;
    Set(*walk.mutable_msgplayerid(), entity.id, object::Player);
    Set(*walk.mutable_msgdir(), direction);
    Set(*walk.mutable_msgstartpos(), entity.position);
    Set(*walk.mutable_msgendpos(), position);
    entity.position = position;
    entity.direction = direction;
    EachWatcher(entity.copy, [&](Visit& visit) {
        if (visit.CurrentRole() != entity.role) visit.SendEvent(Visit::Walked, walk);
    });
}

// --- Descriptions

object::MsgPlayer Town::DescribeRole(const Role& role, const Vector& position, const Vector& direction,
                                     uint32_t seat) {
    object::MsgPlayer player;
    object::MsgChar& character = *player.mutable_msgchar();
    object::MsgGameMapObject& map = *character.mutable_msgmapobj();
    Set(*map.mutable_msgobject()->mutable_instanceid(), role.id, object::Player);
    map.mutable_msgobject()->set_strname(role.name);
    map.mutable_msgobject()->mutable_varpool();
    Set(*map.mutable_msgposdir()->mutable_msgposition(), position);
    Set(*map.mutable_msgposdir()->mutable_msgdirection(), direction);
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
    (*player.mutable_mapcurrency())[1].set_nid(1);
    (*player.mutable_mapcurrency())[1].set_nnum(role.coins);
    player.mutable_msgpackitems();
    for (const auto& [id, count] : role.items) {
        object::MsgPackItem& item = (*player.mutable_msgpackitems()->mutable_mappackitems())[id];
        item.set_nid(id);
        item.set_nstaticid(id);
        item.set_nnum(count);
    }
    player.mutable_msgtask();
    player.mutable_msgtaskactivity();
    return player;
}

object::MsgAnyMapObject Town::Describe(const Entity& entity) {
    object::MsgAnyMapObject any;
    if (entity.role) {
        object::MsgPlayer& player = *any.mutable_msgplayer();
        player = DescribeRole(*entity.role, entity.position, entity.direction, entity.seat);
        // Only the player's own client gets its coins and items.
        player.clear_mapcurrency();
        player.mutable_msgpackitems()->clear_mappackitems();
        object::MsgGameMapObject& map = *player.mutable_msgchar()->mutable_msgmapobj();
        for (const auto& [part, moved] : entity.parts) {
            object::MsgBodyPartPosDir& pose = *map.add_msgsubposdirs();
            pose.set_bodypart(moved.bodypart());
            *pose.mutable_msgposdir() = moved.msgposdir();
        }
        return any;
    }
    object::MsgNpc& npc = *any.mutable_msgnpc();
    if (entity.owner) Set(*npc.mutable_ownerid(), entity.owner, object::Player);
    object::MsgChar& character = *npc.mutable_msgchar();
    character.set_staticid(entity.staticId);
    object::MsgGameMapObject& map = *character.mutable_msgmapobj();
    Set(*map.mutable_msgobject()->mutable_instanceid(), entity.id, object::Npc);
    map.mutable_msgobject()->set_strname(entity.name);
    Set(*map.mutable_msgposdir()->mutable_msgposition(), entity.position);
    Set(*map.mutable_msgposdir()->mutable_msgdirection(), entity.direction);
    auto& variables = *map.mutable_msgobject()->mutable_varpool()->mutable_mapallvars();
    const auto tell = [&](const std::string& name, const std::string& value) {
        object::MsgVarString text;
        text.set_strval(value);
        variables[name].mutable_anyvar()->set_etype(object::String);
        variables[name].mutable_anyvar()->set_byval(text.SerializeAsString());
    };
    if (!entity.look.empty()) tell("npc.avatar_id", entity.look);
    for (const auto& [name, value] : entity.texts) tell(name, value);
    object::MsgVarFloat scale;
    scale.set_fval(entity.scale);
    variables["usr.scale"].mutable_anyvar()->set_etype(object::Float);
    variables["usr.scale"].mutable_anyvar()->set_byval(scale.SerializeAsString());
    return any;
}

}  // namespace outside::world
