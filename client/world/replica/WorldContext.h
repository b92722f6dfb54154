#pragma once

#include <optional>

#include "client/world/protocol/IWorldService.h"
#include "client/world/replica/NpcInfo.h"
#include "client/world/replica/PlayerInfo.h"
#include "engine/base/JsonData.h"

namespace QELBase::Proto {
class CSCliBodyPartChgPosReq;
class CSCliPlayerWalkReq;
class SCEnterWordSpaceUpd;
class SCInteractionUpd;
class SCMsgNearbyUpd;
class SCRoleListRes;
namespace GameObject {
class MsgAnyMapObject;
class MsgWorldSpace;
}  // namespace GameObject
}  // namespace QELBase::Proto

namespace Telvo::Zuzi::QEL::World::Core {

/// The client's picture of the world it is in: the account's roles, the own player, where it is, and who and
/// what is near it.
///
/// The world service owns one, feeds it the world server's messages and reads its answers from it. A nearby
/// player or NPC is one object for as long as it is near, so who subscribed to it on entry keeps hearing it.
/// What can't be read, or a listener that throws, costs one line in the log; the rest of a message still
/// counts, since the server doesn't repeat it. Main thread only.
class WorldContext {
    using WorldEventList = Protocol::WorldEventList;

public:
    /// The command that tells that the account signed in elsewhere.
    static constexpr std::string_view strReplaceLogout = "$replace_logout";

    /// When each avatar may be used, from the last role list; a JSON array, or none.
    engine::JsonData AvatarExpire;
    std::vector<std::shared_ptr<Protocol::PlayerInfo>> RoleList;
    std::shared_ptr<Protocol::WorldInfo> CurrentWorld;
    std::shared_ptr<Protocol::SpaceInfo> CurrentSpace;
    /// The space's variables as JSON; empty when it has none.
    std::string CurrentSpaceInitParams;
    /// 0 when the space is no copy.
    uint64_t CurrentSpaceCopyId = 0;
    // Where the own player entered. The rotation is the last one that an entry brought.
    engine::Vector3 InitPosition;
    std::optional<engine::Quaternion> InitRotation;
    /// How often the user was banned from chat, and for how many seconds more from the entry on.
    int64_t ForbidCnt = 0;
    int64_t UnForbidTime = 0;
    /// Server time of the last entry in milliseconds.
    uint64_t EnterWorldSpaceTimestamp = 0;

    /// The role in use; none before one is chosen.
    const std::shared_ptr<Protocol::PlayerInfo>& CurrentPlayer() const { return selectedPlayer; }
    const Protocol::PlayerDictionary& NearByPlayers() const { return nearByPlayers; }
    const Protocol::NpcDictionary& NearByObjects() const { return nearByObjects; }

    // --- What the world service hands over. `worldEvent` hears the client's own events, 1000 to 1004; who
    // it lists when the call begins hears all of that call.

    /// Throws and changes nothing when the message lacks the own player.
    std::shared_ptr<Protocol::EnterWorldUpd> SolveEnterWorldUpd(
        const QELBase::Proto::SCEnterWordSpaceUpd& msg, uint64_t timeStamp);
    /// None for a space that a message lacks.
    std::shared_ptr<Protocol::SpaceChangedUpd> ExtractSpaceParam(
        const QELBase::Proto::GameObject::MsgWorldSpace& space);
    void UpdateRoleList(const QELBase::Proto::SCRoleListRes& roleList);
    /// Removals first, then additions and changes.
    void SolveNearByUpd(const QELBase::Proto::SCMsgNearbyUpd& msg, WorldEventList worldEvent);
    /// Of the own player or one near it; of anybody else it is ignored.
    void SolvePlayerChanged(const std::shared_ptr<Protocol::PlayerInfo>& mp);
    void SolveInteractionUpd(const QELBase::Proto::SCInteractionUpd& msg, WorldEventList worldEvent);
    // Both throw when the message lacks the player, the way or the pose.
    void SolvePlayerWalk(const QELBase::Proto::CSCliPlayerWalkReq& message);
    void SolveBodyChange(const QELBase::Proto::CSCliBodyPartChgPosReq& message);

    /// Without events.
    void ClearNearby();
    /// The account left. What it said about the space and the ban stays until the next entry.
    void Clear();

private:
    void FindPlayerAndSet(uint64_t instanceId);
    void TakeChatBan(const Protocol::PlayerInfo& player);
    void ProcNearby(const QELBase::Proto::GameObject::MsgAnyMapObject& nearbyObj,
                    const WorldEventList& worldEvent);

    std::shared_ptr<Protocol::PlayerInfo> selectedPlayer;
    Protocol::PlayerDictionary nearByPlayers;
    Protocol::NpcDictionary nearByObjects;
    /// Whose chat ban is known.
    uint64_t m_enteredId = 0;
};

}  // namespace Telvo::Zuzi::QEL::World::Core
