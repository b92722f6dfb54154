#pragma once

#include <google/protobuf/message.h>

#include <functional>
#include <nlohmann/json.hpp>
#include <string>

#include "outside/server/LocalServer.h"
#include "outside/server/rooms/Rooms.h"
#include "outside/server/world/Town.h"

namespace outside::world {

class Messenger;

/// The status when what a request names isn't there.
constexpr int NotFound = 1041;

/// Milliseconds since 1970.
uint64_t Now();
/// An argument that may be null.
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
    using Handler = void (Visit::*)(const Json& arguments, const Answer& answer);
    static const std::map<std::string, Handler>& Handlers();
    // Those of Friends.cpp, Chat.cpp and Calls.cpp.
    static void AddFriendHandlers(std::map<std::string, Handler>& handlers);
    static void AddChatHandlers(std::map<std::string, Handler>& handlers);
    static void AddCallHandlers(std::map<std::string, Handler>& handlers);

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
    /// False, and answered, without a role.
    bool NeedsRole(const Answer& answer) const;
    /// False, and answered, for a name that is too long, shows nothing, or looks like somebody else's.
    bool NeedsFreeName(const std::string& name, const Answer& answer) const;
    Being* OwnBeing();

    void GetWorlds(const Json&, const Answer& answer);
    void GetSpaces(const Json&, const Answer& answer);
    void GetRoles(const Json&, const Answer& answer);
    void CheckName(const Json& arguments, const Answer& answer);
    void CreateRole(const Json& arguments, const Answer& answer);
    void ChangeRole(const Json& arguments, const Answer& answer);
    void CurrentRole(const Json&, const Answer& answer);
    void GetFaces(const Json& arguments, const Answer& answer);
    void EnterWorld(const Json& arguments, const Answer& answer);
    void Transfer(const Json& arguments, const Answer& answer);
    void LeaveWorld(const Json&, const Answer& answer);
    void Logout(const Json&, const Answer& answer);
    void Activate(const Json&, const Answer& answer);
    void Walk(const Json& arguments, const Answer& answer);
    void MovePart(const Json& arguments, const Answer& answer);
    void Agree(const Json&, const Answer& answer) { answer.Status(0); }
    void UseItem(const Json& arguments, const Answer& answer);
    void DropItems(const Json& arguments, const Answer& answer);
    void GetCoins(const Json&, const Answer& answer);
    void TellWhatItHas();
    void CreateObject(const Json& arguments, const Answer& answer);
    void DeleteObject(const Json& arguments, const Answer& answer);
    void Interact(const Json& arguments, const Answer& answer);
    void InteractWithAll(const Json& arguments, const Answer& answer);
    void PassOn(const std::string& command, const Answer& answer);
    /// What visitors may change: none for people, for what nobody owns, and for what stands elsewhere.
    Being* FindObject(uint64_t id);
    proto::SCInteractionRes Command(uint64_t id, const std::string& text);
    void GetRoomToken(const Json&, const Answer& answer);
    void WatchShow(const Answer& answer);
    void ForbidChat(const Json&, const Answer& answer);

    void GetFriendRequests(const Json&, const Answer& answer);
    void GetFriends(const Json&, const Answer& answer);
    void GetSentRequests(const Json&, const Answer& answer);
    void FindUsers(const Json& arguments, const Answer& answer);
    void SetNote(const Json& arguments, const Answer& answer);
    void AnswerFriend(const Json& arguments, const Answer& answer);
    void AskFriend(const Json& arguments, const Answer& answer);
    void DeleteFriend(const Json& arguments, const Answer& answer);
    template <int Setting>
    void SetFriendSetting(const Json&, const Answer& answer);
    void GetFriendSetting(const Json&, const Answer& answer);
    /// None, and answered, for who isn't there and for the own role.
    Role* FindOther(const Json& id, const Answer& answer);

    void SendPrivate(const Json& arguments, const Answer& answer);
    void SendRichText(const Json& arguments, const Answer& answer);
    void SendVoice(const Json& arguments, const Answer& answer);
    void MarkRead(const Json& arguments, const Answer& answer);
    void CountUnread(const Json&, const Answer& answer);
    void GetConversations(const Json&, const Answer& answer);
    void GetHistory(const Json& arguments, const Answer& answer);
    void PullOffline(const Json&, const Answer& answer);
    void GetChannels(const Json&, const Answer& answer);
    void GetSystemChannels(const Json&, const Answer& answer);
    void SendToChannel(const Json& arguments, const Answer& answer);
    void GetChannelHistory(const Json& arguments, const Answer& answer);
    void LeaveChannel(const Json& arguments, const Answer& answer);
    /// When it's a text that may be said.
    void Say(proto::ChatMessage message, const Json& text, const Answer& answer);
    /// False, and answered, for who isn't in it.
    bool NeedsChannel(const Json& id, const Answer& answer) const;
    /// These in place of all others.
    void EnterChannels(std::set<std::string> channels);
    /// How long channels and rooms of the space stay closed to the user.
    void AddBan(object::MsgPlayer& own) const;

    void Call(const Json& arguments, const Answer& answer);
    void AnswerCall(const Json& arguments, const Answer& answer);
    void HangUp(const Json&, const Answer&) { HangUp(); }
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
