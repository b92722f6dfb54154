#include "client/voice/Assembly.h"

#include "client/framework/ServiceFetcher.h"
#include "client/voice/RtcClient.h"
#include "client/voice/RtcManager.h"
#include "client/voice/chat/Assembly.h"
#include "client/voice/rooms/RoomServices.h"
#include "client/voice/wakeup/WakeupService.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL::Rtc {

using APPFramework::Core::ServiceFetcher;

class NearRoomRtcServiceFetcher : public ServiceFetcher<Protocol::INearRoomRtcService, NearRoomRtcService> {};
class PhoneRoomRtcServiceFetcher
    : public ServiceFetcher<Protocol::IPhoneRoomRtcService, PhoneRoomRtcService> {};
class BgRoomRtcServiceFetcher : public ServiceFetcher<Protocol::IBgRoomRtcService, BgRoomRtcService> {};
class LiveRoomRtcServiceFetcher : public ServiceFetcher<Protocol::ILiveRoomRtcService, LiveRoomRtcService> {};
class WakeupServiceFetcher : public ServiceFetcher<Wakeup::Protocol::IWakeupService, Wakeup::WakeupService> {
};

APPFramework::Assembly RoomServices() {
    return APPFramework::Assembly::Of<NearRoomRtcServiceFetcher, PhoneRoomRtcServiceFetcher,
                                      BgRoomRtcServiceFetcher, LiveRoomRtcServiceFetcher,
                                      WakeupServiceFetcher>("Telvo.Zuzi.QEL.Rtc");
}

APPFramework::Assembly VoiceServices() { return RoomServices().With(AIChat::AIChatServices()); }

void RegisterVoiceTypes() {
    engine::ComponentType::Register<RtcClient>();
    engine::ComponentType::Register<RtcManager>();
    AIChat::RegisterAIChatTypes();
}

}  // namespace Telvo::Zuzi::QEL::Rtc
