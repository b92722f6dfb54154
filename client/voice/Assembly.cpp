#include "client/voice/Assembly.h"

#include "client/framework/ServiceFetcher.h"
#include "client/voice/IBgRoomRtcService.h"
#include "client/voice/ILiveRoomRtcService.h"
#include "client/voice/INearRoomRtcService.h"
#include "client/voice/IPhoneRoomRtcService.h"

namespace Telvo::Zuzi::QEL::Rtc {

namespace {

/// There is no voice yet: the start of the native core finds the rooms, and nothing happens in them.
template <typename Interface>
class SilentRoom : public Interface {
public:
    void Init() override {}
    void Uninit() override {}
};

template <typename Interface>
using Fetcher = APPFramework::Core::ServiceFetcher<Interface, SilentRoom<Interface>>;

}  // namespace

class NearRoomRtcServiceFetcher : public Fetcher<Protocol::INearRoomRtcService> {};
class PhoneRoomRtcServiceFetcher : public Fetcher<Protocol::IPhoneRoomRtcService> {};
class BgRoomRtcServiceFetcher : public Fetcher<Protocol::IBgRoomRtcService> {};
class LiveRoomRtcServiceFetcher : public Fetcher<Protocol::ILiveRoomRtcService> {};

APPFramework::Assembly VoiceServices() {
    return APPFramework::Assembly::Of<NearRoomRtcServiceFetcher, PhoneRoomRtcServiceFetcher,
                                      BgRoomRtcServiceFetcher, LiveRoomRtcServiceFetcher>(
        "Telvo.Zuzi.QEL.Rtc");
}

}  // namespace Telvo::Zuzi::QEL::Rtc
