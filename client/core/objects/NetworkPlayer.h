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

/// Where a player walks.
struct PlayerWalkData {
    uint64_t PlayerId = 0;
    /// Euler angles in degrees.
    engine::Vector3 Direction;
    engine::Vector3 StartPos;
    engine::Vector3 EndPos;
    /// The positions are relative to the player's vehicle.
    bool IsRelativeMove = false;
    EWalkAction walkAction{};
};

/// A player of the current space: the own one (GlobalData::Me) or one that is near (NetworkSetting).
///
/// Hears what changes in the world's record of that player and passes it on to the avatar, which comes later
/// and may be missing at any time. Others' avatars glide after the moves that arrive, 0.6 seconds at most;
/// the own one's moves go out on the message bus. Made with std::make_shared by the session; who lets go of a
/// player calls OnDestroy(). Main thread only.
class NetworkPlayer : public std::enable_shared_from_this<NetworkPlayer> {
public:
    using PlayerRecord = std::shared_ptr<Defines::PlayerInfo>;

    static constexpr float MaxMoveSynDuration = 0.6f;

    /// With an empty record.
    explicit NetworkPlayer(uint64_t networkId, std::string hashId = {}, bool isSelf = false);
    NetworkPlayer(PlayerRecord info, bool isSelfPlayer);
    ~NetworkPlayer();
    NetworkPlayer(const NetworkPlayer&) = delete;
    NetworkPlayer& operator=(const NetworkPlayer&) = delete;

    const bool IsSelf;
    const uint64_t NetworkId;
    /// The MD5 of the id; empty for a player made from an id.
    const std::string HashId;
    /// The world's own record, never none.
    PlayerRecord playerInfo;
    /// It counts: among those near, or as the own player. An avatar that comes too late isn't taken.
    bool Connected = false;
    /// The face last put on.
    std::string faces;
    uint32_t facesVersion = 0;
    std::optional<int64_t> nAppealNO;
    /// The seat it sits on.
    std::optional<int64_t> nSitNO;
    uint64_t AvatarStaticId = 0;
    /// The template that is seen: another one than AvatarStaticId while it has changed shape.
    uint64_t curShowAvatarID = 0;
    std::shared_ptr<VehicleBindInfo> BindInfo;
    bool bBindVehicle = false;
    engine::Ref<NetworkAvatar> Avatar;
    EnumPlatformType Platform{};
    // Where the avatar last stood in the world; degrees.
    engine::Vector3 CurrentPosition, CurrentDirection;
    /// Metres a second.
    float MoveSpeed = 2;

    // --- Members of the record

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

    void RegistPlayerEvent();
    void UnRegistPlayerEvent();
    /// Ends the moves and the avatar.
    void OnDestroy();

    /// 1, 2, 3 ...
    uint64_t GetNextReliableId() { return ++m_lastReliableId; }
    bool GetNAppealNO(int64_t& value) const;
    bool IsOnVehicle() const { return bBindVehicle && BindInfo; }
    void SetMiscProp();

    // --- What the world tells, passed on to the avatar when there is one

    void UpdatePlayerInfo(const PlayerRecord& curPlayer);
    void ReceivePlayerInfo(const PlayerRecord& data);
    void ReceiveData(const Defines::MapObjectInfo& data, uint64_t timeStamp);
    void ReceivePlayerStateData(const std::string& state);
    void ReceivePlayerFaceData(const std::string& faces);
    void ReceiveTransfiguration(const PlayerRecord& data);
    void ReceiveBodyChange(int32_t part, const std::shared_ptr<TransformInfo>& info);
    void ReceiveIntimacyDoUpdSrc(const std::string& actName);
    void ReceiveIntimacyDoUpdDst(const std::string& actName);
    /// Also tells the other parts of the client.
    void ReceiveInteractionUpd(const std::string& cmd);
    void ReceivePlayerBindInfo(const PlayerInfo& data);

    // --- Moves of others

    void ReceiveMoveData(const PlayerWalkData& data);
    /// Glides there from where the avatar is, looking where it goes, and ends in `direction`. `isLocal`: both
    /// are relative to the vehicle.
    void MoveTo(engine::Vector3 position, engine::Vector3 direction, float duration, bool isLocal);
    /// Stops the avatar where it is.
    void ResetTween();

    /// The own player goes to `target`, a point in the world, facing CurrentDirection. The point (1, 1, 1)
    /// means nothing and isn't sent.
    void SendStartMove(engine::Vector3 target, EWalkAction walkAction);

    // --- For the one who has the avatar made (NetworkUtility::InitPlayer)

    /// A number for a new avatar; from now on no earlier one is waited for.
    uint64_t ExpectAvatar();
    /// True once, for the avatar that is still waited for.
    bool TakesAvatar(uint64_t number);
    /// True once after each that was taken, whoever asked for it.
    bool ShowsNewAvatar() { return std::exchange(m_isNewAvatar, false); }

private:
    template <typename... Args, typename Handler>
    void Listen(engine::Event<Args...>& event, Handler handler);

    void OnMove(const std::shared_ptr<Defines::PlayerMoveData>& data);
    engine::Transform* Vehicle() const;
    void GetOn(engine::Transform& vehicle);
    void GetOff();
    float DurationOf(float distance) const;
    void NoteWhereItStands();

    /// There while it listens.
    std::shared_ptr<NetworkPlayer*> m_listening;
    std::vector<engine::Subscription> m_subscriptions;
    engine::TweenHandle m_move;
    uint64_t m_lastReliableId = 0;
    uint64_t m_lastAvatar = 0, m_expectedAvatar = 0;
    bool m_isNewAvatar = false;
};

/// A player got on a vehicle or off it.
constexpr engine::Topic<std::shared_ptr<NetworkPlayer>> PlayerBindInfoChanged{"PlayerBindInfoChanged"};

}  // namespace Telvo::Zuzi::QEL::MetaCore
