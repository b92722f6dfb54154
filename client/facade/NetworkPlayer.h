#pragma once

#include <memory>
#include <string>

#include "client/core/objects/NetworkPlayer.h"
#include "client/facade/NetworkAvatar.h"
#include "client/facade/Records.h"

namespace Telvo::VR::Vask {

/// A player as scene scripts know one: a handle to the session's. Two handles of one player are two objects.
class NetworkPlayer : public std::enable_shared_from_this<NetworkPlayer> {
public:
    using CorePlayer = Zuzi::QEL::MetaCore::NetworkPlayer;

    // Players of their own, which the session doesn't know.
    explicit NetworkPlayer(uint64_t networkId, std::string hashId = {}, bool isSelf = false);
    /// Hears when it gets on a vehicle, until OnDestroy().
    static std::shared_ptr<NetworkPlayer> Make(CorePlayer::PlayerRecord info, bool isSelfPlayer);
    /// Of one that is there. Its avatar is none when that has no part of the facade.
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

    void RegistPlayerEvent();
    void UnRegistPlayerEvent() { m_binding.End(); }
    /// A copy: the world goes on writing to its own.
    static std::shared_ptr<VehicleBindInfo> ToVehicleBindInfo(const std::shared_ptr<VehicleBindInfo>& info);
    void OnBindStatusChanged(bool isBindVehicle, const std::shared_ptr<VehicleBindInfo>& bindInfo);
    /// Who lets go of one that hears calls this.
    void OnDestroy() { UnRegistPlayerEvent(); }

private:
    engine::Subscription m_binding;
};

}  // namespace Telvo::VR::Vask
