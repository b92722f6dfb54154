#pragma once

#include <memory>
#include <string>

#include "client/facade/Message.h"
#include "client/facade/Voice.h"
#include "client/framework/Singleton.h"

namespace Telvo::VR::Vask {

/// Connects scene scripts with the client. Creates the objects that scripts use, and passes the client's
/// events on to scripts. When a player arrives or leaves, the event for scripts contains a
/// Vask::NetworkPlayer instead of the client's own NetworkPlayer.
class ClientManager : public Singleton2<ClientManager> {
public:
    using CoreEvent = Global::Message::CoreEvent;

    // --- Start and shutdown, in the order of the calls

    static void AddCompatibilityListener();
    static void InitCompatibility();
    static void InitCompatibilitySdk(engine::SceneObject& boot);
    /// Sets GlobalData::Me to the local player. Call this whenever the client has created a new local player.
    static void InitCompatibilityGlobalDataMe();
    static void RemoveCompatibilityListener();

    // --- For scripts

    static void InitCompatibilityPlayerNaviController();
    static void InitCompatibilityPlayerJoystickController();
    /// Posts an event to scripts, on the topic for global events or on the one for internal events. Listeners
    /// mustn't keep the CoreEvent after their call, because the next event reuses the object.
    static void SendCoreEvent(const std::string& type, const engine::Payload& data, bool global);
    RtcClient* GetRtcClient() const { return rtcClient.Get(); }
    RtcManager* GetRtcManager() const { return rtcManager.Get(); }
    bool IsPico() const;

    BOOST_DESCRIBE_CLASS(ClientManager, (Singleton2<ClientManager>), (), (), ())

private:
    inline static engine::Ref<RtcClient> rtcClient;
    inline static engine::Ref<RtcManager> rtcManager;
};

}  // namespace Telvo::VR::Vask
