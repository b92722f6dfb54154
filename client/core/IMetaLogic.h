#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "client/core/NetworkEvent.h"
#include "engine/base/Delegate.h"
#include "engine/scene/MessageBus.h"
#include "engine/scene/SceneObject.h"

namespace QELBase::Plugin {
class MainEntry;
}

namespace Telvo::Zuzi::QEL::MetaCore {

/// What an application adds to the client that it contains: ids and keys, and callbacks for the startup, the
/// session and the shutdown. The application derives one class from this, overrides what it needs, and adds
/// the class to the object of the boot component (MetaEntrance).
///
/// The order during startup is OnAddListener, OnComponentsInit, OnInitClient, OnSDKInit, OnInitQELBase. After
/// OnComponentsInit, the startup continues when `InitClient` is called. After the others, it continues when
/// the returned task, if any, has ended. OnInitClient is special: it loads the scene that calls OnSDKInit and
/// OnInitQELBase, so these run before its own task ends.
class IMetaLogic : public engine::Component {
public:
    using ONINITQELBASEERROR = engine::Delegate<engine::Task<>()>;
    using AvatarCallback = engine::Delegate<void(engine::SceneObject* avatar)>;

    // AppId() and AppSecretId() return the key pair for signing requests to the back end. AppSecretId() is
    // secret.
    virtual std::string AppId() const { return {}; }
    virtual std::string AppSecretId() const { return {}; }
    virtual std::string AppTenantId() const { return {}; }
    /// Returns the folder of the client's own content package, relative to the folder for persistent data.
    virtual std::string InternalResDir() const { return {}; }
    /// Returns the key that the client sends when it enters a world. Secret.
    virtual std::string ClientKey() const { return {}; }
    // The next three return ids for the voice and assistant services.
    virtual std::string VoiceAppId() const { return {}; }
    virtual std::string UnitServiceId() const { return {}; }
    virtual std::string SmartChatSkillID() const { return {}; }

    /// Overrides have to call `InitClient` to continue the startup. The default doesn't call it.
    virtual engine::Task<> OnComponentsInit(std::function<void()> InitClient);
    /// Called before the native core (QELBase) starts. May change its settings.
    virtual void OnInitQELBase(QELBase::Plugin::MainEntry& /*_qelb*/) {}
    /// Called when the native core (QELBase) has failed to start. The client tries again two seconds after
    /// the returned task has ended.
    virtual engine::Task<> OnInitQELBaseError();
    virtual engine::Task<> OnInitClient();
    virtual engine::Task<> OnSDKInit();

    /// Called when NetworkManager::CreatePlayer() has set GlobalData::Me.
    virtual void OnCreatePlayer() {}
    /// Called when NetworkManager::RefreshPlayerAvatar() has replaced GlobalData::Me.
    virtual void OnRefreshPlayer() {}
    /// Creates the avatar with this id and passes its object to `callback`. The default does nothing, so
    /// players have no avatar.
    virtual void OnInstantiatePlayerAvatar(uint64_t /*avatarId*/, AvatarCallback /*callback*/) {}

    /// Called as the first step of the shutdown, while the client is still connected to the world.
    virtual void OnComponentsUnInit() {}
    virtual void OnAddListener() {}
    virtual void OnRemoveListener() {}
    /// Called when MetaEntrance::Initialize() resets the session. The account data has been cleared already,
    /// unless the user stays signed in. Roles and possessions are cleared after this call.
    virtual void OnClearAllResources() {}
    virtual void OnLoginStatusChanged() {}
    /// Called for each event of NetworkManager, before the boot component (MetaEntrance) handles it. If this
    /// returns false, the boot component ignores the event.
    virtual bool OnNetworkEvent(NetworkEvent /*e*/, const engine::Payload& /*data*/) { return true; }

    BOOST_DESCRIBE_CLASS(IMetaLogic, (engine::Component), (), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
