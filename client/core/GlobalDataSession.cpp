#include "client/core/GlobalData.h"
#include "client/core/session/NetworkManager.h"

// The functions of GlobalData that access values in NetworkManager.

namespace Telvo::Zuzi::QEL::MetaCore {

uint32_t GlobalData::VersionCliType() const { return NetworkManager::Instance()->VersionCliType; }
void GlobalData::SetVersionCliType(uint32_t type) { NetworkManager::Instance()->VersionCliType = type; }
uint32_t GlobalData::VersionChannelType() const { return NetworkManager::Instance()->VersionChannelType; }
void GlobalData::SetVersionChannelType(uint32_t type) {
    NetworkManager::Instance()->VersionChannelType = type;
}
std::string GlobalData::VersionEquipType() const { return NetworkManager::Instance()->VersionEquipType; }
void GlobalData::SetVersionEquipType(std::string type) {
    NetworkManager::Instance()->VersionEquipType = std::move(type);
}
bool GlobalData::ChatForbid() const { return NetworkManager::Instance()->unForbidTime != 0; }

}  // namespace Telvo::Zuzi::QEL::MetaCore
