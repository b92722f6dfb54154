// Lets clients log in, and lets them continue a visit whose connection broke.

#include <algorithm>
#include <chrono>
#include <sstream>

#include "outside/server/Certificate.h"
#include "outside/server/Clock.h"
#include "outside/server/Limits.h"
#include "outside/server/world/Visit.h"

namespace outside::world {

namespace {

/// Returns the space with this copy (instance), or null if there's none.
const Space* FindSpaceByCopy(uint64_t copyId) {
    const auto found = std::ranges::find(Spaces, copyId, &Space::CopyId);
    return found == std::end(Spaces) ? nullptr : found;
}

}  // namespace

// --- Signing in

/// Arguments: kind of login ("direct" skips the queue), account, token, debug flag, extra information, and
/// the device's name.
void Visit::Login(const Json& arguments) {
    const std::string account = TextOf(arguments.at(1)), token = TextOf(arguments.at(2));
    if (!m_server.Options().accounts->IsValidToken(account, token)) {
        constexpr int TokenRefused = 10001, InvalidToken = proto::InvalidToken;
        // Clients expect a text as this event's data. Without a message, the text is empty.
        constexpr bool HasData = true;
        Send("world", LoginFailed, nullptr,
             {{"error", TokenRefused}, {"detail", InvalidToken}, {"data", HasData}});
        return;
    }

    // Give up an earlier login on this connection.
    SignOut();
    m_account = account;
    m_resumeToken = RandomKey(16);
    // On a headset, the device's name contains "headset". The name is the last argument.
    m_isHeadset = TextOf(arguments.back()).find("headset") != std::string::npos;

    const bool skipsQueue = arguments.at(0) == "direct";
    if (skipsQueue) {
        FinishLogin(DirectLogin);
    } else {
        SendEvent(QueueConnected);
        SendEvent(QueueStarted);
        const uint32_t usersAhead = m_server.Options().queue;
        AdvanceQueue(usersAhead);
    }
}

/// Simulates a queue of users who want to enter the world: tells the client how many are ahead of it, counts
/// down to 0, and then finishes the login.
void Visit::AdvanceQueue(uint32_t usersAhead) {
    if (usersAhead == 0) {
        SendEvent(QueueSuccess);
        FinishLogin(LoginSuccess);
        return;
    }
    proto::SCMsgLeftUsrCountUpd queue;
    queue.set_nleftusrbefore(usersAhead);
    SendEvent(QueueProgress, queue);

    const std::chrono::milliseconds timePerUser = m_server.Options().queuePace;
    if (timePerUser.count() == 0) {
        AdvanceQueue(usersAhead - 1);
        return;
    }
    m_server.After(timePerUser, [this, usersAhead, alive = m_alive] {
        const bool isStillSignedIn = *alive && !m_account.empty();
        if (isStillSignedIn) AdvanceQueue(usersAhead - 1);
    });
}

/// `success`: the event that tells the client about the login, which is LoginSuccess or DirectLogin.
void Visit::FinishLogin(WorldEvent success) {
    SignOutOtherClients();
    // After a new login, clients can't continue an earlier visit any more.
    m_town.interruptedVisits.erase(m_account);
    SendEvent(WorldConnected);

    // From `time`, the client knows how far its clock is off. With `resume`, it can continue this visit if
    // the connection breaks.
    const Json session = {{"time", UtcMilliseconds()}, {"resume", m_account + " " + m_resumeToken}};
    if (success == DirectLogin) {
        // The protocol has numbers for accounts, not texts.
        proto::CSMsgLoginRes login;
        login.set_nuserid(std::hash<std::string>()(m_account));
        Send("world", DirectLogin, &login, session);
    } else {
        Send("world", LoginSuccess, nullptr, session);
    }
}

/// Signs out other clients with the same account, since an account can be signed in only once.
void Visit::SignOutOtherClients() {
    for (Visit* other : std::set<Visit*>(m_town.visits)) {
        if (other == this || other->m_account != m_account) continue;
        proto::SCInteractionUpd replaced;
        replaced.set_strcmd("$replace_logout");
        other->SendEvent(Interaction, replaced);
        other->SignOut();
    }
}

/// Calls ReleaseRole(), and signs the account out. The client must sign in again before it can send other
/// requests.
void Visit::SignOut() {
    ReleaseRole();
    m_account.clear();
    m_resumeToken.clear();
}

// --- Continuing a visit after its connection has broken

void Visit::OnConnectionLost() {
    HangUp();
    // Nobody is signed in, or the visit has been saved already.
    if (m_resumeToken.empty()) return;

    m_town.interruptedVisits[m_account] = CurrentState();
    m_resumeToken.clear();
    LeaveSpace();

    // Limit the memory that lost connections can cost.
    if (m_town.interruptedVisits.size() > limits::InterruptedVisits) {
        const auto since = [](const auto& entry) { return entry.second.since; };
        const auto oldest = std::ranges::min_element(m_town.interruptedVisits, {}, since);
        m_town.interruptedVisits.erase(oldest);
    }
}

/// Returns what the server needs to continue this visit over a new connection.
Town::InterruptedVisit Visit::CurrentState() {
    Town::InterruptedVisit state;
    state.resumeToken = m_resumeToken;
    state.copyId = m_copyId;
    state.gotSpaceEvents = m_getsSpaceEvents;
    state.channels = m_channels;
    if (m_role) {
        state.role = m_role->id;
        state.placedObjects = m_town.ObjectsPlacedBy(*m_role);
    }
    if (const Entity* own = OwnEntity()) state.entity = *own;
    // Remember the objects in the player's copy (instance) of the space. When the client returns, it's told
    // which of them are gone.
    for (const auto& [id, entity] : m_town.entities) {
        const bool isObject = !entity.role;
        if (isObject && entity.copy == m_copyId) state.objects.insert(id);
    }
    return state;
}

/// Continues a visit whose connection broke: the player is in the same space again, with the same people
/// around. The argument is the secret text `resume` that the client got after its login.
void Visit::Resume(const Json& arguments, const Answer& answer) {
    std::istringstream text(TextOf(arguments.at(0)));
    std::string account, resumeToken;
    text >> account >> resumeToken;
    // If the server hasn't noticed yet that the connection broke, this also saves the visit.
    CloseOldConnection(account, resumeToken);

    const auto found = m_town.interruptedVisits.find(account);
    const bool canContinue =
        found != m_town.interruptedVisits.end() && found->second.resumeToken == resumeToken;
    if (!canContinue) return answer.SendStatus(NotFound);
    answer.SendStatus(proto::Success);

    // Give up an earlier login on this connection.
    SignOut();
    m_account = account;
    m_resumeToken = resumeToken;
    const Town::InterruptedVisit before = std::move(found->second);
    m_town.interruptedVisits.erase(found);
    Role* role = m_town.FindRole(before.role);
    const bool hadChosenRole = role != nullptr;
    if (!hadChosenRole) return;

    m_isHeadset = role->platform == Role::Headset;
    SwitchRole(*role);
    for (const Entity& object : before.placedObjects) m_town.Add(object);
    m_channels = before.channels;
    m_town.friendships.SendFriendList(*role);
    m_town.friendships.SendReceivedRequests(*role);
    ReturnToSpace(before);
}

/// Closes the connection that the client has used for this visit until now, since the server may not have
/// noticed yet that it's broken.
void Visit::CloseOldConnection(const std::string& account, const std::string& resumeToken) {
    // Connections on which nobody is signed in have an empty token, too. Leave them open.
    if (resumeToken.empty()) return;
    // A delayed request may come from the client's previous attempt to continue. It then closes the client's
    // new connection. That does no harm: the client continues the visit once more.
    for (Visit* other : std::set<Visit*>(m_town.visits)) {
        const bool isSameVisit = other->m_account == account && other->m_resumeToken == resumeToken;
        if (!isSameVisit) continue;
        other->OnConnectionLost();
        other->m_socket.Close();
    }
}

/// Brings the player back to where it was when the connection broke.
void Visit::ReturnToSpace(const Town::InterruptedVisit& before) {
    // Set `m_copyId` before EnterSpace(). If it isn't 0, EnterSpace() first tells the client to forget all
    // players and objects that it knows.
    m_copyId = before.copyId;

    // Let the player enter the space anew if somebody else has taken their seat. Do the same if the
    // connection broke while they were still entering: the client may not have received the event Entered.
    const Space* space = FindSpaceByCopy(before.copyId);
    const uint32_t seat = before.entity.seat;
    const bool hasLostSeat = seat != 0 && m_town.IsSeatTaken(before.copyId, seat);
    if (space && (!before.gotSpaceEvents || hasLostSeat)) {
        EnterSpace(*space);
        return;
    }

    m_getsSpaceEvents = before.gotSpaceEvents;
    const bool wasInSpace = m_getsSpaceEvents;
    if (!wasInSpace) return;
    m_town.Add(before.entity);
    // The client still has the players and objects from before. Tell it which ones have left, and send the
    // current state of the others.
    SendDepartures(before.objects);
    SendNearbyObjects();
}

/// After a broken connection, tells the client which players, and which of these `objects`, aren't in its
/// space any more.
void Visit::SendDepartures(const std::set<uint64_t>& objects) {
    proto::SCMsgNearbyUpd departures;
    const auto addIfGone = [&](uint64_t id, object::EnumGameObjectType type) {
        const auto entity = m_town.entities.find(id);
        const bool isHere = entity != m_town.entities.end() && entity->second.copy == m_copyId;
        if (!isHere) Set(*departures.add_arrdelids(), id, type);
    };
    // Check all roles, not only those that were here when the server noticed the broken connection: the
    // client may already have missed that others left before that.
    for (const auto& [id, role] : m_town.roles) addIfGone(id, object::Player);
    // Clients get all objects as "NPCs".
    for (const uint64_t id : objects) addIfGone(id, object::Npc);
    SendEvent(NearbyUpd, departures);
}

}  // namespace outside::world
