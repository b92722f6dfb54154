#include "client/facade/ClientManager.h"

#include "client/core/GlobalData.h"
#include "client/core/MessageNames.h"
#include "client/facade/GlobalData.h"
#include "client/facade/NetworkPlayer.h"
#include "client/facade/NetworkSetting.h"
#include "client/facade/PlayerControls.h"
#include "client/framework/App.h"
#include "client/player/rig/Player.h"
#include "engine/base/Log.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::VR::Vask {

namespace Core = Zuzi::QEL::MetaCore;

// --- Start

void ClientManager::InitCompatibility() {
    // Scripts see every device as a phone.
    GlobalData::Instance().Platform = EnumPlatformType::MobilePhone;
    VR::Player::Instance()->Owner().GetOrAddComponent<PlayerThirdCamera>();
}

void ClientManager::InitCompatibilitySdk(engine::SceneObject& boot) {
    rtcClient = boot.GetOrAddComponent<RtcClient>();
    rtcManager = boot.GetOrAddComponent<RtcManager>();
}

void ClientManager::InitCompatibilityGlobalDataMe() {
    const auto& me = Core::GlobalData::Instance().Me;
    GlobalData::Instance().Me = me ? std::make_shared<NetworkPlayer>(me) : nullptr;
}

void ClientManager::InitCompatibilityPlayerNaviController() {
    VR::Player::Instance()->Owner().GetOrAddComponent<PlayerNaviController>();
}

void ClientManager::InitCompatibilityPlayerJoystickController() {
    VR::Player::Instance()->Owner().GetOrAddComponent<PlayerJoystickController>();
}

bool ClientManager::IsPico() const { return APPFramework::Utility::App::IsPico(); }

// --- Events

namespace {

using Record = std::shared_ptr<Core::Message::CoreEvent>;

/// Passes an event of the client on to scripts.
void OnCoreEvent(const Record& event) {
    if (!event) return;
    // Create the NetworkSetting before scripts get this event: they may ask it for the space's players.
    if (event->type == Core::Message::CoreEventType::EnterSpace) NetworkSetting::Instance();
    ClientManager::SendCoreEvent(event->type, event->data, /*global=*/true);
}

/// Passes an internal event of the client on to scripts.
void OnInternalCoreEvent(const Record& event) {
    if (!event) return;
    using ClientType = Core::Message::CoreEventType;
    const bool isArrival = event->type == ClientType::PlayerAdd;
    const bool isDeparture = event->type == ClientType::PlayerLeave;
    if (!isArrival && !isDeparture) {
        ClientManager::SendCoreEvent(event->type, event->data, /*global=*/false);
        return;
    }

    // The event contains the client's own NetworkPlayer. Scripts get the class for scripts instead.
    const auto player = event->data.GetShared<Core::NetworkPlayer>();
    if (!player) return;
    using ScriptType = Internal::Message::CoreEventType;
    const char* type = ToString(isArrival ? ScriptType::PlayerAdd : ScriptType::PlayerLeave);
    ClientManager::SendCoreEvent(type, std::make_shared<NetworkPlayer>(player), /*global=*/false);
}

/// The next two functions return the handlers for the client's events. Each returns the same delegate every
/// time: Unsubscribe() doesn't recognise a new delegate for the same function.
const engine::Delegate<void(const Record&)>& GlobalHandler() {
    static const engine::Delegate<void(const Record&)> handler(&OnCoreEvent);
    return handler;
}
const engine::Delegate<void(const Record&)>& InternalHandler() {
    static const engine::Delegate<void(const Record&)> handler(&OnInternalCoreEvent);
    return handler;
}

}  // namespace

void ClientManager::AddCompatibilityListener() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Core::Message::Type::CoreEvent, GlobalHandler(), engine::Immediately);
    bus.Subscribe(Core::Message::Type::InternalCoreEvent, InternalHandler(), engine::Immediately);
}

void ClientManager::RemoveCompatibilityListener() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Unsubscribe(Core::Message::Type::CoreEvent, GlobalHandler(), engine::Immediately);
    bus.Unsubscribe(Core::Message::Type::InternalCoreEvent, InternalHandler(), engine::Immediately);
}

void ClientManager::SendCoreEvent(const std::string& type, const engine::Payload& data, bool global) {
    // All events use the same object, so listeners mustn't keep it.
    static const auto coreEvent = std::make_shared<CoreEvent>();
    // Number of events that are being sent: more than one if a listener has sent another event.
    static int depth = 0;

    CoreEvent previous = std::exchange(*coreEvent, CoreEvent{type, data});
    ++depth;
    const char* topic = global ? ToString(Global::Message::Type::CoreEvent)
                               : ToString(Internal::Message::Type::InternalCoreEvent);
    engine::CatchAndLog(type, [&] { engine::MessageBus::Get().Post(topic, coreEvent); });
    --depth;

    // If a listener has sent this event, the previous event still has listeners that wait for it. Restore it
    // for them.
    const bool isNested = depth > 0;
    if (isNested) *coreEvent = std::move(previous);
}

}  // namespace Telvo::VR::Vask
