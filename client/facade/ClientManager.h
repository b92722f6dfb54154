#pragma once

#include <memory>
#include <string>

#include "client/facade/Message.h"
#include "client/facade/Voice.h"
#include "client/framework/Singleton.h"

namespace Telvo::VR::Vask {

/// Sets up what scene scripts use, and tells them what happens: every event of the session is posted once
/// more under the names that scripts know, with the facade's players in place of the session's.
class ClientManager : public Singleton2<ClientManager> {
public:
    using CoreEvent = Global::Message::CoreEvent;

    // --- Steps of the start, in this order

    static void AddCompatibilityListener();
    static void InitCompatibility();
    static void InitCompatibilitySdk(engine::SceneObject& boot);
    /// Whenever the own player was made.
    static void InitCompatibilityGlobalDataMe();
    static void RemoveCompatibilityListener();

    // --- For scripts

    static void InitCompatibilityPlayerNaviController();
    static void InitCompatibilityPlayerJoystickController();
    /// All events travel in one record, which is good for the listener's call only.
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
