#pragma once

#include <memory>
#include <optional>
#include <string>

#include "client/core/ObjectRecords.h"
#include "client/core/objects/NetworkAvatar.h"
#include "client/world/replica/PlayerInfo.h"
#include "engine/scene/MessageBus.h"
#include "engine/scene/Tween.h"

namespace Telvo::Zuzi::QEL::MetaCore {

enum class EnumPlatformType : int32_t;

/// A player's walk from one place to another.
struct PlayerWalkData {
    uint64_t PlayerId = 0;
    /// Euler angles in degrees.
    engine::Vector3 Direction;
    engine::Vector3 StartPos;
    engine::Vector3 EndPos;
    /// Whether the positions are relative to the player's vehicle.
    bool IsRelativeMove = false;
    EWalkAction walkAction{};
};

/// A player in the current space: the local player (GlobalData::Me), or another one nearby (in
/// NetworkSetting).
///
/// Listens for changes that the server reports about the player, and passes them on to the avatar. The avatar
/// is created later, and may be null at any time. Avatars of other players move smoothly to each new
/// position, in at most 0.6 seconds. The local player's moves are posted on the message bus.
///
/// NetworkManager creates players with std::make_shared. Call OnDestroy() before you release one. Main thread
/// only.
class NetworkPlayer : public std::enable_shared_from_this<NetworkPlayer> {
public:
    using PlayerRecord = std::shared_ptr<Defines::PlayerInfo>;

    static constexpr float MaxMoveSynDuration = 0.6f;

    /// Creates a player with a new `playerInfo`, in which only the id is set. Doesn't subscribe to its
    /// events, because the world service doesn't update this record.
    explicit NetworkPlayer(uint64_t networkId, std::string hashId = {}, bool isSelf = false);
    NetworkPlayer(PlayerRecord info, bool isSelfPlayer);
    ~NetworkPlayer();
    NetworkPlayer(const NetworkPlayer&) = delete;
    NetworkPlayer& operator=(const NetworkPlayer&) = delete;

    const bool IsSelf;
    const uint64_t NetworkId;
    /// MD5 hash of the id, or the constructor's `hashId` if the player was created with an id alone.
    const std::string HashId;
    /// The server's data about the player, which the world service keeps up to date. Never null.
    PlayerRecord playerInfo;
    /// True while this is the local player or a player in NetworkSetting. If false, the player rejects
    /// avatars that are still being created.
    bool Connected = false;
    /// The latest face data that was passed to the avatar.
    std::string faces;
    uint32_t facesVersion = 0;
    std::optional<int64_t> nAppealNO;
    /// Number of the player's seat; std::nullopt or 0 if the player isn't seated.
    std::optional<int64_t> nSitNO;
    uint64_t AvatarStaticId = 0;
    /// Id of the template that the avatar shows. Differs from AvatarStaticId while the player is transformed
    /// into another character.
    uint64_t curShowAvatarID = 0;
    std::shared_ptr<VehicleBindInfo> BindInfo;
    bool bBindVehicle = false;
    engine::Ref<NetworkAvatar> Avatar;
    EnumPlatformType Platform{};
    // The avatar's last position in the world, and its Euler angles in degrees.
    engine::Vector3 CurrentPosition, CurrentDirection;
    /// Walking speed in metres per second.
    float MoveSpeed = 2;

    // --- Fields of `playerInfo`

    Text& name() const { return playerInfo->Name; }
    std::string& headIcon() const { return playerInfo->HeadIcon; }
    std::string& facesToken() const { return playerInfo->FacesToken; }
    std::optional<uint32_t>& faceModeId() const { return playerInfo->FaceModeId; }
    std::string& equipment() const { return playerInfo->Equipment; }
    std::string& transfiguration() const { return playerInfo->Transfiguration; }
    std::string& playerAllGears() const { return playerInfo->PlayerAllGears; }
    std::string& strSurfaceEx() const { return playerInfo->SurfaceEx; }
    std::string& basicstate() const { return playerInfo->Basicstate; }
    std::string& playerActionStateId() const { return playerInfo->PlayingAnimationId; }
    std::string& PlayerActionStateTime() const { return playerInfo->PlayingAnimationTime; }

    /// Subscribes to the events of `playerInfo`.
    void RegistPlayerEvent();
    void UnRegistPlayerEvent();
    /// Unsubscribes from the events of `playerInfo`, stops the movement and destroys the avatar.
    void OnDestroy();

    /// Returns 1 in the first call, then 2, 3 and so on.
    uint64_t GetNextReliableId() { return ++m_lastReliableId; }
    /// Sets `value` to the appeal number, or to 0 if the player has none. Returns whether there is one.
    bool GetNAppealNO(int64_t& value) const;
    bool IsOnVehicle() const { return bBindVehicle && BindInfo; }
    /// Copies the seat, the avatar's template and the appeal number from `playerInfo`.
    void SetMiscProp();

    // --- Updates from the server. They're passed on to the avatar if there is one.

    /// Passes on the name and the look first, then variables and hand poses. `info` is `playerInfo`, unless a
    /// downloaded module passes another record.
    void UpdatePlayerInfo(const PlayerRecord& info);
    void ReceivePlayerInfo(const PlayerRecord& data);
    void ReceiveData(const Defines::MapObjectInfo& data, uint64_t timeStamp);
    void ReceivePlayerStateData(const std::string& state);
    void ReceivePlayerFaceData(const std::string& faces);
    void ReceiveTransfiguration(const PlayerRecord& data);
    void ReceiveBodyChange(int32_t part, const std::shared_ptr<TransformInfo>& info);
    void ReceiveIntimacyDoUpdSrc(const std::string& actName);
    void ReceiveIntimacyDoUpdDst(const std::string& actName);
    /// Passes the text command to the avatar. Also posts it as a core event, for other parts of the client.
    void ReceiveInteractionUpd(const std::string& cmd);
    /// Stores the player's vehicle and posts a message when the player gets on or off. Ignores a direct
    /// change to another vehicle. Only downloaded modules call this.
    void ReceivePlayerBindInfo(const PlayerInfo& data);

    // --- Movement of other players

    /// Moves the avatar after a walk message. Only for NetworkManager::SolvePlayerWalk().
    void ReceiveMoveData(const PlayerWalkData& data);
    /// Moves the avatar to `position` within `duration` seconds. On the way, it faces the direction of its
    /// movement; at the end, it faces `direction`. If `isLocal` is true, `position` and `direction` are
    /// relative to the player's vehicle, and the avatar already turns to `direction` on the way.
    void MoveTo(engine::Vector3 position, engine::Vector3 direction, float duration, bool isLocal);
    /// Stops the avatar where it is.
    void ResetTween();

    /// Reports that the local player moves to `target`, a point in the world, facing CurrentDirection. Sends
    /// nothing if `target` is (1, 1, 1), which means "no target".
    void SendStartMove(engine::Vector3 target, EWalkAction walkAction);

    // --- Creating avatars. For NetworkUtility::InitPlayer() and its callers.

    /// Returns a number for a new avatar. Avatars with earlier numbers are rejected from now on.
    uint64_t NextAvatarNumber();
    /// Returns whether the player accepts an avatar. `number` is the result of NextAvatarNumber(): only the
    /// newest number is accepted, and only once.
    bool AcceptAvatar(uint64_t number);
    /// Returns true only in the first call after an avatar has been accepted, no matter for which request the
    /// avatar was created.
    bool ConsumeNewAvatar() { return std::exchange(m_isNewAvatar, false); }

private:
    template <typename... Args, typename Handler>
    void Listen(engine::Event<Args...>& event, Handler handler);
    void ListenAsLocalPlayer();

    void OnMove(const std::shared_ptr<Defines::PlayerMoveData>& data);
    void MoveOnVehicle(const Defines::PlayerMoveData& data);
    engine::Transform* Vehicle() const;
    void EnterVehicle(engine::Transform& vehicle);
    void LeaveVehicle();
    float MoveDuration(float distance) const;
    void TurnOnVehicle(engine::Sequence& move, engine::Vector3 direction, float duration);
    void TurnWhileWalking(engine::Sequence& move, engine::Vector3 direction);
    void UpdateCurrentPose();

    /// Not null while this player is subscribed to the events of `playerInfo`. The handlers hold weak
    /// pointers to this value, so they do nothing once it's reset.
    std::shared_ptr<NetworkPlayer*> m_listening;
    std::vector<engine::Subscription> m_subscriptions;
    engine::TweenHandle m_move;
    uint64_t m_lastReliableId = 0;
    uint64_t m_lastAvatar = 0, m_expectedAvatar = 0;
    bool m_isNewAvatar = false;
};

/// Posted by NetworkPlayer::ReceivePlayerBindInfo() when the player has got on or off a vehicle. The client
/// itself doesn't call that function.
constexpr engine::Topic<std::shared_ptr<NetworkPlayer>> PlayerBindInfoChanged{"PlayerBindInfoChanged"};

}  // namespace Telvo::Zuzi::QEL::MetaCore
