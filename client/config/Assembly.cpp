#include "client/config/Assembly.h"

#include <unordered_map>

#include "client/config/application/ActionEmojData.h"
#include "client/config/application/CollectionTables.h"
#include "client/config/application/HeadIconConfig.h"
#include "client/config/application/RandomNameData.h"
#include "client/config/application/ScreenTables.h"
#include "client/config/application/VersionData.h"
#include "client/config/avatar/AvatarShaderCfg.h"
#include "client/config/avatar/CharacterTables.h"
#include "client/config/avatar/ControlTables.h"
#include "client/config/avatar/EquipBones.h"
#include "client/config/avatar/ModelHandlers.h"
#include "client/config/avatar/SpecialCharacterEditorData.h"
#include "client/config/items/BackpackTypeConfig.h"
#include "client/config/items/ClothingProps.h"
#include "client/config/items/ItemNames.h"
#include "client/config/tasks/TaskConfig.h"
#include "client/config/world/BuildingTables.h"
#include "client/config/world/MapTables.h"
#include "client/config/world/NpcTables.h"
#include "client/config/world/SpeechTables.h"
#include "engine/base/TypeName.h"

namespace Telvo::Zuzi::QEL::Config {

namespace {

using Make = std::shared_ptr<Protocol::ZData> (*)();
using Registry = std::unordered_map<std::string, Make>;

template <typename... Tables>
Registry Register() {
    return {{engine::TypeName<Tables>(), [] { return std::shared_ptr<Protocol::ZData>(new Tables); }}...};
}

/// Returns the functions that create tables, by the full name of the table's class. The index of tables uses
/// these names, so don't rename a class or move it to another namespace.
const Registry& TableFactories() {
    using namespace Define;
    // clang-format off
    static const Registry tables = Register<
        MainConfig,
        QuestionBank,
        RandomNameData,
        CollectionData,
        CollectionItemsData,
        VersionData,

        Task::TaskConfig,
        Task::TaskActivityConfig,
        Task::TaskTypeConfig,
        Task::TaskViewConfig,

        BackPack::BackpackTypeConfig,
        BackPack::ItemType,
        BackPack::FurnitureType,
        BackPack::FurnitureSCType,
        BackPack::PropLocalModelZData,
        BackPack::ClothingPropsConfigZData,
        BackPack::ClothingPropsModelsZData,

        Npc::NPCData,
        Npc::BubbleDialogData,
        Npc::NPCExplore,

        NavMap::MapData,
        NavMap::VehicleData,
        NavMap::KerisPathData,
        NavMap::TamsuPathData,

        SpeechAssistant::IntentConf,
        SpeechAssistant::NolloTags,
        DiZO::DiZOFloorDataList,
        ISV::MansionList,
        ISV::IsvItemDataList,

        Loading::CarouseImageData,
        PhotoFrame::PhotoFrameConfig,
        Emoj::ActionEmojConfig,
        Emoj::ActionEmojDataList,

        Avatar::SkinColor,
        Avatar::CharacterItem,
        Avatar::CharacterRandomAvatarData,
        Avatar::CustomizationAvatarEditorData,
        Avatar::CustomizationAvatarModelData,
        Avatar::AvatarModelHandlerData,
        Avatar::CustomizationAvatarHandlerData,
        Avatar::TemplateAvatarHandlerData,
        Avatar::CustomizationAvatarControlData,
        Avatar::CustomizationAvatarInitEquipData,
        Avatar::CustomizationAvatarFaceNodeData,
        Avatar::EquipBones,
        Avatar::SpecialCharacterEditorData,
        Avatar::AvatarShaderCfg,
        Avatar::AvatarShaderCfgCompatible,

        HeadIcon::HeadIconConfig
    >();
    // clang-format on
    return tables;
}

}  // namespace

std::shared_ptr<Protocol::ZData> MakeTable(const std::string& className) {
    const auto found = TableFactories().find(className);
    return found == TableFactories().end() ? nullptr : found->second();
}

std::vector<std::string> TableNames() {
    std::vector<std::string> names;
    for (const auto& [name, make] : TableFactories()) names.push_back(name);
    return names;
}

}  // namespace Telvo::Zuzi::QEL::Config
