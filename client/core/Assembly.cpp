#include "client/core/Assembly.h"

#include "client/core/Localization.h"
#include "client/core/MainEntry.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL::MetaCore {

void RegisterCoreTypes() {
    using engine::ComponentType;
    ComponentType::Register<QELBase::Plugin::MainEntry>();
    ComponentType::Register<LocalizationHelper>();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
