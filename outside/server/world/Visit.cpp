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

constexpr int TooManyObjects = proto::CollectMax;
constexpr const char* WorldName = "欧斯楚";
/// How long a user who has said prohibited words can't speak to players nearby or write in channels.
constexpr uint64_t SilenceSeconds = 30;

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

/// Returns the space with this copy (instance), or null if there's none.
const Space* FindSpaceByCopy(uint64_t copy) {
    const auto found = std::ranges::find(Spaces, copy, &Space::CopyId);
    return found == std::end(Spaces) ? nullptr : found;
}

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

void Answer::Send(int status, const std::string* data) const {
    // Requests with the id 0 get no response.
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

void Visit::Send(const std::string& kind, int type, const google::protobuf::Message* message,
                 const Json& more) {
    Json head = {{"event", kind}, {"type", type}, {"data", message != nullptr}};
    if (more.is_object()) head.update(more);
    m_socket.SendBinary(Pack(head, message));
}

void Visit::SendEventToOthers(WorldEvent type, const google::protobuf::Message& message) const {
    for (Visit* visit : m_town.visits) {
        if (visit != this && visit->GetsEventsFrom(m_copy)) visit->SendEvent(type, message);
    }
}

// --- Requests

void Visit::Receive(const std::string& message) {
    const size_t jsonLength = std::min(message.find('\n'), message.size());
    if (jsonLength > limits::Request) throw std::length_error("a request is too long");
    const Json request = ParseJson<Json>(message.substr(0, jsonLength), /*throws=*/false);
    if (!request.is_object()) return;

    const std::string call = request.value("call", "");
    Json arguments = request.value("args", Json::array());
    // A recording follows the line of JSON as bytes, since JSON can only hold text. Add it as the last
    // argument.
    const bool hasRecording = jsonLength < message.size() && call == "world_send_c2c_voice_message";
    if (hasRecording) arguments.push_back(message.substr(jsonLength + 1));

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

// --- Signing in

/// Arguments: kind of login ("direct" skips the queue), account, token, debug flag, extra information, and
/// the device's name.
void Visit::Login(const Json& arguments) {
    const std::string account = TextOf(arguments.at(1)), token = TextOf(arguments.at(2));
    if (!m_server.Options().accounts->IsValidToken(account, token)) {
        constexpr int TokenRefused = 10001, InvalidToken = proto::InvalidToken;
        // This event always has a text as its data. Here, it's empty.
        constexpr bool HasData = true;
        Send("world", LoginFailed, nullptr,
             {{"error", TokenRefused}, {"detail", InvalidToken}, {"data", HasData}});
        return;
    }

    // Give up an earlier login on this connection.
    SignOut();
    m_account = account;
    m_resumeToken = RandomKey(16);
    // On a headset, the device's name contains "headset". The name is the last argument.
    m_isHeadset = TextOf(arguments.back()).find("headset") != std::string::npos;

    const bool skipsQueue = arguments.at(0) == "direct";
    if (skipsQueue) {
        FinishLogin(DirectLogin);
    } else {
        SendEvent(QueueConnected);
        SendEvent(QueueStarted);
        AdvanceQueue(m_server.Options().queue);
    }
}

/// Tells the client how many users are ahead of it in the queue. Counts down to 0, and then finishes the
/// login.
void Visit::AdvanceQueue(uint32_t usersAhead) {
    if (usersAhead == 0) {
        SendEvent(QueueSuccess);
        FinishLogin(LoginSuccess);
        return;
    }
    proto::SCMsgLeftUsrCountUpd queue;
    queue.set_nleftusrbefore(usersAhead);
    SendEvent(QueueProgress, queue);

    const std::chrono::milliseconds pace = m_server.Options().queuePace;
    if (pace.count() == 0) {
        AdvanceQueue(usersAhead - 1);
        return;
    }
    m_server.After(pace, [this, usersAhead, alive = m_alive] {
        const bool isStillSignedIn = *alive && !m_account.empty();
        if (isStillSignedIn) AdvanceQueue(usersAhead - 1);
    });
}

void Visit::FinishLogin(WorldEvent success) {
    SignOutOtherClients();
    // After a new login, clients can't continue an earlier visit any more.
    m_town.interruptedVisits.erase(m_account);
    SendEvent(WorldConnected);

    const Json session = {{"time", UtcMilliseconds()}, {"resume", m_account + " " + m_resumeToken}};
    if (success == DirectLogin) {
        // The protocol has numbers for accounts, not texts.
        proto::CSMsgLoginRes login;
        login.set_nuserid(std::hash<std::string>()(m_account));
        Send("world", DirectLogin, &login, session);
    } else {
        Send("world", LoginSuccess, nullptr, session);
    }
}

/// Signs out other clients with the same account, since an account can be signed in only once.
void Visit::SignOutOtherClients() {
    for (Visit* other : std::set<Visit*>(m_town.visits)) {
        if (other == this || other->m_account != m_account) continue;
        proto::SCInteractionUpd replaced;
        replaced.set_strcmd("$replace_logout");
        other->SendEvent(Interaction, replaced);
        other->SignOut();
    }
}

void Visit::SignOut() {
    ReleaseRole();
    m_account.clear();
    m_resumeToken.clear();
}

// --- Continuing a visit after its connection has broken

void Visit::OnConnectionLost() {
    HangUp();
    // Nobody is signed in, or the visit has been saved already.
    if (m_resumeToken.empty()) return;

    m_town.interruptedVisits[m_account] = CurrentState();
    m_resumeToken.clear();
    LeaveSpace();

    if (m_town.interruptedVisits.size() > limits::InterruptedVisits) {
        const auto since = [](const auto& entry) { return entry.second.since; };
        const auto oldest = std::ranges::min_element(m_town.interruptedVisits, {}, since);
        m_town.interruptedVisits.erase(oldest);
    }
}

Town::InterruptedVisit Visit::CurrentState() {
    Town::InterruptedVisit state;
    state.resumeToken = m_resumeToken;
    state.copy = m_copy;
    state.gotSpaceEvents = m_getsSpaceEvents;
    state.channels = m_channels;
    if (m_role) {
        state.role = m_role->id;
        state.placedObjects = m_town.ObjectsPlacedBy(*m_role);
    }
    if (const Entity* own = OwnEntity()) state.entity = *own;
    for (const auto& [id, entity] : m_town.entities) {
        const bool isObject = !entity.role;
        if (isObject && entity.copy == m_copy) state.objects.insert(id);
    }
    return state;
}

/// Continues a visit whose connection broke: the player is in the same space again, with the same people
/// around. The argument is a secret text, which the server has sent only to this account.
void Visit::Resume(const Json& arguments, const Answer& answer) {
    std::istringstream text(TextOf(arguments.at(0)));
    std::string account, resumeToken;
    text >> account >> resumeToken;
    CloseOldConnection(account, resumeToken);

    const auto found = m_town.interruptedVisits.find(account);
    const bool canContinue =
        found != m_town.interruptedVisits.end() && found->second.resumeToken == resumeToken;
    if (!canContinue) return answer.SendStatus(NotFound);
    answer.SendStatus(proto::Success);

    // Give up an earlier login on this connection.
    SignOut();
    m_account = account;
    m_resumeToken = resumeToken;
    const Town::InterruptedVisit before = std::move(found->second);
    m_town.interruptedVisits.erase(found);
    Role* role = m_town.FindRole(before.role);
    // The client hadn't chosen a role yet.
    if (!role) return;

    m_isHeadset = role->platform == Role::Headset;
    SwitchRole(*role);
    for (const Entity& object : before.placedObjects) m_town.Add(object);
    m_channels = before.channels;
    m_town.friendships.SendFriendList(*role);
    m_town.friendships.SendRequestList(*role);
    ReturnToSpace(before);
}

/// Closes the connection that the client has used for this visit until now, since the server may not have
/// noticed yet that it's broken.
void Visit::CloseOldConnection(const std::string& account, const std::string& resumeToken) {
    if (resumeToken.empty()) return;
    // If the request to continue the visit is an earlier attempt that arrives late, this also closes the
    // connection that the client uses now. That does no harm: the client resumes once more.
    for (Visit* other : std::set<Visit*>(m_town.visits)) {
        const bool isSameVisit = other->m_account == account && other->m_resumeToken == resumeToken;
        if (!isSameVisit) continue;
        other->OnConnectionLost();
        other->m_socket.Close();
    }
}

void Visit::ReturnToSpace(const Town::InterruptedVisit& before) {
    // Set `m_copy` before EnterSpace(). If it isn't 0, EnterSpace() first tells the client to forget all
    // players and objects that it knows.
    m_copy = before.copy;

    // Let the player enter the space anew if somebody else has taken their seat. Do the same if the
    // connection broke while they were still entering: the client may not have received the event Entered.
    const Space* space = FindSpaceByCopy(before.copy);
    const uint32_t seat = before.entity.seat;
    const bool hasLostSeat = seat != 0 && m_town.IsSeatTaken(before.copy, seat);
    if (space && (!before.gotSpaceEvents || hasLostSeat)) {
        EnterSpace(*space);
        return;
    }

    m_getsSpaceEvents = before.gotSpaceEvents;
    if (!m_getsSpaceEvents) return;
    m_town.Add(before.entity);
    // The client still has the players and objects from before. Tell it which ones have left, and send the
    // current state of the others.
    SendDepartures(before.objects);
    SendNearbyObjects();
}

void Visit::SendDepartures(const std::set<uint64_t>& objects) {
    proto::SCMsgNearbyUpd departures;
    const auto addIfGone = [&](uint64_t id, object::EnumGameObjectType type) {
        const auto entity = m_town.entities.find(id);
        const bool isHere = entity != m_town.entities.end() && entity->second.copy == m_copy;
        if (!isHere) Set(*departures.add_arrdelids(), id, type);
    };
    // Check all roles, not only those that were here when the server noticed the broken connection: the
    // client may already have missed that others left before that.
    for (const auto& [id, role] : m_town.roles) addIfGone(id, object::Player);
    for (const uint64_t id : objects) addIfGone(id, object::Npc);
    SendEvent(NearbyUpd, departures);
}

// --- Worlds and spaces

void Visit::EnterSpace(const Space& space) {
    // Tell the client to forget the players and objects of the earlier space.
    if (m_copy != 0) SendEvent(ClearNearby);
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
    m_copy = space.CopyId();
    SendEvent(Entered, DescribeArrival(space, own));

    proto::SCMsgSpaceChangeUpd changed;
    object::MsgGameObjectBase& copy = *changed.mutable_msgworldspace()->mutable_msgobject();
    Set(*copy.mutable_instanceid(), space.CopyId(), object::Copy);
    AddEmptyVariables(copy);
    SendEvent(SpaceChange, changed);
    EnterChannels(Messenger::ChannelsIn(space.CopyId()));
    m_town.Add(own);
}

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
    FillBanInfo(player);
    arrival.set_resourcename(space.scene);
    arrival.set_resourcesdir(space.package);
    return arrival;
}

void Visit::LeaveSpace() {
    m_getsSpaceEvents = false;
    m_copy = 0;
    // If another client has taken over the role, the role stays in its space.
    const bool playsRole = m_role && m_role->visit == this;
    if (!playsRole) return;
    m_town.Remove(m_role->id);
    m_rooms.RemoveRole(m_role->id);
}

void Visit::SendNearbyObjects() {
    // The protocol has two formats for objects. Use them in turn, so that clients get both.
    static bool sendsBytes = false;
    sendsBytes = !sendsBytes;
    proto::SCMsgNearbyUpd nearby;
    for (const auto& [id, entity] : m_town.entities) {
        if (entity.copy != m_copy || id == m_role->id) continue;
        if (sendsBytes)
            nearby.add_bytesaddorupdobjs(Town::Describe(entity).SerializeAsString());
        else
            *nearby.add_arraddorupdobjs() = Town::Describe(entity);
    }
    SendEvent(NearbyUpd, nearby);
}

Entity* Visit::OwnEntity() {
    if (!m_role) return nullptr;
    const auto found = m_town.entities.find(m_role->id);
    return found == m_town.entities.end() ? nullptr : &found->second;
}

// --- Roles

void Visit::SwitchRole(Role& role) {
    if (m_role != &role) ReleaseRole();
    const bool wasOnline = role.IsOnline();
    m_role = &role;
    role.visit = this;
    role.platform = m_isHeadset ? Role::Headset : Role::PhoneOrDesktop;
    role.headIcon = m_town.headIconOf(role);
    if (!wasOnline) m_town.friendships.SendPresence(role);
}

void Visit::ReleaseRole() {
    HangUp();
    LeaveSpace();
    EnterChannels({});
    Role* role = std::exchange(m_role, nullptr);
    // If another client has taken over the role, leave it and its objects alone.
    const bool playedRole = role && role->visit == this;
    if (!playedRole) return;

    role->visit = nullptr;
    for (const Entity& object : m_town.ObjectsPlacedBy(*role)) m_town.Remove(object.id);
    m_town.friendships.SendPresence(*role);
}

void Visit::SendLook() {
    m_role->headIcon = m_town.headIconOf(*m_role);
    SendSelfChange();
    if (const Entity* own = OwnEntity()) m_town.SendUpdate(*own);
}

void Visit::SendSelfChange() {
    proto::SCMsgSelfChangeUpd changed;
    if (const Entity* own = OwnEntity())
        *changed.mutable_player() = Town::DescribeRole(*m_role, own->position, own->direction, own->seat);
    else
        *changed.mutable_player() = Town::DescribeRole(*m_role);
    SendEvent(SelfChange, changed);
}

// --- Objects

Entity* Visit::FindEditableObject(uint64_t id) {
    const auto found = m_town.entities.find(id);
    if (found == m_town.entities.end() || found->second.copy != m_copy) return nullptr;
    Entity& entity = found->second;
    const bool isEditable = entity.owner == m_role->id || entity.isShared;
    return isEditable ? &entity : nullptr;
}

void Visit::ForwardCommand(const std::string& command, const Answer& answer) {
    proto::SCInteractionUpd interaction;
    interaction.set_strcmd(command);
    Set(*interaction.add_dstids(), m_role->id, object::Player);
    SendEventToOthers(Interaction, interaction);
    answer.SendMessage(proto::SCInteractionRes());
}

/// Runs a command on an object: "#moveNpc x y z dx dy dz", "#setPro Scale s", "#setOwner", "#delNpc", or one
/// that only this object has.
proto::SCInteractionRes Visit::RunCommand(uint64_t id, const std::string& text) {
    proto::SCInteractionRes result;
    const auto found = m_town.entities.find(id);
    const bool isHere = found != m_town.entities.end() && found->second.copy == m_copy;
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
    if (m_copy == 0) return answer.SendStatus(NotFound);
    const std::string room = "live-" + std::to_string(m_copy);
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
    EnterChannels({});
    // An Entered event without a world tells the client that it isn't in a world any more.
    proto::SCEnterWordSpaceUpd left;
    *left.mutable_msgplayer()->mutable_msgplayer() = Town::DescribeRole(own);
    SendEvent(Entered, left);
    answer.SendStatus(proto::Success);
}

/// Arguments: position and direction, with three numbers each, and an EnumWalkAction.
void Visit::MovePlayer(const Json& arguments, const Answer& answer) {
    Entity* own = OwnEntity();
    if (!own) return answer.SendStatus(NotFound);
    const int action = arguments.at(6);
    if (action == object::WalkAction_None) {
        m_town.MoveEntity(*own, VectorOf(arguments, 0), VectorOf(arguments, 3));
    } else {
        // An event about walking can't say that the player jumps into the air or lands. Send the player's
        // whole state instead.
        own->position = VectorOf(arguments, 0);
        own->direction = VectorOf(arguments, 3);
        if (object::EnumWalkAction_IsValid(action))
            m_town.SendUpdate(*own, static_cast<object::EnumWalkAction>(action));
    }
    answer.SendStatus(proto::Success);
}

/// Arguments: an EnumBodyPart, and the part's position and direction, with three numbers each.
void Visit::MoveBodyPart(Role& own, const Json& arguments, const Answer& answer) {
    proto::CSCliBodyPartChgPosReq moved;
    Set(*moved.mutable_msgplayerid(), own.id, object::Player);
    moved.set_bodypart(static_cast<object::EnumBodyPart>(arguments.at(0).get<int>()));
    Set(*moved.mutable_msgposdir()->mutable_msgposition(), VectorOf(arguments, 1));
    Set(*moved.mutable_msgposdir()->mutable_msgdirection(), VectorOf(arguments, 4));

    // Keep the pose for those who arrive later.
    Entity* entity = OwnEntity();
    if (entity && object::EnumBodyPart_IsValid(moved.bodypart())) entity->parts[moved.bodypart()] = moved;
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
    created.copy = m_copy;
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
    if (m_copy == 0) return answer.SendStatus(NotFound);
    if (UtcMilliseconds() < own.bannedUntil) return answer.SendStatus(proto::VoiceUserBan);

    const std::string copy = std::to_string(m_copy);
    const std::string nearRoom = "near-" + copy, backgroundRoom = "background-" + copy;
    proto::SCMsgChatTokenRes tokens;
    tokens.set_chattoken(m_rooms.IssueToken(nearRoom, rooms::Kind::Near, own.id));
    tokens.set_roomname(nearRoom);
    auto& background = *tokens.mutable_msgbackgroundinfo();
    background.set_chattoken(m_rooms.IssueToken(backgroundRoom, rooms::Kind::Background, own.id));
    background.set_roomname(backgroundRoom);
    background.set_spacelevel(1);
    background.set_celllevel(1);
    answer.SendMessage(tokens);
}

/// The client sends this request after its user has said prohibited words.
void Visit::SilenceUser(Role& own, const Json&, const Answer& answer) {
    const uint64_t endSeconds = UtcMilliseconds() / 1000 + SilenceSeconds;
    m_rooms.Silence(own.id, endSeconds * 1000);
    ++own.timesSilenced;
    proto::SCChatForbidRes forbidden;
    forbidden.set_forbidcnt(own.timesSilenced);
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
    {"world_use_prop",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         const auto item = own.items.find(arguments.at(0));
         if (item == own.items.end()) return answer.SendStatus(NotFound);
         --item->second;
         if (item->second == 0) own.items.erase(item);
         answer.SendStatus(proto::Success);
         visit.SendSelfChange();
     }},
    // The client gets its coins with an event, not with the response.
    {"world_get_coin",
     [](Visit& visit, Role&, const Json&, const Answer& answer) {
         answer.SendStatus(proto::Success);
         visit.SendSelfChange();
     }},
    {"world_create_npc_object", &Visit::PlaceObject},
    {"world_delete_npc_object",
     [](Visit& visit, Role&, const Json& arguments, const Answer& answer) {
         const Entity* entity = visit.FindEditableObject(arguments.at(0));
         if (!entity || entity->isShared) return answer.SendStatus(NotFound);
         answer.SendMessage(proto::SCInteractionRes());
         visit.m_town.Remove(entity->id);
     }},
    {"world_interaction_request", &Visit::Interact},
    // Arguments: ids of several objects, and a command for all of them. The response is that of the last one.
    {"world_npc_request",
     [](Visit& visit, Role&, const Json& arguments, const Answer& answer) {
         proto::SCInteractionRes last;
         for (const uint64_t id : arguments.at(0).get<std::set<uint64_t>>())
             last = visit.RunCommand(id, TextOf(arguments.at(1)));
         answer.SendMessage(last);
     }},
    {"world_get_rtc_token", &Visit::SendVoiceTokens},
    {"world_chat_forbid", &Visit::SilenceUser},
};

}  // namespace outside::world
