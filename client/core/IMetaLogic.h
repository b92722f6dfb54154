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

/// What the application around the core adds to it: who it is, and its part in start-up, in the session and
/// in the shutdown. One subclass stands beside the boot component; it overrides what it needs.
///
/// The hooks of a start come in this order: OnAddListener, OnComponentsInit, OnInitClient, OnSDKInit,
/// OnInitQELBase, and OnInitQELBaseError as often as the native core fails. Those that are tasks hold the
/// start up until they end.
class IMetaLogic : public engine::Component {
public:
    using ONINITQELBASEERROR = engine::Delegate<engine::Task<>()>;
    using AvatarCallback = engine::Delegate<void(engine::SceneObject* avatar)>;

    // The pair of keys for the back end. The second one is a secret.
    virtual std::string AppId() const { return {}; }
    virtual std::string AppSecretId() const { return {}; }
    virtual std::string AppTenantId() const { return {}; }
    /// Where the client's own content package is.
    virtual std::string InternalResDir() const { return {}; }
    /// Shown to the world server on entry. A secret.
    virtual std::string ClientKey() const { return {}; }
    // Ids for the voice and assistant services.
    virtual std::string VoiceAppId() const { return {}; }
    virtual std::string UnitServiceId() const { return {}; }
    virtual std::string SmartChatSkillID() const { return {}; }

    /// The start goes on only when `InitClient` is called.
    virtual engine::Task<> OnComponentsInit(std::function<void()> InitClient);
    /// May change any setting of the native core.
    virtual void OnInitQELBase(QELBase::Plugin::MainEntry& /*_qelb*/) {}
    /// The native core didn't start. The next attempt comes two seconds after this ends.
    virtual engine::Task<> OnInitQELBaseError();
    virtual engine::Task<> OnInitClient();
    virtual engine::Task<> OnSDKInit();

    /// GlobalData::Me has been made, or made anew.
    virtual void OnCreatePlayer() {}
    virtual void OnRefreshPlayer() {}
    /// Makes an avatar and hands its object over. Until somebody does, players have none.
    virtual void OnInstantiatePlayerAvatar(uint64_t /*avatarId*/, AvatarCallback /*callback*/) {}

    /// The shutdown begins; the world connection still stands.
    virtual void OnComponentsUnInit() {}
    virtual void OnAddListener() {}
    virtual void OnRemoveListener() {}
    /// The session begins anew; the account's data are gone already, roles and possessions go next.
    virtual void OnClearAllResources() {}
    virtual void OnLoginStatusChanged() {}
    /// False keeps the boot component from handling the event.
    virtual bool OnNetworkEvent(NetworkEvent /*e*/, const engine::Payload& /*data*/) { return true; }

    BOOST_DESCRIBE_CLASS(IMetaLogic, (engine::Component), (), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
