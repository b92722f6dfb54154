#include "outside/server/world/Visit.h"
#include "outside/server/Json.h"

#include <chrono>
#include <sstream>

#include "outside/server/Clock.h"
#include "outside/server/Text.h"
#include "outside/server/rooms/Programme.h"
#include "outside/server/world/Messenger.h"

namespace outside::world {

namespace {

constexpr int TooManyObjects = proto::CollectMax;
constexpr const char* WorldName = "欧斯楚";
/// How long a user who has said prohibited words can't speak to players nearby or write in channels.
constexpr uint64_t MuteSeconds = 30;

/// Returns an event for the client: a line of JSON, followed by `message` as bytes if it isn't null.
std::string Pack(const nlohmann::json& head, const google::protobuf::Message* message) {
    std::string packed = head.dump() + "\n";
    if (message) message->AppendToString(&packed);
    return packed;
}

/// Returns null if there's no space with this id.
const Space* FindSpace(uint64_t id) {
    const auto found = std::ranges::find(Spaces, id, &Space::id);
    return found == std::end(Spaces) ? nullptr : found;
}

/// Handles requests for which this server has nothing to do.
void Acknowledge(Visit&, const nlohmann::json&, const Answer& answer) { answer.SendStatus(proto::Success); }

/// Returns the three numbers from the index `first` on.
Vector VectorOf(const nlohmann::json& arguments, size_t first) {
    return {arguments.at(first), arguments.at(first + 1), arguments.at(first + 2)};
}

/// Adds an empty list of variables. Without it, clients have null instead.
void AddEmptyVariables(object::MsgGameObjectBase& object) { object.mutable_varpool(); }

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

/// `data`: null if the response is only a status.
void Answer::Send(int status, const std::string* data) const {
    // Clients give a request the id 0 if they need no response.
    if (m_id == 0) return;
    const nlohmann::json head = {{"id", m_id}, {"status", status}, {"data", data != nullptr}};
    std::string response = head.dump() + "\n";
    if (data) response += *data;
    m_socket.SendBinary(std::move(response));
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

/// Sends an event. `kind` and `type` say which one, such as "world" and the number of a WorldEvent. `more`:
/// fields to add to the event's JSON, or to replace there.
void Visit::Send(const std::string& kind, int type, const google::protobuf::Message* message,
                 const Json& more) {
    Json head = {{"event", kind}, {"type", type}, {"data", message != nullptr}};
    if (more.is_object()) head.update(more);
    m_socket.SendBinary(Pack(head, message));
}

/// Sends an event to all other clients in the space.
void Visit::SendEventToOthers(WorldEvent type, const google::protobuf::Message& message) const {
    for (Visit* visit : m_town.visits) {
        if (visit != this && visit->GetsEventsFrom(m_copyId)) visit->SendEvent(type, message);
    }
}

// --- Requests

void Visit::Receive(const std::string& message) {
    const size_t jsonLength = std::min(message.find('\n'), message.size());
    if (jsonLength > limits::Request)
        throw std::length_error("a request is too long");  // closes the connection
    const Json request = ParseJson<Json>(message.substr(0, jsonLength), /*throws=*/false);
    if (!request.is_object()) return;

    const std::string call = request.value("call", "");
    Json arguments = request.value("args", Json::array());
    // A recording follows the line of JSON as bytes, since JSON can only hold text. Add it as the last
    // argument.
    const bool hasRecording = jsonLength < message.size() && call == "world_send_c2c_voice_message";
    if (hasRecording) arguments.push_back(message.substr(jsonLength + 1));

    // Each client begins with one of the next two requests. The second one continues an earlier visit.
    if (call == "world_login") {
        Login(arguments);
        return;
    }
    const Answer answer(m_socket, request.value("id", uint64_t{0}));
    if (call == "world_resume") {
        Resume(arguments, answer);
        return;
    }
    const bool isSignedIn = !m_account.empty();
    if (isSignedIn)
        HandleRequest(call, arguments, answer);
    else
        answer.SendStatus(NotFound);
}

/// Runs the handler of a request. Logs requests that are unknown or fail, and refuses them.
void Visit::HandleRequest(const std::string& call, const Json& arguments, const Answer& answer) {
    const Handler* handler = FindHandler(call);
    if (!handler) {
        LogRequest(call, " (unknown)");
        answer.SendStatus(NotFound);
        return;
    }
    try {
        RunHandler(*handler, arguments, answer);
    } catch (const std::exception&) {
        LogRequest(call, " has failed");
        answer.SendStatus(NotFound);
    }
}

const Visit::Handler* Visit::FindHandler(const std::string& call) {
    for (const Handlers* handlers :
         {&SpaceHandlers, &RoleHandlers, &FriendHandlers, &ChatHandlers, &CallHandlers}) {
        const auto found = handlers->find(call);
        if (found != handlers->end()) return &found->second;
    }
    return nullptr;
}

/// Runs the handler. Refuses the request if it needs a role, and the client hasn't chosen one yet.
void Visit::RunHandler(const Handler& handler, const Json& arguments, const Answer& answer) {
    if (const auto* withoutRole = std::get_if<HandlerWithoutRole>(&handler))
        (*withoutRole)(*this, arguments, answer);
    else if (m_role)
        std::get<HandlerWithRole>(handler)(*this, *m_role, arguments, answer);
    else
        answer.SendStatus(NotFound);
}

void Visit::LogRequest(const std::string& call, const char* problem) const {
    // Clients can send any text as the name of a request.
    constexpr size_t LongestName = 60;
    m_server.Options().log("world: " + ToSingleLine(FirstCharacters(call, LongestName)) + problem);
}

// --- Worlds and spaces

/// Takes the player to a space, and tells the client and all others there.
void Visit::EnterSpace(const Space& space) {
    // Tell the client to forget the players and objects of the earlier space.
    if (IsInSpace()) SendEvent(ClearNearby);
    LeaveSpace();

    // A free seat, or a position where the player stands, which has the seat number 0.
    const Places::Seat start = m_town.FindSpawnPoint(space);
    // Directions in the world are between 0 and 360 degrees.
    const float turn = start.turn < 0 ? start.turn + 360 : start.turn;
    Entity own;
    own.id = m_role->id;
    own.role = m_role;
    own.copy = space.CopyId();
    own.seat = start.number;
    own.position = start.position;
    own.direction = {0, turn, 0};
    m_copyId = space.CopyId();
    SendEvent(Entered, DescribeArrival(space, own));

    // Clients take the id of the space's copy (instance) from this event.
    proto::SCMsgSpaceChangeUpd changed;
    object::MsgGameObjectBase& copy = *changed.mutable_msgworldspace()->mutable_msgobject();
    Set(*copy.mutable_instanceid(), space.CopyId(), object::Copy);
    AddEmptyVariables(copy);
    SendEvent(SpaceChange, changed);
    SetChannels(Messenger::ChannelsIn(space.CopyId()));
    m_town.Add(own);
}

/// Returns the event Entered for this client: the world, the space, and the player with their position there.
proto::SCEnterWordSpaceUpd Visit::DescribeArrival(const Space& space, const Entity& own) const {
    proto::SCEnterWordSpaceUpd arrival;
    object::MsgGameObjectBase& world = *arrival.mutable_msgworld()->mutable_msgobject();
    Set(*world.mutable_instanceid(), Town::WorldId, object::World);
    world.set_strname(WorldName);

    object::MsgWorldSpace& entry = *arrival.mutable_msgworldspace();
    Set(*entry.mutable_msgobject()->mutable_instanceid(), space.id, object::WorldSpace);
    entry.mutable_msgobject()->set_strname(space.name);
    AddEmptyVariables(*entry.mutable_msgobject());
    Set(*entry.mutable_msgworldid(), Town::WorldId, object::World);
    entry.set_ncopyid(space.CopyId());

    Set(*arrival.mutable_msgposition(), own.position);
    object::MsgPlayer& player = *arrival.mutable_msgplayer()->mutable_msgplayer();
    player = Town::DescribeRole(*own.role, own.position, own.direction, own.seat);
    FillMuteInfo(player);
    arrival.set_resourcename(space.scene);
    arrival.set_resourcesdir(space.package);
    return arrival;
}

/// Removes the player from the space and its voice rooms. The others there are told.
void Visit::LeaveSpace() {
    m_getsSpaceEvents = false;
    m_copyId = 0;
    // If another client has taken over the role, the role stays in its space.
    const bool playsRole = m_role && m_role->visit == this;
    if (!playsRole) return;
    m_town.Remove(m_role->id);
    m_rooms.RemovePlayer(m_role->id);
}

/// Sends the client all other players, residents and objects in its space.
void Visit::SendNearbyObjects() {
    // The protocol has two formats for objects. Use them in turn, so that clients get both.
    static bool sendsBytes = false;
    sendsBytes = !sendsBytes;
    proto::SCMsgNearbyUpd nearby;
    for (const auto& [id, entity] : m_town.entities) {
        if (entity.copy != m_copyId || id == m_role->id) continue;
        if (sendsBytes)
            nearby.add_bytesaddorupdobjs(Town::Describe(entity).SerializeAsString());
        else
            *nearby.add_arraddorupdobjs() = Town::Describe(entity);
    }
    SendEvent(NearbyUpd, nearby);
}

/// Returns the player in the space, or null if the client isn't in a space.
Entity* Visit::OwnEntity() {
    if (!m_role) return nullptr;
    const auto found = m_town.entities.find(m_role->id);
    return found == m_town.entities.end() ? nullptr : &found->second;
}

// --- Objects

/// Returns an object that the client may change: one that the user has placed, or a shared one. Returns null
/// if the client may not change the object, or if the object is in another space.
Entity* Visit::FindEditableObject(uint64_t id) {
    const auto found = m_town.entities.find(id);
    if (found == m_town.entities.end() || found->second.copy != m_copyId) return nullptr;
    Entity& entity = found->second;
    const bool isEditable = entity.owner == m_role->id || entity.isShared;
    return isEditable ? &entity : nullptr;
}

/// Sends a command to all other clients in the space.
void Visit::ForwardCommand(const std::string& command, const Answer& answer) {
    proto::SCInteractionUpd interaction;
    interaction.set_strcmd(command);
    // At the other clients, the command is for the avatar of this player.
    Set(*interaction.add_dstids(), m_role->id, object::Player);
    SendEventToOthers(Interaction, interaction);
    answer.SendMessage(proto::SCInteractionRes());
}

/// Runs a command on an object: "#moveNpc x y z dx dy dz", "#setPro Scale s", "#setOwner", "#delNpc", or one
/// that only this object has. The response contains the object's id if the player may change the object.
proto::SCInteractionRes Visit::RunCommand(uint64_t id, const std::string& text) {
    proto::SCInteractionRes result;
    const auto found = m_town.entities.find(id);
    const bool isHere = found != m_town.entities.end() && found->second.copy == m_copyId;
    if (isHere && found->second.onCommand) found->second.onCommand(text);

    Entity* entity = FindEditableObject(id);
    if (!entity) return result;
    Set(*result.mutable_instanceid(), id, object::Npc);

    std::istringstream words(text);
    std::string command;
    words >> command;
    // Everybody may take over a shared object, such as the town's guide, and then move it. Nobody may remove
    // or scale it.
    const bool isOwner = entity->owner == m_role->id;
    if (command == "#delNpc" && !entity->isShared) {
        m_town.Remove(id);
        return result;
    }
    if (command == "#setOwner") {
        entity->owner = m_role->id;
    } else if (command == "#moveNpc" && isOwner) {
        for (float& value : entity->position) words >> value;
        for (float& value : entity->direction) words >> value;
    } else if (command == "#setPro" && !entity->isShared) {
        std::string property;
        words >> property;
        if (property == "Scale") words >> entity->scale;
    }
    m_town.SendUpdate(*entity);
    return result;
}

// --- Live shows

/// Lets the client join the voice room that transmits the space's live show. The response has the room's
/// name, a token for it, and the id of the performer: {"roomName":"live-10101","chatToken":"...","userId":1}.
void Visit::WatchShow(const Answer& answer) {
    if (!IsInSpace()) return answer.SendStatus(NotFound);
    const std::string room = "live-" + std::to_string(m_copyId);
    const Json show = {{"roomName", room},
                       {"chatToken", m_rooms.IssueToken(room, rooms::Kind::Live, m_role->id)},
                       {"userId", rooms::Programme::Performer}};
    proto::SCInteractionRes response;
    response.set_strresponse(show.dump());
    answer.SendMessage(response);
}

// --- Requests about worlds, spaces and objects

void Visit::LeaveWorld(Role& own, const Json&, const Answer& answer) {
    SendEvent(ClearNearby);
    LeaveSpace();
    SetChannels({});
    // An Entered event without a world tells the client that it isn't in a world any more.
    proto::SCEnterWordSpaceUpd left;
    *left.mutable_msgplayer()->mutable_msgplayer() = Town::DescribeRole(own);
    SendEvent(Entered, left);
    answer.SendStatus(proto::Success);
}

/// Arguments: position and direction, with three numbers each, and an EnumWalkAction, which says whether the
/// player jumps up or lands.
void Visit::MovePlayer(const Json& arguments, const Answer& answer) {
    Entity* own = OwnEntity();
    if (!own) return answer.SendStatus(NotFound);
    const int action = arguments.at(6);
    if (action == object::WalkAction_None) {
        m_town.MoveEntity(*own, VectorOf(arguments, 0), VectorOf(arguments, 3));
    } else {
        // The event about walking can't contain the action. Send the player's whole state instead.
        own->position = VectorOf(arguments, 0);
        own->direction = VectorOf(arguments, 3);
        if (object::EnumWalkAction_IsValid(action))
            m_town.SendUpdate(*own, static_cast<object::EnumWalkAction>(action));
    }
    answer.SendStatus(proto::Success);
}

/// Headsets report where the user's head and hands are. Arguments: an EnumBodyPart, and the part's position
/// and direction, with three numbers each.
void Visit::MoveBodyPart(Role& own, const Json& arguments, const Answer& answer) {
    proto::CSCliBodyPartChgPosReq moved;
    Set(*moved.mutable_msgplayerid(), own.id, object::Player);
    moved.set_bodypart(static_cast<object::EnumBodyPart>(arguments.at(0).get<int>()));
    Set(*moved.mutable_msgposdir()->mutable_msgposition(), VectorOf(arguments, 1));
    Set(*moved.mutable_msgposdir()->mutable_msgdirection(), VectorOf(arguments, 4));

    // Keep the pose for those who arrive later.
    Entity* entity = OwnEntity();
    if (entity && object::EnumBodyPart_IsValid(moved.bodypart()))
        entity->bodyPartPoses[moved.bodypart()] = moved;
    SendEventToOthers(PartMoved, moved);
    answer.SendStatus(proto::Success);
}

/// Arguments: the object's static id, and its position and direction, with three numbers each.
void Visit::PlaceObject(Role& own, const Json& arguments, const Answer& answer) {
    const auto isPlacedByUser = [&](const auto& entry) { return entry.second.IsPlacedBy(own); };
    if (std::ranges::count_if(m_town.entities, isPlacedByUser) >= limits::PlacedObjects)
        return answer.SendStatus(TooManyObjects);

    Entity created;
    created.id = m_town.NewId();
    created.staticId = arguments.at(0);
    created.owner = own.id;
    created.copy = m_copyId;
    created.position = VectorOf(arguments, 1);
    created.direction = VectorOf(arguments, 4);
    proto::SCInteractionRes result;
    Set(*result.mutable_instanceid(), created.id, object::Npc);
    answer.SendMessage(result);
    m_town.Add(created);
}

/// Arguments: an object's id, and a command. "#watch" asks for the live show, no matter which object it's
/// sent to. "#clap" goes to all other clients in the space. "#greet" makes a resident turn to the user. All
/// other commands are for the object.
void Visit::Interact(Role& own, const Json& arguments, const Answer& answer) {
    const std::string command = TextOf(arguments.at(1));
    if (command == "#watch") {
        WatchShow(answer);
    } else if (command == "#clap") {
        ForwardCommand(command, answer);
    } else {
        const uint64_t id = arguments.at(0);
        if (command == "#greet") m_town.StartTalk(own, id);
        answer.SendMessage(RunCommand(id, command));
    }
}

/// Sends tokens for the two voice rooms of the space: one in which players nearby hear each other, and one
/// with background sounds.
void Visit::SendVoiceTokens(Role& own, const Json&, const Answer& answer) {
    if (!IsInSpace()) return answer.SendStatus(NotFound);
    if (UtcMilliseconds() < own.bannedUntil) return answer.SendStatus(proto::VoiceUserBan);

    const std::string copyId = std::to_string(m_copyId);
    const std::string nearRoom = "near-" + copyId, backgroundRoom = "background-" + copyId;
    proto::SCMsgChatTokenRes tokens;
    tokens.set_chattoken(m_rooms.IssueToken(nearRoom, rooms::Kind::Near, own.id));
    tokens.set_roomname(nearRoom);
    auto& background = *tokens.mutable_msgbackgroundinfo();
    background.set_chattoken(m_rooms.IssueToken(backgroundRoom, rooms::Kind::Background, own.id));
    background.set_roomname(backgroundRoom);
    // Clients enter the second room only if these levels aren't 0. Apart from that, the values don't matter.
    background.set_spacelevel(1);
    background.set_celllevel(1);
    answer.SendMessage(tokens);
}

/// Mutes a user for a while: players nearby don't hear them, and they can't write in channels. The client
/// sends this request after its user has said prohibited words.
void Visit::MuteUser(Role& own, const Json&, const Answer& answer) {
    const uint64_t endSeconds = UtcMilliseconds() / 1000 + MuteSeconds;
    m_rooms.Mute(own.id, endSeconds * 1000);
    ++own.timesMuted;
    proto::SCChatForbidRes forbidden;
    forbidden.set_forbidcnt(own.timesMuted);
    forbidden.set_unforbidtime(static_cast<uint32_t>(endSeconds));
    answer.SendMessage(forbidden);
}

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
         answer.SendStatus(proto::Success);
     }},
    {"world_get_world_list",
     [](Visit&, const Json&, const Answer& answer) {
         proto::SCWorldListRes list;
         object::MsgGameObjectBase& world = *list.add_arrworlds()->mutable_msgobject();
         Set(*world.mutable_instanceid(), Town::WorldId, object::World);
         world.set_strname(WorldName);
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
    // Arguments: ids of the world and the space, and others that this server doesn't need.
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
    {"world_leave_world", &Visit::LeaveWorld},
    // Sends the client all players and objects in the space, and from then on each change to them.
    {"world_active_role",
     [](Visit& visit, Role&, const Json&, const Answer& answer) {
         answer.SendStatus(proto::Success);
         visit.m_getsSpaceEvents = true;
         visit.SendNearbyObjects();
     }},
    {"world_player_walk", &Visit::MovePlayer},
    {"world_player_pose", &Visit::MoveBodyPart},
    // Uses up one item of the player. Argument: the item's id.
    {"world_use_prop",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         const auto item = own.items.find(arguments.at(0));
         if (item == own.items.end()) return answer.SendStatus(NotFound);
         --item->second;
         if (item->second == 0) own.items.erase(item);
         answer.SendStatus(proto::Success);
         visit.SendOwnPlayer();
     }},
    // The client gets its coins with an event, not with the response.
    {"world_get_coin",
     [](Visit& visit, Role&, const Json&, const Answer& answer) {
         answer.SendStatus(proto::Success);
         visit.SendOwnPlayer();
     }},
    {"world_create_npc_object", &Visit::PlaceObject},
    {"world_delete_npc_object",
     [](Visit& visit, Role&, const Json& arguments, const Answer& answer) {
         const Entity* entity = visit.FindEditableObject(arguments.at(0));
         // Users can delete only the objects that they have placed, not the shared ones.
         if (!entity || entity->isShared) return answer.SendStatus(NotFound);
         answer.SendMessage(proto::SCInteractionRes());
         visit.m_town.Remove(entity->id);
     }},
    {"world_interaction_request", &Visit::Interact},
    // Arguments: ids of several objects, and a command for all of them. The client gets only the last result.
    {"world_npc_request",
     [](Visit& visit, Role&, const Json& arguments, const Answer& answer) {
         proto::SCInteractionRes last;
         for (const uint64_t id : arguments.at(0).get<std::set<uint64_t>>())
             last = visit.RunCommand(id, TextOf(arguments.at(1)));
         answer.SendMessage(last);
     }},
    {"world_get_rtc_token", &Visit::SendVoiceTokens},
    {"world_chat_forbid", &Visit::MuteUser},
};

}  // namespace outside::world
