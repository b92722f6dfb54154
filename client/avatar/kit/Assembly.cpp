#include "client/avatar/kit/Assembly.h"

#include "client/avatar/kit/BlendShapeModel.h"
#include "engine/scene/FieldValues.h"

namespace LOM::Ivra {

void RegisterKitTypes() {
    engine::ComponentType::Register<BlendShapeModel>();
    engine::ComponentType::Register<Follow>();
}

}  // namespace LOM::Ivra
