#include "outside/server/world/Town.h"

#include <algorithm>
#include <charconv>
#include <fstream>
#include <nlohmann/json.hpp>

#include "outside/server/Clock.h"
#include "outside/server/Codes.h"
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

/// The highest one that a text of roles names, however damaged it is.
uint64_t LastIdIn(std::string_view text) {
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
    // What a place doesn't have is an empty list then.
    auto json = nlohmann::json::parse(stream, nullptr, false);
    if (json.is_object()) {
        for (const auto& start : json["starts"]) read.starts.push_back({start["position"], start["turn"]});
        for (const auto& seat : json["seats"])
            read.seats.push_back({{seat["position"], seat["turn"]}, seat["number"]});
        for (const auto& place : json["standing"])
            read.standing.push_back({{place["position"], place["turn"]}, place["woman"]});
        for (const auto& place : json["places"]) read.places.push_back(place);
        read.neighbours.resize(read.places.size());
        for (const auto& path : json["paths"]) {
            read.neighbours.at(path[0]).push_back(path[1]);
            read.neighbours.at(path[1]).push_back(path[0]);
            if (path.size() < 4) continue;
            read.narrow[{path[1], path[0]}] = path[2];
            read.narrow[{path[0], path[1]}] = path[3];
        }
    }
    if (read.starts.empty()) read.starts.push_back({});
    if (read.places.empty()) {
        read.places = {{-4, 0, 4}, {4, 0, 4}};
        read.neighbours = {{1}, {0}};
    }
    return read;
}

Town::Town(const std::filesystem::path& content, const std::filesystem::path& kept, const Log& log)
    : content(content), looks({content / "assets"}), m_kept(kept) {
    for (const Space& space : Spaces)
        places[space.scene] = Places::Read(content / "scenes" / (space.scene + std::string(".places.json")));
    std::ifstream stream(content / "assets" / "cfg" / "BackpackTypeConfig.json");
    const auto items = nlohmann::ordered_json::parse(stream, nullptr, false);
    std::set<int> kinds;
    for (const auto& [id, item] : items.items()) {
        if (item.is_object() && kinds.insert(item.value("ItemType", 1)).second)
            welcome[std::strtoull(id.c_str(), nullptr, 10)] = 1;
    }
    ReadRoles(log);
}

void Town::ReadRoles(const Log& log) {
    const std::string text = ReadFile(m_kept);
    const auto list = nlohmann::json::parse(text, nullptr, false);
    bool isWhole = list.is_array() || text.empty();
    Reserve(LastIdIn(text));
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
            role.items = welcome;
            role.relations = Relations::Read(json.value("relations", nlohmann::json::object()));
            roles[role.id] = std::move(role);
        } catch (const nlohmann::json::exception&) {
            // Somebody edited it; the others still count.
            isWhole = false;
        }
    }
    SaveDamaged(isWhole ? "" : text, log);
}

void Town::SaveDamaged(const std::string& text, const Log& log) {
    if (m_kept.empty()) return;
    std::filesystem::path copy;
    std::string last;
    for (int number = 1;; ++number) {
        copy = m_kept.string() + ".damaged" + std::to_string(number);
        if (!std::filesystem::exists(copy)) break;
        last = ReadFile(copy);
        Reserve(LastIdIn(last));
    }
    if (text.empty()) return;
    if (text != last) WriteFile(copy, text);
    if (log) log(m_kept.string() + ": some roles can't be read; a copy of the file is kept beside it");
}

void Town::KeepRoles() const {
    if (m_kept.empty()) return;
    auto list = nlohmann::ordered_json::array();
    for (const auto& [id, role] : roles) {
        if (role.LivesHere()) continue;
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
    WriteFile(m_kept, list.dump(2) + "\n");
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
    // Only what users know of others is kept.
    for (const auto& [user, other] : roles) role.relations.Mirror(id, user, other.relations);
    return role;
}

nlohmann::ordered_json Town::Manner(const Role& resident, const char* what) const {
    if (!people) return nullptr;
    const nlohmann::ordered_json& all = people->Read();
    for (const std::string& name : {resident.name, std::string("others")}) {
        const auto one = all.find(name);
        if (one != all.end() && one->is_object() && one->contains(what)) return one->at(what);
    }
    return nullptr;
}

void Town::Wrote(const Role& writer, Role& resident) {
    resident.writers.try_emplace(writer.id, UtcMilliseconds());
    Address(writer, resident.id);
}

void Town::Address(const Role& user, uint64_t resident, int steps) {
    Role* role = FindRole(resident);
    if (!role || !role->LivesHere()) return;
    int& left = role->partners[user.id];
    left = std::max(left, steps);
}

Role* Town::FindRole(uint64_t id) {
    const auto found = roles.find(id);
    return found == roles.end() ? nullptr : &found->second;
}

bool Town::IsSeatTaken(uint64_t copy, uint32_t seat) const {
    return std::any_of(beings.begin(), beings.end(), [&](const auto& entry) {
        return entry.second.copy == copy && entry.second.seat == seat;
    });
}

Places::Seat Town::FindPlace(const Space& space) const {
    const Places& there = places.at(space.scene);
    for (const Places::Seat& seat : there.seats) {
        if (!IsSeatTaken(space.Copy(), seat.number)) return seat;
    }
    static size_t arrivals = 0;
    return {there.starts[arrivals++ % there.starts.size()], 0};
}

std::vector<Being> Town::ThingsOf(const Role& role) const {
    std::vector<Being> things;
    for (const auto& [id, being] : beings) {
        if (being.IsThingOf(role)) things.push_back(being);
    }
    return things;
}

template <typename Send>
void Town::EachWatcher(uint64_t copy, Send&& send) {
    for (Visit* visit : visits) {
        if (visit->Watches(copy)) send(*visit);
    }
}

void Town::Enter(const Being& being) {
    beings[being.id] = being;
    Changed(beings[being.id]);
}

void Town::Changed(const Being& being, object::EnumWalkAction action) {
    proto::SCMsgNearbyUpd update;
    object::MsgAnyMapObject& changed = *update.add_arraddorupdobjs();
    changed = Describe(being);
    if (action != object::WalkAction_None)
        changed.mutable_msgplayer()->mutable_msgchar()->mutable_msgmapobj()->set_eaction(action);
    EachWatcher(being.copy, [&](Visit& visit) {
        if (visit.Own() != being.role || !being.role) visit.Event(Visit::NearbyUpd, update);
    });
}

void Town::Leave(uint64_t id) {
    const auto found = beings.find(id);
    if (found == beings.end()) return;
    proto::SCMsgNearbyUpd update;
    Set(*update.add_arrdelids(), id, found->second.role ? object::Player : object::Npc);
    const uint64_t copy = found->second.copy;
    beings.erase(found);
    EachWatcher(copy, [&](Visit& visit) {
        if (!visit.Own() || visit.Own()->id != id) visit.Event(Visit::NearbyUpd, update);
    });
}

void Town::Walk(Being& being, Vector position, Vector direction) {
    proto::CSCliPlayerWalkReq walk;
    Set(*walk.mutable_msgplayerid(), being.id, object::Player);
    Set(*walk.mutable_msgdir(), direction);
    Set(*walk.mutable_msgstartpos(), being.position);
    Set(*walk.mutable_msgendpos(), position);
    being.position = position;
    being.direction = direction;
    EachWatcher(being.copy, [&](Visit& visit) {
        if (visit.Own() != being.role) visit.Event(Visit::Walked, walk);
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
    // Also when there is none: somebody may have got up.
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

object::MsgAnyMapObject Town::Describe(const Being& being) {
    object::MsgAnyMapObject any;
    if (being.role) {
        object::MsgPlayer& player = *any.mutable_msgplayer();
        player = DescribeRole(*being.role, being.position, being.direction, being.seat);
        // What somebody owns is for that one alone.
        player.clear_mapcurrency();
        player.mutable_msgpackitems()->clear_mappackitems();
        object::MsgGameMapObject& map = *player.mutable_msgchar()->mutable_msgmapobj();
        for (const auto& [part, moved] : being.parts) {
            object::MsgBodyPartPosDir& pose = *map.add_msgsubposdirs();
            pose.set_bodypart(moved.bodypart());
            *pose.mutable_msgposdir() = moved.msgposdir();
        }
        return any;
    }
    object::MsgNpc& npc = *any.mutable_msgnpc();
    if (being.owner) Set(*npc.mutable_ownerid(), being.owner, object::Player);
    object::MsgChar& character = *npc.mutable_msgchar();
    character.set_staticid(being.staticId);
    object::MsgGameMapObject& map = *character.mutable_msgmapobj();
    Set(*map.mutable_msgobject()->mutable_instanceid(), being.id, object::Npc);
    map.mutable_msgobject()->set_strname(being.name);
    Set(*map.mutable_msgposdir()->mutable_msgposition(), being.position);
    Set(*map.mutable_msgposdir()->mutable_msgdirection(), being.direction);
    auto& variables = *map.mutable_msgobject()->mutable_varpool()->mutable_mapallvars();
    const auto tell = [&](const std::string& name, const std::string& value) {
        object::MsgVarString text;
        text.set_strval(value);
        variables[name].mutable_anyvar()->set_etype(object::String);
        variables[name].mutable_anyvar()->set_byval(text.SerializeAsString());
    };
    if (!being.look.empty()) tell("npc.avatar_id", being.look);
    for (const auto& [name, value] : being.texts) tell(name, value);
    object::MsgVarFloat scale;
    scale.set_fval(being.scale);
    variables["usr.scale"].mutable_anyvar()->set_etype(object::Float);
    variables["usr.scale"].mutable_anyvar()->set_byval(scale.SerializeAsString());
    return any;
}

}  // namespace outside::world
