#pragma once

#include <memory>
#include <string>

#include "client/core/objects/NetworkPlayer.h"
#include "client/facade/NetworkAvatar.h"
#include "client/facade/Records.h"

namespace Telvo::VR::Vask {

/// A handle to a player, for scene scripts. The player itself is an object of the client's own class
/// NetworkPlayer. Several handles may stand for the same player, so compare NetworkId, not pointers.
class NetworkPlayer : public std::enable_shared_from_this<NetworkPlayer> {
public:
    using CorePlayer = Zuzi::QEL::MetaCore::NetworkPlayer;

    /// Creates a new player instead of a handle to an existing one. The rest of the client doesn't know the
    /// new player.
    explicit NetworkPlayer(uint64_t networkId, std::string hashId = {}, bool isSelf = false);
    /// Also creates a new player that the rest of the client doesn't know. Keeps `BindInfo` and
    /// `bBindVehicle` up to date until OnDestroy() is called.
    static std::shared_ptr<NetworkPlayer> Make(CorePlayer::PlayerRecord info, bool isSelfPlayer);
    /// Creates a handle to `newPlayer`. `Avatar` stays null if the player has no avatar yet, or if the
    /// avatar's object has no Vask::NetworkAvatar.
    explicit NetworkPlayer(std::shared_ptr<CorePlayer> newPlayer);

    const std::shared_ptr<CorePlayer> newNetworkPlayer;
    const uint64_t NetworkId;
    const std::string HashId;
    std::shared_ptr<VehicleBindInfo> BindInfo;
    bool bBindVehicle = false;
    engine::Ref<NetworkAvatar> Avatar;
    std::string name;

    bool IsOnVehicle() const { return newNetworkPlayer->IsOnVehicle(); }
    bool IsSelf() const { return newNetworkPlayer->IsSelf; }
    bool GetNAppealNO(int64_t& va) const { return newNetworkPlayer->GetNAppealNO(va); }

    /// From now on, keeps `BindInfo` and `bBindVehicle` up to date.
    void RegistPlayerEvent();
    void UnRegistPlayerEvent() { m_binding.End(); }
    /// Returns a copy of `info` for scripts, because the client keeps changing the original.
    static std::shared_ptr<VehicleBindInfo> ToVehicleBindInfo(const std::shared_ptr<VehicleBindInfo>& info);
    void OnBindStatusChanged(bool isBindVehicle, const std::shared_ptr<VehicleBindInfo>& bindInfo);
    /// Stops updating BindInfo and bBindVehicle. Make() and RegistPlayerEvent() start these updates; after
    /// either of them, call this before you release the player.
    void OnDestroy() { UnRegistPlayerEvent(); }

private:
    engine::Subscription m_binding;
};

}  // namespace Telvo::VR::Vask
