#include "client/config/avatar/EquipmentRecords.h"
#include "client/core/GlobalData.h"
#include "client/core/NetworkUtility.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/session/NetworkManager.h"
#include "client/venue/skinning/ECS_GPUAnimator.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

using PlayerRecord = NetworkPlayer::PlayerRecord;

/// Returns the id of the player's avatar, or of the character into which the player has transformed.
uint64_t AvatarToShow(const NetworkPlayer& player) {
    const std::string& transfiguration = player.transfiguration();
    const bool isTransformed = !engine::Trim(transfiguration).empty();
    if (!isTransformed) return player.AvatarStaticId;
    return Config::Define::Avatar::AvatarTransformation(transfiguration).avatar_id;
}

void CopyPose(NetworkPlayer& player, const Defines::PlayerInfo& data) {
    player.CurrentPosition = data.Position();
    player.CurrentDirection = data.Direction();
}

EnumPlatformType ToPlatform(uint32_t clientType) {
    switch (clientType) {
        case 0:
            return EnumPlatformType::VR;
        case 1:
            return EnumPlatformType::MobilePhone;
        default:
            return EnumPlatformType::PC;
    }
}

/// Copies the server's data about the player to `player` and its record, before a new avatar is created.
/// `data` may be that record itself.
void CopyRecord(NetworkPlayer& player, const Defines::PlayerInfo& data) {
    Defines::PlayerInfo& record = *player.playerInfo;
    if (data.Name) record.Name = data.Name;
    record.Equipment = data.Equipment;
    record.HeadIcon = data.HeadIcon;
    record.Transfiguration = data.Transfiguration;
    record.Basicstate = data.Basicstate;
    record.PlayerAllGears = data.PlayerAllGears;
    record.SurfaceEx = data.SurfaceEx;

    player.AvatarStaticId = data.StaticId.value_or(0);
    // The new avatar hasn't got any face data yet.
    player.faces.clear();
    player.nAppealNO = data.AppealNO;
    player.nSitNO = data.SitNO;
    player.BindInfo = data.BindInfo;
    if (data.CliType) player.Platform = ToPlatform(*data.CliType);
    CopyPose(player, data);
}

/// Gives the player a new avatar. `avatarObject` is its scene object, or null if no avatar could be created.
void AttachAvatar(NetworkPlayer& player, engine::SceneObject* avatarObject, const PlayerRecord& data) {
    NetworkAvatar* avatar = avatarObject ? avatarObject->GetComponent<NetworkAvatar>() : nullptr;
    player.Avatar = avatar;
    if (!avatar) {
        if (avatarObject) avatarObject->Destroy();
        return;
    }

    // While the scene object is inactive, its animator hasn't initialised itself yet.
    const auto animator = avatarObject->GetComponentBelow<ECS_GPUAnimator>(/*withInactive=*/true);
    if (animator) animator->Init();
    // Update the position of another player, who may have moved while the avatar was being created.
    if (!player.IsSelf) CopyPose(player, *data);

    // Only objects that a scene contains from the start are static. The event updates the copy of this flag
    // that scripts see.
    avatar->IsStatic = false;
    avatar->OnStaticChanged.Raise(false);
    avatar->IsSelf = player.IsSelf;
    avatar->Id = player.NetworkId;
    avatar->OwnerId = player.NetworkId;
    avatar->ReceivePositionAndRotation(player.CurrentPosition,
                                       engine::Quaternion::Euler(player.CurrentDirection));
    player.ReceivePlayerInfo(data);
}

/// Destroys an avatar that came too late: the player has left, or has got another avatar.
void DestroyLateAvatar(engine::SceneObject* avatarObject, const NetworkPlayer& player) {
    // The factory may pass the player's current avatar a second time. Keep that.
    const bool isCurrent = player.Avatar && &player.Avatar->Owner() == avatarObject;
    if (avatarObject && !isCurrent) avatarObject->Destroy();
}

}  // namespace

/// Copies `data` to the player, and replaces the player's avatar by a new one.
void NetworkUtility::InitPlayer(const std::shared_ptr<NetworkPlayer>& player, const PlayerRecord& data,
                                std::function<void()> OnInitComplete) {
    CopyRecord(*player, *data);
    if (player->Avatar) player->Avatar->Owner().Destroy();
    player->curShowAvatarID = AvatarToShow(*player);

    // The factory belongs to the application, and might pass several avatars. Call OnInitComplete only for
    // the first one.
    const auto callOnce = std::make_shared<std::function<void()>>(std::move(OnInitComplete));
    // From now on, the player rejects avatars from earlier calls, which have lower numbers.
    const uint64_t avatarNumber = player->NextAvatarNumber();
    const auto receiveAvatar = [player, data, callOnce, avatarNumber](engine::SceneObject* avatarObject) {
        const bool isAccepted = player->AcceptAvatar(avatarNumber);
        if (isAccepted)
            AttachAvatar(*player, avatarObject, data);
        else
            DestroyLateAvatar(avatarObject, *player);

        // Null from the second avatar on.
        const auto onComplete = std::exchange(*callOnce, nullptr);
        if (onComplete) onComplete();
    };

    const auto& factory = NetworkManager::Instance()->onCustomInstantiatePlayerAvatar;
    if (factory)
        factory(player->curShowAvatarID, receiveAvatar);
    else
        receiveAvatar(nullptr);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
