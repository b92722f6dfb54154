#pragma once

#include "client/framework/Service.h"

namespace Telvo::Zuzi::QEL::Rtc::Protocol {

/// A live show with sound and pictures. Main thread only.
class ILiveRoomRtcService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() {
        return {"LiveRoomService", "LiveRoom"};
    }

    /// Once the frame service has started.
    virtual void Init() = 0;
    /// Before the frame service stops; harmless without Init().
    virtual void Uninit() = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc::Protocol
