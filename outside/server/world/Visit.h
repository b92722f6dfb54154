#pragma once

#include <google/protobuf/message.h>

#include <functional>
#include <nlohmann/json.hpp>
#include <string>
#include <variant>

#include "outside/server/LocalServer.h"
#include "outside/server/rooms/Rooms.h"
#include "outside/server/world/Town.h"

namespace outside::world {

class Messenger;

/// The status when what a request names isn't there.
constexpr int NotFound = 1041;

/// An argument that may be null. Throws for one beyond limits::Text.
std::string TextOf(const nlohmann::json& value);

/// The answer to one request of a visit.
class Answer {
public:
    Answer(Socket socket, uint64_t id) : m_socket(std::move(socket)), m_id(id) {}

    void Status(int status) const { Send(status, nullptr); }
    void Message(const google::protobuf::Message& message, int status = 0) const;
    void Text(const std::string& text) const { Send(0, &text); }

private:
    void Send(int status, const std::string* data) const;

    Socket m_socket;
    uint64_t m_id;
};

/// One signed-in client, from its login to its end. The protocol below it stands in
/// outside/libs/world/World.h.
class Visit {
public:
    enum WorldEvent {
        LoginSuccess = 0,
        DirectLogin = 1,
        QueueConnected = 2,
        QueueStarted = 3,
        QueueProgress = 4,
        QueueSuccess = 5,
        WorldConnected = 6,
        LoginFailed = 7,
        Entered = 8,
        Interaction = 14,
        NearbyUpd = 16,
        ClearNearby = 18,
        SelfChange = 24,
        SpaceChange = 25,
        Walked = 26,
        PartMoved = 27
    };

    Visit(Town& town, const LocalServer& server, rooms::Rooms& rooms, Messenger& messenger, Socket socket);
    ~Visit();

    /// A line of JSON, and what may stand behind it.
    void Receive(const std::string& message);
    /// The line broke: keeps the place for whoever comes back with the right text.
    void Break();

    /// The role that it plays; none before it chose one.
    Role* Own() const { return m_role; }
    bool Watches(uint64_t copy) const { return m_active && m_copy == copy; }
    bool IsIn(const std::string& channel) const { return m_channels.contains(channel); }
    void Tell(const proto::SCMsgPushChatMessageUpd& messages);
    /// To the user and to all who see the role, which there is.
    void TellHowItLooks();

    void Event(WorldEvent type, const google::protobuf::Message& message) { Send("world", type, &message); }
    void Event(WorldEvent type) { Send("world", type, nullptr); }
    void Social(const char* kind, int type, const google::protobuf::Message& message) {
        Send(kind, type, &message);
    }

private:
    using Json = nlohmann::json;
    /// What takes the own role is refused to who plays none. For the others there may be none, and using it
    /// would end the server.
    using ForAll = std::function<void(Visit&, const Json& arguments, const Answer&)>;
    using ForRoles = std::function<void(Visit&, Role& own, const Json& arguments, const Answer&)>;
    using Request = std::variant<ForAll, ForRoles>;
    /// What clients may ask for once they have signed in: each file has its own, by the name of the native
    /// library's function.
    using Requests = std::map<std::string, Request>;
    static const Requests SpaceRequests, RoleRequests, FriendRequests, ChatRequests, CallRequests;

    void Obey(const Request& request, const Json& arguments, const Answer& answer);
    void Send(const std::string& kind, int type, const google::protobuf::Message* message,
              const Json& more = {});
    void Login(const Json& arguments);
    void Queue(uint32_t before);
    void Welcome(bool direct);
    void Resume(const Json& arguments, const Answer& answer);
    void EnterSpace(const Space& space);
    void ShowNearby();
    void LeaveSpace();
    /// Plays the role from here on, and no other.
    void Play(Role& role);
    /// Leaves everything as the role that it played, which is nobody's then, unless somebody else plays it.
    void Stop();
    /// Only who signs in again is heard from here on.
    void SignOut();
    /// False, and answered, for a name that is too long, shows nothing, or looks like somebody else's.
    bool NeedsFreeName(const std::string& name, const Answer& answer) const;
    Being* OwnBeing();

    void TellWhatItHas();
    void PassOn(const std::string& command, const Answer& answer);
    /// What the visitor may change: what it has placed, and what is for all; none for what stands elsewhere.
    Being* FindObject(uint64_t id);
    proto::SCInteractionRes Command(uint64_t id, const std::string& text);
    void WatchShow(const Answer& answer);

    /// Who may ask the user to become friends.
    static Request LetAsk(const char* whom);
    /// None, and answered, for who isn't there and for the own role.
    Role* FindOther(const Json& id, const Answer& answer);

    /// Arguments: who wrote them, and the messages' ids or the time up to which they are read.
    static void MarkRead(Visit& visit, Role& own, const Json& arguments, const Answer& answer);
    /// False, and answered, for who writes faster than anybody reads.
    bool NeedsTime(const Answer& answer) const;
    /// When it's a text that may be said.
    void Say(proto::ChatMessage message, const Json& text, const Answer& answer);
    /// False, and answered, for who isn't in it.
    bool NeedsChannel(const Json& id, const Answer& answer) const;
    /// These in place of all others.
    void EnterChannels(std::set<std::string> channels);
    /// How long channels and rooms of the space stay closed to the user.
    void AddBan(object::MsgPlayer& own) const;

    void HangUp();
    /// Both sides hear of it, since each enters the room on it.
    void Accept(Visit& caller);
    /// A resident has heard it ring.
    void AnswerAs(uint64_t resident);

    Town& m_town;
    const LocalServer& m_server;
    rooms::Rooms& m_rooms;
    Messenger& m_messenger;
    Socket m_socket;
    std::string m_account, m_resume;
    Role* m_role = nullptr;
    uint64_t m_copy = 0;
    std::set<std::string> m_channels;
    bool m_active = false, m_headset = false;
    /// The other side of a call.
    uint64_t m_partner = 0;
    /// It rings at the partner's.
    bool m_calling = false;
    /// Ends what still waits for a timer.
    std::shared_ptr<bool> m_alive = std::make_shared<bool>(true);
};

}  // namespace outside::world
