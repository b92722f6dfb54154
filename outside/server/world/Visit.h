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

/// Status of the response if a request names something that doesn't exist, or if the request is unknown or
/// fails.
constexpr int NotFound = 1041;

/// Returns an argument of a request as text, or an empty string if it's null. Throws std::length_error if the
/// text is longer than limits::Text.
std::string TextOf(const nlohmann::json& value);

/// Sends the response to one request of a client.
class Answer {
public:
    Answer(Socket socket, uint64_t id) : m_socket(std::move(socket)), m_id(id) {}

    void SendStatus(int status) const { Send(status, nullptr); }
    void SendMessage(const google::protobuf::Message& message, int status = 0) const;
    void SendText(const std::string& text) const { Send(0, &text); }

private:
    void Send(int status, const std::string* data) const;

    Socket m_socket;
    uint64_t m_id;
};

/// The server's side of a client's connection to the world: handles the login and all requests, and sends
/// events. outside/libs/world/World.h describes the protocol.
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

    /// Handles a message from the client: a request in one line of JSON, followed by a recording if there is
    /// one.
    void Receive(const std::string& message);
    /// Call this when the connection has broken. Saves the state of the visit, so that the client can
    /// continue it over a new connection.
    void OnConnectionLost();

    /// Returns the role that the client plays, which is the user's character in the world. Returns null if
    /// the client hasn't chosen one yet.
    Role* CurrentRole() const { return m_role; }
    bool IsActiveIn(uint64_t copy) const { return m_active && m_copy == copy; }
    bool IsInChannel(const std::string& channel) const { return m_channels.contains(channel); }
    void SendMessages(const proto::SCMsgPushChatMessageUpd& messages);
    /// Sends the new look of the user's avatar to this client and to all others that see it. CurrentRole()
    /// must not be null.
    void SendLook();

    void SendEvent(WorldEvent type, const google::protobuf::Message& message) {
        Send("world", type, &message);
    }
    void SendEvent(WorldEvent type) { Send("world", type, nullptr); }
    void SendSocialEvent(const char* kind, int type, const google::protobuf::Message& message) {
        Send(kind, type, &message);
    }

private:
    using Json = nlohmann::json;
    /// Handler of a request that clients may send before they have chosen a role, the user's character in the
    /// world. So the handler must check `m_role` for null before it uses it.
    using HandlerWithoutRole = std::function<void(Visit&, const Json& arguments, const Answer&)>;
    /// Handler of a request that needs a role. `own`: the role that the client plays. Clients that haven't
    /// chosen one yet are refused.
    using HandlerWithRole = std::function<void(Visit&, Role& own, const Json& arguments, const Answer&)>;
    using Handler = std::variant<HandlerWithoutRole, HandlerWithRole>;
    /// Handlers of the requests that clients may send after the login, by the name of the native library's
    /// function. Each of these tables has its own source file.
    using Handlers = std::map<std::string, Handler>;
    static const Handlers SpaceHandlers, RoleHandlers, FriendHandlers, ChatHandlers, CallHandlers;

    void RunHandler(const Handler& handler, const Json& arguments, const Answer& answer);
    void Send(const std::string& kind, int type, const google::protobuf::Message* message,
              const Json& more = {});
    void Login(const Json& arguments);
    void AdvanceQueue(uint32_t before);
    void FinishLogin(bool direct);
    void Resume(const Json& arguments, const Answer& answer);
    void EnterSpace(const Space& space);
    void SendNearbyObjects();
    void LeaveSpace();
    /// Makes `role` the client's role, and gives up the earlier one.
    void SwitchRole(Role& role);
    /// Stops playing the current role, the user's character: hangs up, and leaves the space and all channels.
    /// Objects that the role has placed disappear. If another client has taken over the role, the role stays
    /// in its space with its objects.
    void ReleaseRole();
    /// Calls ReleaseRole(), and signs the account out. The client must sign in again before it can send other
    /// requests.
    void SignOut();
    /// Returns whether the client may give this name to its character. If the name is too long, has no
    /// visible letters, or looks like someone else's, refuses the request and returns false.
    bool CheckName(const std::string& name, const Answer& answer) const;
    Entity* OwnEntity();

    void SendSelfChange();
    void SendToOthers(const std::string& command, const Answer& answer);
    /// Returns an object that the client may change: one that the user has placed, or a shared one. Returns
    /// null if the client may not change the object, or if the object is in another space.
    Entity* FindEditableObject(uint64_t id);
    proto::SCInteractionRes RunCommand(uint64_t id, const std::string& text);
    void WatchShow(const Answer& answer);

    /// Returns the handler of a request that sets who may send friend requests to the user. `whom` is one of
    /// the values of Relations::whoMayAsk.
    static Handler WhoMayAskHandler(const char* whom);
    /// Returns the role with this id. If there's none, or if it's the client's own role, refuses the request
    /// and returns null.
    Role* FindOtherRole(const Json& id, const Answer& answer);

    /// Marks private messages as read. Arguments: the id of the role that wrote them, and either the ids of
    /// the messages or the time up to which they have been read.
    static void MarkRead(Visit& visit, Role& own, const Json& arguments, const Answer& answer);
    /// Returns whether the user may write another message now. If they write too fast, refuses the request
    /// and returns false.
    bool CheckRateLimit(const Answer& answer) const;
    /// Sends `message` with this text. Refuses the request instead if the user writes too fast, or if the
    /// text is empty, too long, or contains prohibited words.
    void SendChatMessage(proto::ChatMessage message, const Json& text, const Answer& answer);
    /// Returns whether the client is in this channel. If it isn't, refuses the request.
    bool CheckChannel(const Json& id, const Answer& answer) const;
    /// Makes the client leave all other channels and enter these.
    void EnterChannels(std::set<std::string> channels);
    /// Adds the user's ban to `own`, the client's player: how often the user has been silenced, and until
    /// when they can't write in channels or speak to players nearby.
    void FillBanInfo(object::MsgPlayer& own) const;

    void HangUp();
    /// Accepts the call from `caller`. Tells both clients, since they wait for the answer before they enter
    /// the call's room.
    void AcceptCall(Visit& caller);
    /// Answers the client's call to a resident, a character that the server controls. One resident accepts
    /// calls, all others refuse them.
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
    /// Role id of the other side of the call; 0 without a call.
    uint64_t m_callPartner = 0;
    /// Whether the client is calling another user who hasn't answered yet.
    bool m_calling = false;
    /// Set to false by the destructor. Timers check this before they use the visit.
    std::shared_ptr<bool> m_alive = std::make_shared<bool>(true);
};

}  // namespace outside::world
