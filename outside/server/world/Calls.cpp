// Handlers of the requests about voice calls. Users can also call residents, the characters that the server
// controls: one resident accepts and repeats what the user says, all others refuse.

#include <algorithm>

#include "outside/server/world/Visit.h"

namespace outside::world {

namespace {

enum PhoneEvent { Ringing = 0, Answered = 1, HungUp = 2 };

/// How long a call rings before a resident answers it.
constexpr auto RingingTime = std::chrono::milliseconds(1800);
/// For how many steps, of half a second each, the called resident looks at the caller, if the caller is
/// nearby. `CallSteps`: during the call, for at most an hour. `GoodbyeSteps`: after the call, for three
/// seconds.
constexpr int CallSteps = 7200, GoodbyeSteps = 6;

std::string CallRoomName(uint64_t one, uint64_t other) {
    return "call-" + std::to_string(std::min(one, other)) + "-" + std::to_string(std::max(one, other));
}

/// Returns the event that tells clients how the called player or resident has answered.
proto::SCMsgPhoneAnswerUpd AnswerEvent(uint64_t calledRole, proto::EnumPhoneAnswer how) {
    proto::SCMsgPhoneAnswerUpd answered;
    Set(*answered.mutable_msgdstobjid(), calledRole, object::Player);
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

// --- Calling

/// Argument: the role id of another user or of a resident.
void Visit::StartCall(Role& own, const Json& arguments, const Answer& answer) {
    Role* other = m_town.FindRole(arguments.at(0));
    const bool canBeCalled = other && other != &own && other->IsOnline();
    if (!canBeCalled) return answer.SendStatus(NotFound);

    // If the other user is calling this one at the same time, accept that call. Otherwise, the new call
    // replaces the current one.
    const bool isCalledByOther = other->visit && m_callPartner == other->id && other->visit->m_waitsForAnswer;
    if (!isCalledByOther) HangUp();
    const bool isBusy = !isCalledByOther && other->visit && other->visit->m_callPartner != 0;

    proto::SCMsgPhoneCallRes response;
    response.set_roomname(CallRoomName(own.id, other->id));
    // Without a call, nobody needs a token for its room.
    if (!isBusy) response.set_chattoken(m_rooms.IssueToken(response.roomname(), rooms::Kind::Call, own.id));
    answer.SendMessage(response);

    if (isCalledByOther)
        AcceptCall(*other->visit);
    else if (isBusy)
        SendSocialEvent("phone", Answered, AnswerEvent(other->id, proto::EnumPhoneAnswer_OnCalling));
    else if (other->visit)
        Ring(*other->visit);
    else
        CallResident(other->id);
}

/// Lets the client of another user ring.
void Visit::Ring(Visit& other) {
    m_callPartner = other.m_role->id;
    other.m_callPartner = m_role->id;
    m_waitsForAnswer = true;
    proto::SCMsgPhoneCallUpd ringing;
    Set(*ringing.mutable_msgsrcobjid(), m_role->id, object::Player);
    other.SendSocialEvent("phone", Ringing, ringing);
}

/// Calls a resident, who answers after a moment.
void Visit::CallResident(uint64_t resident) {
    m_callPartner = resident;
    m_server.After(RingingTime, [this, alive = m_alive, resident] {
        const bool isStillCalling = *alive && m_callPartner == resident;
        if (isStillCalling) AnswerAsResident(resident);
    });
}

/// Answers the client's call to a resident. One resident accepts calls and repeats what the user says, all
/// others refuse them.
void Visit::AnswerAsResident(uint64_t resident) {
    const std::string room = CallRoomName(m_role->id, resident);
    const bool accepts = resident == m_town.callableResident;
    if (accepts) {
        // If the caller is nearby, the resident looks at them during the call.
        m_town.StartTalk(*m_role, resident, CallSteps);
        m_rooms.EnableEcho(room, resident);
    } else {
        m_rooms.Close(room);
        m_callPartner = 0;
    }
    const auto how = accepts ? proto::EnumPhoneAnswer_Accept : proto::EnumPhoneAnswer_Refuse;
    SendSocialEvent("phone", Answered, AnswerEvent(resident, how));
}

// --- Answering

/// Arguments: the caller's role id, whether the user accepts the call, and the reason if they refuse it.
void Visit::AnswerCall(Role& own, const Json& arguments, const Answer& answer) {
    Role* caller = m_town.FindRole(arguments.at(0));
    const bool isCalling = caller && caller->visit && m_callPartner == caller->id;
    if (!isCalling) return answer.SendStatus(NotFound);

    const bool accepts = arguments.at(1).get<int>() != 0;
    const proto::EnumPhoneAnswer refusal = RefusalFor(arguments.at(2));
    proto::SCMsgPhoneAnswerRes response;
    response.set_roomname(CallRoomName(own.id, caller->id));
    if (accepts) response.set_chattoken(m_rooms.IssueToken(response.roomname(), rooms::Kind::Call, own.id));
    answer.SendMessage(response);

    if (accepts)
        AcceptCall(*caller->visit);
    else
        RefuseCall(*caller->visit, refusal);
}

/// Accepts the call from `caller`. Tells both clients, since they wait for the answer before they enter the
/// call's room.
void Visit::AcceptCall(Visit& caller) {
    caller.m_waitsForAnswer = false;
    for (Visit* side : {&caller, this})
        side->SendSocialEvent("phone", Answered, AnswerEvent(m_role->id, proto::EnumPhoneAnswer_Accept));
}

/// Ends a call that the user hasn't accepted. The caller is told the reason.
void Visit::RefuseCall(Visit& caller, proto::EnumPhoneAnswer reason) {
    const std::string room = CallRoomName(m_role->id, caller.m_role->id);
    caller.SendSocialEvent("phone", Answered, AnswerEvent(m_role->id, reason));
    caller.m_callPartner = 0;
    caller.m_waitsForAnswer = false;
    m_callPartner = 0;
    m_rooms.Close(room);
}

// --- Ending a call

/// Ends the client's current call, if there is one, and tells the other side.
void Visit::HangUp() {
    const uint64_t partner = std::exchange(m_callPartner, 0);
    m_waitsForAnswer = false;
    const bool wasInCall = m_role && partner != 0;
    if (!wasInCall) return;

    const std::string room = CallRoomName(m_role->id, partner);
    m_rooms.Close(room);
    Role* other = m_town.FindRole(partner);
    if (!other) return;
    // A resident looks at the caller for a moment longer.
    if (other->IsResident()) other->talkStepsLeft[m_role->id] = GoodbyeSteps;

    // Tell the other user, if they are still in this call.
    const bool isOtherInCall = other->visit && other->visit->m_callPartner == m_role->id;
    if (!isOtherInCall) return;
    other->visit->m_callPartner = 0;
    other->visit->m_waitsForAnswer = false;
    proto::SCMsgPhoneHungUpUpd ended;
    Set(*ended.mutable_msghungupobjid(), m_role->id, object::Player);
    ended.set_roomname(room);
    other->visit->SendSocialEvent("phone", HungUp, ended);
}

const Visit::Handlers Visit::CallHandlers = {
    {"world_phone_hang_up", [](Visit& visit, const Json&, const Answer&) { visit.HangUp(); }},
    {"world_phone_call", &Visit::StartCall},
    {"world_phone_answer", &Visit::AnswerCall},
};

}  // namespace outside::world
