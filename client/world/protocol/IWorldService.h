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

// No operation checks its arguments; what the server thinks of them comes back as a status or an event.

class IAccount {
public:
    virtual ~IAccount() = default;

    // A login has no answer of its own: progress and outcome arrive as world events 0 to 7.

    /// `kavro`: the cookie of a web session.
    virtual void Login(const Text& kavro, bool debug, const Text& extraInfo) = 0;
    virtual void Login(const Text& vrAccountId, const Text& token, bool debug, const Text& extraInfo) = 0;
    /// Past the queue, straight to a world server.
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
    /// A value without its `has` flag stays as it is.
    virtual void ChangeRole(const Text& name, bool hasStaticId, uint64_t staticId, bool hasGender,
                            int32_t gender, bool hasFaceModeId, uint32_t faceModeId,
                            const std::vector<uint8_t>& faces, const Text& equipment, const Text& surfaceEx,
                            Function::Callback<ChangeRoleResponse> func) = 0;
    virtual void ActiveRole(Function::Callback<> func) = 0;
    /// 0 before a role is chosen.
    virtual uint64_t GetCurrentRoleId() = 0;
};

class IWorldSpace {
public:
    virtual ~IWorldSpace() = default;

    virtual void GetWorldList(Function::Callback<WorldList> func) = 0;
    virtual void GetSpaceList(uint64_t worldId, Function::Callback<SpaceList> func) = 0;
    /// The entry itself is told by world events 8 and 9.
    virtual void EnterWorld(uint64_t worldId, uint64_t spaceId, uint64_t copyId, const Text& msgEx,
                            Function::Callback<EnterWorldResponse> func) = 0;
    virtual void LeaveWorld(Function::Callback<> func) = 0;
    virtual void DisconnectWorldServer() = 0;
};

class IBackpack {
public:
    virtual ~IBackpack() = default;

    virtual void UseProp(uint64_t id, Function::Callback<> func) = 0;
    /// Takes the mark of a new item off.
    virtual void PackItemDelNew(uint64_t itemId, Function::Callback<> func) = 0;
    virtual void PackItemsDelNew(const std::vector<uint64_t>& ids, Function::Callback<> func) = 0;
    /// The balance arrives as a change of the own player.
    virtual void GetCoin(Function::Callback<> func) = 0;
};

class ITask {
public:
    virtual ~ITask() = default;

    // Reports of what the user did, for tasks that ask for it.
    virtual void FriendInteractionToServer(Function::Callback<> func) = 0;
    virtual void ShareToServer(Function::Callback<> func) = 0;
    virtual void TakePhotoToServer(Function::Callback<> func) = 0;
    virtual void CommitTask(uint64_t taskId, Function::Callback<> func) = 0;
};

class IPlayer {
public:
    virtual ~IPlayer() = default;

    /// `walkAction`: an EWalkAction.
    virtual void PlayerWalk(float targetPositionX, float targetPositionY, float targetPositionZ,
                            float targetDirectionX, float targetDirectionY, float targetDirectionZ,
                            int32_t walkAction, Function::Callback<> func) = 0;
    /// The same, relative to the vehicle.
    virtual void PlayerRelativeWalk(float targetPositionX, float targetPositionY, float targetPositionZ,
                                    float targetDirectionX, float targetDirectionY, float targetDirectionZ,
                                    int32_t walkAction, Function::Callback<> func) = 0;
    virtual void PlayerPose(int32_t partId, float positionX, float positionY, float positionZ,
                            float directionX, float directionY, float directionZ,
                            Function::Callback<> func) = 0;
    virtual void IntimacyDo(uint64_t toRoleId, const Text& actName, Function::Callback<> func) = 0;
    /// None before a role is chosen.
    virtual std::shared_ptr<PlayerInfo> GetCurrentPlayer() = 0;
    /// None when that player isn't near.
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
    /// To another space of the current world.
    virtual void TransferScene(uint64_t sceneId, Function::Callback<InteractionResponse> func) = 0;
    /// None when no such object is near.
    virtual std::shared_ptr<NpcInfo> GetNearbyNpc(uint64_t id) = 0;
    virtual const NpcDictionary& GetNearByNpcDictionary() = 0;
};

/// The session with the world servers: login, roles, worlds and spaces, the own player, its belongings, and
/// the objects around it. Main thread only.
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

    /// A listener that throws keeps those after it from hearing this event.
    virtual WorldEventList& WorldEvent() = 0;
    /// Once the frame service has started.
    virtual void Init() = 0;
    /// Before the frame service stops.
    virtual void Uninit() = 0;
    /// The way into the voice room of the current space.
    virtual void GetRtcToken(Function::Callback<ChatTokenResponse> func) = 0;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol
