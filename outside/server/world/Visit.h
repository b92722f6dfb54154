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
    /// continue it over a new connection. Until then, the player isn't in any space.
    void OnConnectionLost();

    /// Returns the role that the client plays, which is the user's character in the world. Returns null if
    /// the client hasn't chosen one yet.
    Role* CurrentRole() const { return m_role; }
    /// Returns whether the client gets the events of this copy of a space.
    bool GetsEventsFrom(uint64_t copyId) const { return m_getsSpaceEvents && m_copyId == copyId; }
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
    void HandleRequest(const std::string& call, const Json& arguments, const Answer& answer);
    void RunHandler(const Handler& handler, const Json& arguments, const Answer& answer);
    void LogRequest(const std::string& call, const char* problem) const;
    void Send(const std::string& kind, int type, const google::protobuf::Message* message,
              const Json& more = {});
    void SendEventToOthers(WorldEvent type, const google::protobuf::Message& message) const;

    // --- Signing in, and continuing a visit whose connection broke

    void Login(const Json& arguments);
    void AdvanceQueue(uint32_t usersAhead);
    void FinishLogin(WorldEvent success);
    void SignOutOtherClients();
    void Resume(const Json& arguments, const Answer& answer);
    void CloseOldConnection(const std::string& account, const std::string& resumeToken);
    Town::InterruptedVisit CurrentState();
    void ReturnToSpace(const Town::InterruptedVisit& before);
    void SendDepartures(const std::set<uint64_t>& objects);
    void SignOut();

    // --- Spaces and objects

    bool IsInSpace() const { return m_copyId != 0; }
    void EnterSpace(const Space& space);
    proto::SCEnterWordSpaceUpd DescribeArrival(const Space& space, const Entity& own) const;
    void SendNearbyObjects();
    void LeaveSpace();
    Entity* OwnEntity();
    void SendOwnPlayer();
    Entity* FindEditableObject(uint64_t id);
    proto::SCInteractionRes RunCommand(uint64_t id, const std::string& text);
    void ForwardCommand(const std::string& command, const Answer& answer);
    void WatchShow(const Answer& answer);

    // The next functions handle requests. `SpaceHandlers` says which ones.

    void LeaveWorld(Role& own, const Json& arguments, const Answer& answer);
    void MovePlayer(const Json& arguments, const Answer& answer);
    void MoveBodyPart(Role& own, const Json& arguments, const Answer& answer);
    void PlaceObject(Role& own, const Json& arguments, const Answer& answer);
    void Interact(Role& own, const Json& arguments, const Answer& answer);
    void SendVoiceTokens(Role& own, const Json& arguments, const Answer& answer);
    void MuteUser(Role& own, const Json& arguments, const Answer& answer);

    // --- Roles

    void SwitchRole(Role& role);
    void ReleaseRole();
    bool CheckName(const std::string& name, const Answer& answer) const;
    Role* FindOtherRoleOrRefuse(const Json& id, const Answer& answer);

    // The next functions handle requests. `RoleHandlers` and `FriendHandlers` say which ones.

    void SendOwnRoles(const Json& arguments, const Answer& answer);
    void CreateRole(const Json& arguments, const Answer& answer);
    void ChangeRole(Role& own, const Json& arguments, const Answer& answer);
    void FindUsers(Role& own, const Json& arguments, const Answer& answer);
    static Handler WhoMayAskHandler(const char* whom);

    // --- Chat

    bool CheckRateLimit(const Answer& answer) const;
    void SendChatMessage(proto::ChatMessage message, const Json& text, const Answer& answer);
    bool CheckChannel(const Json& id, const Answer& answer) const;
    void SetChannels(std::set<std::string> channels);
    void FillMuteInfo(object::MsgPlayer& own) const;

    // The next functions handle requests. `ChatHandlers` says which ones.

    void SendVoiceMessage(Role& own, const Json& arguments, const Answer& answer);
    void MarkRead(Role& own, const Json& arguments, const Answer& answer);

    // --- Calls

    void HangUp();
    void Ring(Visit& other);
    void AcceptCall(Visit& caller);
    void RefuseCall(Visit& caller, proto::EnumPhoneAnswer reason);
    void CallResident(uint64_t resident);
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
    /// Id of the space's copy in which the player is; 0 if the player isn't in a space.
    uint64_t m_copyId = 0;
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
