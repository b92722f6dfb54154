// Handlers of the requests about voice calls. Users can also call residents, the characters that the server
// controls: one resident accepts and repeats what the user says, all others refuse.

#include <algorithm>

#include "outside/server/world/Visit.h"

namespace outside::world {

namespace {

enum PhoneEvent { Ringing = 0, Answered = 1, HungUp = 2 };

/// How long a call rings before a resident, a character that the server controls, answers it.
constexpr auto RingingTime = std::chrono::milliseconds(1800);
/// For how many half seconds the called resident looks at the caller, if the caller is nearby.
/// `WhileTheyTalk`: during the call, for at most an hour. `Goodbye`: after the call, for three seconds.
constexpr int WhileTheyTalk = 7200, Goodbye = 6;

std::string CallRoomName(uint64_t one, uint64_t other) {
    return "call-" + std::to_string(std::min(one, other)) + "-" + std::to_string(std::max(one, other));
}

proto::SCMsgPhoneAnswerUpd AnswerEvent(uint64_t role, proto::EnumPhoneAnswer how) {
    proto::SCMsgPhoneAnswerUpd answered;
    Set(*answered.mutable_msgdstobjid(), role, object::Player);
    answered.set_enumanswer(how);
    return answered;
}

/// Returns what the caller is told if the user refuses the call. That's `reason` if the call has rung for too
/// long, or if the user is in another call. For all other reasons, it's a plain refusal.
proto::EnumPhoneAnswer RefusalFor(int reason) {
    const bool isKnown =
        reason == proto::EnumPhoneAnswer_TimeoutRefuse || reason == proto::EnumPhoneAnswer_OnCalling;
    return isKnown ? static_cast<proto::EnumPhoneAnswer>(reason) : proto::EnumPhoneAnswer_Refuse;
}

}  // namespace

const Visit::Handlers Visit::CallHandlers = {
    {"world_phone_hang_up", [](Visit& visit, const Json&, const Answer&) { visit.HangUp(); }},
    {"world_phone_call",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         Role* other = visit.m_town.FindRole(arguments.at(0));
         if (!other || other == &own || (!other->visit && !other->account.empty()))
             return answer.SendStatus(NotFound);
         // If the other user is calling this one at the same time, accept that call instead of beginning
         // another one.
         const bool accepts = other->visit && visit.m_callPartner == other->id && other->visit->m_calling;
         if (!accepts) visit.HangUp();
         proto::SCMsgPhoneCallRes room;
         room.set_roomname(CallRoomName(own.id, other->id));
         const bool busy = !accepts && other->visit && other->visit->m_callPartner != 0;
         if (!busy) room.set_chattoken(visit.m_rooms.IssueToken(room.roomname(), rooms::Kind::Call, own.id));
         answer.SendMessage(room);
         if (accepts) return visit.AcceptCall(*other->visit);
         if (busy)
             return visit.SendSocialEvent("phone", Answered,
                                          AnswerEvent(other->id, proto::EnumPhoneAnswer_OnCalling));
         visit.m_callPartner = other->id;
         if (!other->visit) {
             visit.m_server.After(RingingTime, [&visit, alive = visit.m_alive, resident = other->id] {
                 if (*alive && visit.m_callPartner == resident) visit.AnswerAs(resident);
             });
             return;
         }
         other->visit->m_callPartner = own.id;
         visit.m_calling = true;
         proto::SCMsgPhoneCallUpd ringing;
         Set(*ringing.mutable_msgsrcobjid(), own.id, object::Player);
         other->visit->SendSocialEvent("phone", Ringing, ringing);
     }},
    {"world_phone_answer",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         Role* caller = visit.m_town.FindRole(arguments.at(0));
         if (!caller || !caller->visit || visit.m_callPartner != caller->id)
             return answer.SendStatus(NotFound);
         const bool accepts = arguments.at(1).get<int>() != 0;
         const proto::EnumPhoneAnswer refusal = RefusalFor(arguments.at(2));
         proto::SCMsgPhoneAnswerRes room;
         room.set_roomname(CallRoomName(own.id, caller->id));
         if (accepts)
             room.set_chattoken(visit.m_rooms.IssueToken(room.roomname(), rooms::Kind::Call, own.id));
         answer.SendMessage(room);
         if (accepts) return visit.AcceptCall(*caller->visit);
         caller->visit->SendSocialEvent("phone", Answered, AnswerEvent(own.id, refusal));
         caller->visit->m_callPartner = visit.m_callPartner = 0;
         caller->visit->m_calling = false;
         visit.m_rooms.Close(room.roomname());
     }},
};

void Visit::AnswerAs(uint64_t resident) {
    const std::string room = CallRoomName(m_role->id, resident);
    const bool accepts = resident == m_town.callableResident;
    if (accepts) {
        m_town.StartTalk(*m_role, resident, WhileTheyTalk);
        m_rooms.EnableEcho(room, resident);
    } else {
        m_rooms.Close(room);
        m_callPartner = 0;
    }
    SendSocialEvent(
        "phone", Answered,
        AnswerEvent(resident, accepts ? proto::EnumPhoneAnswer_Accept : proto::EnumPhoneAnswer_Refuse));
}

void Visit::AcceptCall(Visit& caller) {
    caller.m_calling = false;
    for (Visit* side : {&caller, this})
        side->SendSocialEvent("phone", Answered, AnswerEvent(m_role->id, proto::EnumPhoneAnswer_Accept));
}

void Visit::HangUp() {
    const uint64_t partner = std::exchange(m_callPartner, 0);
    m_calling = false;
    if (!m_role || partner == 0) return;
    const std::string room = CallRoomName(m_role->id, partner);
    m_rooms.Close(room);
    Role* other = m_town.FindRole(partner);
    if (other && other->IsResident()) other->partners[m_role->id] = Goodbye;
    if (!other || !other->visit || other->visit->m_callPartner != m_role->id) return;
    other->visit->m_callPartner = 0;
    other->visit->m_calling = false;
    proto::SCMsgPhoneHungUpUpd ended;
    Set(*ended.mutable_msghungupobjid(), m_role->id, object::Player);
    ended.set_roomname(room);
    other->visit->SendSocialEvent("phone", HungUp, ended);
}

}  // namespace outside::world
