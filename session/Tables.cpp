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

/// Returns the full type names of `Tables`, by which LoadAllConfig() knows them.
template <typename... Tables>
std::vector<std::string> TypeNames() {
    return {engine::TypeName<Tables>()...};
}

/// Returns the names of tables that are loaded only when they're needed: large ones, and those that are
/// rarely used.
std::vector<std::string> DelayedTables() {
    return TypeNames<BackPack::ClothingPropsModelsZData, NavMap::TamsuPathData, DiZO::DiZOFloorDataList,
                     ISV::MansionList, ISV::IsvItemDataList,
                     // Needed only when an avatar is dressed or edited.
                     Looks::AvatarShaderCfg, Looks::AvatarShaderCfgCompatible,
                     Looks::CharacterRandomAvatarData, Looks::AvatarModelHandlerData,
                     Looks::CustomizationAvatarHandlerData, Looks::TemplateAvatarHandlerData,
                     Looks::CustomizationAvatarControlData, Looks::CustomizationAvatarInitEquipData,
                     Looks::CustomizationAvatarFaceNodeData, Looks::EquipBones,
                     Looks::SpecialCharacterEditorData>();
}

/// Returns one of the texts at random. Ignores empty texts, which the table's lists may contain.
std::string OneOf(std::vector<std::string> texts) {
    std::erase(texts, "");
    return texts.empty() ? "" : engine::Random::OneOf(texts);
}

}  // namespace

engine::Task<> LoadTables() {
    const auto tables = Config::Protocol::ConfigManagerFactory::Create();
    const auto loading = tables->LoadAllConfig("cfg/index.json", DelayedTables());
    // Set this before the wait. A second login in the meantime then doesn't load the tables again.
    MetaCore::GlobalData::Instance().MainConfig = tables;
    // This starts to load the items that avatars can wear. They go on loading in the background.
    AvatarClothingPropsManager::Instance().Init();
    co_await loading;

    // This loads the icons.
    MetaCore::AtlasManager::Instance()->Init();
}

std::string RandomRoleName() {
    const auto& tables = MetaCore::GlobalData::Instance().MainConfig;
    const auto parts = tables ? tables->GetConfig<RandomNameData>() : nullptr;
    const std::string name = parts ? OneOf(parts->prefix) + OneOf(parts->suffix) : "";
    // If there are no names, use "visitor" and a number.
    return name.empty() ? engine::Format("访客{0}", engine::Random::Range(1000, 10000)) : name;
}

}  // namespace Hotfix
