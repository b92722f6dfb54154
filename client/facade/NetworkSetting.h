#pragma once

#include <memory>
#include <vector>

#include "client/core/objects/NetworkSetting.h"
#include "client/facade/NetworkPlayer.h"
#include "client/framework/Singleton.h"

namespace Telvo::VR::Vask {

/// Has the templates for a scene's networked objects, and the list of other players. If the scene contains no
/// NetworkSetting, one is created when the user enters the space.
class NetworkSetting : public Singleton2<NetworkSetting> {
public:
    using CoreSetting = Zuzi::QEL::MetaCore::NetworkSetting;

    std::vector<engine::Asset<engine::Template>> ObjectPrefabs;
    bool Inited = false;
    engine::Ref<CoreSetting> newNetworkSetting;

    static std::shared_ptr<NetworkPlayer> Me();
    /// Returns the other players in the space. Each call fills the same list again with new NetworkPlayer
    /// objects.
    const std::vector<std::shared_ptr<NetworkPlayer>>& GetAllPlayer();
    /// Adds the templates in `ObjectPrefabs` to the client's own NetworkSetting, which creates this scene's
    /// networked objects from them. Also activates the scene's inactive networked objects for a moment:
    /// NetworkObject::OnCreated() then connects them to the client.
    void Init();

    void OnCreated() override;
    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(NetworkSetting, (Singleton2<NetworkSetting>), (ObjectPrefabs), (), ())

private:
    std::vector<std::shared_ptr<NetworkPlayer>> Players;
};

/// Templates for networked objects that every space may use.
class NetworkSettingGlobal : public Singleton2<NetworkSettingGlobal> {
public:
    using CoreSetting = Zuzi::QEL::MetaCore::NetworkSettingGlobal;

    std::vector<engine::Asset<engine::Template>> ObjectPrefabs;
    bool Inited = false;
    engine::Ref<CoreSetting> newNetworkSettingGlobal;

    /// Adds the templates in `ObjectPrefabs` to the client's own NetworkSetting.
    void Init();

    void OnCreated() override;
    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(NetworkSettingGlobal, (Singleton2<NetworkSettingGlobal>), (ObjectPrefabs), (), ())
};

/// Has the server's time in milliseconds, updated once per frame.
class NetworkManager : public Singleton2<NetworkManager> {
public:
    uint64_t SvrTimestamp = 0;

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(NetworkManager, (Singleton2<NetworkManager>), (), (), ())
};

}  // namespace Telvo::VR::Vask
