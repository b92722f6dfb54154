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

void Agree(Visit&, const nlohmann::json&, const Answer& answer) { answer.Status(0); }

Vector VectorOf(const nlohmann::json& arguments, size_t first) {
    return {arguments.at(first), arguments.at(first + 1), arguments.at(first + 2)};
}

}  // namespace

std::string TextOf(const nlohmann::json& value) {
    std::string text = value.is_string() ? value.get<std::string>() : "";
    if (text.size() > limits::Text) throw std::length_error("a text is too long");
    return text;
}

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
    if (std::min(end, text.size()) > limits::Request) throw std::length_error("a request is too long");
    const Json message = ParseJson<Json>(text.substr(0, end), false);
    if (!message.is_object()) return;
    const std::string call = message.value("call", "");
    Json arguments = message.value("args", Json::array());
    // All other arguments are texts, which these bytes needn't be.
    if (end != text.npos && call == "world_send_c2c_voice_message") arguments.push_back(text.substr(end + 1));
    if (call == "world_login") return Login(arguments);
    const Answer answer(m_socket, message.value("id", uint64_t{0}));
    if (call == "world_resume") return Resume(arguments, answer);
    if (m_account.empty()) return answer.Status(NotFound);
    const auto note = [&](const char* what) {
        m_server.Options().log("world: " + OnOneLine(FirstLetters(call, 60)) + what);
    };
    try {
        for (const Requests* some :
             {&SpaceRequests, &RoleRequests, &FriendRequests, &ChatRequests, &CallRequests}) {
            const auto found = some->find(call);
            if (found != some->end()) return Obey(found->second, arguments, answer);
        }
        note(" (unknown)");
    } catch (const std::exception&) {
        note(" has failed");
    }
    answer.Status(NotFound);
}

void Visit::Obey(const Request& request, const Json& arguments, const Answer& answer) {
    if (const auto* forAll = std::get_if<ForAll>(&request))
        (*forAll)(*this, arguments, answer);
    else if (m_role)
        std::get<ForRoles>(request)(*this, *m_role, arguments, answer);
    else
        answer.Status(NotFound);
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
    const Json session = {{"time", UtcMilliseconds()}, {"resume", m_account + " " + m_resume}};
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
    // The new line may be faster than the news of the old one's end. Or this is an earlier try that comes
    // late, and nobody waits for it: whoever is on the other line hears of its end, and returns once more.
    for (Visit* other : std::set<Visit*>(m_town.visits)) {
        if (resume.empty() || other->m_account != account || other->m_resume != resume) continue;
        other->Break();
        other->m_socket.Close();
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
    for (const Being& thing : before.things) m_town.Enter(thing);
    m_channels = before.channels;
    m_town.friendships.TellFriends(*role);
    m_town.friendships.TellRequests(*role);
    // Whoever enters anew from here on is told to forget who was there.
    m_copy = before.copy;
    for (const Space& space : Spaces) {
        // Whoever wasn't quite in may have missed the news of its entry, and the seat may be somebody else's
        // by now.
        const uint32_t seat = before.being.seat;
        const bool moved = !before.active || (seat != 0 && m_town.IsSeatTaken(space.Copy(), seat));
        if (space.Copy() == before.copy && moved) return EnterSpace(space);
    }
    m_active = before.active;
    if (!m_active) return;
    m_town.Enter(before.being);
    proto::SCMsgNearbyUpd gone;
    const auto addIfGone = [&](uint64_t id, object::EnumGameObjectType type) {
        const auto being = m_town.beings.find(id);
        if (being == m_town.beings.end() || being->second.copy != m_copy)
            Set(*gone.add_arrdelids(), id, type);
    };
    // The client may already have missed who left before the broken connection was noticed. So all roles
    // count.
    for (const auto& [id, role] : m_town.roles) addIfGone(id, object::Player);
    for (const uint64_t id : before.objects) addIfGone(id, object::Npc);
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
    if (m_role) broken.things = m_town.ThingsOf(*m_role);
    for (const auto& [id, being] : m_town.beings) {
        if (being.copy == m_copy && !being.role) broken.objects.insert(id);
    }
    LeaveSpace();
    const auto since = [](const auto& entry) { return entry.second.since; };
    if (m_town.broken.size() > limits::Broken)
        m_town.broken.erase(std::ranges::min_element(m_town.broken, {}, since));
}

// --- Worlds and spaces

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
    for (const Being& thing : m_town.ThingsOf(*role)) m_town.Leave(thing.id);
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

// --- Things

void Visit::TellWhatItHas() {
    const Being* own = OwnBeing();
    proto::SCMsgSelfChangeUpd changed;
    *changed.mutable_player() = own ? Town::DescribeRole(*m_role, own->position, own->direction, own->seat)
                                    : Town::DescribeRole(*m_role, {}, {});
    Event(SelfChange, changed);
}

Being* Visit::FindObject(uint64_t id) {
    const auto found = m_town.beings.find(id);
    if (found == m_town.beings.end() || found->second.copy != m_copy) return nullptr;
    const bool isOwn = found->second.owner == m_role->id;
    return isOwn || found->second.isShared ? &found->second : nullptr;
}

void Visit::PassOn(const std::string& command, const Answer& answer) {
    proto::SCInteractionUpd told;
    told.set_strcmd(command);
    Set(*told.add_dstids(), m_role->id, object::Player);
    for (Visit* visit : m_town.visits) {
        if (visit != this && visit->Watches(m_copy)) visit->Event(Interaction, told);
    }
    answer.Message(proto::SCInteractionRes());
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
    const bool mayChange = !being->isShared, isOwn = being->owner == m_role->id;
    if (command == "#delNpc" && mayChange) {
        m_town.Leave(id);
        return result;
    }
    if (command == "#setOwner") being->owner = m_role->id;
    if (command == "#moveNpc" && isOwn) {
        for (float& value : being->position) words >> value;
        for (float& value : being->direction) words >> value;
    }
    if (command == "#setPro" && mayChange && words >> property && property == "Scale") words >> being->scale;
    m_town.Changed(*being);
    return result;
}

// --- Voices

/// {"roomName":"live-10101","chatToken":"...","userId":1}: the room and whom to ask for there.
void Visit::WatchShow(const Answer& answer) {
    if (m_copy == 0) return answer.Status(NotFound);
    const std::string room = "live-" + std::to_string(m_copy);
    proto::SCInteractionRes way;
    way.set_strresponse(Json{{"roomName", room},
                             {"chatToken", m_rooms.Admit(room, rooms::Kind::Live, m_role->id)},
                             {"userId", rooms::Programme::Performer}}
                            .dump());
    answer.Message(way);
}

// --- What visitors may ask of a space

const Visit::Requests Visit::SpaceRequests = {
    {"world_player_relative_walk", Agree},
    {"world_commit_task", Agree},
    {"world_friend_interaction_to_server", Agree},
    {"world_share_to_server", Agree},
    {"world_take_photo_to_server", Agree},
    {"world_intimacy_do", Agree},
    // These two only take away the mark that an item is new, which isn't kept here.
    {"world_pack_item_del_new", Agree},
    {"world_pack_items_del_new", Agree},
    {"world_logout_world_server",
     [](Visit& visit, const Json&, const Answer& answer) {
         visit.SignOut();
         answer.Status(0);
     }},
    {"world_get_world_list",
     [](Visit&, const Json&, const Answer& answer) {
         proto::SCWorldListRes list;
         object::MsgGameObjectBase& world = *list.add_arrworlds()->mutable_msgobject();
         Set(*world.mutable_instanceid(), Town::WorldId, object::World);
         world.set_strname("欧斯楚");
         answer.Message(list);
     }},
    {"world_get_space_list",
     [](Visit&, const Json&, const Answer& answer) {
         proto::SCSpaceListRes list;
         for (const Space& space : Spaces) {
             object::MsgGameObjectBase& entry = *list.add_arrspaces()->mutable_msgobject();
             Set(*entry.mutable_instanceid(), space.id, object::WorldSpace);
             entry.set_strname(space.name);
         }
         answer.Message(list);
     }},
    {"world_enter_world_space",
     [](Visit& visit, Role&, const Json& arguments, const Answer& answer) {
         const Space* space = FindSpace(arguments.at(1));
         if (!space) return answer.Status(NotFound);
         proto::SCEnterWorldRes entered;
         entered.set_face_url_prefix(visit.m_server.Url("/faces/"));
         answer.Message(entered);
         visit.EnterSpace(*space);
     }},
    {"world_transfer_scene",
     [](Visit& visit, Role&, const Json& arguments, const Answer& answer) {
         const Space* space = FindSpace(arguments.at(0));
         if (!space) return answer.Status(NotFound);
         answer.Message(proto::SCInteractionRes());
         visit.EnterSpace(*space);
     }},
    {"world_leave_world",
     [](Visit& visit, Role& own, const Json&, const Answer& answer) {
         visit.Event(ClearNearby);
         visit.LeaveSpace();
         visit.EnterChannels({});
         // Who is in no world has entered none.
         proto::SCEnterWordSpaceUpd left;
         *left.mutable_msgplayer()->mutable_msgplayer() = Town::DescribeRole(own, {}, {});
         visit.Event(Entered, left);
         answer.Status(0);
     }},
    // From here on the neighbourhood is reported, beginning with all who stand there.
    {"world_active_role",
     [](Visit& visit, Role&, const Json&, const Answer& answer) {
         answer.Status(0);
         visit.m_active = true;
         visit.ShowNearby();
     }},
    {"world_player_walk",
     [](Visit& visit, const Json& arguments, const Answer& answer) {
         Being* own = visit.OwnBeing();
         if (!own) return answer.Status(NotFound);
         const int action = arguments.at(6);
         if (action == object::WalkAction_None) {
             visit.m_town.Walk(*own, VectorOf(arguments, 0), VectorOf(arguments, 3));
         } else {
             // Others hear of a jump by the player's record only: a walk carries none.
             own->position = VectorOf(arguments, 0);
             own->direction = VectorOf(arguments, 3);
             if (object::EnumWalkAction_IsValid(action))
                 visit.m_town.Changed(*own, static_cast<object::EnumWalkAction>(action));
         }
         answer.Status(0);
     }},
    {"world_player_pose",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         proto::CSCliBodyPartChgPosReq moved;
         Set(*moved.mutable_msgplayerid(), own.id, object::Player);
         moved.set_bodypart(static_cast<object::EnumBodyPart>(arguments.at(0).get<int>()));
         Set(*moved.mutable_msgposdir()->mutable_msgposition(), VectorOf(arguments, 1));
         Set(*moved.mutable_msgposdir()->mutable_msgdirection(), VectorOf(arguments, 4));
         if (Being* being = visit.OwnBeing(); being && object::EnumBodyPart_IsValid(moved.bodypart()))
             being->parts[moved.bodypart()] = moved;
         for (Visit* other : visit.m_town.visits) {
             if (other != &visit && other->Watches(visit.m_copy)) other->Event(PartMoved, moved);
         }
         answer.Status(0);
     }},
    {"world_use_prop",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         const auto found = own.items.find(arguments.at(0));
         if (found == own.items.end()) return answer.Status(NotFound);
         if (--found->second == 0) own.items.erase(found);
         answer.Status(0);
         visit.TellWhatItHas();
     }},
    {"world_get_coin",
     [](Visit& visit, Role&, const Json&, const Answer& answer) {
         answer.Status(0);
         visit.TellWhatItHas();
     }},
    {"world_create_npc_object",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         const auto isOwn = [&](const auto& entry) { return entry.second.IsThingOf(own); };
         if (std::ranges::count_if(visit.m_town.beings, isOwn) >= limits::Things)
             return answer.Status(TooMany);
         Being made;
         made.id = visit.m_town.NewId();
         made.staticId = arguments.at(0);
         made.owner = own.id;
         made.copy = visit.m_copy;
         made.position = VectorOf(arguments, 1);
         made.direction = VectorOf(arguments, 4);
         proto::SCInteractionRes result;
         Set(*result.mutable_instanceid(), made.id, object::Npc);
         answer.Message(result);
         visit.m_town.Enter(made);
     }},
    {"world_delete_npc_object",
     [](Visit& visit, Role&, const Json& arguments, const Answer& answer) {
         const Being* being = visit.FindObject(arguments.at(0));
         if (!being || being->isShared) return answer.Status(NotFound);
         answer.Message(proto::SCInteractionRes());
         visit.m_town.Leave(being->id);
     }},
    // "#watch" is for the show, whatever stands there. Clapping is for all around, a greeting for one who
    // lives here; the others are Command's.
    {"world_interaction_request",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         const std::string command = TextOf(arguments.at(1));
         if (command == "#watch") return visit.WatchShow(answer);
         if (command == "#clap") return visit.PassOn(command, answer);
         if (command == "#greet") visit.m_town.Address(own, arguments.at(0));
         answer.Message(visit.Command(arguments.at(0), command));
     }},
    {"world_npc_request",
     [](Visit& visit, Role&, const Json& arguments, const Answer& answer) {
         proto::SCInteractionRes last;
         for (const uint64_t id : arguments.at(0).get<std::set<uint64_t>>())
             last = visit.Command(id, TextOf(arguments.at(1)));
         answer.Message(last);
     }},
    {"world_get_rtc_token",
     [](Visit& visit, Role& own, const Json&, const Answer& answer) {
         if (visit.m_copy == 0) return answer.Status(NotFound);
         if (UtcMilliseconds() < own.bannedUntil) return answer.Status(VoiceBanned);
         const std::string copy = std::to_string(visit.m_copy), near = "near-" + copy,
                           background = "background-" + copy;
         proto::SCMsgChatTokenRes token;
         token.set_chattoken(visit.m_rooms.Admit(near, rooms::Kind::Near, own.id));
         token.set_roomname(near);
         auto& sounds = *token.mutable_msgbackgroundinfo();
         sounds.set_chattoken(visit.m_rooms.Admit(background, rooms::Kind::Background, own.id));
         sounds.set_roomname(background);
         sounds.set_spacelevel(1);
         sounds.set_celllevel(1);
         answer.Message(token);
     }},
    {"world_chat_forbid",
     [](Visit& visit, Role& own, const Json&, const Answer& answer) {
         const uint64_t end = UtcMilliseconds() / 1000 + SilenceSeconds;
         visit.m_rooms.Silence(own.id, end * 1000);
         proto::SCChatForbidRes forbidden;
         forbidden.set_forbidcnt(++own.timesSilenced);
         forbidden.set_unforbidtime(static_cast<uint32_t>(end));
         answer.Message(forbidden);
     }},
};

}  // namespace outside::world
