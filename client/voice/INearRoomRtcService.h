#pragma once

#include "client/framework/Service.h"

namespace Telvo::Zuzi::QEL::Rtc::Protocol {

/// Voices around the own player. Main thread only.
class INearRoomRtcService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() {
        return {"NearRoomService", "NearRoom"};
    }

    /// Once the frame service has started.
    virtual void Init() = 0;
    /// Before the frame service stops; harmless without Init().
    virtual void Uninit() = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc::Protocol
