#include "client/avatar/face/Assembly.h"

#include "client/avatar/face/DeveloperTools.h"
#include "engine/scene/FieldValues.h"

namespace LOM::Ivra {

void RegisterFaceTypes() {
    engine::ComponentType::Register<GetNodeInfoPath>();
    engine::ComponentType::Register<OnClickChangeColorComponent>();
    engine::ComponentType::Register<SkyBoxController>();
}

}  // namespace LOM::Ivra
