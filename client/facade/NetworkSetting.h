#pragma once

#include <memory>
#include <vector>

#include "client/core/objects/NetworkSetting.h"
#include "client/facade/NetworkPlayer.h"
#include "client/framework/Singleton.h"

namespace Telvo::VR::Vask {

/// A scene's templates for what stands in the world, and the players around. There is one once a space has
/// been entered.
class NetworkSetting : public Singleton2<NetworkSetting> {
public:
    using CoreSetting = Zuzi::QEL::MetaCore::NetworkSetting;

    std::vector<engine::Asset<engine::Template>> ObjectPrefabs;
    bool Inited = false;
    engine::Ref<CoreSetting> newNetworkSetting;

    static std::shared_ptr<NetworkPlayer> Me();
    /// New handles with each call; the list stays the same and shows the latest.
    const std::vector<std::shared_ptr<NetworkPlayer>>& GetAllPlayer();
    /// Hands the templates over, and wakes the scene's hidden objects for a moment, so that they are known.
    void Init();

    void OnCreated() override;
    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(NetworkSetting, (Singleton2<NetworkSetting>), (ObjectPrefabs), (), ())

private:
    std::vector<std::shared_ptr<NetworkPlayer>> Players;
};

/// Templates that every space may use.
class NetworkSettingGlobal : public Singleton2<NetworkSettingGlobal> {
public:
    using CoreSetting = Zuzi::QEL::MetaCore::NetworkSettingGlobal;

    std::vector<engine::Asset<engine::Template>> ObjectPrefabs;
    bool Inited = false;
    engine::Ref<CoreSetting> newNetworkSettingGlobal;

    void Init();

    void OnCreated() override;
    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(NetworkSettingGlobal, (Singleton2<NetworkSettingGlobal>), (ObjectPrefabs), (), ())
};

/// The server's time, as it was at the last frame.
class NetworkManager : public Singleton2<NetworkManager> {
public:
    uint64_t SvrTimestamp = 0;

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(NetworkManager, (Singleton2<NetworkManager>), (), (), ())
};

}  // namespace Telvo::VR::Vask
