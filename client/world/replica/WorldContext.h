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
class MsgNpc;
class MsgPlayer;
class MsgWorldSpace;
}  // namespace GameObject
}  // namespace QELBase::Proto

namespace Telvo::Zuzi::QEL::World::Core {

/// The client's copy of the world's state: the account's roles (the user's characters), the local player, the
/// current space, and the players and NPCs nearby.
///
/// The world service owns the only instance, and passes the server's messages to it. While a player or NPC is
/// nearby, its record stays the same object, so subscriptions to its events stay valid.
///
/// If a part of a message can't be read, or a listener throws, that is logged. The rest of the message still
/// takes effect, because the server doesn't repeat it. Main thread only.
class WorldContext {
    using WorldEventList = Protocol::WorldEventList;

public:
    /// Command with which the server reports that the account has logged in on another device.
    static constexpr std::string_view strReplaceLogout = "$replace_logout";
    /// Returns whether a message is that command. It has no receivers then.
    static bool IsReplaceLogout(const QELBase::Proto::SCInteractionUpd& msg);

    /// When each avatar may be used: a JSON array from the last list of the user's characters, or null.
    engine::JsonData AvatarExpire;
    std::vector<std::shared_ptr<Protocol::PlayerInfo>> RoleList;
    std::shared_ptr<Protocol::WorldInfo> CurrentWorld;
    std::shared_ptr<Protocol::SpaceInfo> CurrentSpace;
    /// The space's variables as JSON; empty if there are none.
    std::string CurrentSpaceInitParams;
    /// Id of the space's copy (its instance) that the user is in; 0 if the user isn't in a copy.
    uint64_t CurrentSpaceCopyId = 0;
    // Position and rotation at which the user entered the space. InitRotation keeps its old value if the
    // server sends no rotation.
    engine::Vector3 InitPosition;
    std::optional<engine::Quaternion> InitRotation;
    /// `ForbidCnt`: how often the user was banned from the chat. `UnForbidTime`: seconds from the entry into
    /// the space until the ban ends.
    int64_t ForbidCnt = 0;
    int64_t UnForbidTime = 0;
    /// Server time when the user last entered a space, in milliseconds since 1970.
    uint64_t EnterWorldSpaceTimestamp = 0;

    /// Returns the local player; null until the list of the user's characters has arrived or the user has
    /// entered a space.
    const std::shared_ptr<Protocol::PlayerInfo>& CurrentPlayer() const { return selectedPlayer; }
    const Protocol::PlayerDictionary& NearByPlayers() const { return nearByPlayers; }
    const Protocol::NpcDictionary& NearByObjects() const { return nearByObjects; }

    // --- Messages from the server, which WorldService passes on. Functions with a parameter `worldEvent`
    // also use it to raise the client's own events, types 1000 to 1004. `worldEvent` is a copy of the event:
    // if a listener is added or removed while a message is handled, that takes effect with the next message.

    /// Handles the entry into a space, and returns the data for the event's listeners. If the message doesn't
    /// contain the local player, throws and changes nothing.
    std::shared_ptr<Protocol::EnterWorldUpd> SolveEnterWorldUpd(
        const QELBase::Proto::SCEnterWordSpaceUpd& msg, uint64_t timeStamp);
    /// Stores and returns the variables and the copy id of `space`. Returns null if the message didn't
    /// contain the space.
    std::shared_ptr<Protocol::SpaceChangedUpd> ExtractSpaceParam(
        const QELBase::Proto::GameObject::MsgWorldSpace& space);
    /// Stores the list of the user's characters, and makes the first one the local player.
    void UpdateRoleList(const QELBase::Proto::SCRoleListRes& roleList);
    /// Updates the players and NPCs nearby, and tells the listeners of `worldEvent` who appears and who
    /// leaves. Handles removals first, then additions and changes.
    void SolveNearByUpd(const QELBase::Proto::SCMsgNearbyUpd& msg, WorldEventList worldEvent);
    /// Updates the local player or a nearby one. Ignores players who aren't nearby.
    void SolvePlayerChanged(const std::shared_ptr<Protocol::PlayerInfo>& mp);
    /// Passes a command of the server to the players and NPCs that it's for. If the command says that the
    /// account has logged in on another device, raises REPLACE_LOGOUT and clears the state.
    void SolveInteractionUpd(const QELBase::Proto::SCInteractionUpd& msg, WorldEventList worldEvent);
    // The next two functions throw if the message doesn't contain the player, the move or the pose.
    void SolvePlayerWalk(const QELBase::Proto::CSCliPlayerWalkReq& message);
    void SolveBodyChange(const QELBase::Proto::CSCliBodyPartChgPosReq& message);

    /// Removes all nearby players and NPCs. Raises no events.
    void ClearNearby();
    /// Resets the state when the account's session ends. The other members are updated by the next role list
    /// (AvatarExpire) and by the next entry into a space.
    void Clear();

private:
    void StoreSpaceParams(const QELBase::Proto::GameObject::MsgWorldSpace& space);
    std::shared_ptr<Protocol::EnterWorldUpd> MakeEnterWorldUpd(
        const QELBase::Proto::SCEnterWordSpaceUpd& msg) const;
    void SelectFirstRole();
    /// Makes the user's character with this id the local player. Does nothing if RoleList doesn't have it.
    void FindPlayerAndSet(uint64_t instanceId);
    void UpdateLocalPlayer(const std::shared_ptr<Protocol::PlayerInfo>& player);
    void UpdateChatBan(const Protocol::PlayerInfo& player);
    void ProcNearby(const QELBase::Proto::GameObject::MsgAnyMapObject& nearbyObj,
                    const WorldEventList& worldEvent);
    void AddOrUpdatePlayer(const QELBase::Proto::GameObject::MsgPlayer& message,
                           const WorldEventList& worldEvent);
    void AddOrUpdateNpc(const QELBase::Proto::GameObject::MsgNpc& message, const WorldEventList& worldEvent);

    std::shared_ptr<Protocol::PlayerInfo> selectedPlayer;
    Protocol::PlayerDictionary nearByPlayers;
    Protocol::NpcDictionary nearByObjects;
    /// Id of the player that ForbidCnt and UnForbidTime belong to.
    uint64_t m_lastEnteredId = 0;
};

}  // namespace Telvo::Zuzi::QEL::World::Core
