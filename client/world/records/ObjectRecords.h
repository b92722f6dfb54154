#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/world/records/VariableRecords.h"
#include "engine/base/Vector.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

// What stands in a world, and the worlds themselves. Records are shared, never copied: who holds one sees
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

/// What a walk says beside the way: nothing, or that a jump begins or ends.
enum class EWalkAction : int32_t { None = 0, JumpStart = 1, JumpStop = 2 };

struct ObjectID {
    uint64_t Id = 0;
    /// Left at Unknown in worlds, spaces, players and NPCs: their holders know what they hold.
    GameObjectType Type{};
};

struct ObjectInfo : ObjectID {
    std::optional<std::string> Name;
    std::shared_ptr<VarPool> Pool;

    virtual ~ObjectInfo() = default;
    /// For the log.
    virtual std::string ToString() const;
};

struct TransformInfo {
    engine::Vector3 Position;
    /// Euler angles in degrees.
    engine::Vector3 Direction;
};

struct MapObjectInfo : ObjectInfo {
    std::shared_ptr<TransformInfo> TransInfo;
    /// The poses of body parts by EnumBodyPart, relative to the avatar's root.
    engine::OrderedMap<int32_t, std::shared_ptr<TransformInfo>> SubTransInfo;
    uint64_t WorldId = 0;
    uint64_t SpaceId = 0;
    EWalkAction EAction{};

    // Zero without a transform.
    engine::Vector3 Position() const { return TransInfo ? TransInfo->Position : engine::Vector3(); }
    engine::Vector3 Direction() const { return TransInfo ? TransInfo->Direction : engine::Vector3(); }
    std::string ToString() const override;
};

/// Something that the user can do with a character. Its texts are for the scene and the session module.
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
    /// The vehicle.
    uint64_t Id = 0;
    /// Where the character is on it.
    std::shared_ptr<TransformInfo> RelativeTransInfo;

    std::string ToString() const;
};

struct CharInfo : MapObjectInfo {
    /// A GameObjectGender.
    int32_t Gender = 0;
    /// The template that the character looks like.
    std::optional<uint64_t> StaticId;
    std::optional<ClientFunctionList> ClientFunctions;
    std::shared_ptr<VehicleBindInfo> BindInfo;
    bool IsBindVehicle = false;
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
