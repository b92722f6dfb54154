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
constexpr int NotFound = proto::Interaction_CmdErr;

/// Returns an argument of a request as text, or an empty string if it's null. Throws std::length_error if the
/// text is longer than limits::Text.
std::string TextOf(const nlohmann::json& value);

/// Sends the response to one request of a client.
class Answer {
public:
    Answer(Socket socket, uint64_t id) : m_socket(std::move(socket)), m_id(id) {}

    void SendStatus(int status) const { Send(status, nullptr); }
    void SendMessage(const google::protobuf::Message& message, int status = proto::Success) const;
    void SendText(const std::string& text) const { Send(proto::Success, &text); }

private:
    /// `data`: null if the response is only a status.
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
    /// Returns whether the client gets the events of this copy (instance) of a space.
    bool GetsEventsFrom(uint64_t copy) const { return m_getsSpaceEvents && m_copy == copy; }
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

    static const Handler* FindHandler(const std::string& call);
    /// Runs the handler of a request. Logs requests that are unknown or fail, and refuses them.
    void HandleRequest(const std::string& call, const Json& arguments, const Answer& answer);
    void RunHandler(const Handler& handler, const Json& arguments, const Answer& answer);
    void LogRequest(const std::string& call, const char* problem) const;
    void Send(const std::string& kind, int type, const google::protobuf::Message* message,
              const Json& more = {});
    /// Sends an event to all other clients in the space.
    void SendEventToOthers(WorldEvent type, const google::protobuf::Message& message) const;

    // --- Signing in, and continuing a visit whose connection broke

    void Login(const Json& arguments);
    void AdvanceQueue(uint32_t usersAhead);
    /// `success`: the event that tells the client about the login, which is LoginSuccess or DirectLogin.
    void FinishLogin(WorldEvent success);
    void SignOutOtherClients();
    void Resume(const Json& arguments, const Answer& answer);
    void CloseOldConnection(const std::string& account, const std::string& resumeToken);
    /// Returns what the server needs to continue this visit over a new connection.
    Town::InterruptedVisit CurrentState();
    /// Brings the player back to where it was when the connection broke.
    void ReturnToSpace(const Town::InterruptedVisit& before);
    /// Tells the client which players, and which of these `objects`, aren't in its space any more.
    void SendDepartures(const std::set<uint64_t>& objects);
    /// Calls ReleaseRole(), and signs the account out. The client must sign in again before it can send other
    /// requests.
    void SignOut();

    // --- Spaces and objects

    void EnterSpace(const Space& space);
    proto::SCEnterWordSpaceUpd DescribeArrival(const Space& space, const Entity& own) const;
    void SendNearbyObjects();
    void LeaveSpace();
    /// Returns the player in the space, or null if the client isn't in a space.
    Entity* OwnEntity();
    void SendSelfChange();
    /// Returns an object that the client may change: one that the user has placed, or a shared one. Returns
    /// null if the client may not change the object, or if the object is in another space.
    Entity* FindEditableObject(uint64_t id);
    proto::SCInteractionRes RunCommand(uint64_t id, const std::string& text);
    /// Sends a command to all other clients in the space.
    void ForwardCommand(const std::string& command, const Answer& answer);
    void WatchShow(const Answer& answer);

    // The next functions handle requests. `SpaceHandlers` says which ones.

    void LeaveWorld(Role& own, const Json& arguments, const Answer& answer);
    void MovePlayer(const Json& arguments, const Answer& answer);
    void MoveBodyPart(Role& own, const Json& arguments, const Answer& answer);
    void PlaceObject(Role& own, const Json& arguments, const Answer& answer);
    void Interact(Role& own, const Json& arguments, const Answer& answer);
    void SendVoiceTokens(Role& own, const Json& arguments, const Answer& answer);
    void SilenceUser(Role& own, const Json& arguments, const Answer& answer);

    // --- Roles

    /// Makes `role` the client's role, and gives up the earlier one.
    void SwitchRole(Role& role);
    /// Stops playing the current role, the user's character: hangs up, and leaves the space and all channels.
    /// Objects that the role has placed disappear. If another client has taken over the role, the role stays
    /// in its space with its objects.
    void ReleaseRole();
    /// Returns whether the client may give this name to its character. If the name is too long, has no
    /// visible letters, or looks like someone else's, refuses the request and returns false.
    bool CheckName(const std::string& name, const Answer& answer) const;
    /// Returns the role with this id. If there's none, or if it's the client's own role, refuses the request
    /// and returns null.
    Role* FindOtherRole(const Json& id, const Answer& answer);

    // The next functions handle requests. `RoleHandlers` and `FriendHandlers` say which ones.

    void SendOwnRoles(const Json& arguments, const Answer& answer);
    void CreateRole(const Json& arguments, const Answer& answer);
    void ChangeRole(Role& own, const Json& arguments, const Answer& answer);
    void FindUsers(Role& own, const Json& arguments, const Answer& answer);
    /// Returns the handler of a request that sets who may send friend requests to the user. `whom` is one of
    /// the values of Relations::whoMayAsk.
    static Handler WhoMayAskHandler(const char* whom);

    // --- Chat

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

    // The next functions handle requests. `ChatHandlers` says which ones.

    void SendVoiceMessage(Role& own, const Json& arguments, const Answer& answer);
    void MarkRead(Role& own, const Json& arguments, const Answer& answer);

    // --- Calls

    void HangUp();
    /// Lets the client of another user ring.
    void Ring(Visit& other);
    /// Accepts the call from `caller`. Tells both clients, since they wait for the answer before they enter
    /// the call's room.
    void AcceptCall(Visit& caller);
    void RefuseCall(Visit& caller, proto::EnumPhoneAnswer reason);
    /// Calls a resident, a character that the server controls. The resident answers after a moment.
    void CallResident(uint64_t resident);
    /// Answers the client's call to a resident. One resident accepts calls, all others refuse them.
    void AnswerAsResident(uint64_t resident);

    // The next functions handle requests. `CallHandlers` says which ones.

    void StartCall(Role& own, const Json& arguments, const Answer& answer);
    void AnswerCall(Role& own, const Json& arguments, const Answer& answer);

    Town& m_town;
    const LocalServer& m_server;
    rooms::Rooms& m_rooms;
    Messenger& m_messenger;
    Socket m_socket;
    /// The account that is signed in; empty if there's none.
    std::string m_account;
    /// Secret text with which the client can continue this visit over a new connection. Empty while nobody is
    /// signed in, and after OnConnectionLost().
    std::string m_resumeToken;
    Role* m_role = nullptr;
    /// Id of the space's copy (its instance) in which the player is; 0 if the player isn't in a space.
    uint64_t m_copy = 0;
    std::set<std::string> m_channels;
    /// Whether the client gets the events of its space. It asks for them after it has entered.
    bool m_getsSpaceEvents = false;
    bool m_isHeadset = false;
    /// Role id of the other side of the call; 0 without a call.
    uint64_t m_callPartner = 0;
    /// Whether the client is calling another user who hasn't answered yet.
    bool m_waitsForAnswer = false;
    /// Set to false by the destructor. Timers check this before they use the visit.
    std::shared_ptr<bool> m_alive = std::make_shared<bool>(true);
};

}  // namespace outside::world
