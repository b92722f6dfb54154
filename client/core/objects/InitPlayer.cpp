#include "client/config/avatar/EquipmentRecords.h"
#include "client/core/GlobalData.h"
#include "client/core/NetworkUtility.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/core/session/NetworkManager.h"
#include "client/venue/skinning/ECS_GPUAnimator.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

using PlayerRecord = NetworkPlayer::PlayerRecord;

uint64_t AvatarToShow(const NetworkPlayer& player) {
    const std::string& shape = player.transfiguration();
    if (engine::Trim(shape).empty()) return player.AvatarStaticId;
    return Config::Define::Avatar::AvatarTransformation(shape).avatar_id;
}

void CopyPose(NetworkPlayer& player, const Defines::PlayerInfo& data) {
    player.CurrentPosition = data.Position();
    player.CurrentDirection = data.Direction();
}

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
    player.faces.clear();
    player.nAppealNO = data.AppealNO;
    player.nSitNO = data.SitNO;
    player.BindInfo = data.BindInfo;
    if (data.CliType) player.Platform = EnumPlatformType(std::min(*data.CliType, 2u));
    CopyPose(player, data);
}

void AttachAvatar(NetworkPlayer& player, engine::SceneObject* figure, const PlayerRecord& data) {
    NetworkAvatar* avatar = figure ? figure->GetComponent<NetworkAvatar>() : nullptr;
    player.Avatar = avatar;
    if (!avatar) {
        if (figure) figure->Destroy();
        return;
    }
    if (const auto animator = figure->GetComponentBelow<ECS_GPUAnimator>(true)) animator->Init();
    // Update the position of another player, who may have moved while the avatar was being created.
    if (!player.IsSelf) CopyPose(player, *data);
    avatar->IsStatic = false;
    avatar->OnStaticChanged.Raise(false);
    avatar->IsSelf = player.IsSelf;
    avatar->Id = avatar->OwnerId = player.NetworkId;
    avatar->ReceivePositionAndRotation(player.CurrentPosition,
                                       engine::Quaternion::Euler(player.CurrentDirection));
    player.ReceivePlayerInfo(data);
}

}  // namespace

void NetworkUtility::InitPlayer(const std::shared_ptr<NetworkPlayer>& player, const PlayerRecord& data,
                                std::function<void()> OnInitComplete) {
    CopyRecord(*player, *data);
    if (player->Avatar) player->Avatar->Owner().Destroy();
    player->curShowAvatarID = AvatarToShow(*player);

    const auto complete = std::make_shared<std::function<void()>>(std::move(OnInitComplete));
    const auto answer = [player, data, complete,
                         number = player->NextAvatarNumber()](engine::SceneObject* figure) {
        if (player->AcceptAvatar(number)) {
            AttachAvatar(*player, figure, data);
        } else if (figure && (!player->Avatar || &player->Avatar->Owner() != figure)) {
            // The player has left, or has got another avatar. Destroy this one here, since nothing else will.
            figure->Destroy();
        }
        if (const auto once = std::exchange(*complete, nullptr)) once();
    };
    const auto& factory = NetworkManager::Instance()->onCustomInstantiatePlayerAvatar;
    if (factory)
        factory(player->curShowAvatarID, answer);
    else
        answer(nullptr);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
