#include "client/facade/Assembly.h"

#include "client/facade/NetworkObject.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::VR::Vask {

void RegisterFacadeTypes() { engine::ComponentType::Register<NetworkObject>(); }

}  // namespace Telvo::VR::Vask
