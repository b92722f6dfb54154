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

/// The session as the session module and the other subsystems see it: login, roles, worlds and spaces, the
/// own player, and the people and things around it.
///
/// Requests go to the world service and come back through their answer, which may be none. What the world
/// tells on its own becomes a NetworkEvent for the listeners. The boot component makes it once the native
/// core runs. Main thread only.
///
/// NetworkManager.cpp holds the session and the own player, Requests.cpp what is asked of the world,
/// SessionEvents.cpp what the world tells, Neighbourhood.cpp who and what is near, Possessions.cpp money,
/// items and tasks.
class NetworkManager : public VR::Singleton2<NetworkManager> {
    using PlayerRecord = std::shared_ptr<Defines::PlayerInfo>;
    using NpcRecord = std::shared_ptr<Defines::NpcInfo>;

public:
    /// Code 0 is success; other codes are those of the world service.
    using Answer = engine::Delegate<void(NetworkErrorCode code, const Text& text)>;
    using RecordAnswer = engine::Delegate<void(NetworkErrorCode code, const engine::Payload& record)>;
    using ObjectAnswer =
        engine::Delegate<void(NetworkErrorCode code, const Text& text, NetworkObject* object)>;
    using StatusAnswer = engine::Delegate<void(int32_t status)>;
    using Listener = engine::Delegate<void(NetworkEvent e, const engine::Payload& data)>;
    /// Makes the avatar of a template, now or later, and hands over its object, or none when it can't.
    using AvatarFactory = engine::Delegate<void(
        uint64_t avatarId, engine::Delegate<void(engine::SceneObject* avatar)> callback)>;

    enum class State { EnterWorld = 0, LeaveWorld = 1, EnterSpace = 2, LeaveSpace = 3 };

    /// The command that tells that the account signed in elsewhere.
    static constexpr std::string_view strReplaceLogout = "$replace_logout";

    // --- What the session is in

    engine::Ref<IMetaLogic> metaLogic;
    /// The session module fills it.
    std::vector<PlayerRecord> RoleList;
    std::shared_ptr<Defines::WorldInfo> CurrentWorld;
    std::shared_ptr<Defines::SpaceInfo> CurrentSpace;
    /// Stays when the connection ends: who waits for a copy waits for a number, not for a new one.
    uint64_t CurSpaceCopyId = 0;
    std::shared_ptr<Defines::VarPool> CurrentSpaceInitVar;
    /// The space's variables as JSON; empty when it has none.
    std::string CurrentSpaceInitParams;
    // Where the own player entered. The rotation is the last one that an entry brought.
    engine::Vector3 InitPosition;
    std::optional<engine::Quaternion> InitRotation;
    // The own player's own copy of a space.
    uint64_t MySpaceCopyId = 0;
    uint64_t MySpaceId = 0;

    // Facts of this client for the session module, through GlobalData.
    uint32_t VersionCliType = 0;
    uint32_t VersionChannelType = 0;
    std::string VersionEquipType;

    /// In milliseconds, as of the end of the last frame; 0 when it isn't known.
    uint64_t SvrTimestamp = 0;
    uint32_t Latency = 0;
    /// How often the user was banned from chat, and for how many seconds more.
    int64_t forbidCnt = 0;
    int64_t unForbidTime = 0;
    /// The own record and the server's time at the last entry.
    PlayerRecord enterWorldSpacePlayerInfo;
    uint64_t enterWorldSpaceTimestamp = 0;
    engine::JsonData AvatarExpire;
    std::string facePrefix;

    AvatarFactory onCustomInstantiatePlayerAvatar;
    engine::Ref<engine::Component> curBindler;

    State CurrentState() const { return m_currentState; }
    /// The session module says where it has come to; people appear only in EnterSpace, those who were near
    /// before with it.
    void SetCurrentState(State state);

    // --- Session. A login has no answer: it comes as events. It begins in no world, wherever an earlier
    // session ended.

    void Login(const Text& account, const Text& token, bool isDebug, const Text& extraInfo);
    /// Past the queue, straight to a world server.
    void LoginDirect(const Text& ip, uint32_t port, const Text& account, const Text& token, bool isDebug);
    void SetReconnectTimeout(int32_t timeoutSec);
    void Logout(Answer answer);
    /// Tells listeners unless it is forced.
    void Disconnect(bool force);
    /// Does nothing and never answers; the world service reconnects by itself.
    void ReConnect(Answer) {}
    uint64_t GetTimeStamp() const;
    uint32_t GetLatency() const;
    const engine::JsonData& GetAvatarExpireData() const { return AvatarExpire; }

    /// Listeners hear events in the order in which they were added.
    void AddListener(Listener listener) { EventListeners += std::move(listener); }
    void RemoveListener(const Listener& listener) { EventListeners -= listener; }

    // --- Roles. A refused name is answered with the words that are wrong with it: "[a,b]".

    void CheckUserName(const Text& name, Answer answer);
    /// Answers JSON: {"List":[{"Id":5,"Name":"Me","Gender":0,"Staticid":1,"Expire":false}]}
    void GetRoleList(Answer answer);
    void CreateRole(const Text& name, uint64_t staticId, int32_t gender, uint32_t faceModeId,
                    const std::string& faces, const Text& equipment, const Text& surfaceEx, Answer answer);
    /// A value without its `has` flag stays as it is.
    void ChangeRole(const Text& name, bool hasStaticId, uint64_t staticId, bool hasGender, int32_t gender,
                    bool hasFaceModeId, uint32_t faceModeId, const std::string& faces, const Text& equipment,
                    const Text& surfaceEx, Answer answer);
    PlayerRecord FindRole(uint64_t instanceId) const;

    // --- The own player

    /// Makes the own player's avatar; `player` is the rig that carries it. The player counts, and `onFinish`
    /// comes, once the avatar is there.
    void CreatePlayer(engine::SceneObject* player, std::function<void()> onFinish = nullptr);
    void RefreshPlayerAvatar(engine::SceneObject* player, std::function<void()> onFinish = nullptr);
    void DestroyPlayer();
    void ResetPlayer();
    void AddSelfPlayerBinder();
    /// The role in use, or a stand-in for it.
    static PlayerRecord InitRole();
    /// What the servers call this client: 0 headset, 1 phone, 2 PC.
    static uint32_t GetCliType();
    void InitPlayer(const std::shared_ptr<NetworkPlayer>& player, const PlayerRecord& data,
                    bool getPlayerFaces, std::function<void()> onInitPlayerFinish);
    void InitNetworkSetting();
    static void DelayInvoke(float delay, std::function<void()> action);

    // --- Worlds and spaces

    /// The answer only says that the request was accepted; the entry comes as an event. The space that is
    /// current already gives no answer at all.
    void EnterScene(uint64_t worldId, uint64_t sceneId, uint64_t zoneId, Answer answer);
    void LeaveWorld(Answer answer);
    // Both answer JSON and raise an event with the same text.
    void GetWorldList(Answer answer);
    void GetSpaceList(uint64_t worldId, Answer answer);
    /// Answers a ChatTokenResponse. The world server knows by itself for whom.
    void GetVoiceToken(const Text& version, const Text& room, const Text& uid, uint32_t expertTs,
                       RecordAnswer answer);
    void ChatForbid(const Text& strForbidSrc, Answer answer);
    /// From here on the server tells who is near.
    void SendUserActiveReq(Answer answer);

    // --- What the own player does. Orders for anybody else are ignored.

    void SendPlayerWalk(const PlayerWalkData& data);
    /// `partId`: 1 left hand, 2 right hand, 3 head.
    void SendPoseChange(uint64_t playerId, int32_t partId, float positionX, float positionY, float positionZ,
                        float directionX, float directionY, float directionZ);
    void SendComposePosUpd() {}

    // --- Things

    void SendInteractionRequest(uint64_t id, const std::string& cmd, int32_t type, Answer answer);
    void SendInteractionRequest(const std::vector<uint64_t>& ids, const std::string& cmd, Answer answer);
    void DeleteNetworkObject(uint64_t id, int32_t type, Answer answer);
    void CreateNetworkObject(uint32_t staticId, int32_t skinID, engine::Transform* parent, float positionX,
                             float positionY, float positionZ, float directionX, float directionY,
                             float directionZ, ObjectAnswer answer);
    static std::string CreateNPCCmd(uint32_t staticId, float positionX, float positionY, float positionZ,
                                    float directionX, float directionY, float directionZ);

    void PackItemDelNew(uint64_t nItemID, Answer answer);
    void PackItemsDelNew(const std::vector<uint64_t>& nItemIDs, Answer answer);
    void IntimacyDo(uint64_t nRoleID, const Text& actName, Answer answer);
    /// The balance itself arrives as a change of the own player.
    void GetCion(Answer answer);
    void CommitTask(uint64_t taskId, StatusAnswer callback);
    void UseProp(uint64_t id, StatusAnswer callback);
    void FriendInteractionToS();
    void ShareToS();
    void TakePhotoToS();

    /// Nothing to do: the world itself tells when the neighbourhood changes.
    void ClearNearByData() {}

    // --- Friends, chat and calls are with the services for them (client/world). Session modules that were
    // built before those still find these here, but they do nothing and never answer.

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

    // --- What the world tells (SessionEvents.cpp)

    void OnReceiveData(Defines::WorldEventType type, Defines::WorldErrorCode errorCode,
                       int32_t detailErrorCode, const engine::Payload& payload);
    void SetSpaceParam(const std::string& spaceParam, bool isUpdate);
    static std::string VarsToJson(const VarPool::VarMap& AllVars = {},
                                  const std::vector<std::string>& DelVars = {});
    void OnNetworkConnected(bool queue);
    void OnNetworkReconnecting();
    void OnNetworkReconnectSuccess();
    void OnNetworkDisconnected(bool force);
    void ResetLogin();

    // --- Who and what is near (Neighbourhood.cpp)

    void SolveNearbyPlayerEnter(const PlayerRecord& info);
    void SolveNearbyPlayerLeave(const PlayerRecord& info);
    void SolveNearbyNpcAdd(const NpcRecord& info, bool skinChanged);
    void SolveNearbyNpcDelete(const NpcRecord& info);
    /// From a pool or a template, placed and active; none when there is no such template. Angles in degrees.
    static NetworkObject* InstantiateNetworkObject(uint64_t staticId, int32_t skinID, float position_x,
                                                   float position_y, float position_z, float direction_x,
                                                   float direction_y, float direction_z,
                                                   engine::Transform* parent, bool global);
    /// At once, past what waits for that id. With `keepGO` an NPC's object stays.
    void DeleteNetObject(Defines::GameObjectType etype, uint64_t nid, bool keepGO);
    void UpdatePlayerInfo(NetworkPlayer& player, const PlayerRecord& curPlayer, const PlayerRecord& msgPlayer,
                          bool playerInfoChanged, bool playerStateChanged, uint64_t timeStamp);
    void RefreshPlayerAvatarOther(const PlayerRecord& info, std::function<void()> onFinish);
    void SolvePlayerWalk(const QELBase::Proto::CSCliPlayerWalkReq& msg);
    void SolvePlayerFacesDataNew(uint64_t NId, uint32_t FacesVersion, const std::string& Faces);
    /// None for the own player.
    static PlayerRecord GetNearByPlayer(uint64_t playerId);
    /// Whether a message changes the text variable `key`. Sets `curValue` when it does, and `meValue` too
    /// when the player is `selfId`.
    static void SetNetMsgVar(const QELBase::Proto::GameObject::MsgPlayer& mp, const PlayerInfo& msgPlayer,
                             const std::string& key, uint64_t selfId, std::string& curValue,
                             std::string& meValue, bool& stateChanged);

    // --- Money, items, tasks: keeps GlobalData's copies and announces the change (Possessions.cpp)

    void SendCurrencyChange(const Defines::CurrencyMap& items);
    void SendPackItemChange(const std::shared_ptr<Defines::PackItems>& items, NetworkEvent e);
    /// `item` with what it leaves out taken from the stored one.
    static std::shared_ptr<Defines::PackItem> MergePackItem(uint64_t id,
                                                            const std::shared_ptr<Defines::PackItem>& item);
    /// Without an announcement: whoever signs in next has others.
    static void ForgetPossessions();
    void SendTaskChange(const std::shared_ptr<Defines::Task>& task);
    void SendActivityChange(const std::shared_ptr<Defines::Activity>& activity);
    void SendVoiceUserBanEvent();

    // --- The component's own

    void OnCreated() override;
    void OnStarted() override;
    void OnAfterFrame() override;

    BOOST_DESCRIBE_CLASS(NetworkManager, (VR::Singleton2<NetworkManager>), (), (), ())

private:
    struct PlayerMsg {
        PlayerRecord info;
        bool enters;
    };
    struct NpcMsg {
        NpcRecord info;
        bool enters, skinChanged;
    };
    using Done = std::function<void()>;
    /// Seconds that an avatar or an NPC's maker may take.
    static constexpr double MakingLimit = 30;

    void Raise(NetworkEvent e, const engine::Payload& data = {}) { EventListeners.Raise(e, data); }

    void MakeOwnPlayer(engine::SceneObject* player, void (IMetaLogic::*made)(),
                       std::function<void()> onFinish);
    void SolveEnterWorldUpd(const Defines::EnterWorldUpd& msg, uint64_t timeStamp);
    void TakeOwnPlayer(const Defines::PlayerInfo& player);
    void SolveItemChange(const std::shared_ptr<Defines::ItemChangedUpd>& change);

    void DealPlayerMsg(const PlayerMsg& message, const Done& done);
    void EnterPlayer(const PlayerRecord& info, const Done& done);
    void ShowAvatar(NetworkPlayer& player, bool withNewFace);
    void DealNPCMsg(const NpcMsg& message, const Done& done);
    void PlaceNpc(const NpcRecord& info, NetworkObject& object, uint64_t now);
    void StepNeighbourhood();
    /// Removes everybody and everything, also what is still coming.
    void ForgetNeighbourhood();

    engine::Event<NetworkEvent, const engine::Payload&> EventListeners;
    State m_currentState = State::LeaveWorld;
    /// The user has gone out of the current world, which stays current until the next entry.
    bool m_leavesWorld = false;
    bool isReplaceLogout = false;
    engine::Ref<engine::SceneObject> _player;
    /// The own player until its avatar is there.
    std::shared_ptr<NetworkPlayer> m_coming;
    EntityQueues<PlayerMsg> playerMsgCache{MakingLimit,
                                           std::bind_front(&NetworkManager::DealPlayerMsg, this)};
    EntityQueues<NpcMsg> npcMsgCache{MakingLimit, std::bind_front(&NetworkManager::DealNPCMsg, this)};
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
