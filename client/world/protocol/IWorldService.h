#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "client/framework/Service.h"
#include "client/world/protocol/Function.h"
#include "client/world/protocol/WorldEvent.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::World::Protocol {

namespace Defines {

enum class GameObjectType : int32_t;
struct PlayerInfo;
struct NpcInfo;

struct ChangeRoleResponse;
struct ChatTokenResponse;
struct CheckRoleResponse;
struct CreateRoleResponse;
struct EnterWorldResponse;
struct InteractionResponse;
struct RoleList;
struct SpaceList;
struct WorldList;

using PlayerDictionary = engine::OrderedMap<uint64_t, std::shared_ptr<PlayerInfo>>;
using NpcDictionary = engine::OrderedMap<uint64_t, std::shared_ptr<NpcInfo>>;

}  // namespace Defines

// The functions below don't check their arguments. If the server rejects the arguments, the callback gets an
// error status, or a world event reports the failure.

class IAccount {
public:
    virtual ~IAccount() = default;

    // The next three functions have no callback. World events report the progress and the result of a login:
    // LOGIN_SUCCESS (0) to LOGIN_FAILED (7).

    /// Logs in with `kavro`, the cookie of a web session.
    virtual void Login(const Text& kavro, bool debug, const Text& extraInfo) = 0;
    virtual void Login(const Text& vrAccountId, const Text& token, bool debug, const Text& extraInfo) = 0;
    /// Connects directly to a world server, without the login queue.
    virtual void LoginDirect(const Text& ip, uint16_t port, const Text& vrAccountId, const Text& token,
                             bool debug) = 0;
    virtual void Logout(Function::Callback<> func) = 0;
};

class IRole {
public:
    virtual ~IRole() = default;

    virtual void GetRoleList(Function::Callback<RoleList> func) = 0;
    virtual void CheckRoleName(const Text& name, Function::Callback<CheckRoleResponse> func) = 0;
    virtual void CreateRole(const Text& name, uint64_t staticId, int32_t gender, uint32_t faceModeId,
                            const std::vector<uint8_t>& faces, const Text& equipment, const Text& surfaceEx,
                            Function::Callback<CreateRoleResponse> func) = 0;
    /// Changes the user's current role, their character in the world. A value stays unchanged if its `has`
    /// flag is false.
    virtual void ChangeRole(const Text& name, bool hasStaticId, uint64_t staticId, bool hasGender,
                            int32_t gender, bool hasFaceModeId, uint32_t faceModeId,
                            const std::vector<uint8_t>& faces, const Text& equipment, const Text& surfaceEx,
                            Function::Callback<ChangeRoleResponse> func) = 0;
    virtual void ActiveRole(Function::Callback<> func) = 0;
    /// Returns the id of the user's current role, their character in the world. Returns 0 if
    /// GetCurrentPlayer() is null.
    virtual uint64_t GetCurrentRoleId() = 0;
};

class IWorldSpace {
public:
    virtual ~IWorldSpace() = default;

    virtual void GetWorldList(Function::Callback<WorldList> func) = 0;
    virtual void GetSpaceList(uint64_t worldId, Function::Callback<SpaceList> func) = 0;
    /// Asks the server to let the user into a space. `func` gets the response to this request. The world
    /// events ENTER_WORLD_SUCCESS and ENTER_WORLD_FAILED report whether the user has entered.
    virtual void EnterWorld(uint64_t worldId, uint64_t spaceId, uint64_t copyId, const Text& msgEx,
                            Function::Callback<EnterWorldResponse> func) = 0;
    virtual void LeaveWorld(Function::Callback<> func) = 0;
    virtual void DisconnectWorldServer() = 0;
};

class IBackpack {
public:
    virtual ~IBackpack() = default;

    virtual void UseProp(uint64_t id, Function::Callback<> func) = 0;
    /// Marks an item in the backpack as no longer new.
    virtual void PackItemDelNew(uint64_t itemId, Function::Callback<> func) = 0;
    virtual void PackItemsDelNew(const std::vector<uint64_t>& ids, Function::Callback<> func) = 0;
    /// Requests the user's current number of coins. `func` gets only the status. The number arrives later, in
    /// an update of the local player (PlayerInfo::Currency).
    virtual void GetCoin(Function::Callback<> func) = 0;
};

class ITask {
public:
    virtual ~ITask() = default;

    // The next three functions tell the server what the user has done. Some of the tasks that users can
    // accept in the world require these actions.
    virtual void FriendInteractionToServer(Function::Callback<> func) = 0;
    virtual void ShareToServer(Function::Callback<> func) = 0;
    virtual void TakePhotoToServer(Function::Callback<> func) = 0;
    virtual void CommitTask(uint64_t taskId, Function::Callback<> func) = 0;
};

class IPlayer {
public:
    virtual ~IPlayer() = default;

    /// Sends a move of the local player to the server. `walkAction` is a value of EWalkAction.
    virtual void PlayerWalk(float targetPositionX, float targetPositionY, float targetPositionZ,
                            float targetDirectionX, float targetDirectionY, float targetDirectionZ,
                            int32_t walkAction, Function::Callback<> func) = 0;
    /// Does the same as PlayerWalk(), but position and direction are relative to the player's vehicle.
    virtual void PlayerRelativeWalk(float targetPositionX, float targetPositionY, float targetPositionZ,
                                    float targetDirectionX, float targetDirectionY, float targetDirectionZ,
                                    int32_t walkAction, Function::Callback<> func) = 0;
    virtual void PlayerPose(int32_t partId, float positionX, float positionY, float positionZ,
                            float directionX, float directionY, float directionZ,
                            Function::Callback<> func) = 0;
    virtual void IntimacyDo(uint64_t toRoleId, const Text& actName, Function::Callback<> func) = 0;
    /// Returns the local player; null until the list of the user's characters has arrived or the user has
    /// entered a space.
    virtual std::shared_ptr<PlayerInfo> GetCurrentPlayer() = 0;
    /// Returns null if no player with this id is nearby.
    virtual std::shared_ptr<PlayerInfo> GetNearbyPlayer(uint64_t id) = 0;
    virtual const PlayerDictionary& GetNearbyPlayerDictionary() = 0;
};

class INPC {
public:
    virtual ~INPC() = default;

    virtual void NpcRequest(const std::vector<uint64_t>& ids, const Text& cmd,
                            Function::Callback<InteractionResponse> func) = 0;
    virtual void InteractionRequest(uint64_t id, const Text& cmd, GameObjectType type,
                                    Function::Callback<InteractionResponse> func) = 0;
    virtual void CreateNpcObject(uint32_t staticId, float positionX, float positionY, float positionZ,
                                 float directionX, float directionY, float directionZ,
                                 Function::Callback<InteractionResponse> func) = 0;
    virtual void DeleteNpcObject(uint64_t id, Function::Callback<InteractionResponse> func) = 0;
    /// Moves the user to another space of the current world.
    virtual void TransferScene(uint64_t sceneId, Function::Callback<InteractionResponse> func) = 0;
    /// Returns null if no NPC or object with this id is nearby.
    virtual std::shared_ptr<NpcInfo> GetNearbyNpc(uint64_t id) = 0;
    virtual const NpcDictionary& GetNearByNpcDictionary() = 0;
};

/// The user's session on the world servers: login, roles (the user's characters), worlds and spaces, the
/// local player and the user's belongings, and the players and objects nearby. Main thread only.
class IWorldService : public APPFramework::Protocol::IService,
                      public IAccount,
                      public IRole,
                      public IWorldSpace,
                      public IBackpack,
                      public ITask,
                      public IPlayer,
                      public INPC {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"WorldService", "World"}; }

    /// Returns the event that reports what happens in the world. If a listener throws, the listeners after it
    /// miss that event.
    virtual WorldEventList& WorldEvent() = 0;
    /// Call this after IFrameService has started.
    virtual void Init() = 0;
    /// Call this before IFrameService stops.
    virtual void Uninit() = 0;
    /// Requests the room name and the access token of the current space's voice room.
    virtual void GetRtcToken(Function::Callback<ChatTokenResponse> func) = 0;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol
