#include <set>

#include "client/config/Assembly.h"
#include "client/config/Rows.h"
#include "client/config/StrictReaders.h"
#include "client/config/application/ActionEmojData.h"
#include "client/config/application/CollectionTables.h"
#include "client/config/application/HeadIconConfig.h"
#include "client/config/application/RandomNameData.h"
#include "client/config/application/ScreenTables.h"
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
#include "tests/content/ContentFixture.h"

namespace {

using namespace Telvo::Zuzi::QEL::Config;
using namespace Define;
using engine::JsonData;
using testing::Contains;
using testing::Key;

constexpr const char* Content = BUILD_FOLDER "/content/";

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
        items = Table<BackPack::BackpackTypeConfig>();
        spaces = Table<NavMap::MapData>();
        for (const auto& [id, space] : spaces->spaceDatas) {
            for (const auto& area : space->areaDatas) areas.insert(area->areaId);
        }
    }

    /// Reads the names at the first call only, because that takes time.
    static const ShippedNames& Names() {
        static const ShippedNames names = [] {
            ShippedNames read;
            const JsonData catalog =
                JsonData::Parse(engine::files::Read(std::string(Content) + "catalog.json"));
            for (const JsonData& entry : catalog.At("entries").Elements())
                read.files.insert(entry.At("key").AsText());
            for (const JsonData& entry : Rows("cfg/index.json"))
                read.tables[entry.At("className").AsText()] = entry.At("name").AsText();
            read.icons = Sprites("Assets/Arts/Sprites/IconSpriteAtlas.spriteatlas");
            read.headIcons = Sprites("HeadIcons.spriteatlas");

            using engine::model::GltfReader;
            const GltfReader person(
                engine::files::Read(std::string(Content) + "assets/Models/Avatar/Male.glb"));
            for (const JsonData& clip : GltfReader::List(person.Root(), "animations"))
                read.clips.insert(clip.GetValue("name", ""));
            for (const JsonData& node : GltfReader::List(person.Root(), "nodes"))
                read.bones.insert(node.GetValue("name", ""));
            return read;
        }();
        return names;
    }

    static JsonData Text(const std::string& key) {
        return JsonData::Parse(engine::files::Read(std::string(Content) + "assets/" + key));
    }
    static std::vector<JsonData> Rows(const std::string& key) { return Text(key).Elements(); }
    static std::set<std::string> Sprites(const std::string& atlas) {
        std::set<std::string> names;
        const JsonData text = Text(atlas);
        for (const JsonData& sprite : text.At("sprites").Elements()) names.insert(sprite.At("name").AsText());
        return names;
    }

    /// Reads the table of this class.
    template <typename T>
    std::shared_ptr<T> Table() {
        const auto table = std::make_shared<T>();
        m_read.push_back(table);
        table->ParseJson(Text(Names().tables.at(engine::TypeName<T>())).Write());
        return table;
    }
    /// Returns the rows of this class's table without parsing them.
    template <typename T>
    static std::vector<JsonData> RowsOf() {
        return Rows(Names().tables.at(engine::TypeName<T>()));
    }

    // The next functions fail the test if the thing with this id or name doesn't exist.

    void ExpectItem(const std::string& id) const { EXPECT_TRUE(items->Items.Find(id)) << "item " << id; }
    void ExpectItem(uint64_t id) const { ExpectItem(std::to_string(id)); }
    void ExpectIcon(const std::string& name) const { EXPECT_THAT(Names().icons, Contains(name)); }
    void ExpectFile(const std::string& key) const { EXPECT_THAT(Names().files, Contains(key)); }
    void ExpectBone(const std::string& name) const { EXPECT_THAT(Names().bones, Contains(name)); }
    void ExpectClip(const std::string& name) const { EXPECT_THAT(Names().clips, Contains(name)); }
    void ExpectMaterial(const std::string& name) const { ExpectFile("Materials/" + name + ".mat"); }
    /// Some pictures are icons, others are head icons.
    void ExpectPicture(const std::string& name) const {
        EXPECT_TRUE(Names().icons.contains(name) || Names().headIcons.contains(name)) << name;
    }
    /// Checks a list such as "7=1|8=20", which means one item with the id 7 and 20 items with the id 8.
    void ExpectRewards(const std::string& text) const {
        if (text.empty()) return;
        for (const std::string& part : engine::Split(text, "|")) {
            const std::vector<std::string> pieces = engine::Split(part, "=");
            ASSERT_EQ(pieces.size(), 2u) << text;
            ExpectItem(pieces[0]);
            EXPECT_GT(ParseNumber<int32_t>(pieces[1]), 0) << text;
        }
    }
    void ExpectArea(const std::string& id) const {
        if (!id.empty()) {
            EXPECT_THAT(areas, Contains(ParseNumber<uint64_t>(id)));
        }
    }
    void ExpectSpace(const std::string& id) const {
        EXPECT_THAT(spaces->spaceDatas, Contains(Key(ParseNumber<uint64_t>(id))));
    }

    std::shared_ptr<BackPack::BackpackTypeConfig> items;
    std::shared_ptr<NavMap::MapData> spaces;
    std::set<uint64_t> areas;

private:
    /// Keeps all tables alive, so that tests can loop over the rows of a table that they don't store.
    std::vector<std::shared_ptr<Protocol::ZData>> m_read;
};

TEST_F(TablesTest, EachTableClassHasItsFile) {
    // These table classes have no file of their own: the client requests VersionData from the server when it
    // starts, and avatar handlers load the next two for each model. The last two don't read any file.
    const std::set<std::string> withoutFile = {
        "Telvo.Zuzi.QEL.Config.Define.VersionData",
        "Telvo.Zuzi.QEL.Config.Define.Avatar.CustomizationAvatarEditorData",
        "Telvo.Zuzi.QEL.Config.Define.Avatar.CustomizationAvatarModelData",
        "Telvo.Zuzi.QEL.Config.Define.Avatar.SkinColor", "Telvo.Zuzi.QEL.Config.Define.Avatar.CharacterItem"};
    for (const std::string& name : TableNames()) {
        if (!withoutFile.contains(name)) {
            EXPECT_THAT(Names().tables, Contains(Key(name)));
        }
    }
    for (const auto& [name, key] : Names().tables) {
        EXPECT_TRUE(MakeTable(name)) << name;
        ExpectFile(key);
    }
}

TEST_F(TablesTest, ItemsHaveNamesIconsTypesAndModels) {
    const auto models = Table<BackPack::PropLocalModelZData>();
    const auto garments = Table<BackPack::ClothingPropsModelsZData>();
    const auto types = Table<BackPack::ItemType>();
    const auto categories = Table<BackPack::ClothingPropsConfigZData>();
    for (const auto& [id, item] : items->Items) {
        SCOPED_TRACE(id);
        EXPECT_FALSE(item->ItemName.empty() || item->Desc.empty());
        ExpectIcon(item->ItemIconBig);
        EXPECT_FALSE(types->GetValue(std::to_string(item->ItemType)).Empty());
        if (!item->ItemModelID.empty()) {
            EXPECT_TRUE(models->PropLocalModelDict.Find(item->ItemModelID));
        }
        const auto garment = std::dynamic_pointer_cast<BackPack::PropEquipmentConfig>(item);
        if (!garment) continue;

        // The table of clothes must have the same models for this item.
        const auto model = garments->modelsDict[ParseNumber<uint64_t>(id)];
        ASSERT_TRUE(model);
        EXPECT_EQ(model->resModel1, garment->EquipModel1);
        EXPECT_EQ(model->resModel2, garment->EquipModel2);
        EXPECT_EQ(model->equipType, garment->EquipType);
        EXPECT_NE(BackPack::ClothingPropsDetailConfig::GetCode2Name(garment->EquipType), "");
    }

    // No model may belong to an item that doesn't exist.
    for (const auto& [id, model] : models->PropLocalModelDict) {
        ExpectItem(id);
        ExpectFile(model->Prefab);
    }
    for (const auto& [id, model] : garments->modelsDict) ExpectItem(id);

    for (const auto& category : categories->configs) {
        ExpectIcon(category->iconUrl);
        for (const auto& detail : category->detailList) ExpectIcon(detail->iconUrl);
    }
}

TEST_F(TablesTest, TasksReferToExistingPeopleDialogsItemsAndAreas) {
    const auto people = Table<Npc::NPCData>();
    const auto bubbles = Table<Npc::BubbleDialogData>();
    for (const auto& [id, npc] : people->NonPlayerDatas) {
        EXPECT_EQ(npc->NpcId, id);
        for (const int32_t bubble : npc->BubbleDialogID)
            EXPECT_THAT(bubbles->NpcBubbles, Contains(Key(bubble)));
    }

    std::map<uint64_t, std::shared_ptr<Define::Task::TaskData>> tasks;
    // Parse only the rows, because the tables themselves would request changes from the server.
    for (const JsonData& row : RowsOf<Define::Task::TaskConfig>()) {
        const auto task = Define::Task::TaskConfig::ParseTask(row);
        EXPECT_TRUE(tasks.emplace(task->id, task).second) << task->id;
    }

    // An activity is a group of tasks. Each of them must name that activity.
    std::set<uint64_t> activities;
    for (const JsonData& row : RowsOf<Define::Task::TaskActivityConfig>()) {
        const auto activity = Define::Task::TaskActivityConfig::ParseData(row);
        activities.insert(activity->id);
        ExpectIcon(activity->activity_pic);
        ExpectRewards(activity->activity_reward);
        for (const uint64_t task : ParseNumbers<uint64_t>(activity->task_group, "|")) {
            ASSERT_THAT(tasks, Contains(Key(task)));
            EXPECT_EQ(tasks[task]->activity_Id, activity->id);
        }
    }

    const auto types = Table<Define::Task::TaskTypeConfig>();
    for (const auto& [id, task] : tasks) {
        SCOPED_TRACE(id);
        EXPECT_THAT(types->TypeDic, Contains(Key(static_cast<int32_t>(task->task_type))));
        if (task->activity_Id) {
            EXPECT_THAT(activities, Contains(task->activity_Id));
        }
        if (task->successor_task_id) {
            EXPECT_THAT(tasks, Contains(Key(task->successor_task_id)));
        }
        ExpectRewards(task->reward);
        ExpectArea(task->task_aim_track);
        for (const int32_t npc : {task->accept_npc_id, task->submit_npc_id})
            if (npc) {
                EXPECT_THAT(people->NonPlayerDatas, Contains(Key(npc)));
            }
        for (const std::string& dialog : {task->pre_accept_dialog, task->unfinish_dialog, task->finish_dialog,
                                          task->submit_dialog, task->after_submit_dialog})
            if (!dialog.empty()) {
                EXPECT_THAT(bubbles->NpcBubbles, Contains(Key(ParseNumber<int32_t>(dialog))));
            }
    }

    for (const auto& [id, view] : Table<Define::Task::TaskViewConfig>()->PrefabDic)
        ExpectFile(view->Adressable);
}

TEST_F(TablesTest, AreasHavePicturesAndPositionsOnPaths) {
    // The residents of the square walk between these positions.
    std::vector<engine::Vector3> walks;
    const JsonData plaza =
        JsonData::Parse(engine::files::Read(std::string(Content) + "scenes/Plaza.places.json"));
    for (const JsonData& place : plaza.At("places").Elements()) {
        walks.push_back({static_cast<float>(place.At(size_t{0}).AsDouble()),
                         static_cast<float>(place.At(1).AsDouble()),
                         static_cast<float>(place.At(2).AsDouble())});
    }

    // The voice assistant must lead to the same position as the map.
    const auto points = Table<SpeechAssistant::IntentConf>();
    for (const auto& [id, space] : spaces->spaceDatas) {
        ExpectFile(space->scene);
        for (const std::string& map : {space->map, space->bigmap, space->bigsizemap}) ExpectFile(map);
        for (const auto& area : space->areaDatas) {
            ExpectFile(area->imageUrl);
            EXPECT_THAT(walks, Contains(area->position_nav)) << area->name;
            engine::Vector3 point;
            EXPECT_TRUE(points->TryGetNavWalkPosition(id, area->name, point)) << area->name;
            EXPECT_EQ(point, area->position_nav) << area->name;
        }
    }
    for (const auto& [id, names] : points->spaceNavWalkTos) {
        ASSERT_THAT(spaces->spaceDatas, Contains(Key(id)));
        EXPECT_EQ(names.size(), spaces->spaceDatas[id]->areaDatas.size());
    }
}

TEST_F(TablesTest, TagsVehiclesPathsAndBuildingsReferToExistingSpaces) {
    Table<SpeechAssistant::NolloTags>();
    for (const auto& tag : SpeechAssistant::NolloTags::items) ExpectFile(tag->scene);

    const auto people = Table<Npc::NPCData>();
    for (const auto& [id, vehicle] : Table<NavMap::VehicleData>()->NonPlayerDatas) {
        EXPECT_THAT(people->NonPlayerDatas, Contains(Key(id)));
        ExpectArea(vehicle->VehicleAreaID);
    }

    Table<NavMap::KerisPathData>();
    Table<NavMap::TamsuPathData>();
    EXPECT_TRUE(NavMap::KerisPathData::GetPathData("1"));

    for (const auto& floor : Table<DiZO::DiZOFloorDataList>()->datas) ExpectSpace(floor->spaceID);
    for (const std::shared_ptr<Protocol::ZData>& table :
         {std::shared_ptr<Protocol::ZData>(Table<ISV::MansionList>()),
          std::shared_ptr<Protocol::ZData>(Table<ISV::IsvItemDataList>())}) {
        EXPECT_GT(table->Count(), 0u);
        for (const auto& row : table->GetList()) {
            const auto& project = dynamic_cast<const ISV::MansionItem&>(*row);
            ExpectSpace(project.defaultSpaceId);
            ExpectIcon(project.background_png_url);
        }
    }
}

TEST_F(TablesTest, EmojisAndStewardHaveTheirAnimationsItemsAndAreas) {
    for (const auto& emoji : Table<Emoj::ActionEmojDataList>()->datas) {
        ExpectItem(static_cast<uint64_t>(emoji->Item_id));
        ExpectIcon(emoji->icon);
        ExpectClip(emoji->animationName);
    }

    const auto steward = Table<Npc::NPCExplore>();
    for (const auto& action : steward->ActionItems) {
        ExpectClip(action->PlayAction);
        for (const auto& [item, count] : action->GetRewardData()) ExpectItem(static_cast<uint64_t>(item));
    }
    for (const auto& location : steward->LocationItems) {
        ExpectArea(location->Id);
        for (const auto& [item, count] : location->GetRewardData()) ExpectItem(static_cast<uint64_t>(item));
    }
}

TEST_F(TablesTest, CollectionHasItsTabsItemsAndIcons) {
    std::set<int32_t> tabs;
    for (const auto& tab : Table<CollectionData>()->tabDatas) {
        tabs.insert(tab->tabId);
        for (const auto& reward : tab->rewards) {
            for (const auto& [item, count] : reward->rewardItemData) ExpectItem(static_cast<uint64_t>(item));
        }
    }
    for (const auto& thing : Table<CollectionItemsData>()->datas) {
        EXPECT_THAT(tabs, Contains(thing->tabId));
        ExpectItem(thing->associatedItemId);
        ExpectIcon(thing->resourcePath);
    }
}

TEST_F(TablesTest, PhotoFramesAndHeadIconsHaveTheirPictures) {
    for (const auto& style : Table<PhotoFrame::PhotoFrameConfig>()->config) {
        ExpectFile(style->model_path);
        ExpectIcon(style->ui_path);
    }
    for (const auto& head : Table<HeadIcon::HeadIconConfig>()->AllHeadIcons)
        EXPECT_THAT(Names().headIcons, Contains(head.LocalPath));
}

TEST_F(TablesTest, LoadingScreensHavePictureForEachText) {
    const auto carousel = Table<Loading::CarouseImageData>();
    for (const char* name : {"BigWorld", "PersonalSpace", "Theatre"}) {
        const int32_t count = carousel->imgCountDic[name];
        EXPECT_EQ(carousel->guideTextDic[name].size(), static_cast<size_t>(count));
        EXPECT_GT(count, 0);
        for (int32_t i = 1; i <= count; ++i)
            ExpectFile(engine::Format("mobile/NewLoadIngPanel/CarouseImages/{0}/{1}.jpg", name, i));
    }
}

TEST_F(TablesTest, QuestionsAndMainSettingsAreRead) {
    EXPECT_NE(Table<QuestionBank>()->GetRandomQuestion(), "");
    EXPECT_EQ(Table<MainConfig>()->endPoint, 1);
}

TEST_F(TablesTest, RandomNamesAreEnoughForThousandsOfUsers) {
    const auto names = Table<RandomNameData>();
    // A random name consists of a prefix and a suffix.
    const std::set<std::string> first(names->prefix.begin(), names->prefix.end()),
        second(names->suffix.begin(), names->suffix.end());
    EXPECT_GT(first.size() * second.size(), 5000u);
    EXPECT_FALSE(first.contains(""));
    EXPECT_FALSE(second.contains(""));
}

TEST_F(TablesTest, AvatarEditorChangesExistingBonesAndMaterials) {
    using namespace Avatar;
    const auto controls = Table<CustomizationAvatarControlData>();
    std::set<int32_t> controlIds;
    for (const auto& [group, items] : controls->controlData) {
        for (const auto& [id, control] : items) controlIds.insert(id);
        for (const std::string& bone : controls->BoneNameSet[group]) ExpectBone(bone);
    }
    for (const std::string& bone : Table<CustomizationAvatarFaceNodeData>()->FaceNodeSet) ExpectBone(bone);

    // Each kind of avatar has a table of its own for the editor.
    for (const JsonData& row : RowsOf<CustomizationAvatarHandlerData>()) {
        CustomizationAvatarEditorData editor;
        editor.ParseJson(Text(row.At("name").AsText()).Write());
        EXPECT_GT(editor.poses.size(), 0u);
        for (const std::string& bone : editor.bones) ExpectBone(bone);
        for (const auto& [type, tabs] : editor.secondLevelTabs) {
            EXPECT_GT(tabs.size(), 0u);
            for (const auto& tab : tabs) ExpectPicture(tab->icon);
        }
        for (const auto& [group, offered] : editor.items) {
            for (const auto& item : offered) {
                if (item->modelDataID) {
                    EXPECT_THAT(controlIds, Contains(item->modelDataID));
                }
                for (const std::string& material : *item->materials) ExpectMaterial(material);
            }
        }
        for (const auto& [group, variants] : editor.sections) {
            for (const auto& section : variants)
                if (section->index > 0) ExpectPicture(section->icon);
        }
    }
}

TEST_F(TablesTest, PreparedAvatarsHaveExistingItemsMaterialsAndBones) {
    using namespace Avatar;
    for (const JsonData& row : RowsOf<AvatarModelHandlerData>()) {
        CustomizationAvatarModelData model;
        model.ParseJson(Text(row.At("modelname").AsText()).Write());
        EXPECT_EQ(model.id, row.At("id").AsInt());
        for (const EquipInitItem& worn : model.allEquipData[model.id]) ExpectItem(worn.value);
        for (const auto& [material, colour] : model.allColorData[model.id]) ExpectMaterial(material);
    }

    // Faces that users can start from.
    for (const JsonData& row : RowsOf<TemplateAvatarHandlerData>()) {
        ExpectFile(row.At("configName").AsText());
        ExpectPicture(row.At("icon").AsText());
        CustomizationAvatarModelData face;
        face.ParseJson(Text(row.At("configName").AsText()).Write());
        for (const BoneItem& bone : face.allBoneData[face.id]) ExpectBone(bone.controlName);
    }

    // Sets of clothes for new avatars.
    for (const auto& [set, worn] : Table<CustomizationAvatarInitEquipData>()->StandardEquipData) {
        EXPECT_EQ(worn.size(), 4u);
        for (const auto& [part, item] : worn) ExpectItem(static_cast<uint64_t>(item->equip_id));
    }
    for (const auto& [model, sets] : Table<CharacterRandomAvatarData>()->parts) {
        for (const auto& set : sets)
            for (const auto& [part, item] : set) ExpectItem(static_cast<uint64_t>(item));
    }

    for (const auto& [id, character] : Table<SpecialCharacterEditorData>()->avatars) {
        ExpectPicture(character->avatarHeadPath);
        for (const auto& item : *character->Equips) {
            ExpectItem(static_cast<uint64_t>(item->equip_id));
            ExpectIcon(item->equip_icon);
        }
    }
}

TEST_F(TablesTest, DefaultOutfitsConsistOfExistingItems) {
    for (const auto& outfits : {Avatar::AvatarDefine::baseItemMale, Avatar::AvatarDefine::baseItemFemale}) {
        for (const std::string outfit : outfits) {
            ASSERT_TRUE(outfit.starts_with("newstandard:"));
            const JsonData worn = JsonData::Parse(engine::GUnzip(engine::FromBase64(outfit.substr(12))));
            EXPECT_EQ(worn.Count(), 3u);
            for (const auto& [part, text] : worn.Members()) {
                // The third value is the item's id. From the third digit on, it begins with the number of the
                // part of the body.
                const std::string id = engine::Split(text.AsText(), ",").at(2);
                ExpectItem(id);
                EXPECT_EQ(id.substr(2, part.size()), part);
            }
        }
    }
}

TEST_F(TablesTest, AvatarMaterialsHaveShadersForBothPipelines) {
    const auto table = Table<Avatar::AvatarShaderCfg>();
    EXPECT_TRUE(app.RunUntil([&] { return table->IsShaderOk; }));
    for (const auto& [name, data] : table->AllMatShaderDic) {
        ExpectMaterial(data->MaterialName);
        EXPECT_TRUE(table->GetShader(name, true)) << name;
        EXPECT_TRUE(table->GetShader(name, false)) << name;
    }
}

}  // namespace
