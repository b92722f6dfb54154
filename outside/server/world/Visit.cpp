#include "outside/server/world/Visit.h"
#include "outside/server/Json.h"

#include <chrono>
#include <cmath>
#include <sstream>

#include "outside/server/Certificate.h"
#include "outside/server/rooms/Programme.h"
#include "outside/server/world/Messenger.h"

namespace outside::world {

namespace {

constexpr int VoiceBanned = 1087;
/// For words that nobody should say.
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

Vector VectorOf(const nlohmann::json& arguments, size_t first) {
    return {arguments.at(first), arguments.at(first + 1), arguments.at(first + 2)};
}

}  // namespace

uint64_t Now() {
    using namespace std::chrono;
    return static_cast<uint64_t>(duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count());
}

std::string TextOf(const nlohmann::json& value) { return value.is_string() ? value.get<std::string>() : ""; }

void Answer::Message(const google::protobuf::Message& message, int status) const {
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
    Stop();
}

void Visit::Send(const std::string& kind, int type, const google::protobuf::Message* message,
                 const Json& more) {
    Json head = {{"event", kind}, {"type", type}, {"data", message != nullptr}};
    if (more.is_object()) head.update(more);
    m_socket.SendBinary(Pack(head, message));
}

void Visit::Receive(const std::string& text) {
    const size_t end = text.find('\n');
    const Json message = ParseJson<Json>(text.substr(0, end), false);
    if (!message.is_object()) return;
    const std::string call = message.value("call", "");
    Json arguments = message.value("args", Json::array());
    // All other arguments are texts, which these bytes needn't be.
    if (end != text.npos && call == "world_send_c2c_voice_message") arguments.push_back(text.substr(end + 1));
    if (call == "world_login") return Login(arguments);
    const Answer answer(m_socket, message.value("id", uint64_t{0}));
    if (call == "world_resume") return Resume(arguments, answer);
    const auto found = Handlers().find(call);
    if (m_account.empty() || found == Handlers().end()) return answer.Status(NotFound);
    try {
        (this->*found->second)(arguments, answer);
    } catch (const std::exception&) {
        answer.Status(NotFound);
    }
}

const std::map<std::string, Visit::Handler>& Visit::Handlers() {
    static const std::map<std::string, Handler> handlers = [] {
        std::map<std::string, Handler> all = {
            {"world_get_world_list", &Visit::GetWorlds},
            {"world_get_space_list", &Visit::GetSpaces},
            {"world_get_role_list", &Visit::GetRoles},
            {"world_check_role_name", &Visit::CheckName},
            {"world_create_role", &Visit::CreateRole},
            {"world_change_role", &Visit::ChangeRole},
            {"world_get_current_role_id", &Visit::CurrentRole},
            {"world_get_player_faces", &Visit::GetFaces},
            {"world_enter_world_space", &Visit::EnterWorld},
            {"world_transfer_scene", &Visit::Transfer},
            {"world_leave_world", &Visit::LeaveWorld},
            {"world_logout_world_server", &Visit::Logout},
            {"world_active_role", &Visit::Activate},
            {"world_player_walk", &Visit::Walk},
            {"world_player_relative_walk", &Visit::Agree},
            {"world_player_pose", &Visit::MovePart},
            {"world_use_prop", &Visit::UseItem},
            {"world_pack_item_del_new", &Visit::DropItems},
            {"world_pack_items_del_new", &Visit::DropItems},
            {"world_get_coin", &Visit::GetCoins},
            {"world_commit_task", &Visit::Agree},
            {"world_friend_interaction_to_server", &Visit::Agree},
            {"world_share_to_server", &Visit::Agree},
            {"world_take_photo_to_server", &Visit::Agree},
            {"world_intimacy_do", &Visit::Agree},
            {"world_create_npc_object", &Visit::CreateObject},
            {"world_delete_npc_object", &Visit::DeleteObject},
            {"world_interaction_request", &Visit::Interact},
            {"world_npc_request", &Visit::InteractWithAll},
            {"world_get_rtc_token", &Visit::GetRoomToken},
            {"world_chat_forbid", &Visit::ForbidChat},
        };
        AddFriendHandlers(all);
        AddChatHandlers(all);
        AddCallHandlers(all);
        return all;
    }();
    return handlers;
}

// --- Signing in

/// Arguments: way, account, token, debug flag, extra information.
void Visit::Login(const Json& arguments) {
    const std::string account = TextOf(arguments.at(1));
    if (!m_server.Options().accounts->Check(account, TextOf(arguments.at(2)))) {
        Send("world", LoginFailed, nullptr, {{"error", 10001}, {"detail", 1059}, {"data", true}});
        return;
    }
    SignOut();
    m_account = account;
    m_resume = RandomKey(16);
    // The last argument is the device's name.
    m_headset = TextOf(arguments.back()).find("headset") != std::string::npos;
    if (arguments.at(0) == "direct") return Welcome(true);
    Event(QueueConnected);
    Event(QueueStarted);
    Queue(m_server.Options().queue);
}

/// So many are still ahead.
void Visit::Queue(uint32_t before) {
    if (before == 0) {
        Event(QueueSuccess);
        return Welcome(false);
    }
    proto::SCMsgLeftUsrCountUpd queue;
    queue.set_nleftusrbefore(before);
    Event(QueueProgress, queue);
    const std::chrono::milliseconds pace = m_server.Options().queuePace;
    if (pace.count() == 0) return Queue(before - 1);
    m_server.After(pace, [this, before, alive = m_alive] {
        if (*alive && !m_account.empty()) Queue(before - 1);
    });
}

void Visit::Welcome(bool direct) {
    // Who signs in elsewhere takes the place of the earlier visit.
    for (Visit* other : std::set<Visit*>(m_town.visits)) {
        if (other == this || other->m_account != m_account) continue;
        proto::SCInteractionUpd replaced;
        replaced.set_strcmd("$replace_logout");
        other->Event(Interaction, replaced);
        other->SignOut();
    }
    m_town.broken.erase(m_account);
    Event(WorldConnected);
    const Json session = {{"time", Now()}, {"resume", m_account + " " + m_resume}};
    if (direct) {
        proto::CSMsgLoginRes login;
        login.set_nuserid(std::hash<std::string>()(m_account));
        Send("world", DirectLogin, &login, session);
    } else {
        Send("world", LoginSuccess, nullptr, session);
    }
}

/// After a broken line: the same account in the same space, with the same people around. The text was given
/// to this account alone.
void Visit::Resume(const Json& arguments, const Answer& answer) {
    std::istringstream text(TextOf(arguments.at(0)));
    std::string account, resume;
    text >> account >> resume;
    // The new line may be faster than the news of the old one's end.
    for (Visit* other : std::set<Visit*>(m_town.visits)) {
        if (other->m_account == account && other->m_resume == resume) other->Break();
    }
    const auto found = m_town.broken.find(account);
    if (found == m_town.broken.end() || found->second.resume != resume) return answer.Status(NotFound);
    answer.Status(0);
    SignOut();
    m_account = account;
    m_resume = resume;
    Role* role = m_town.FindRole(found->second.role);
    const Town::Broken before = std::move(found->second);
    m_town.broken.erase(found);
    if (!role) return;
    m_headset = role->platform == 0;
    Play(*role);
    m_channels = before.channels;
    m_town.friendships.TellFriends(*role);
    m_town.friendships.TellRequests(*role);
    for (const Space& space : Spaces) {
        // Whoever wasn't quite in may have missed the news of its entry, and the seat may be somebody else's
        // by now.
        const uint32_t seat = before.being.seat;
        const bool moved = !before.active || (seat != 0 && m_town.IsSeatTaken(space.Copy(), seat));
        if (space.Copy() == before.copy && moved) return EnterSpace(space);
    }
    m_copy = before.copy;
    m_active = before.active;
    if (!m_active) return;
    m_town.Enter(before.being);
    proto::SCMsgNearbyUpd gone;
    for (const auto& [id, type] : before.seen) {
        if (!m_town.beings.contains(id)) Set(*gone.add_arrdelids(), id, type);
    }
    Event(NearbyUpd, gone);
    ShowNearby();
}

void Visit::Break() {
    HangUp();
    if (m_resume.empty()) return;
    const Being* own = OwnBeing();
    Town::Broken& broken = m_town.broken[m_account];
    broken = {
        std::exchange(m_resume, ""), m_role ? m_role->id : 0, m_copy, m_active, own ? *own : Being(), {}, {}};
    broken.channels = m_channels;
    for (const auto& [id, being] : m_town.beings) {
        if (being.copy == m_copy && being.role != m_role)
            broken.seen[id] = being.role ? object::Player : object::Npc;
    }
    LeaveSpace();
}

void Visit::Logout(const Json&, const Answer& answer) {
    SignOut();
    answer.Status(0);
}

// --- Worlds and spaces

void Visit::GetWorlds(const Json&, const Answer& answer) {
    proto::SCWorldListRes list;
    object::MsgGameObjectBase& world = *list.add_arrworlds()->mutable_msgobject();
    Set(*world.mutable_instanceid(), Town::WorldId, object::World);
    world.set_strname("欧斯楚");
    answer.Message(list);
}

void Visit::GetSpaces(const Json&, const Answer& answer) {
    proto::SCSpaceListRes list;
    for (const Space& space : Spaces) {
        object::MsgGameObjectBase& entry = *list.add_arrspaces()->mutable_msgobject();
        Set(*entry.mutable_instanceid(), space.id, object::WorldSpace);
        entry.set_strname(space.name);
    }
    answer.Message(list);
}

void Visit::EnterWorld(const Json& arguments, const Answer& answer) {
    const Space* space = FindSpace(arguments.at(1));
    if (!space || !NeedsRole(answer)) return space ? void() : answer.Status(NotFound);
    proto::SCEnterWorldRes entered;
    entered.set_face_url_prefix(m_server.Url("/faces/"));
    answer.Message(entered);
    EnterSpace(*space);
}

void Visit::Transfer(const Json& arguments, const Answer& answer) {
    const Space* space = FindSpace(arguments.at(0));
    if (!space || !NeedsRole(answer)) return space ? void() : answer.Status(NotFound);
    answer.Message(proto::SCInteractionRes());
    EnterSpace(*space);
}

void Visit::EnterSpace(const Space& space) {
    if (m_copy != 0) Event(ClearNearby);
    LeaveSpace();
    const Places::Seat start = m_town.FindPlace(space);
    Being own;
    own.id = m_role->id;
    own.role = m_role;
    own.copy = m_copy = space.Copy();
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
    entry.set_ncopyid(space.Copy());
    Set(*entered.mutable_msgposition(), own.position);
    object::MsgPlayer& player = *entered.mutable_msgplayer()->mutable_msgplayer();
    player = Town::DescribeRole(*m_role, own.position, own.direction, own.seat);
    AddBan(player);
    entered.set_resourcename(space.scene);
    entered.set_resourcesdir(space.package);
    Event(Entered, entered);

    proto::SCMsgSpaceChangeUpd changed;
    Set(*changed.mutable_msgworldspace()->mutable_msgobject()->mutable_instanceid(), space.Copy(),
        object::Copy);
    changed.mutable_msgworldspace()->mutable_msgobject()->mutable_varpool();
    Event(SpaceChange, changed);
    EnterChannels(Messenger::ChannelsIn(space.Copy()));
    m_town.Enter(own);
}

void Visit::LeaveSpace() {
    m_active = false;
    m_copy = 0;
    if (!m_role || m_role->visit != this) return;
    m_town.Leave(m_role->id);
    m_rooms.Dismiss(m_role->id);
}

void Visit::LeaveWorld(const Json&, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    Event(ClearNearby);
    LeaveSpace();
    EnterChannels({});
    // Who is in no world has entered none.
    proto::SCEnterWordSpaceUpd left;
    *left.mutable_msgplayer()->mutable_msgplayer() = Town::DescribeRole(*m_role, {}, {});
    Event(Entered, left);
    answer.Status(0);
}

/// From here on the neighbourhood is reported, beginning with all who stand there.
void Visit::Activate(const Json&, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    answer.Status(0);
    m_active = true;
    ShowNearby();
}

void Visit::ShowNearby() {
    // Both forms in which objects travel, in turn.
    static bool packed = false;
    packed = !packed;
    proto::SCMsgNearbyUpd nearby;
    for (const auto& [id, being] : m_town.beings) {
        if (being.copy != m_copy || id == m_role->id) continue;
        if (packed)
            nearby.add_bytesaddorupdobjs(Town::Describe(being).SerializeAsString());
        else
            *nearby.add_arraddorupdobjs() = Town::Describe(being);
    }
    Event(NearbyUpd, nearby);
}

bool Visit::NeedsRole(const Answer& answer) const {
    if (!m_role) answer.Status(NotFound);
    return m_role != nullptr;
}

Being* Visit::OwnBeing() {
    const auto found = m_role ? m_town.beings.find(m_role->id) : m_town.beings.end();
    return found == m_town.beings.end() ? nullptr : &found->second;
}

// --- Roles

void Visit::Play(Role& role) {
    if (m_role != &role) Stop();
    const bool wasHere = role.IsHere();
    m_role = &role;
    role.visit = this;
    role.platform = m_headset ? 0 : 1;
    role.headIcon = m_town.headIconOf(role);
    if (!wasHere) m_town.friendships.TellPresence(role);
}

void Visit::Stop() {
    HangUp();
    LeaveSpace();
    EnterChannels({});
    Role* role = std::exchange(m_role, nullptr);
    if (!role || role->visit != this) return;
    role->visit = nullptr;
    m_town.friendships.TellPresence(*role);
}

void Visit::SignOut() {
    Stop();
    m_account.clear();
    m_resume.clear();
}

void Visit::TellHowItLooks() {
    m_role->headIcon = m_town.headIconOf(*m_role);
    TellWhatItHas();
    if (const Being* own = OwnBeing()) m_town.Changed(*own);
}

// --- Moving

void Visit::Walk(const Json& arguments, const Answer& answer) {
    Being* own = OwnBeing();
    if (!own) return answer.Status(NotFound);
    const int action = arguments.at(6);
    if (action == object::WalkAction_None) {
        m_town.Walk(*own, VectorOf(arguments, 0), VectorOf(arguments, 3));
    } else {
        // Others hear of a jump by the player's record only: a walk carries none.
        own->position = VectorOf(arguments, 0);
        own->direction = VectorOf(arguments, 3);
        if (object::EnumWalkAction_IsValid(action))
            m_town.Changed(*own, static_cast<object::EnumWalkAction>(action));
    }
    answer.Status(0);
}

void Visit::MovePart(const Json& arguments, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    proto::CSCliBodyPartChgPosReq moved;
    Set(*moved.mutable_msgplayerid(), m_role->id, object::Player);
    moved.set_bodypart(static_cast<object::EnumBodyPart>(arguments.at(0).get<int>()));
    Set(*moved.mutable_msgposdir()->mutable_msgposition(), VectorOf(arguments, 1));
    Set(*moved.mutable_msgposdir()->mutable_msgdirection(), VectorOf(arguments, 4));
    if (Being* own = OwnBeing(); own && object::EnumBodyPart_IsValid(moved.bodypart()))
        own->parts[moved.bodypart()] = moved;
    for (Visit* visit : m_town.visits) {
        if (visit != this && visit->Watches(m_copy)) visit->Event(PartMoved, moved);
    }
    answer.Status(0);
}

// --- Things

void Visit::UseItem(const Json& arguments, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    const auto found = m_role->items.find(arguments.at(0));
    if (found == m_role->items.end()) return answer.Status(NotFound);
    if (--found->second == 0) m_role->items.erase(found);
    answer.Status(0);
    TellWhatItHas();
}

void Visit::TellWhatItHas() {
    const Being* own = OwnBeing();
    proto::SCMsgSelfChangeUpd changed;
    *changed.mutable_player() = own ? Town::DescribeRole(*m_role, own->position, own->direction, own->seat)
                                    : Town::DescribeRole(*m_role, {}, {});
    Event(SelfChange, changed);
}

/// Only takes away the mark that an item is new, which isn't kept here.
void Visit::DropItems(const Json&, const Answer& answer) { answer.Status(0); }

void Visit::GetCoins(const Json&, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    answer.Status(0);
    TellWhatItHas();
}

void Visit::CreateObject(const Json& arguments, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    Being made;
    made.id = m_town.NewId();
    made.staticId = arguments.at(0);
    made.owner = m_role->id;
    made.copy = m_copy;
    made.position = VectorOf(arguments, 1);
    made.direction = VectorOf(arguments, 4);
    proto::SCInteractionRes result;
    Set(*result.mutable_instanceid(), made.id, object::Npc);
    answer.Message(result);
    m_town.Enter(made);
}

void Visit::DeleteObject(const Json& arguments, const Answer& answer) {
    const Being* being = FindObject(arguments.at(0));
    if (!being || being->isShared) return answer.Status(NotFound);
    answer.Message(proto::SCInteractionRes());
    m_town.Leave(being->id);
}

Being* Visit::FindObject(uint64_t id) {
    const auto found = m_town.beings.find(id);
    if (found == m_town.beings.end() || found->second.copy != m_copy) return nullptr;
    return found->second.owner != 0 || found->second.isShared ? &found->second : nullptr;
}

/// "#watch" is for the show, whatever stands there. Clapping is for all around; the others are Command's.
void Visit::Interact(const Json& arguments, const Answer& answer) {
    const std::string command = TextOf(arguments.at(1));
    if (command == "#watch") return WatchShow(answer);
    if (command == "#clap") return PassOn(command, answer);
    answer.Message(Command(arguments.at(0), command));
}

void Visit::PassOn(const std::string& command, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    proto::SCInteractionUpd told;
    told.set_strcmd(command);
    Set(*told.add_dstids(), m_role->id, object::Player);
    for (Visit* visit : m_town.visits) {
        if (visit != this && visit->Watches(m_copy)) visit->Event(Interaction, told);
    }
    answer.Message(proto::SCInteractionRes());
}

void Visit::InteractWithAll(const Json& arguments, const Answer& answer) {
    proto::SCInteractionRes last;
    for (const Json& id : arguments.at(0)) last = Command(id, TextOf(arguments.at(1)));
    answer.Message(last);
}

/// "#moveNpc x y z dx dy dz", "#setPro Scale s", "#setOwner", "#delNpc", and what a thing itself obeys.
proto::SCInteractionRes Visit::Command(uint64_t id, const std::string& text) {
    proto::SCInteractionRes result;
    const auto thing = m_town.beings.find(id);
    if (thing != m_town.beings.end() && thing->second.copy == m_copy && thing->second.obey)
        thing->second.obey(text);
    Being* being = FindObject(id);
    if (!being) return result;
    Set(*result.mutable_instanceid(), id, object::Npc);
    std::istringstream words(text);
    std::string command, property;
    words >> command;
    const bool mayChange = !being->isShared, mayMove = mayChange || (m_role && being->owner == m_role->id);
    if (command == "#delNpc" && mayChange) {
        m_town.Leave(id);
        return result;
    }
    if (command == "#setOwner") being->owner = m_role ? m_role->id : 0;
    if (command == "#moveNpc" && mayMove) {
        for (float& value : being->position) words >> value;
        for (float& value : being->direction) words >> value;
    }
    if (command == "#setPro" && mayChange && words >> property && property == "Scale") words >> being->scale;
    m_town.Changed(*being);
    return result;
}

// --- Voices

void Visit::GetRoomToken(const Json&, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    if (m_copy == 0) return answer.Status(NotFound);
    if (Now() < m_role->bannedUntil) return answer.Status(VoiceBanned);
    const std::string copy = std::to_string(m_copy), near = "near-" + copy, background = "background-" + copy;
    proto::SCMsgChatTokenRes token;
    token.set_chattoken(m_rooms.Admit(near, rooms::Kind::Near, m_role->id));
    token.set_roomname(near);
    auto& sounds = *token.mutable_msgbackgroundinfo();
    sounds.set_chattoken(m_rooms.Admit(background, rooms::Kind::Background, m_role->id));
    sounds.set_roomname(background);
    sounds.set_spacelevel(1);
    sounds.set_celllevel(1);
    answer.Message(token);
}

/// {"roomName":"live-10101","chatToken":"...","userId":1}: the room and whom to ask for there.
void Visit::WatchShow(const Answer& answer) {
    if (!NeedsRole(answer)) return;
    if (m_copy == 0) return answer.Status(NotFound);
    const std::string room = "live-" + std::to_string(m_copy);
    proto::SCInteractionRes way;
    way.set_strresponse(Json{{"roomName", room},
                             {"chatToken", m_rooms.Admit(room, rooms::Kind::Live, m_role->id)},
                             {"userId", rooms::Programme::Performer}}
                            .dump());
    answer.Message(way);
}

void Visit::ForbidChat(const Json&, const Answer& answer) {
    if (!NeedsRole(answer)) return;
    const uint64_t end = Now() / 1000 + SilenceSeconds;
    m_rooms.Silence(m_role->id, end * 1000);
    proto::SCChatForbidRes forbidden;
    forbidden.set_forbidcnt(++m_role->timesSilenced);
    forbidden.set_unforbidtime(static_cast<uint32_t>(end));
    answer.Message(forbidden);
}

}  // namespace outside::world
