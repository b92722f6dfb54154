#pragma once

#include "client/world/Conversion.h"
#include "client/world/protocol/IPhoneService.h"

namespace Telvo::Zuzi::QEL::World {

class PhoneService : public Protocol::IPhoneService {
public:
    RecordEvent<Protocol::PhoneCallUpd>& PhoneCallEvent() override { return m_called; }
    RecordEvent<Protocol::PhoneAnswerUpd>& PhoneAnsweredEvent() override { return m_answered; }
    RecordEvent<Protocol::PhoneHangUpUpd>& PhoneHangUpEvent() override { return m_hungUp; }
    RecordEvent<Protocol::PhoneAbortUpd>& PhoneAbortEvent() override { return m_aborted; }

    void Init() override;
    void Uninit() override;

    void Call(uint64_t toRoleId, Protocol::Function::Callback<Protocol::PhoneCallInfo> func) override;
    void Answer(uint64_t fromRoleId, bool accept, Protocol::PhoneAnswerStatus reason,
                Protocol::Function::Callback<Protocol::PhoneCallInfo> func) override;
    void HangUp() override;

private:
    RecordEvent<Protocol::PhoneCallUpd> m_called;
    RecordEvent<Protocol::PhoneAnswerUpd> m_answered;
    RecordEvent<Protocol::PhoneHangUpUpd> m_hungUp;
    RecordEvent<Protocol::PhoneAbortUpd> m_aborted;
    std::vector<engine::Subscription> m_pbEventSubscriptions;
};

}  // namespace Telvo::Zuzi::QEL::World
