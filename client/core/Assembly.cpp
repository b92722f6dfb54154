#include "client/core/Assembly.h"

#include "client/core/Localization.h"
#include "client/core/analytics/Report.h"
#include "client/core/assets/AssetsCenter.h"
#include "client/core/assets/AtlasManager.h"
#include "client/core/assets/LocalCacheTools.h"
#include "client/core/assets/PoolManager.h"
#include "client/core/objects/NetworkAvatar.h"
#include "client/core/objects/NetworkNpc.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/NetworkManager.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL::MetaCore {

void RegisterCoreTypes() {
    using engine::ComponentType;
    ComponentType::Register<NetworkManager>();
    ComponentType::Register<NetworkObject>();
    ComponentType::Register<NetworkAvatar>();
    ComponentType::Register<NetworkTransferNPC>();
    ComponentType::Register<NetworkSetting>();
    ComponentType::Register<NetworkSettingGlobal>();
    ComponentType::Register<LocalizationHelper>();
    ComponentType::Register<AssetsCenter>();
    ComponentType::Register<AtlasManager>();
    ComponentType::Register<LocalCacheTools>();
    ComponentType::Register<PoolManager>();
    ComponentType::Register<Report>();
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
