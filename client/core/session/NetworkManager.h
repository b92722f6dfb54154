#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/core/NetworkEvent.h"
#include "client/core/ObjectRecords.h"
#include "client/core/session/EntityQueues.h"
#include "client/framework/Singleton.h"
#include "client/world/protocol/WorldEvent.h"
#include "client/world/records/WorldRecords.h"
#include "engine/base/Event.h"
#include "engine/base/JsonData.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {
struct NpcInfo;
struct PlayerInfo;
}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines

namespace QELBase::Proto {
class CSCliPlayerWalkReq;
namespace GameObject {
class MsgPlayer;
}
}  // namespace QELBase::Proto

namespace Telvo::Zuzi::QEL::MetaCore {

class IMetaLogic;
class NetworkObject;
class NetworkPlayer;
struct ChatMessageInfo;
struct PlayerWalkData;

/// The client's session on the world servers: login, roles (the account's characters), worlds and spaces, the
/// local player, and the players and objects nearby.
///
/// Requests go through the world service. Their callbacks may be null. Messages that the server sends without
/// a request are passed to listeners as a NetworkEvent. The boot component (MetaEntrance) creates the
/// NetworkManager once the native core is running. Main thread only.
///
/// NetworkManager.cpp has the session and the local player, Requests.cpp the requests to the server,
/// SessionEvents.cpp the events from the server, Neighbourhood.cpp the players and objects nearby, and
/// Possessions.cpp money, items and tasks.
class NetworkManager : public VR::Singleton2<NetworkManager> {
    using PlayerRecord = std::shared_ptr<Defines::PlayerInfo>;
    using NpcRecord = std::shared_ptr<Defines::NpcInfo>;

public:
    /// Callback for the result of a request. Code 0 means success; other codes come from the world service.
    using Answer = engine::Delegate<void(NetworkErrorCode code, const Text& text)>;
    using RecordAnswer = engine::Delegate<void(NetworkErrorCode code, const engine::Payload& record)>;
    using ObjectAnswer =
        engine::Delegate<void(NetworkErrorCode code, const Text& text, NetworkObject* object)>;
    using StatusAnswer = engine::Delegate<void(int32_t status)>;
    using Listener = engine::Delegate<void(NetworkEvent e, const engine::Payload& data)>;
    /// Function that creates the avatar with this id. It passes the avatar's scene object to `callback`, or
    /// null if that fails. `callback` may be called immediately or later.
    using AvatarFactory = engine::Delegate<void(
        uint64_t avatarId, engine::Delegate<void(engine::SceneObject* avatar)> callback)>;

    enum class State { EnterWorld = 0, LeaveWorld = 1, EnterSpace = 2, LeaveSpace = 3 };

    /// Command that the server sends when the account has signed in elsewhere.
    static constexpr std::string_view strReplaceLogout = "$replace_logout";

    // --- State of the session

    engine::Ref<IMetaLogic> metaLogic;
    /// The account's roles. Empty unless a downloaded module fills the list.
    std::vector<PlayerRecord> RoleList;
    std::shared_ptr<Defines::WorldInfo> CurrentWorld;
    std::shared_ptr<Defines::SpaceInfo> CurrentSpace;
    /// Id of the copy of the space that the local player is in, since a space can have several copies. 0
    /// until the server has sent one. Don't reset this when the connection ends: SCLauncher needs the id to
    /// load the space's components, and waits while it's 0.
    uint64_t CurSpaceCopyId = 0;
    /// Despite the name, the variables of the local player when the player last entered a space.
    std::shared_ptr<Defines::VarPool> CurrentSpaceInitVar;
    /// The space's variables as JSON; empty if it has none.
    std::string CurrentSpaceInitParams;
    // The next two are the position and rotation at which the local player entered the space. If the server
    // sends no rotation, the last one is kept.
    engine::Vector3 InitPosition;
    std::optional<engine::Quaternion> InitRotation;
    // `MySpaceCopyId`: id of the local player's own copy of a space. `MySpaceId`: id of that space.
    uint64_t MySpaceCopyId = 0;
    uint64_t MySpaceId = 0;

    // The next three values describe this client. Downloaded modules access them through GlobalData.
    uint32_t VersionCliType = 0;
    uint32_t VersionChannelType = 0;
    std::string VersionEquipType;

    /// Server time in milliseconds, updated at the end of each frame; 0 if unknown.
    uint64_t SvrTimestamp = 0;
    /// Latency of the world connection in milliseconds, updated at the end of each frame; 0 if unknown.
    uint32_t Latency = 0;
    /// `forbidCnt`: how often the user has been banned from chat. `unForbidTime`: seconds until the current
    /// ban ends.
    int64_t forbidCnt = 0;
    int64_t unForbidTime = 0;
    /// `enterWorldSpacePlayerInfo`: the server's data about the local player when the player last entered a
    /// space. `enterWorldSpaceTimestamp`: the server time of that entry.
    PlayerRecord enterWorldSpacePlayerInfo;
    uint64_t enterWorldSpaceTimestamp = 0;
    /// Null unless a downloaded module sets it.
    engine::JsonData AvatarExpire;
    /// `FaceUrlPrefix` in the server's response when the player last entered a world. Only downloaded modules
    /// read it.
    std::string facePrefix;

    /// Creates the avatars of all players. If it's null, players have no avatar.
    AvatarFactory onCustomInstantiatePlayerAvatar;
    /// The component that connects the local player's avatar with the user's rig; see PlayerBinderFactory.
    engine::Ref<engine::Component> curBindler;

    State CurrentState() const { return m_currentState; }
    /// The downloaded session module calls this when the player enters or leaves a world or space. Players
    /// and NPCs nearby are created only in State::EnterSpace. If the server has reported some earlier, they
    /// are created when this state begins.
    void SetCurrentState(State state);

    // --- Session. Login() and LoginDirect() have no callback: their result arrives as events. They first
    // reset the world and space of the last session.

    void Login(const Text& account, const Text& token, bool isDebug, const Text& extraInfo);
    /// Connects directly to a world server, without waiting in the login queue.
    void LoginDirect(const Text& ip, uint32_t port, const Text& account, const Text& token, bool isDebug);
    void SetReconnectTimeout(int32_t timeoutSec);
    void Logout(Answer answer);
    /// Disconnects from the world server. Also raises NetworkEvent::Disconnect, unless `force` is true.
    void Disconnect(bool force);
    /// Does nothing and never calls its callback, because the world service reconnects by itself.
    void ReConnect(Answer) {}
    uint64_t GetTimeStamp() const;
    uint32_t GetLatency() const;
    const engine::JsonData& GetAvatarExpireData() const { return AvatarExpire; }

    /// Adds a listener. Listeners are called in the order in which they were added.
    void AddListener(Listener listener) { m_listeners += std::move(listener); }
    void RemoveListener(const Listener& listener) { m_listeners -= listener; }

    // --- Roles. If a name is refused, the callback's text lists the forbidden words in it: "[a,b]".

    void CheckUserName(const Text& name, Answer answer);
    /// Passes the roles to `answer` as JSON:
    /// {"List":[{"Id":5,"Name":"Me","Gender":0,"Staticid":1,"Expire":false}]}
    void GetRoleList(Answer answer);
    /// Creates a role: a character of the user's account. `faces` describes the face, `surfaceEx` has more
    /// data about the appearance.
    void CreateRole(const Text& name, uint64_t staticId, int32_t gender, uint32_t faceModeId,
                    const std::string& faces, const Text& equipment, const Text& surfaceEx, Answer answer);
    /// Changes the current role. A value whose `has` flag is false stays as it is.
    void ChangeRole(const Text& name, bool hasStaticId, uint64_t staticId, bool hasGender, int32_t gender,
                    bool hasFaceModeId, uint32_t faceModeId, const std::string& faces, const Text& equipment,
                    const Text& surfaceEx, Answer answer);
    /// Returns null if there's no role with this id.
    PlayerRecord FindRole(uint64_t instanceId) const;

    // --- The local player

    /// Creates the local player and its avatar. `player` is the rig: the object that carries the user's
    /// cameras, hands and avatar. When the avatar is ready or can't be created, sets GlobalData::Me, and
    /// calls IMetaLogic::OnCreatePlayer() and then `onFinish`. Does none of this if the player has been
    /// replaced or removed in the meantime.
    void CreatePlayer(engine::SceneObject* player, std::function<void()> onFinish = nullptr);
    /// Replaces the local player by a new one with the current avatar. Does the same as CreatePlayer(), but
    /// calls IMetaLogic::OnRefreshPlayer().
    void RefreshPlayerAvatar(engine::SceneObject* player, std::function<void()> onFinish = nullptr);
    /// Removes the local player together with the avatar and the binder.
    void DestroyPlayer();
    /// Removes the local player together with the avatar, also one that is still being created.
    void ResetPlayer();
    /// Replaces the binder, the component that connects the local player with the avatar.
    void AddSelfPlayerBinder();
    /// Returns the server's data about the character that the user plays, or a placeholder if there's none
    /// yet.
    static PlayerRecord InitRole();
    /// Returns the servers' number for this kind of client: 0 headset, 1 phone, 2 PC.
    static uint32_t GetCliType();
    void InitPlayer(const std::shared_ptr<NetworkPlayer>& player, const PlayerRecord& data,
                    bool getPlayerFaces, std::function<void()> onInitPlayerFinish);
    /// Removes the players and objects nearby. Initialises nothing.
    void InitNetworkSetting();
    /// Calls `action` after `delay` seconds, rounded down to milliseconds.
    static void DelayInvoke(float delay, std::function<void()> action);

    // --- Worlds and spaces

    /// Asks the server to let the local player into a space. `answer` only tells whether the request was
    /// accepted; the entry itself is reported by an event. If the player is in that space already, `answer`
    /// isn't called.
    void EnterScene(uint64_t worldId, uint64_t sceneId, uint64_t zoneId, Answer answer);
    void LeaveWorld(Answer answer);
    // The next two functions pass a list to `answer` as JSON, and raise an event with the same text.
    void GetWorldList(Answer answer);
    void GetSpaceList(uint64_t worldId, Answer answer);
    /// Requests a token for the voice room; `answer` gets a ChatTokenResponse. The other parameters are
    /// ignored, because the server knows the player and the room.
    void GetVoiceToken(const Text& version, const Text& room, const Text& uid, uint32_t expertTs,
                       RecordAnswer answer);
    /// Asks the server how long the user is banned from chat.
    void ChatForbid(const Text& strForbidSrc, Answer answer);
    /// Tells the server that the player is ready. After this, the server reports players and NPCs nearby.
    void SendUserActiveReq(Answer answer);

    // --- Movement of the local player. Calls with the id of another player are ignored.

    void SendPlayerWalk(const PlayerWalkData& data);
    /// Sends the pose of a body part to the server. `partId`: 1 left hand, 2 right hand, 3 head.
    void SendPoseChange(uint64_t playerId, int32_t partId, float positionX, float positionY, float positionZ,
                        float directionX, float directionY, float directionZ);
    void SendComposePosUpd() {}

    // --- Objects, items and tasks

    void SendInteractionRequest(uint64_t id, const std::string& cmd, int32_t type, Answer answer);
    void SendInteractionRequest(const std::vector<uint64_t>& ids, const std::string& cmd, Answer answer);
    void DeleteNetworkObject(uint64_t id, int32_t type, Answer answer);
    /// Asks the server for a new object, which the server calls an NPC, and then creates its scene object.
    void CreateNetworkObject(uint32_t staticId, int32_t skinID, engine::Transform* parent, float positionX,
                             float positionY, float positionZ, float directionX, float directionY,
                             float directionZ, ObjectAnswer answer);
    static std::string CreateNPCCmd(uint32_t staticId, float positionX, float positionY, float positionZ,
                                    float directionX, float directionY, float directionZ);

    void PackItemDelNew(uint64_t nItemID, Answer answer);
    void PackItemsDelNew(const std::vector<uint64_t>& nItemIDs, Answer answer);
    void IntimacyDo(uint64_t nRoleID, const Text& actName, Answer answer);
    /// Requests the number of coins, which arrives as a change of the local player's data, not in `answer`.
    void GetCion(Answer answer);
    void CommitTask(uint64_t taskId, StatusAnswer callback);
    /// Asks the server to use an item of the local player.
    void UseProp(uint64_t id, StatusAnswer callback);
    void FriendInteractionToS();
    void ShareToS();
    void TakePhotoToS();

    /// Does nothing, because the server itself reports changes nearby.
    void ClearNearByData() {}

    // --- Friends, chat and calls. Use the services in client/world instead: these functions do nothing and
    // never call their callbacks. They only exist for older downloaded modules.

    void GetFriendList(RecordAnswer) {}
    void GetFriendApplyList(RecordAnswer) {}
    void GetFriendApplyHistoryList(RecordAnswer) {}
    void PullChannelList(RecordAnswer) {}
    void FriendApply(uint64_t /*nDstRoleID*/, Answer) {}
    void FriendApplyReply(uint64_t /*nApplyRoleID*/, bool /*bAccept*/, Answer) {}
    void FriendDelete(uint64_t /*nFriendRoleID*/, Answer) {}
    void FriendSetNote(uint64_t /*nFriendRoleID*/, const Text& /*strNote*/, Answer) {}
    void SendChatMessage(const std::vector<ChatMessageInfo>&, const Text& /*extendedData*/, RecordAnswer) {}
    void ReadMessageByIds(uint64_t /*senderId*/, uint64_t /*senderRoleId*/,
                          const std::vector<uint64_t>& /*messageId*/, const Text& /*extendedData*/,
                          RecordAnswer) {}
    void ReadMessageByTimestamp(uint64_t /*senderId*/, uint64_t /*senderRoleId*/, int32_t /*contentType*/,
                                uint64_t /*deadline*/, const Text& /*extendedData*/, RecordAnswer) {}
    void PullPrivateChatMessage(const Text& /*extendedData*/, RecordAnswer) {}
    void CreateMessageSeverToken(const Text& /*extendedData*/, RecordAnswer) {}
    void SetRoleConfig(uint64_t /*id*/, const Text& /*key*/, const Text& /*val*/, RecordAnswer) {}
    void LeaveChannel(const Text& /*channelId*/, const Text& /*extendData*/, RecordAnswer) {}
    void QueryUserInfo(uint64_t /*nRoleID*/, const Text& /*strFuzzyName*/, RecordAnswer) {}
    void PhoneCall(const std::vector<uint64_t>& /*nRoleIDs*/, RecordAnswer) {}
    void PhoneAnswer(uint64_t /*nRoleID*/, bool /*accept*/, int32_t /*status*/, RecordAnswer) {}
    void PhoneHungUp(Answer) {}

    // --- Events from the server (SessionEvents.cpp)

    void OnReceiveData(Defines::WorldEventType type, Defines::WorldErrorCode errorCode,
                       int32_t detailErrorCode, const engine::Payload& payload);
    /// Stores the variables of the current space. `variables` has them as JSON, and is empty if there are
    /// none. `isUpdate` is false when the player enters the space, and true for later changes.
    void SetSpaceParam(const std::string& variables, bool isUpdate);
    static std::string VarsToJson(const VarPool::VarMap& AllVars = {},
                                  const std::vector<std::string>& DelVars = {});
    /// Raises NetworkEvent::Connect, unless the connection is only one to the login queue.
    void OnNetworkConnected(bool queue);
    void OnNetworkReconnecting();
    void OnNetworkReconnectSuccess();
    /// Ends the session in the client. Disconnect() calls this before it closes the connection, the world
    /// service after it has lost the connection.
    void OnNetworkDisconnected(bool force);
    /// Removes the players and objects that are left from the last session.
    void ResetLogin();

    // --- Players and objects nearby (Neighbourhood.cpp)

    void SolveNearbyPlayerEnter(const PlayerRecord& info);
    void SolveNearbyPlayerLeave(const PlayerRecord& info);
    void SolveNearbyNpcAdd(const NpcRecord& info, bool skinChanged);
    void SolveNearbyNpcDelete(const NpcRecord& info);
    /// Takes an object from a pool or creates it from a template, then places and activates it. Returns null
    /// if there's no such template. The direction has Euler angles in degrees. If `global` is true, ignores
    /// the templates of the current space.
    static NetworkObject* InstantiateNetworkObject(uint64_t staticId, int32_t skinID, float position_x,
                                                   float position_y, float position_z, float direction_x,
                                                   float direction_y, float direction_z,
                                                   engine::Transform* parent, bool global);
    /// Removes an NPC or player at once, without waiting for queued operations on the same id. If `keepGO` is
    /// true, an NPC's scene object stays, and a player isn't removed at all.
    void DeleteNetObject(Defines::GameObjectType etype, uint64_t nid, bool keepGO);
    /// Passes new data about a player on to the player's avatar. `info`: the complete record of the player.
    /// `message`: the update that has just arrived. The client itself passes the complete record for both.
    void UpdatePlayerInfo(NetworkPlayer& player, const PlayerRecord& info, const PlayerRecord& message,
                          bool playerInfoChanged, bool playerStateChanged, uint64_t timeStamp);
    /// Creates a new avatar for another player. If that player isn't nearby, logs an error and doesn't call
    /// `onFinish`.
    void RefreshPlayerAvatarOther(const PlayerRecord& info, std::function<void()> onFinish);
    /// Moves another player's avatar after a walk message. Only downloaded modules call this: the client
    /// itself learns of moves from the player's record.
    void SolvePlayerWalk(const QELBase::Proto::CSCliPlayerWalkReq& msg);
    /// Stores a player's new face data and passes it on to the avatar.
    void SolvePlayerFacesDataNew(uint64_t playerId, uint32_t version, const std::string& faces);
    /// Returns the server's data about another player; null if that player isn't nearby or is the local
    /// player.
    static PlayerRecord GetNearByPlayer(uint64_t playerId);
    /// Compares the text variable `name` of `player` in `message` with `value`, the text that a downloaded
    /// module has stored. If the message changes or removes the text, updates `value` and sets `hasChanged`
    /// to true. If the player's id is `localPlayerId`, also updates `localPlayerValue`, the module's separate
    /// copy for that player.
    static void SetNetMsgVar(const QELBase::Proto::GameObject::MsgPlayer& message, const PlayerInfo& player,
                             const std::string& name, uint64_t localPlayerId, std::string& value,
                             std::string& localPlayerValue, bool& hasChanged);

    // --- Money, items and tasks (Possessions.cpp). These functions update the copies in GlobalData and
    // announce the change with core events. They send nothing to the server.

    void SendCurrencyChange(const Defines::CurrencyMap& currencies);
    void SendPackItemChange(const std::shared_ptr<Defines::PackItems>& items, NetworkEvent e);
    /// Completes the variables of `item`, an update from the server, with those of the stored item that has
    /// this id. Returns `item`.
    static std::shared_ptr<Defines::PackItem> MergePackItem(uint64_t id,
                                                            const std::shared_ptr<Defines::PackItem>& item);
    /// Clears the user's money, items and downloaded collectibles without announcing the change. Call this at
    /// the sign-out, because the next account has other possessions.
    static void ClearPossessions();
    void SendTaskChange(const std::shared_ptr<Defines::Task>& task);
    void SendActivityChange(const std::shared_ptr<Defines::Activity>& activity);
    void SendVoiceUserBanEvent();

    // --- Component callbacks

    void OnCreated() override;
    void OnStarted() override;
    void OnAfterFrame() override;

    BOOST_DESCRIBE_CLASS(NetworkManager, (VR::Singleton2<NetworkManager>), (), (), ())

private:
    /// A player has come near the local player, or has left.
    struct PlayerMsg {
        PlayerRecord info;
        bool enters;
    };
    struct NpcMsg {
        NpcRecord info;
        bool enters;
        bool skinChanged = false;
    };
    using Done = std::function<void()>;
    /// Maximum time for creating an avatar or an NPC's object, in seconds.
    static constexpr double CreationTimeout = 30;

    void Raise(NetworkEvent e, const engine::Payload& data = {}) { m_listeners.Raise(e, data); }

    void CreateLocalPlayer(engine::SceneObject* rig, void (*notify)(IMetaLogic&),
                           std::function<void()> onFinish);
    void FinishLocalPlayer(void (*notify)(IMetaLogic&), const std::function<void()>& onFinish);
    void ClearSession();
    void SolveEnterWorldUpd(const Defines::EnterWorldUpd& entry, uint64_t timeStamp);
    void OnNpcEntered(const NpcRecord& npc);
    void OnLocalPlayerEntered(const Defines::PlayerInfo& player);
    void PassEntryDataToAvatar();
    void SolveItemChange(const std::shared_ptr<Defines::ItemChangedUpd>& change);

    // These functions call `done` when the player or NPC has been created or removed. Until then, later
    // changes of the same player or NPC wait.
    void DealPlayerMsg(const PlayerMsg& message, const Done& done);
    void CreateNearbyPlayer(const PlayerRecord& info, const Done& done);
    void DealNPCMsg(const NpcMsg& message, const Done& done);
    void CreateNearbyNpc(const NpcMsg& message, const Done& done);
    void RequestNpcObject(const NpcMsg& message, uint64_t now, const Done& done);

    void AnnounceNearbyPlayer(const std::shared_ptr<NetworkPlayer>& player, const PlayerRecord& info);
    void AddAvatarHandlers(NetworkPlayer& player, bool hasNewFace);
    void RegisterNpc(const NpcRecord& info, NetworkObject& object, uint64_t now);
    void CheckNearbyTimeouts();
    void RemoveAllNearby();

    engine::Event<NetworkEvent, const engine::Payload&> m_listeners;
    State m_currentState = State::LeaveWorld;
    /// Whether the local player is leaving or has left the current world. CurrentWorld doesn't tell, because
    /// LeaveWorld() doesn't clear it.
    bool m_hasLeftWorld = false;
    /// Whether the server ends this session because the account has signed in elsewhere.
    bool m_isSignedInElsewhere = false;
    /// The object that carries the user's cameras, hands and avatar.
    engine::Ref<engine::SceneObject> m_rig;
    /// The local player while its avatar is being created; otherwise null.
    std::shared_ptr<NetworkPlayer> m_pendingPlayer;
    EntityQueues<PlayerMsg> m_playerQueues{CreationTimeout,
                                           std::bind_front(&NetworkManager::DealPlayerMsg, this)};
    EntityQueues<NpcMsg> m_npcQueues{CreationTimeout, std::bind_front(&NetworkManager::DealNPCMsg, this)};
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
