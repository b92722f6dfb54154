#include "session/Tables.h"

#include "client/avatar/clothes/AvatarClothingPropsManager.h"
#include "client/config/ConfigManager.h"
#include "client/config/LoadAllConfigOperation.h"
#include "client/config/application/RandomNameData.h"
#include "client/config/avatar/AvatarShaderCfg.h"
#include "client/config/avatar/CharacterTables.h"
#include "client/config/avatar/EquipBones.h"
#include "client/config/avatar/ModelHandlers.h"
#include "client/config/avatar/SpecialCharacterEditorData.h"
#include "client/config/items/ClothingProps.h"
#include "client/config/world/BuildingTables.h"
#include "client/config/world/MapTables.h"
#include "client/core/GlobalData.h"
#include "client/core/assets/AtlasManager.h"
#include "engine/base/Random.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL::Config::Define;
using Telvo::Zuzi::QEL::Avatar::Protocol::AvatarClothingPropsManager;
namespace Config = Telvo::Zuzi::QEL::Config;
namespace Looks = Config::Define::Avatar;
namespace MetaCore = Telvo::Zuzi::QEL::MetaCore;

namespace {

/// By full name.
template <typename... Tables>
std::vector<std::string> Names() {
    return {engine::TypeName<Tables>()...};
}

/// Large ones, and those that few visits need.
std::vector<std::string> Delayed() {
    return Names<BackPack::ClothingPropsModelsZData, NavMap::TamsuPathData, DiZO::DiZOFloorDataList,
                 ISV::MansionList, ISV::IsvItemDataList,
                 // Whoever dresses or edits an avatar asks for them.
                 Looks::AvatarShaderCfg, Looks::AvatarShaderCfgCompatible, Looks::CharacterRandomAvatarData,
                 Looks::AvatarModelHandlerData, Looks::CustomizationAvatarHandlerData,
                 Looks::TemplateAvatarHandlerData, Looks::CustomizationAvatarControlData,
                 Looks::CustomizationAvatarInitEquipData, Looks::CustomizationAvatarFaceNodeData,
                 Looks::EquipBones, Looks::SpecialCharacterEditorData>();
}

/// The table's lists may have gaps.
std::string OneOf(std::vector<std::string> texts) {
    std::erase(texts, "");
    return texts.empty() ? "" : engine::Random::OneOf(texts);
}

}  // namespace

engine::Task<> LoadTables() {
    const auto tables = Config::Protocol::ConfigManagerFactory::Create();
    const auto load = tables->LoadAllConfig("cfg/index.json", Delayed());
    MetaCore::GlobalData::Instance().MainConfig = tables;
    AvatarClothingPropsManager::Instance().Init();
    co_await load;
    MetaCore::AtlasManager::Instance()->Init();
}

std::string RandomRoleName() {
    const auto& tables = MetaCore::GlobalData::Instance().MainConfig;
    const auto parts = tables ? tables->GetConfig<RandomNameData>() : nullptr;
    const std::string name = parts ? OneOf(parts->prefix) + OneOf(parts->suffix) : "";
    // Better a dull name than none.
    return name.empty() ? engine::Format("访客{0}", engine::Random::Range(1000, 10000)) : name;
}

}  // namespace Hotfix
