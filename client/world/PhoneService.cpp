#include "client/world/PhoneService.h"

#include "client/world/native/SocialPb.h"

namespace Telvo::Zuzi::QEL::World {

using namespace Protocol;
namespace Proto = QELBase::Proto;
using Core::PhonePb;

namespace {

/// Returns the id of the other user's character in a call event. Throws if the event doesn't contain the id,
/// because such an event is useless.
uint64_t RequireRoleId(bool isPresent, const Proto::GameObject::MsgGameObjectID& id) {
    if (!isPresent) throw std::runtime_error("a call event doesn't contain the other user's id");
    return id.nid();
}

PhoneCallUpd ToCall(const Proto::SCMsgPhoneCallUpd& message) {
    return {.SrcId = RequireRoleId(message.has_msgsrcobjid(), message.msgsrcobjid())};
}

PhoneAnswerUpd ToAnswered(const Proto::SCMsgPhoneAnswerUpd& message) {
    return {.DestId = RequireRoleId(message.has_msgdstobjid(), message.msgdstobjid()),
            .AnswerStatus = PhoneAnswerStatus(message.enumanswer())};
}

PhoneHangUpUpd ToHangUp(const Proto::SCMsgPhoneHungUpUpd& message) {
    return {.HangUpId = RequireRoleId(message.has_msghungupobjid(), message.msghungupobjid()),
            .RoomName = message.roomname()};
}

PhoneAbortUpd ToAbort(const Proto::SCMsgPhoneAbortUpd& message) {
    return {.AbortId = RequireRoleId(message.has_msgabortupobjid(), message.msgabortupobjid()),
            .RoomName = message.roomname()};
}

/// Returns the voice room of a call that the user has started or answered.
template <typename Reply>
PhoneCallInfo ToRoom(const Reply& reply) {
    return {.RoomName = reply.roomname(), .Token = reply.chattoken()};
}

}  // namespace

void PhoneService::Init() {
    PhonePb& pb = PhonePb::Instance();
    pb.Init();
    // After a second Init(), each event must still be forwarded only once.
    if (!m_pbEventSubscriptions.empty()) return;

    m_pbEventSubscriptions.push_back(ForwardEvent(pb.PhoneCallPbEvent, m_called, ToCall));
    m_pbEventSubscriptions.push_back(ForwardEvent(pb.PhoneAnsweredPbEvent, m_answered, ToAnswered));
    m_pbEventSubscriptions.push_back(ForwardEvent(pb.PhoneHangUpPbEvent, m_hungUp, ToHangUp));
    m_pbEventSubscriptions.push_back(ForwardEvent(pb.PhoneAbortPbEvent, m_aborted, ToAbort));
}

void PhoneService::Uninit() {
    m_pbEventSubscriptions.clear();
    PhonePb::Instance().Uninit();
}

void PhoneService::Call(uint64_t toRoleId, Function::Callback<PhoneCallInfo> func) {
    PhonePb::Call(World::ReplyHandler(std::move(func), ToRoom<Proto::SCMsgPhoneCallRes>), toRoleId);
}

void PhoneService::Answer(uint64_t fromRoleId, bool accept, PhoneAnswerStatus reason,
                          Function::Callback<PhoneCallInfo> func) {
    PhonePb::Answer(World::ReplyHandler(std::move(func), ToRoom<Proto::SCMsgPhoneAnswerRes>), fromRoleId,
                    accept, int32_t(reason));
}

void PhoneService::HangUp() { PhonePb::HangUp(); }

}  // namespace Telvo::Zuzi::QEL::World
