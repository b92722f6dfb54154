#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/world/records/VariableRecords.h"
#include "engine/base/Vector.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

// Records of worlds and the objects in them. They are shared, not copied, so code that keeps a record sees
// later changes.

enum class GameObjectType : int32_t {
    Unknown = 0,
    Item = 256,
    Player = 513,
    User = 514,
    Npc = 528,
    World = 4096,
    WorldSpace = 4097,
    Area = 4098,
    Copy = 4099,
};

enum class GameObjectGender : int32_t { Male = 0, Female = 1 };

/// Whether a move starts or ends a jump.
enum class EWalkAction : int32_t { None = 0, JumpStart = 1, JumpStop = 2 };

struct ObjectID {
    uint64_t Id = 0;
    /// Stays Unknown in the records of worlds, spaces, players and NPCs, because their classes already tell
    /// the type.
    GameObjectType Type{};
};

struct ObjectInfo : ObjectID {
    std::optional<std::string> Name;
    std::shared_ptr<VarPool> Pool;

    virtual ~ObjectInfo() = default;
    /// Returns a description for the log.
    virtual std::string ToString() const;
};

struct TransformInfo {
    engine::Vector3 Position;
    /// Euler angles in degrees.
    engine::Vector3 Direction;
};

struct MapObjectInfo : ObjectInfo {
    std::shared_ptr<TransformInfo> TransInfo;
    /// Poses of body parts, relative to the avatar's root. The keys are values of EnumBodyPart.
    engine::OrderedMap<int32_t, std::shared_ptr<TransformInfo>> SubTransInfo;
    uint64_t WorldId = 0;
    uint64_t SpaceId = 0;
    EWalkAction EAction{};

    // The next two functions return zero if TransInfo is null.
    engine::Vector3 Position() const { return TransInfo ? TransInfo->Position : engine::Vector3(); }
    engine::Vector3 Direction() const { return TransInfo ? TransInfo->Direction : engine::Vector3(); }
    std::string ToString() const override;
};

/// An action that a character offers to the user. The members are texts from the server, which the client
/// passes on to scripts without interpreting them.
struct ClientFunction {
    std::string Name;
    std::string Desc;
    std::string Type;
    std::string TriggerType;
    std::string TriggerParam;
    std::string Action;
    std::string ActionParam;
    std::string WhiteList;
    std::string Param;
    std::string ShowParams;
};
using ClientFunctionList = std::vector<std::shared_ptr<ClientFunction>>;

struct VehicleBindInfo {
    /// Id of the vehicle.
    uint64_t Id = 0;
    /// Position and direction of the character relative to the vehicle.
    std::shared_ptr<TransformInfo> RelativeTransInfo;

    std::string ToString() const;
};

struct CharInfo : MapObjectInfo {
    /// A value of GameObjectGender.
    int32_t Gender = 0;
    /// Id of the template for the character's look.
    std::optional<uint64_t> StaticId;
    std::optional<ClientFunctionList> ClientFunctions;
    std::shared_ptr<VehicleBindInfo> BindInfo;
    bool IsBindVehicle = false;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
