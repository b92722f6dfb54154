#pragma once

#include "client/framework/Service.h"
#include "client/world/protocol/Function.h"
#include "client/world/records/PhoneRecords.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::World::Protocol {

/// Starts, answers and ends voice calls between two characters in the world. RtcClient transmits the sound.
/// Main thread only.
class IPhoneService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"PhoneService", "Phone"}; }

    virtual engine::Event<std::shared_ptr<PhoneCallUpd>>& PhoneCallEvent() = 0;
    virtual engine::Event<std::shared_ptr<PhoneAnswerUpd>>& PhoneAnsweredEvent() = 0;
    virtual engine::Event<std::shared_ptr<PhoneHangUpUpd>>& PhoneHangUpEvent() = 0;
    virtual engine::Event<std::shared_ptr<PhoneAbortUpd>>& PhoneAbortEvent() = 0;

    virtual void Init() = 0;
    virtual void Uninit() = 0;

    virtual void Call(uint64_t toRoleId, Function::Callback<PhoneCallInfo> func) = 0;
    virtual void Answer(uint64_t fromRoleId, bool accept, PhoneAnswerStatus reason,
                        Function::Callback<PhoneCallInfo> func) = 0;
    virtual void HangUp() = 0;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol
