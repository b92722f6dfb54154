#include "client/core/Assembly.h"

#include "client/core/Localization.h"
#include "client/core/MainEntry.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL::MetaCore {

void RegisterCoreTypes() {
    engine::ComponentType::Register<QELBase::Plugin::MainEntry>();
    engine::ComponentType::Register<LocalizationHelper>();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
