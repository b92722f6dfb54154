#include <concepts>
#include <set>

#include "client/config/Assembly.h"
#include "client/config/Rows.h"
#include "client/config/StrictReaders.h"
#include "client/config/application/ActionEmojData.h"
#include "client/config/application/CollectionTables.h"
#include "client/config/application/HeadIconConfig.h"
#include "client/config/application/RandomNameData.h"
#include "client/config/application/ScreenTables.h"
#include "client/config/application/VersionData.h"
#include "client/config/avatar/AvatarShaderCfg.h"
#include "client/config/avatar/CharacterTables.h"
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
#include "engine/base/Crypto.h"
#include "engine/device/Files.h"
#include "engine/render/model/GltfReader.h"
#include "tests/content/PlazaFixture.h"

namespace {

using namespace Telvo::Zuzi::QEL::Config;
using namespace Define;
using engine::JsonData;
using engine::Vector3;
using testing::Contains;
using testing::Key;

/// Names of what the client ships, apart from the tables' content.
struct ShippedNames {
    std::set<std::string> files, icons, headIcons;
    /// Animation clips and bones of people.
    std::set<std::string> clips, bones;
    /// Catalog key of the file that each table is read from, by the name of the table's class.
    std::map<std::string, std::string> tables;
};

/// Reads the shipped tables without the client. The tests check that everything exists that the tables refer
/// to: each test reads some tables, and looks up all names and ids that it finds there.
class TablesTest : public ContentTest {
protected:
    TablesTest() {
        engine::Settings::Get().data = testing::TempDir() + "ostrel-tables";
        items = ReadTable<BackPack::BackpackTypeConfig>();
        spaces = ReadTable<NavMap::MapData>();
        for (const auto& [id, space] : spaces->spaceDatas) {
            for (const auto& area : space->areaDatas) areas.insert(area->areaId);
        }
    }

    /// Reads the names at the first call only, because that takes time.
    static const ShippedNames& Names() {
        static const ShippedNames names = [] {
            ShippedNames read;
            const JsonData catalog =
                JsonData::Parse(engine::files::Read(BUILD_FOLDER "/content/catalog.json"));
            for (const JsonData& entry : catalog.At("entries").Elements())
                read.files.insert(entry.At("key").AsText());
            const JsonData index = ReadJson("cfg/index.json");
            for (const JsonData& entry : index.Elements())
                read.tables[entry.At("className").AsText()] = entry.At("name").AsText();
            read.icons = Sprites("Assets/Arts/Sprites/IconSpriteAtlas.spriteatlas");
            read.headIcons = Sprites("HeadIcons.spriteatlas");

            using engine::model::GltfReader;
            const GltfReader person(
                engine::files::Read(BUILD_FOLDER "/content/assets/Models/Avatar/Male.glb"));
            for (const JsonData& clip : GltfReader::List(person.Root(), "animations"))
                read.clips.insert(clip.GetValue("name", ""));
            for (const JsonData& node : GltfReader::List(person.Root(), "nodes"))
                read.bones.insert(node.GetValue("name", ""));
            return read;
        }();
        return names;
    }

    static JsonData ReadJson(const std::string& file) {
        return JsonData::Parse(engine::files::Read(BUILD_FOLDER "/content/assets/" + file));
    }
    static std::set<std::string> Sprites(const std::string& atlas) {
        std::set<std::string> names;
        const JsonData text = ReadJson(atlas);
        for (const JsonData& sprite : text.At("sprites").Elements()) names.insert(sprite.At("name").AsText());
        return names;
    }

    /// Returns the rows of this class's table without parsing them.
    template <typename T>
    static std::vector<JsonData> RowsOf() {
        return ReadJson(Names().tables.at(engine::TypeName<T>())).Elements();
    }
    template <typename T>
    std::shared_ptr<T> ReadTable(const std::string& file = Names().tables.at(engine::TypeName<T>())) {
        const auto table = std::make_shared<T>();
        m_read.push_back(table);
        table->ParseJson(ReadJson(file).Write());
        return table;
    }

    void ExpectItemExists(const std::string& id) const {
        EXPECT_TRUE(items->Items.Find(id)) << "item " << id;
    }
    void ExpectItemExists(std::integral auto id) const { ExpectItemExists(std::to_string(id)); }
    void ExpectIconExists(const std::string& name) const { EXPECT_THAT(Names().icons, Contains(name)); }
    void ExpectFileExists(const std::string& key) const { EXPECT_THAT(Names().files, Contains(key)); }
    void ExpectBoneExists(const std::string& name) const { EXPECT_THAT(Names().bones, Contains(name)); }
    void ExpectClipExists(const std::string& name) const { EXPECT_THAT(Names().clips, Contains(name)); }
    void ExpectMaterialExists(const std::string& name) const {
        ExpectFileExists("Materials/" + name + ".mat");
    }
    /// Some pictures are icons, others are head icons.
    void ExpectPictureExists(const std::string& name) const {
        EXPECT_TRUE(Names().icons.contains(name) || Names().headIcons.contains(name)) << name;
    }
    /// Checks a list such as "7=1|8=20", which means one item with the id 7 and 20 items with the id 8.
    void ExpectRewardsExist(const std::string& text) const {
        if (text.empty()) return;
        for (const std::string& part : engine::Split(text, "|")) {
            const std::vector<std::string> pieces = engine::Split(part, "=");
            ASSERT_EQ(pieces.size(), 2u) << text;
            ExpectItemExists(pieces[0]);
            EXPECT_GT(ParseNumber<int32_t>(pieces[1]), 0) << text;
        }
    }
    /// An empty id stands for no area.
    void ExpectAreaExists(const std::string& id) const {
        if (!id.empty()) {
            EXPECT_THAT(areas, Contains(ParseNumber<uint64_t>(id)));
        }
    }
    void ExpectSpaceExists(const std::string& id) const {
        EXPECT_THAT(spaces->spaceDatas, Contains(Key(ParseNumber<uint64_t>(id))));
    }

    std::shared_ptr<BackPack::BackpackTypeConfig> items;
    std::shared_ptr<NavMap::MapData> spaces;
    std::set<uint64_t> areas;

private:
    /// Keeps all tables alive, so that tests can loop over the rows of a table that they don't store.
    std::vector<std::shared_ptr<Protocol::ZData>> m_read;
};

TEST_F(TablesTest, EachTableClassHasItsFileAndEachFileItsClass) {
    using engine::TypeName;
    const std::set<std::string> withoutFile = {
        TypeName<VersionData>(),  // comes from the server
        // Each model of an avatar has its own files.
        TypeName<Avatar::CustomizationAvatarEditorData>(), TypeName<Avatar::CustomizationAvatarModelData>(),
        // These classes don't read any file.
        TypeName<Avatar::SkinColor>(), TypeName<Avatar::CharacterItem>()};
    for (const std::string& name : TableNames())
        EXPECT_TRUE(withoutFile.contains(name) || Names().tables.contains(name)) << name;
    for (const auto& [name, file] : Names().tables) {
        EXPECT_TRUE(MakeTable(name)) << name;
        ExpectFileExists(file);
    }
}

TEST_F(TablesTest, ItemsHaveNamesIconsTypesAndModels) {
    const auto types = ReadTable<BackPack::ItemType>();
    const auto models = ReadTable<BackPack::PropLocalModelZData>();
    for (const auto& [id, item] : items->Items) {
        SCOPED_TRACE(id);
        EXPECT_FALSE(item->ItemName.empty() || item->Desc.empty());
        ExpectIconExists(item->ItemIconBig);
        EXPECT_FALSE(types->GetValue(std::to_string(item->ItemType)).Empty());
        EXPECT_TRUE(item->ItemModelID.empty() || models->PropLocalModelDict.Find(item->ItemModelID));
    }
    for (const auto& [id, model] : models->PropLocalModelDict) {
        ExpectItemExists(id);
        ExpectFileExists(model->Prefab);
    }
}

TEST_F(TablesTest, ClothesHaveTheirModelsAndKinds) {
    // The outfit screen sorts clothes into categories, and these into kinds.
    const auto categories = ReadTable<BackPack::ClothingPropsConfigZData>();
    for (const auto& category : categories->configs) {
        ExpectIconExists(category->iconUrl);
        for (const auto& kind : category->detailList) ExpectIconExists(kind->iconUrl);
    }

    const auto clothes = ReadTable<BackPack::ClothingPropsModelsZData>();
    for (const auto& [id, model] : clothes->modelsDict) ExpectItemExists(id);
    for (const auto& [id, item] : items->Items) {
        const auto garment = std::dynamic_pointer_cast<BackPack::PropEquipmentConfig>(item);
        if (!garment) continue;
        SCOPED_TRACE(id);
        const auto model = clothes->modelsDict[ParseNumber<uint64_t>(id)];
        ASSERT_TRUE(model);
        EXPECT_EQ(model->resModel1, garment->EquipModel1);
        EXPECT_EQ(model->resModel2, garment->EquipModel2);
        EXPECT_EQ(model->equipType, garment->EquipType);
        EXPECT_NE(BackPack::ClothingPropsDetailConfig::GetCode2Name(garment->EquipType), "");
    }
}

TEST_F(TablesTest, TasksReferToExistingPeopleDialogsItemsAndAreas) {
    const auto types = ReadTable<Define::Task::TaskTypeConfig>();
    const auto people = ReadTable<Npc::NPCData>();
    const auto dialogs = ReadTable<Npc::BubbleDialogData>();
    // Parse only the rows, because the whole tables would ask the server for changes.
    std::map<uint64_t, std::shared_ptr<Define::Task::TaskData>> tasks;
    for (const JsonData& row : RowsOf<Define::Task::TaskConfig>()) {
        const auto task = Define::Task::TaskConfig::ParseTask(row);
        EXPECT_TRUE(tasks.emplace(task->id, task).second) << "two tasks have the id " << task->id;
    }

    // An activity is a group of tasks. Each of them names its activity.
    std::set<uint64_t> activities;
    for (const JsonData& row : RowsOf<Define::Task::TaskActivityConfig>()) {
        const auto activity = Define::Task::TaskActivityConfig::ParseData(row);
        activities.insert(activity->id);
        ExpectIconExists(activity->activity_pic);
        ExpectRewardsExist(activity->activity_reward);
        for (const uint64_t task : ParseNumbers<uint64_t>(activity->task_group, "|")) {
            ASSERT_THAT(tasks, Contains(Key(task)));
            EXPECT_EQ(tasks[task]->activity_Id, activity->id);
        }
    }

    // The id 0 and an empty text stand for "none".
    for (const auto& [id, task] : tasks) {
        SCOPED_TRACE(id);
        EXPECT_THAT(types->TypeDic, Contains(Key(static_cast<int32_t>(task->task_type))));
        EXPECT_TRUE(!task->activity_Id || activities.contains(task->activity_Id));
        EXPECT_TRUE(!task->successor_task_id || tasks.contains(task->successor_task_id));
        ExpectRewardsExist(task->reward);
        ExpectAreaExists(task->task_aim_track);
        for (const int32_t npc : {task->accept_npc_id, task->submit_npc_id})
            EXPECT_TRUE(!npc || people->NonPlayerDatas.contains(npc)) << npc;
        for (const std::string& dialog : {task->pre_accept_dialog, task->unfinish_dialog, task->finish_dialog,
                                          task->submit_dialog, task->after_submit_dialog})
            EXPECT_TRUE(dialog.empty() || dialogs->NpcBubbles.contains(ParseNumber<int32_t>(dialog)))
                << dialog;
    }
    for (const auto& [id, view] : ReadTable<Define::Task::TaskViewConfig>()->PrefabDic)
        ExpectFileExists(view->Adressable);
}

TEST_F(TablesTest, NpcsHaveTheirDialogsAnimationsItemsAndAreas) {
    const auto dialogs = ReadTable<Npc::BubbleDialogData>();
    for (const auto& [id, npc] : ReadTable<Npc::NPCData>()->NonPlayerDatas) {
        EXPECT_EQ(npc->NpcId, id);
        for (const int32_t dialog : npc->BubbleDialogID)
            EXPECT_THAT(dialogs->NpcBubbles, Contains(Key(dialog)));
    }

    // The steward is an NPC with a table of its own.
    const auto steward = ReadTable<Npc::NPCExplore>();
    for (const auto& action : steward->ActionItems) {
        ExpectClipExists(action->PlayAction);
        for (const auto& [item, count] : action->GetRewardData()) ExpectItemExists(item);
    }
    for (const auto& location : steward->LocationItems) {
        ExpectAreaExists(location->Id);
        for (const auto& [item, count] : location->GetRewardData()) ExpectItemExists(item);
    }
}

TEST_F(TablesTest, MapAndVoiceAssistantLeadToSamePositionsOnPaths) {
    const std::vector<Vector3> stopsOnPaths = PlazaPlaces().stops;
    const auto assistant = ReadTable<SpeechAssistant::IntentConf>();
    EXPECT_EQ(assistant->spaceNavWalkTos.size(), spaces->spaceDatas.size());
    for (const auto& [id, space] : spaces->spaceDatas) {
        EXPECT_EQ(assistant->spaceNavWalkTos[id].size(), space->areaDatas.size());
        for (const auto& area : space->areaDatas) {
            EXPECT_THAT(stopsOnPaths, Contains(area->position_nav)) << area->name;
            Vector3 position;
            EXPECT_TRUE(assistant->TryGetNavWalkPosition(id, area->name, position)) << area->name;
            EXPECT_EQ(position, area->position_nav) << area->name;
        }
    }
}

TEST_F(TablesTest, TablesReferToExistingPlaces) {
    for (const auto& [id, space] : spaces->spaceDatas) ExpectFileExists(space->scene);
    ReadTable<SpeechAssistant::NolloTags>();
    for (const auto& tag : SpeechAssistant::NolloTags::items) ExpectFileExists(tag->scene);

    const auto people = ReadTable<Npc::NPCData>();
    for (const auto& [npc, vehicle] : ReadTable<NavMap::VehicleData>()->NonPlayerDatas) {
        EXPECT_THAT(people->NonPlayerDatas, Contains(Key(npc)));
        ExpectAreaExists(vehicle->VehicleAreaID);
    }

    for (const auto& floor : ReadTable<DiZO::DiZOFloorDataList>()->datas) ExpectSpaceExists(floor->spaceID);
    const auto expectProjectsExist = [&](const Protocol::ZData& projects) {
        EXPECT_GT(projects.Count(), 0u);
        for (const auto& row : projects.GetList()) {
            const auto& project = dynamic_cast<const ISV::MansionItem&>(*row);
            ExpectSpaceExists(project.defaultSpaceId);
            ExpectIconExists(project.background_png_url);
        }
    };
    expectProjectsExist(*ReadTable<ISV::MansionList>());
    expectProjectsExist(*ReadTable<ISV::IsvItemDataList>());
}

TEST_F(TablesTest, MenusOfferOnlyWhatExists) {
    for (const auto& emoji : ReadTable<Emoj::ActionEmojDataList>()->datas) {
        ExpectItemExists(emoji->Item_id);
        ExpectIconExists(emoji->icon);
        ExpectClipExists(emoji->animationName);
    }
    for (const auto& frame : ReadTable<PhotoFrame::PhotoFrameConfig>()->config) {
        ExpectFileExists(frame->model_path);
        ExpectIconExists(frame->ui_path);
    }
    for (const auto& head : ReadTable<HeadIcon::HeadIconConfig>()->AllHeadIcons)
        EXPECT_THAT(Names().headIcons, Contains(head.LocalPath));

    // The collection book rewards users for the items that they find.
    std::set<int32_t> tabs;
    for (const auto& tab : ReadTable<CollectionData>()->tabDatas) {
        tabs.insert(tab->tabId);
        for (const auto& reward : tab->rewards) {
            for (const auto& [item, count] : reward->rewardItemData) ExpectItemExists(item);
        }
    }
    for (const auto& thing : ReadTable<CollectionItemsData>()->datas) {
        EXPECT_THAT(tabs, Contains(thing->tabId));
        ExpectItemExists(thing->associatedItemId);
        ExpectIconExists(thing->resourcePath);
    }
}

TEST_F(TablesTest, MapsAndLoadingScreensHaveTheirPictures) {
    for (const auto& [id, space] : spaces->spaceDatas) {
        for (const std::string& map : {space->map, space->bigmap, space->bigsizemap}) ExpectFileExists(map);
        for (const auto& area : space->areaDatas) ExpectFileExists(area->imageUrl);
    }

    // Each kind of space has its own loading screens: pictures with a text for each.
    const auto screens = ReadTable<Loading::CarouseImageData>();
    for (const char* kind : {"BigWorld", "PersonalSpace", "Theatre"}) {
        const int32_t pictures = screens->imgCountDic[kind];
        EXPECT_GT(pictures, 0);
        EXPECT_EQ(screens->guideTextDic[kind].size(), static_cast<size_t>(pictures));
        for (int32_t i = 1; i <= pictures; ++i)
            ExpectFileExists(engine::Format("mobile/NewLoadIngPanel/CarouseImages/{0}/{1}.jpg", kind, i));
    }
}

TEST_F(TablesTest, TablesWithoutReferencesHaveContent) {
    EXPECT_EQ(ReadTable<MainConfig>()->endPoint, 1);
    EXPECT_NE(ReadTable<QuestionBank>()->GetRandomQuestion(), "");
    // Both tables of vehicles' paths store their rows in static members.
    ReadTable<NavMap::TamsuPathData>();
    EXPECT_FALSE(NavMap::TamsuPathData::datas.empty());
    ReadTable<NavMap::KerisPathData>();
    EXPECT_TRUE(NavMap::KerisPathData::GetPathData("1"));
}

TEST_F(TablesTest, RandomNamesAreEnoughForThousandsOfUsers) {
    const auto names = ReadTable<RandomNameData>();
    // A random name consists of a prefix and a suffix.
    const std::set<std::string> prefixes(names->prefix.begin(), names->prefix.end()),
        suffixes(names->suffix.begin(), names->suffix.end());
    EXPECT_GT(prefixes.size() * suffixes.size(), 5000u);
    EXPECT_FALSE(prefixes.contains(""));
    EXPECT_FALSE(suffixes.contains(""));
}

TEST_F(TablesTest, AvatarEditorChangesExistingBonesAndMaterials) {
    using namespace Avatar;
    const auto controls = ReadTable<CustomizationAvatarControlData>();
    std::set<int32_t> controlIds;
    for (const auto& [group, sliders] : controls->controlData) {
        for (const auto& [id, slider] : sliders) controlIds.insert(id);
        for (const std::string& bone : controls->BoneNameSet[group]) ExpectBoneExists(bone);
    }
    for (const std::string& bone : ReadTable<CustomizationAvatarFaceNodeData>()->FaceNodeSet)
        ExpectBoneExists(bone);

    // The editor has a file for each avatar model.
    for (const JsonData& row : RowsOf<CustomizationAvatarHandlerData>()) {
        const auto editor = ReadTable<CustomizationAvatarEditorData>(row.At("name").AsText());
        EXPECT_GT(editor->poses.size(), 0u);
        for (const std::string& bone : editor->bones) ExpectBoneExists(bone);
        for (const auto& [type, tabs] : editor->secondLevelTabs) {
            EXPECT_GT(tabs.size(), 0u);
            for (const auto& tab : tabs) ExpectPictureExists(tab->icon);
        }
        for (const auto& [tab, choices] : editor->items) {
            for (const auto& item : choices) {
                EXPECT_TRUE(!item->modelDataID || controlIds.contains(item->modelDataID))
                    << item->modelDataID;
                for (const std::string& material : *item->materials) ExpectMaterialExists(material);
            }
        }
        for (const auto& [tab, sections] : editor->sections) {
            for (const auto& section : sections)
                if (section->index > 0) ExpectPictureExists(section->icon);
        }
    }
}

TEST_F(TablesTest, PreparedAvatarsHaveExistingItemsMaterialsAndBones) {
    using namespace Avatar;
    // What the avatar models look like until the user changes them.
    for (const JsonData& row : RowsOf<AvatarModelHandlerData>()) {
        const auto avatar = ReadTable<CustomizationAvatarModelData>(row.At("modelname").AsText());
        EXPECT_EQ(avatar->id, row.At("id").AsInt());
        for (const EquipInitItem& worn : avatar->allEquipData[avatar->id]) ExpectItemExists(worn.value);
        for (const auto& [material, colour] : avatar->allColorData[avatar->id])
            ExpectMaterialExists(material);
    }

    // Faces that users can start from.
    for (const JsonData& row : RowsOf<TemplateAvatarHandlerData>()) {
        ExpectFileExists(row.At("configName").AsText());
        ExpectPictureExists(row.At("icon").AsText());
        const auto face = ReadTable<CustomizationAvatarModelData>(row.At("configName").AsText());
        for (const BoneItem& bone : face->allBoneData[face->id]) ExpectBoneExists(bone.controlName);
    }

    // Clothes for new avatars, and for random ones.
    for (const auto& [gender, clothes] : ReadTable<CustomizationAvatarInitEquipData>()->StandardEquipData) {
        EXPECT_EQ(clothes.size(), 4u);
        for (const auto& [part, item] : clothes) ExpectItemExists(item->equip_id);
    }
    for (const auto& [model, outfits] : ReadTable<CharacterRandomAvatarData>()->parts) {
        for (const auto& outfit : outfits)
            for (const auto& [part, item] : outfit) ExpectItemExists(item);
    }

    // Ready-made characters.
    for (const auto& [id, character] : ReadTable<SpecialCharacterEditorData>()->avatars) {
        ExpectPictureExists(character->avatarHeadPath);
        for (const auto& item : *character->Equips) {
            ExpectItemExists(item->equip_id);
            ExpectIconExists(item->equip_icon);
        }
    }
}

TEST_F(TablesTest, DefaultOutfitsConsistOfExistingItems) {
    const std::string prefix = "newstandard:";
    for (const auto& outfits : {Avatar::AvatarDefine::baseItemMale, Avatar::AvatarDefine::baseItemFemale}) {
        for (const std::string outfit : outfits) {
            ASSERT_TRUE(outfit.starts_with(prefix));
            const std::string packed = engine::FromBase64(outfit.substr(prefix.size()));
            // For example {"102":",,2010201",...}: the item 2010201 is worn on the part 102 of the body.
            const JsonData worn = JsonData::Parse(engine::GUnzip(packed));
            EXPECT_EQ(worn.Count(), 3u);
            for (const auto& [part, text] : worn.Members()) {
                const std::string item = engine::Split(text.AsText(), ",").at(2);
                ExpectItemExists(item);
                EXPECT_EQ(item.substr(2, part.size()), part);
            }
        }
    }
}

TEST_F(TablesTest, AvatarMaterialsHaveShadersForBothPipelines) {
    const auto table = ReadTable<Avatar::AvatarShaderCfg>();
    EXPECT_TRUE(app.RunUntil([&] { return table->IsShaderOk; }));
    for (const auto& [name, material] : table->AllMatShaderDic) {
        ExpectMaterialExists(material->MaterialName);
        EXPECT_TRUE(table->GetShader(name, /*isUrp=*/true)) << name;
        EXPECT_TRUE(table->GetShader(name, /*isUrp=*/false)) << name;
    }
}

}  // namespace
