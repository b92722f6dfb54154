#include "outside/server/world/Visit.h"
#include "outside/server/Json.h"

#include <chrono>
#include <sstream>

#include "outside/server/Certificate.h"
#include "outside/server/Clock.h"
#include "outside/server/Text.h"
#include "outside/server/rooms/Programme.h"
#include "outside/server/world/Messenger.h"

namespace outside::world {

namespace {

constexpr int VoiceBanned = 1087, TooMany = 1143;
/// How long a user who has said prohibited words can't speak to players nearby or write in channels.
constexpr uint64_t SilenceSeconds = 30;

std::string Pack(const nlohmann::json& head, const google::protobuf::Message* message) {
    std::string packed = head.dump() + "\n";
    if (message) message->AppendToString(&packed);
    return packed;
}

const Space* FindSpace(uint64_t id) {
    const auto found = std::ranges::find(Spaces, id, &Space::id);
    return found == std::end(Spaces) ? nullptr : found;
}

void Acknowledge(Visit&, const nlohmann::json&, const Answer& answer) { answer.SendStatus(0); }

Vector VectorOf(const nlohmann::json& arguments, size_t first) {
    return {arguments.at(first), arguments.at(first + 1), arguments.at(first + 2)};
}

}  // namespace

std::string TextOf(const nlohmann::json& value) {
    std::string text = value.is_string() ? value.get<std::string>() : "";
    if (text.size() > limits::Text) throw std::length_error("a text is too long");
    return text;
}

void Answer::SendMessage(const google::protobuf::Message& message, int status) const {
    const std::string bytes = message.SerializeAsString();
    Send(status, &bytes);
}

void Answer::Send(int status, const std::string* data) const {
    if (m_id == 0) return;
    const nlohmann::json head = {{"id", m_id}, {"status", status}, {"data", data != nullptr}};
    m_socket.SendBinary(head.dump() + "\n" + (data ? *data : ""));
}

Visit::Visit(Town& town, const LocalServer& server, rooms::Rooms& rooms, Messenger& messenger, Socket socket)
    : m_town(town), m_server(server), m_rooms(rooms), m_messenger(messenger), m_socket(std::move(socket)) {
    m_town.visits.insert(this);
}

Visit::~Visit() {
    *m_alive = false;
    m_town.visits.erase(this);
    ReleaseRole();
}

void Visit::Send(const std::string& kind, int type, const google::protobuf::Message* message,
                 const Json& more) {
    Json head = {{"event", kind}, {"type", type}, {"data", message != nullptr}};
    if (more.is_object()) head.update(more);
    m_socket.SendBinary(Pack(head, message));
}

void Visit::Receive(const std::string& text) {
    const size_t end = text.find('\n');
    if (std::min(end, text.size()) > limits::Request) throw std::length_error("a request is too long");
    const Json message = ParseJson<Json>(text.substr(0, end), false);
    if (!message.is_object()) return;
    const std::string call = message.value("call", "");
    Json arguments = message.value("args", Json::array());
    // A recording follows the line of JSON as bytes, since JSON can only hold text. Add it as the last
    // argument.
    if (end != text.npos && call == "world_send_c2c_voice_message") arguments.push_back(text.substr(end + 1));
    if (call == "world_login") return Login(arguments);
    const Answer answer(m_socket, message.value("id", uint64_t{0}));
    if (call == "world_resume") return Resume(arguments, answer);
    if (m_account.empty()) return answer.SendStatus(NotFound);
    const auto note = [&](const char* what) {
        m_server.Options().log("world: " + ToSingleLine(FirstCharacters(call, 60)) + what);
    };
    try {
        for (const Handlers* handlers :
             {&SpaceHandlers, &RoleHandlers, &FriendHandlers, &ChatHandlers, &CallHandlers}) {
            const auto found = handlers->find(call);
            if (found != handlers->end()) return RunHandler(found->second, arguments, answer);
        }
        note(" (unknown)");
    } catch (const std::exception&) {
        note(" has failed");
    }
    answer.SendStatus(NotFound);
}

void Visit::RunHandler(const Handler& handler, const Json& arguments, const Answer& answer) {
    if (const auto* forAll = std::get_if<HandlerWithoutRole>(&handler))
        (*forAll)(*this, arguments, answer);
    else if (m_role)
        std::get<HandlerWithRole>(handler)(*this, *m_role, arguments, answer);
    else
        answer.SendStatus(NotFound);
}

// --- Signing in

/// Arguments: kind of login ("direct" skips the queue), account, token, debug flag, extra information, and
/// the device's name.
void Visit::Login(const Json& arguments) {
    const std::string account = TextOf(arguments.at(1));
    if (!m_server.Options().accounts->IsValidToken(account, TextOf(arguments.at(2)))) {
        Send("world", LoginFailed, nullptr, {{"error", 10001}, {"detail", 1059}, {"data", true}});
        return;
    }
    SignOut();
    m_account = account;
    m_resume = RandomKey(16);
    // On a headset, the device's name contains "headset". The name is the last argument.
    m_headset = TextOf(arguments.back()).find("headset") != std::string::npos;
    if (arguments.at(0) == "direct") return FinishLogin(true);
    SendEvent(QueueConnected);
    SendEvent(QueueStarted);
    AdvanceQueue(m_server.Options().queue);
}

/// Tells the client that `before` others are ahead of it in the queue. Counts down to 0, and then finishes
/// the login.
void Visit::AdvanceQueue(uint32_t before) {
    if (before == 0) {
        SendEvent(QueueSuccess);
        return FinishLogin(false);
    }
    proto::SCMsgLeftUsrCountUpd queue;
    queue.set_nleftusrbefore(before);
    SendEvent(QueueProgress, queue);
    const std::chrono::milliseconds pace = m_server.Options().queuePace;
    if (pace.count() == 0) return AdvanceQueue(before - 1);
    m_server.After(pace, [this, before, alive = m_alive] {
        if (*alive && !m_account.empty()) AdvanceQueue(before - 1);
    });
}

void Visit::FinishLogin(bool direct) {
    // An account can be signed in only once: sign out its other client.
    for (Visit* other : std::set<Visit*>(m_town.visits)) {
        if (other == this || other->m_account != m_account) continue;
        proto::SCInteractionUpd replaced;
        replaced.set_strcmd("$replace_logout");
        other->SendEvent(Interaction, replaced);
        other->SignOut();
    }
    m_town.interruptedVisits.erase(m_account);
    SendEvent(WorldConnected);
    const Json session = {{"time", UtcMilliseconds()}, {"resume", m_account + " " + m_resume}};
    if (direct) {
        proto::CSMsgLoginRes login;
        login.set_nuserid(std::hash<std::string>()(m_account));
        Send("world", DirectLogin, &login, session);
    } else {
        Send("world", LoginSuccess, nullptr, session);
    }
}

/// Continues a visit whose connection broke: the player is in the same space again, with the same people
/// around. The argument is a secret text, which the server has sent only to this account.
void Visit::Resume(const Json& arguments, const Answer& answer) {
    std::istringstream text(TextOf(arguments.at(0)));
    std::string account, resume;
    text >> account >> resume;
    // Close the old connection, since the server may not have noticed yet that it's broken. If this request
    // is an earlier attempt that arrives late, this also closes the connection that the client uses now. That
    // does no harm: the client resumes once more.
    for (Visit* other : std::set<Visit*>(m_town.visits)) {
        if (resume.empty() || other->m_account != account || other->m_resume != resume) continue;
        other->OnConnectionLost();
        other->m_socket.Close();
    }
    const auto found = m_town.interruptedVisits.find(account);
    if (found == m_town.interruptedVisits.end() || found->second.resume != resume)
        return answer.SendStatus(NotFound);
    answer.SendStatus(0);
    SignOut();
    m_account = account;
    m_resume = resume;
    Role* role = m_town.FindRole(found->second.role);
    const Town::InterruptedVisit before = std::move(found->second);
    m_town.interruptedVisits.erase(found);
    if (!role) return;
    m_headset = role->platform == 0;
    SwitchRole(*role);
    for (const Entity& object : before.placedObjects) m_town.Add(object);
    m_channels = before.channels;
    m_town.friendships.SendFriendList(*role);
    m_town.friendships.SendRequestList(*role);
    // Set `m_copy` before EnterSpace(). If it isn't 0, EnterSpace() first tells the client to forget all
    // players and objects that it knows.
    m_copy = before.copy;
    for (const Space& space : Spaces) {
        // Let the player enter the space anew if somebody else has taken their seat. Do the same if the
        // connection broke while they were still entering: the client may not have received the event
        // Entered.
        const uint32_t seat = before.entity.seat;
        const bool entersAnew = !before.active || (seat != 0 && m_town.IsSeatTaken(space.CopyId(), seat));
        if (space.CopyId() == before.copy && entersAnew) return EnterSpace(space);
    }
    m_active = before.active;
    if (!m_active) return;
    m_town.Add(before.entity);
    proto::SCMsgNearbyUpd gone;
    const auto addIfGone = [&](uint64_t id, object::EnumGameObjectType type) {
        const auto entity = m_town.entities.find(id);
        if (entity == m_town.entities.end() || entity->second.copy != m_copy)
            Set(*gone.add_arrdelids(), id, type);
    };
    // Check all roles, not only those that were here when the server noticed the broken connection: the
    // client may already have missed that others left before that.
    for (const auto& [id, role] : m_town.roles) addIfGone(id, object::Player);
    for (const uint64_t id : before.objects) addIfGone(id, object::Npc);
    SendEvent(NearbyUpd, gone);
    SendNearbyObjects();
}

void Visit::OnConnectionLost() {
    HangUp();
    if (m_resume.empty()) return;
    const Entity* own = OwnEntity();
    Town::InterruptedVisit& interrupted = m_town.interruptedVisits[m_account];
    interrupted = {std::exchange(m_resume, ""),
                   m_role ? m_role->id : 0,
                   m_copy,
                   m_active,
                   own ? *own : Entity(),
                   {},
                   {}};
    interrupted.channels = m_channels;
    if (m_role) interrupted.placedObjects = m_town.ObjectsPlacedBy(*m_role);
    for (const auto& [id, entity] : m_town.entities) {
        if (entity.copy == m_copy && !entity.role) interrupted.objects.insert(id);
    }
    LeaveSpace();
    const auto since = [](const auto& entry) { return entry.second.since; };
    if (m_town.interruptedVisits.size() > limits::InterruptedVisits)
        m_town.interruptedVisits.erase(std::ranges::min_element(m_town.interruptedVisits, {}, since));
}

// --- Worlds and spaces

void Visit::EnterSpace(const Space& space) {
    if (m_copy != 0) SendEvent(ClearNearby);
    LeaveSpace();
    const Places::Seat start = m_town.FindSpawnPoint(space);
    Entity own;
    own.id = m_role->id;
    own.role = m_role;
    own.copy = m_copy = space.CopyId();
    own.seat = start.number;
    own.position = start.position;
    own.direction = {0, start.turn < 0 ? start.turn + 360 : start.turn, 0};

    proto::SCEnterWordSpaceUpd entered;
    Set(*entered.mutable_msgworld()->mutable_msgobject()->mutable_instanceid(), Town::WorldId, object::World);
    entered.mutable_msgworld()->mutable_msgobject()->set_strname("欧斯楚");
    object::MsgWorldSpace& entry = *entered.mutable_msgworldspace();
    Set(*entry.mutable_msgobject()->mutable_instanceid(), space.id, object::WorldSpace);
    entry.mutable_msgobject()->set_strname(space.name);
    entry.mutable_msgobject()->mutable_varpool();
    Set(*entry.mutable_msgworldid(), Town::WorldId, object::World);
    entry.set_ncopyid(space.CopyId());
    Set(*entered.mutable_msgposition(), own.position);
    object::MsgPlayer& player = *entered.mutable_msgplayer()->mutable_msgplayer();
    player = Town::DescribeRole(*m_role, own.position, own.direction, own.seat);
    FillBanInfo(player);
    entered.set_resourcename(space.scene);
    entered.set_resourcesdir(space.package);
    SendEvent(Entered, entered);

    proto::SCMsgSpaceChangeUpd changed;
    Set(*changed.mutable_msgworldspace()->mutable_msgobject()->mutable_instanceid(), space.CopyId(),
        object::Copy);
    changed.mutable_msgworldspace()->mutable_msgobject()->mutable_varpool();
    SendEvent(SpaceChange, changed);
    EnterChannels(Messenger::ChannelsIn(space.CopyId()));
    m_town.Add(own);
}

void Visit::LeaveSpace() {
    m_active = false;
    m_copy = 0;
    if (!m_role || m_role->visit != this) return;
    m_town.Remove(m_role->id);
    m_rooms.RemoveRole(m_role->id);
}

void Visit::SendNearbyObjects() {
    // The protocol has two formats for objects. Use them in turn, so that clients get both.
    static bool packed = false;
    packed = !packed;
    proto::SCMsgNearbyUpd nearby;
    for (const auto& [id, entity] : m_town.entities) {
        if (entity.copy != m_copy || id == m_role->id) continue;
        if (packed)
            nearby.add_bytesaddorupdobjs(Town::Describe(entity).SerializeAsString());
        else
            *nearby.add_arraddorupdobjs() = Town::Describe(entity);
    }
    SendEvent(NearbyUpd, nearby);
}

Entity* Visit::OwnEntity() {
    const auto found = m_role ? m_town.entities.find(m_role->id) : m_town.entities.end();
    return found == m_town.entities.end() ? nullptr : &found->second;
}

// --- Roles

void Visit::SwitchRole(Role& role) {
    if (m_role != &role) ReleaseRole();
    const bool wasHere = role.IsOnline();
    m_role = &role;
    role.visit = this;
    role.platform = m_headset ? 0 : 1;
    role.headIcon = m_town.headIconOf(role);
    if (!wasHere) m_town.friendships.SendPresence(role);
}

void Visit::ReleaseRole() {
    HangUp();
    LeaveSpace();
    EnterChannels({});
    Role* role = std::exchange(m_role, nullptr);
    if (!role || role->visit != this) return;
    role->visit = nullptr;
    for (const Entity& object : m_town.ObjectsPlacedBy(*role)) m_town.Remove(object.id);
    m_town.friendships.SendPresence(*role);
}

void Visit::SignOut() {
    ReleaseRole();
    m_account.clear();
    m_resume.clear();
}

void Visit::SendLook() {
    m_role->headIcon = m_town.headIconOf(*m_role);
    SendSelfChange();
    if (const Entity* own = OwnEntity()) m_town.SendUpdate(*own);
}

// --- Objects

void Visit::SendSelfChange() {
    const Entity* own = OwnEntity();
    proto::SCMsgSelfChangeUpd changed;
    *changed.mutable_player() = own ? Town::DescribeRole(*m_role, own->position, own->direction, own->seat)
                                    : Town::DescribeRole(*m_role, {}, {});
    SendEvent(SelfChange, changed);
}

Entity* Visit::FindEditableObject(uint64_t id) {
    const auto found = m_town.entities.find(id);
    if (found == m_town.entities.end() || found->second.copy != m_copy) return nullptr;
    const bool isOwn = found->second.owner == m_role->id;
    return isOwn || found->second.isShared ? &found->second : nullptr;
}

void Visit::SendToOthers(const std::string& command, const Answer& answer) {
    proto::SCInteractionUpd told;
    told.set_strcmd(command);
    Set(*told.add_dstids(), m_role->id, object::Player);
    for (Visit* visit : m_town.visits) {
        if (visit != this && visit->IsActiveIn(m_copy)) visit->SendEvent(Interaction, told);
    }
    answer.SendMessage(proto::SCInteractionRes());
}

/// Runs a command on an object: "#moveNpc x y z dx dy dz", "#setPro Scale s", "#setOwner", "#delNpc", or one
/// that only this object has.
proto::SCInteractionRes Visit::RunCommand(uint64_t id, const std::string& text) {
    proto::SCInteractionRes result;
    const auto thing = m_town.entities.find(id);
    if (thing != m_town.entities.end() && thing->second.copy == m_copy && thing->second.onCommand)
        thing->second.onCommand(text);
    Entity* entity = FindEditableObject(id);
    if (!entity) return result;
    Set(*result.mutable_instanceid(), id, object::Npc);
    std::istringstream words(text);
    std::string command, property;
    words >> command;
    const bool mayChange = !entity->isShared, isOwn = entity->owner == m_role->id;
    if (command == "#delNpc" && mayChange) {
        m_town.Remove(id);
        return result;
    }
    if (command == "#setOwner") entity->owner = m_role->id;
    if (command == "#moveNpc" && isOwn) {
        for (float& value : entity->position) words >> value;
        for (float& value : entity->direction) words >> value;
    }
    if (command == "#setPro" && mayChange && words >> property && property == "Scale") words >> entity->scale;
    m_town.SendUpdate(*entity);
    return result;
}

// --- Live shows

/// Lets the client join the voice room that transmits the space's live show. The response has the room's
/// name, a token for it, and the id of the performer: {"roomName":"live-10101","chatToken":"...","userId":1}.
void Visit::WatchShow(const Answer& answer) {
    if (m_copy == 0) return answer.SendStatus(NotFound);
    const std::string room = "live-" + std::to_string(m_copy);
    proto::SCInteractionRes way;
    way.set_strresponse(Json{{"roomName", room},
                             {"chatToken", m_rooms.IssueToken(room, rooms::Kind::Live, m_role->id)},
                             {"userId", rooms::Programme::Performer}}
                            .dump());
    answer.SendMessage(way);
}

// --- Requests about worlds, spaces and objects

const Visit::Handlers Visit::SpaceHandlers = {
    {"world_player_relative_walk", Acknowledge},
    {"world_commit_task", Acknowledge},
    {"world_friend_interaction_to_server", Acknowledge},
    {"world_share_to_server", Acknowledge},
    {"world_take_photo_to_server", Acknowledge},
    {"world_intimacy_do", Acknowledge},
    // The next two requests remove the mark that an item is new. This server doesn't store such marks.
    {"world_pack_item_del_new", Acknowledge},
    {"world_pack_items_del_new", Acknowledge},
    {"world_logout_world_server",
     [](Visit& visit, const Json&, const Answer& answer) {
         visit.SignOut();
         answer.SendStatus(0);
     }},
    {"world_get_world_list",
     [](Visit&, const Json&, const Answer& answer) {
         proto::SCWorldListRes list;
         object::MsgGameObjectBase& world = *list.add_arrworlds()->mutable_msgobject();
         Set(*world.mutable_instanceid(), Town::WorldId, object::World);
         world.set_strname("欧斯楚");
         answer.SendMessage(list);
     }},
    {"world_get_space_list",
     [](Visit&, const Json&, const Answer& answer) {
         proto::SCSpaceListRes list;
         for (const Space& space : Spaces) {
             object::MsgGameObjectBase& entry = *list.add_arrspaces()->mutable_msgobject();
             Set(*entry.mutable_instanceid(), space.id, object::WorldSpace);
             entry.set_strname(space.name);
         }
         answer.SendMessage(list);
     }},
    {"world_enter_world_space",
     [](Visit& visit, Role&, const Json& arguments, const Answer& answer) {
         const Space* space = FindSpace(arguments.at(1));
         if (!space) return answer.SendStatus(NotFound);
         proto::SCEnterWorldRes entered;
         entered.set_face_url_prefix(visit.m_server.Url("/faces/"));
         answer.SendMessage(entered);
         visit.EnterSpace(*space);
     }},
    {"world_transfer_scene",
     [](Visit& visit, Role&, const Json& arguments, const Answer& answer) {
         const Space* space = FindSpace(arguments.at(0));
         if (!space) return answer.SendStatus(NotFound);
         answer.SendMessage(proto::SCInteractionRes());
         visit.EnterSpace(*space);
     }},
    {"world_leave_world",
     [](Visit& visit, Role& own, const Json&, const Answer& answer) {
         visit.SendEvent(ClearNearby);
         visit.LeaveSpace();
         visit.EnterChannels({});
         // An Entered event without a world tells the client that it isn't in a world any more.
         proto::SCEnterWordSpaceUpd left;
         *left.mutable_msgplayer()->mutable_msgplayer() = Town::DescribeRole(own, {}, {});
         visit.SendEvent(Entered, left);
         answer.SendStatus(0);
     }},
    // Sends the client all players and objects in the space, and from then on each change to them.
    {"world_active_role",
     [](Visit& visit, Role&, const Json&, const Answer& answer) {
         answer.SendStatus(0);
         visit.m_active = true;
         visit.SendNearbyObjects();
     }},
    {"world_player_walk",
     [](Visit& visit, const Json& arguments, const Answer& answer) {
         Entity* own = visit.OwnEntity();
         if (!own) return answer.SendStatus(NotFound);
         const int action = arguments.at(6);
         if (action == object::WalkAction_None) {
             visit.m_town.MoveEntity(*own, VectorOf(arguments, 0), VectorOf(arguments, 3));
         } else {
             // An event about walking can't say that the player jumps into the air or lands. Send the
             // player's whole state instead.
             own->position = VectorOf(arguments, 0);
             own->direction = VectorOf(arguments, 3);
             if (object::EnumWalkAction_IsValid(action))
                 visit.m_town.SendUpdate(*own, static_cast<object::EnumWalkAction>(action));
         }
         answer.SendStatus(0);
     }},
    {"world_player_pose",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         proto::CSCliBodyPartChgPosReq moved;
         Set(*moved.mutable_msgplayerid(), own.id, object::Player);
         moved.set_bodypart(static_cast<object::EnumBodyPart>(arguments.at(0).get<int>()));
         Set(*moved.mutable_msgposdir()->mutable_msgposition(), VectorOf(arguments, 1));
         Set(*moved.mutable_msgposdir()->mutable_msgdirection(), VectorOf(arguments, 4));
         if (Entity* entity = visit.OwnEntity(); entity && object::EnumBodyPart_IsValid(moved.bodypart()))
             entity->parts[moved.bodypart()] = moved;
         for (Visit* other : visit.m_town.visits) {
             if (other != &visit && other->IsActiveIn(visit.m_copy)) other->SendEvent(PartMoved, moved);
         }
         answer.SendStatus(0);
     }},
    {"world_use_prop",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         const auto found = own.items.find(arguments.at(0));
         if (found == own.items.end()) return answer.SendStatus(NotFound);
         if (--found->second == 0) own.items.erase(found);
         answer.SendStatus(0);
         visit.SendSelfChange();
     }},
    {"world_get_coin",
     [](Visit& visit, Role&, const Json&, const Answer& answer) {
         answer.SendStatus(0);
         visit.SendSelfChange();
     }},
    {"world_create_npc_object",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         const auto isOwn = [&](const auto& entry) { return entry.second.IsPlacedBy(own); };
         if (std::ranges::count_if(visit.m_town.entities, isOwn) >= limits::PlacedObjects)
             return answer.SendStatus(TooMany);
         Entity created;
         created.id = visit.m_town.NewId();
         created.staticId = arguments.at(0);
         created.owner = own.id;
         created.copy = visit.m_copy;
         created.position = VectorOf(arguments, 1);
         created.direction = VectorOf(arguments, 4);
         proto::SCInteractionRes result;
         Set(*result.mutable_instanceid(), created.id, object::Npc);
         answer.SendMessage(result);
         visit.m_town.Add(created);
     }},
    {"world_delete_npc_object",
     [](Visit& visit, Role&, const Json& arguments, const Answer& answer) {
         const Entity* entity = visit.FindEditableObject(arguments.at(0));
         if (!entity || entity->isShared) return answer.SendStatus(NotFound);
         answer.SendMessage(proto::SCInteractionRes());
         visit.m_town.Remove(entity->id);
     }},
    // "#watch" asks for the live show, no matter which object it's sent to. "#clap" goes to all other clients
    // in the space. "#greet" makes a resident turn to the user. All other commands are for the object.
    {"world_interaction_request",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         const std::string command = TextOf(arguments.at(1));
         if (command == "#watch") return visit.WatchShow(answer);
         if (command == "#clap") return visit.SendToOthers(command, answer);
         if (command == "#greet") visit.m_town.StartTalk(own, arguments.at(0));
         answer.SendMessage(visit.RunCommand(arguments.at(0), command));
     }},
    {"world_npc_request",
     [](Visit& visit, Role&, const Json& arguments, const Answer& answer) {
         proto::SCInteractionRes last;
         for (const uint64_t id : arguments.at(0).get<std::set<uint64_t>>())
             last = visit.RunCommand(id, TextOf(arguments.at(1)));
         answer.SendMessage(last);
     }},
    {"world_get_rtc_token",
     [](Visit& visit, Role& own, const Json&, const Answer& answer) {
         if (visit.m_copy == 0) return answer.SendStatus(NotFound);
         if (UtcMilliseconds() < own.bannedUntil) return answer.SendStatus(VoiceBanned);
         const std::string copy = std::to_string(visit.m_copy), near = "near-" + copy,
                           background = "background-" + copy;
         proto::SCMsgChatTokenRes token;
         token.set_chattoken(visit.m_rooms.IssueToken(near, rooms::Kind::Near, own.id));
         token.set_roomname(near);
         auto& sounds = *token.mutable_msgbackgroundinfo();
         sounds.set_chattoken(visit.m_rooms.IssueToken(background, rooms::Kind::Background, own.id));
         sounds.set_roomname(background);
         sounds.set_spacelevel(1);
         sounds.set_celllevel(1);
         answer.SendMessage(token);
     }},
    {"world_chat_forbid",
     [](Visit& visit, Role& own, const Json&, const Answer& answer) {
         const uint64_t end = UtcMilliseconds() / 1000 + SilenceSeconds;
         visit.m_rooms.Silence(own.id, end * 1000);
         proto::SCChatForbidRes forbidden;
         forbidden.set_forbidcnt(++own.timesSilenced);
         forbidden.set_unforbidtime(static_cast<uint32_t>(end));
         answer.SendMessage(forbidden);
     }},
};

}  // namespace outside::world
