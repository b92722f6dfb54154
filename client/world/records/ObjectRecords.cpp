#include "client/world/records/ObjectRecords.h"

#include "client/world/records/PossessionRecords.h"
#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

using engine::Vector3;

std::string ObjectInfo::ToString() const {
    std::string text;
    if (Name && !Name->empty()) text += "Name:" + *Name;
    if (Pool) text += "VarPool:" + Pool->ToString();
    return text;
}

std::string MapObjectInfo::ToString() const {
    const Vector3 position = Position();
    const Vector3 direction = Direction();
    const bool hasPosition = position != Vector3::Zero();
    const bool hasDirection = direction != Vector3::Zero();

    std::string text;
    if (hasPosition || hasDirection) text += "[TransformInfo]:";
    if (hasPosition) text += engine::Format(" x:{0} y:{1} z:{2}", position.x, position.y, position.z);
    if (hasDirection) text += engine::Format(" dx:{0} dy:{1} dz:{2}", direction.x, direction.y, direction.z);
    return text;
}

std::string VehicleBindInfo::ToString() const { return engine::Format("[VehicleBindInfo]: id:{0}", Id); }

std::string RoleConfig::ToString() const {
    return engine::Format("[RoleConfig: Id={0}, Key={1},  Val={2}]", Id, Key, Val);
}

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
