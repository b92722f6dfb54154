#pragma once

#include "client/world/Conversion.h"
#include "client/world/protocol/IPhoneService.h"

namespace Telvo::Zuzi::QEL::World {

class PhoneService : public Protocol::IPhoneService {
public:
    RecordEvent<Protocol::PhoneCallUpd>& PhoneCallEvent() override { return m_call; }
    RecordEvent<Protocol::PhoneAnswerUpd>& PhoneAnsweredEvent() override { return m_answered; }
    RecordEvent<Protocol::PhoneHangUpUpd>& PhoneHangUpEvent() override { return m_hangUp; }
    RecordEvent<Protocol::PhoneAbortUpd>& PhoneAbortEvent() override { return m_abort; }

    void Init() override;
    void Uninit() override;

    void Call(uint64_t toRoleId, Protocol::Function::Callback<Protocol::PhoneCallInfo> func) override;
    void Answer(uint64_t fromRoleId, bool accept, Protocol::PhoneAnswerStatus reason,
                Protocol::Function::Callback<Protocol::PhoneCallInfo> func) override;
    void HangUp() override;

private:
    RecordEvent<Protocol::PhoneCallUpd> m_call;
    RecordEvent<Protocol::PhoneAnswerUpd> m_answered;
    RecordEvent<Protocol::PhoneHangUpUpd> m_hangUp;
    RecordEvent<Protocol::PhoneAbortUpd> m_abort;
    std::vector<engine::Subscription> m_listening;
};

}  // namespace Telvo::Zuzi::QEL::World
