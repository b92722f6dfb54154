#include "client/facade/NetworkPlayer.h"

namespace Telvo::VR::Vask {

NetworkPlayer::NetworkPlayer(uint64_t networkId, std::string hashId, bool isSelf)
    : newNetworkPlayer(std::make_shared<CorePlayer>(networkId, std::move(hashId), isSelf)),
      NetworkId(newNetworkPlayer->NetworkId),
      HashId(newNetworkPlayer->HashId) {}

std::shared_ptr<NetworkPlayer> NetworkPlayer::Make(CorePlayer::PlayerRecord info, bool isSelfPlayer) {
    const auto player =
        std::make_shared<NetworkPlayer>(std::make_shared<CorePlayer>(std::move(info), isSelfPlayer));
    player->RegistPlayerEvent();
    return player;
}

NetworkPlayer::NetworkPlayer(std::shared_ptr<CorePlayer> newPlayer)
    : newNetworkPlayer(std::move(newPlayer)),
      NetworkId(newNetworkPlayer->NetworkId),
      HashId(newNetworkPlayer->HashId),
      name(newNetworkPlayer->name().value_or("")) {
    // `coreAvatar` is the client's own component, `Avatar` the component for scripts on the same object.
    const auto& coreAvatar = newNetworkPlayer->Avatar;
    Avatar = coreAvatar ? coreAvatar->GetComponent<NetworkAvatar>() : nullptr;
    // Unlike other networked objects for scripts, `Avatar` doesn't copy this id itself.
    if (Avatar) Avatar->Id = coreAvatar->Id;
}

void NetworkPlayer::RegistPlayerEvent() {
    m_binding = newNetworkPlayer->playerInfo->OnBindStatusChanged.Subscribe(
        {shared_from_this(),
         [this](bool isBound, const auto& vehicle) { OnBindStatusChanged(isBound, vehicle); }});
}

std::shared_ptr<VehicleBindInfo> NetworkPlayer::ToVehicleBindInfo(
    const std::shared_ptr<VehicleBindInfo>& info) {
    if (!info) return nullptr;
    // The client keeps changing the original, so copy it together with the transform that it points to.
    const auto copy = std::make_shared<VehicleBindInfo>(*info);
    if (copy->RelativeTransInfo)
        copy->RelativeTransInfo = std::make_shared<TransformInfo>(*copy->RelativeTransInfo);
    return copy;
}

/// Called when the player gets on a vehicle or leaves it.
void NetworkPlayer::OnBindStatusChanged(bool isBindVehicle,
                                        const std::shared_ptr<VehicleBindInfo>& bindInfo) {
    BindInfo = ToVehicleBindInfo(bindInfo);
    bBindVehicle = isBindVehicle;
}

}  // namespace Telvo::VR::Vask
