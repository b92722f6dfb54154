#pragma once

#include "client/framework/Service.h"

namespace Telvo::Zuzi::QEL::Rtc::Protocol {

/// The sound of the crowd in a space. Main thread only.
class IBgRoomRtcService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"BgRoomService", "BgRoom"}; }

    /// Once the frame service has started.
    virtual void Init() = 0;
    /// Before the frame service stops; harmless without Init().
    virtual void Uninit() = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc::Protocol
