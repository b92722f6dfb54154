// Calls. One of the residents takes them and says back what it hears, the others are busy.

#include <algorithm>

#include "outside/server/world/Visit.h"

namespace outside::world {

namespace {

enum PhoneEvent { Ringing = 0, Answered = 1, HungUp = 2 };

/// A resident lets it ring for so long.
constexpr auto RingingTime = std::chrono::milliseconds(1800);
/// So many steps of theirs they look at a caller who is near: at most an hour, and a moment after the call.
constexpr int WhileTheyTalk = 7200, Goodbye = 6;

std::string RoomOf(uint64_t one, uint64_t other) {
    return "call-" + std::to_string(std::min(one, other)) + "-" + std::to_string(std::max(one, other));
}

proto::SCMsgPhoneAnswerUpd AnswerOf(uint64_t role, proto::EnumPhoneAnswer how) {
    proto::SCMsgPhoneAnswerUpd answered;
    Set(*answered.mutable_msgdstobjid(), role, object::Player);
    answered.set_enumanswer(how);
    return answered;
}

/// What a caller hears of somebody who hasn't accepted.
proto::EnumPhoneAnswer RefusalFor(int reason) {
    const bool isKnown =
        reason == proto::EnumPhoneAnswer_TimeoutRefuse || reason == proto::EnumPhoneAnswer_OnCalling;
    return isKnown ? static_cast<proto::EnumPhoneAnswer>(reason) : proto::EnumPhoneAnswer_Refuse;
}

}  // namespace

const Visit::Requests Visit::CallRequests = {
    {"world_phone_hang_up", [](Visit& visit, const Json&, const Answer&) { visit.HangUp(); }},
    {"world_phone_call",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         Role* other = visit.m_town.FindRole(arguments.at(0));
         if (!other || other == &own || (!other->visit && !other->account.empty()))
             return answer.Status(NotFound);
         // Who calls its caller accepts the call.
         const bool accepts = other->visit && visit.m_partner == other->id && other->visit->m_calling;
         if (!accepts) visit.HangUp();
         proto::SCMsgPhoneCallRes room;
         room.set_roomname(RoomOf(own.id, other->id));
         const bool busy = !accepts && other->visit && other->visit->m_partner != 0;
         if (!busy) room.set_chattoken(visit.m_rooms.Admit(room.roomname(), rooms::Kind::Call, own.id));
         answer.Message(room);
         if (accepts) return visit.Accept(*other->visit);
         if (busy)
             return visit.Social("phone", Answered, AnswerOf(other->id, proto::EnumPhoneAnswer_OnCalling));
         visit.m_partner = other->id;
         if (!other->visit) {
             visit.m_server.After(RingingTime, [&visit, alive = visit.m_alive, resident = other->id] {
                 if (*alive && visit.m_partner == resident) visit.AnswerAs(resident);
             });
             return;
         }
         other->visit->m_partner = own.id;
         visit.m_calling = true;
         proto::SCMsgPhoneCallUpd ringing;
         Set(*ringing.mutable_msgsrcobjid(), own.id, object::Player);
         other->visit->Social("phone", Ringing, ringing);
     }},
    {"world_phone_answer",
     [](Visit& visit, Role& own, const Json& arguments, const Answer& answer) {
         Role* caller = visit.m_town.FindRole(arguments.at(0));
         if (!caller || !caller->visit || visit.m_partner != caller->id) return answer.Status(NotFound);
         const bool accepts = arguments.at(1).get<int>() != 0;
         const proto::EnumPhoneAnswer refusal = RefusalFor(arguments.at(2));
         proto::SCMsgPhoneAnswerRes room;
         room.set_roomname(RoomOf(own.id, caller->id));
         if (accepts) room.set_chattoken(visit.m_rooms.Admit(room.roomname(), rooms::Kind::Call, own.id));
         answer.Message(room);
         if (accepts) return visit.Accept(*caller->visit);
         caller->visit->Social("phone", Answered, AnswerOf(own.id, refusal));
         caller->visit->m_partner = visit.m_partner = 0;
         caller->visit->m_calling = false;
         visit.m_rooms.Close(room.roomname());
     }},
};

void Visit::AnswerAs(uint64_t resident) {
    const std::string room = RoomOf(m_role->id, resident);
    const bool accepts = resident == m_town.answersCalls;
    if (accepts) {
        m_town.Address(*m_role, resident, WhileTheyTalk);
        m_rooms.Echo(room, resident);
    } else {
        m_rooms.Close(room);
        m_partner = 0;
    }
    Social("phone", Answered,
           AnswerOf(resident, accepts ? proto::EnumPhoneAnswer_Accept : proto::EnumPhoneAnswer_Refuse));
}

void Visit::Accept(Visit& caller) {
    caller.m_calling = false;
    for (Visit* side : {&caller, this})
        side->Social("phone", Answered, AnswerOf(m_role->id, proto::EnumPhoneAnswer_Accept));
}

void Visit::HangUp() {
    const uint64_t partner = std::exchange(m_partner, 0);
    m_calling = false;
    if (!m_role || partner == 0) return;
    const std::string room = RoomOf(m_role->id, partner);
    m_rooms.Close(room);
    Role* other = m_town.FindRole(partner);
    if (other && other->LivesHere()) other->partners[m_role->id] = Goodbye;
    if (!other || !other->visit || other->visit->m_partner != m_role->id) return;
    other->visit->m_partner = 0;
    other->visit->m_calling = false;
    proto::SCMsgPhoneHungUpUpd ended;
    Set(*ended.mutable_msghungupobjid(), m_role->id, object::Player);
    ended.set_roomname(room);
    other->visit->Social("phone", HungUp, ended);
}

}  // namespace outside::world
