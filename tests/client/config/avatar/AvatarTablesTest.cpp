#include <gmock/gmock.h>

#include "client/config/ConfigManager.h"
#include "client/config/LoadAllConfigOperation.h"
#include "client/config/avatar/AvatarBones.h"
#include "client/config/avatar/CharacterTables.h"
#include "client/config/avatar/EquipBones.h"
#include "client/config/avatar/EquipmentRecords.h"
#include "client/config/avatar/ModelHandlers.h"
#include "client/config/avatar/SpecialCharacterEditorData.h"
#include "engine/base/TypeName.h"
#include "engine/device/Files.h"
#include "tests/engine/assets/CatalogFixture.h"

namespace {

using namespace Telvo::Zuzi::QEL::Config;
using namespace Define::Avatar;
using engine::JsonData;
using engine::JsonError;
using engine::Vector3;
using testing::ElementsAre;
using testing::Pair;

// --- The avatar editor's tree

constexpr const char* Tree = R"([
  {"build":{"group":"build","name":"体型","icon":"b","camScale":"1.5","camPos":"0|1|2","camBones":"spine","camView":30,
    "vrcamRotation":"0|90|0","bodyItems":[
      {"type":"Slider","name":"身高","current":"3","sections":"5,7","rangeMax":10,"infoMin":"矮","infoMax":"高"},
      {"type":"Palette","name":"肤色","current":"#aabbcc","materials":"Skin","paletteon":1}]}},
  {"hair":{"group":"hair","name":"发型","hairSections":[{"type":"Model","index":0,"modelPath":"m"},{"type":"Single","index":1}],
    "facialFeaturesSubtypes":[{"subtype":"fringe","name":"刘海"}]}},
  {"eyes":{"group":"eyes","name":"眼睛","facialFeaturesSubtypes":[{"subtype":"eye","name":"眼型",
    "facialFeaturesSections":[{"type":"Overall","index":0}],
    "facialFeaturesTabs":[{"subtype":"eye_size","name":"大小","facialFeaturesItems":[{"type":"Slider","current":"1"}]},
                          {"subtype":"eye_place","name":"位置"}]}]}},
  {"poses":{"PoseItems":[{"name":"站立","animation":"idle"}]}}])";

TEST(AvatarEditor, TreeIsReadFromText) {
    CustomizationAvatarEditorData editor;
    editor.ParseJson(Tree);
    EXPECT_THAT(editor.bones, ElementsAre("spine"));
    EXPECT_EQ(editor.secondLevelTabs.At(EditorType::Bodytype)[0]->camera->position, Vector3(0, 1, 2));

    // A slider's sections begin with its current value.
    EXPECT_THAT(*editor.items.At("build")[0]->sections, ElementsAre("3", "5", "7"));
    EXPECT_THAT(*editor.items.At("build")[1]->materials, ElementsAre("Skin"));

    // An additional first section stands for the whole part. So the two of the text have the index 1 and 2.
    ASSERT_EQ(editor.sections.At("hair").size(), 3u);
    EXPECT_EQ(editor.sections.At("hair")[2]->index, 2);
    EXPECT_TRUE(editor.items.Has("eye_size"));
}

TEST(AvatarEditor, SavedTreeIsReadBackWithoutLoss) {
    CustomizationAvatarEditorData editor;
    editor.ParseJson(Tree);
    const std::string firstPath = testing::TempDir() + "editor.json";
    const std::string secondPath = testing::TempDir() + "again.json";
    const bool saveCurrent = true;
    editor.SerializeToJson(firstPath, saveCurrent);

    // Read the file and save it again. Both files must be equal.
    CustomizationAvatarEditorData copy;
    copy.ParseJson(engine::files::Read(firstPath));
    copy.SerializeToJson(secondPath, saveCurrent);
    EXPECT_EQ(engine::files::Read(firstPath), engine::files::Read(secondPath));

    // The copy also has what the original text says.
    const auto& tab = *copy.secondLevelTabs.At(EditorType::Bodytype)[0];
    EXPECT_EQ(tab.camera->position, Vector3(0, 1, 2));
    EXPECT_EQ(tab.camera->view, 30);
    EXPECT_EQ(tab.vrCamera->rotation, Vector3(0, 90, 0));
    EXPECT_EQ(copy.items.At("build")[1]->paletteon, 1);
    ASSERT_EQ(copy.fourthLevelTabs.At("eye").size(), 2u);
    EXPECT_EQ(copy.fourthLevelTabs.At("eye")[1]->group, "eye_place");
    EXPECT_TRUE(copy.thirdLevelTabs.Has("hair"));
    EXPECT_EQ(copy.poses[0]->animation, "idle");
}

TEST(AvatarEditor, ChangedValueCanBeSavedOrReset) {
    CustomizationAvatarEditorData editor;
    editor.ParseJson(Tree);
    editor.items.At("build")[0]->current = "9";  // it was "3"

    // Saves the tree, and returns the item's value in the file.
    const auto saveAndReadValue = [&](bool saveCurrent) {
        const std::string path = testing::TempDir() + "editor.json";
        editor.SerializeToJson(path, saveCurrent);
        const JsonData tree = JsonData::Parse(engine::files::Read(path));
        return tree.At(size_t{0}).At("build").At("bodyItems").At(size_t{0}).At("current").AsText();
    };
    EXPECT_EQ(saveAndReadValue(/*saveCurrent=*/true), "9");
    EXPECT_EQ(saveAndReadValue(/*saveCurrent=*/false), "3");

    editor.ResetData();
    EXPECT_EQ(editor.items.At("build")[0]->current, "3");
}

TEST(AvatarEditor, ColoursAreEqualDespiteCaseAndOwnNumberSign) {
    ItemData withSign, withoutSign;
    withSign.current = "#AABBCC";
    withoutSign.current = "aabbcc";
    EXPECT_TRUE(withSign.Equals(withoutSign));
    EXPECT_FALSE(withoutSign.Equals(withSign));  // only the item's own "#" is ignored
}

TEST(AvatarEditor, InvalidTreeIsRefused) {
    const std::pair<const char*, const char*> cases[] = {
        {"no poses", "[]"},
        {"a number in place of the poses", R"([{"poses":{}}, 7])"},
        {"an unknown type of item", R"([{"a":{"bodyItems":[{"type":"Knob"}]}},{"poses":{}}])"},
        {"a scale that is no number", R"([{"a":{"camScale":"wide"}},{"poses":{}}])"},
        {"two lists for one group",
         R"([{"a":{"group":"g","bodyItems":[]},"b":{"group":"g","bodyItems":[]}},{"poses":{}}])"},
        {"six groups of tabs, but there are only five", R"([{},{},{},{},{},{"a":{}},{"poses":{}}])"},
    };
    for (const auto& [what, text] : cases)
        EXPECT_THROW(CustomizationAvatarEditorData().ParseJson(text), JsonError) << what;
}

// --- Models

/// Fixture for tables that load their models from files. Nothing is shipped yet.
class ModelHandlersTest : public engine::test::CatalogTest {
protected:
    static Thing Text(const std::string& key, const std::string& text) { return {key, "json", key, text}; }
    template <typename Table>
    std::shared_ptr<Table> Parse(const char* text) {
        const auto table = std::make_shared<Table>();
        table->ParseJson(text);
        return table;
    }
    /// Ships the models "a.json" and "b.json", and a table that lists them and a third one, whose file is
    /// missing.
    void ShipModelsAndTable() {
        Ship(
            {Text("a.json", R"({"id":1,"Bones":[{"ControlName":"nose","ScaleX":"","ScaleY":1.5}]})"),
             Text("b.json", R"({"id":2,"Materials":[{"material":"Skin","Color":"red"}]})"),
             Text(
                 "h.json",
                 R"([{"modelname":"a.json","id":1},{"modelname":"b.json","id":2},{"modelname":"no.json","id":3}])"),
             Text("index.json", R"([{"name":"h.json","className":")" +
                                    engine::TypeName<AvatarModelHandlerData>() + R"("}])")});
    }
};

TEST_F(ModelHandlersTest, ParsedTableLoadsItsModelsInBackground) {
    ShipModelsAndTable();
    Start();
    const auto table =
        Parse<AvatarModelHandlerData>(R"([{"modelname":"a.json","id":1},{"modelname":"b.json","id":2}])");
    EXPECT_TRUE(table->allModelData().empty());
    EXPECT_TRUE(app->RunUntil([&] { return table->isDoneAll; }));
    EXPECT_TRUE(app->RunUntil([&] { return table->allModelData().size() == 2; }));

    const BoneItem& nose = table->GetModelData(1)->allBoneData[1][0];
    EXPECT_EQ(nose.scale, Vector3(UnsetNumber, 1.5f, UnsetNumber));
    EXPECT_THAT(table->GetModelData(2)->allColorData[2], ElementsAre(Pair("Skin", "red")));
}

TEST_F(ModelHandlersTest, GetConfigReturnsTableWithLoadedModels) {
    ShipModelsAndTable();
    Start();
    const auto manager = Protocol::ConfigManagerFactory::Create();
    const std::vector<std::string> delays = {engine::TypeName<AvatarModelHandlerData>()};
    const auto load = manager->LoadAllConfig("index.json", delays);
    EXPECT_TRUE(app->RunUntil([&] { return load->IsDone(); }));

    // The table is loaded only now, because it's one of the `delays`. No frame runs until the checks.
    const auto table = AvatarModelHandlerData::GetConfig(*manager);
    ASSERT_TRUE(table);
    EXPECT_EQ(table->allModelData().size(), 3u);
    EXPECT_TRUE(table->GetModelData(2));
    EXPECT_FALSE(table->GetModelData(3));  // its file is missing
}

TEST_F(ModelHandlersTest, TemplatesWithSameFileShareTheModel) {
    Ship({Text("a.json", R"({"id":1})")});
    Start();
    const auto table = Parse<TemplateAvatarHandlerData>(R"([
        {"configName":"a.json","gender":0,"type":0},{"configName":"a.json","gender":0,"type":2}])");
    const auto& templatesByType = table->AllTemplateData.At(0);
    const auto& body = templatesByType.At(0)[0];
    const auto& head = templatesByType.At(2)[0];
    EXPECT_TRUE(app->RunUntil([&] { return head->model != nullptr; }));
    EXPECT_EQ(body->model, head->model);

    // Type 0 is the body, all others belong to the head.
    EXPECT_EQ(body->controlType, ControlItem::CONTROL_BODY);
    EXPECT_EQ(head->controlType, ControlItem::CONTROL_HEAD);
}

TEST(ModelInfo, BoneOffsetsAreReadAndSavedAsText) {
    const auto info = ModelInfoSave::Parse(JsonData::Parse(R"({"addressablePath":"hat","equipPart":101,
        "boneOffsetDatas":[{"boneName":"head","vecOffset":"0,0.5,0"}],"partsList":[{"isChoose":1},{"isChoose":"true"}]})"));
    EXPECT_EQ(info.name, "hat");  // the path, since the text has no name
    EXPECT_TRUE(info.partsList[0].isChoose);
    EXPECT_FALSE(info.partsList[1].isChoose);  // a text is never true

    ModelBonesOffsetData offset = ModelBonesOffsetData::Parse(info.boneOffsetDatas[0]);
    EXPECT_EQ(offset.vecOffset, Vector3(0, 0.5f, 0));
    EXPECT_EQ(offset.scaleOffset, Vector3());

    offset.scaleOffset = {1, 1, 0.1f};
    const auto saved = ModelBonesOffsetDataSave::Parse(offset);
    EXPECT_EQ(saved.scaleOffset, "1,1,0.1");
    EXPECT_EQ(ModelBonesOffsetData::Parse(saved).scaleOffset, offset.scaleOffset);

    // An offset needs three numbers.
    EXPECT_THROW(ModelBonesOffsetData::Parse(JsonData::Parse(R"({"vecOffset":"1,2"})")), JsonError);
}

TEST(ModelInfo, EquipmentPartIsFoundByItsWholeName) {
    EXPECT_EQ(ModelInfoSave::EquipPartString2int("套装"), 5000);  // the number of this enumerator
    EXPECT_ANY_THROW(ModelInfoSave::EquipPartString2int("套"));
}

// --- Controls and equipment

TEST(AvatarControls, LaterRowWithSameIdReplacesTheLimits) {
    CustomizationAvatarControlData table;
    table.ParseJson(R"({"0":[{"Id":7,"controlFactor":"CONTROL_FACTOR_SCALE","controllerName1":"left_eye",
        "PositionXmin1":"","PositionYmin1":0.5,"Mirroring1":"1"},{"Name":"no id"},{"Id":7,"ScaleXmax1":2}],"1":[]})");
    const ControlItem& control = *table.controlData[0].at(7);

    // The second row lacks the first row's limits, and has another one.
    EXPECT_EQ(control.positionMin[0], UnsetVector);
    EXPECT_EQ(control.scaleMax[0], Vector3(2, UnsetNumber, UnsetNumber));

    // All other values stay.
    EXPECT_EQ(control.ctrlFactor, ControlItem::CONTROL_FACTOR_SCALE);
    EXPECT_EQ(control.mirror[0], 1);
    EXPECT_EQ(control.mirrortype[0], UnsetMirror);
}

TEST(AvatarControls, BoneOnTheLeftAlsoNamesTheOneOnTheRight) {
    CustomizationAvatarControlData table;
    table.ParseJson(R"({"0":[{"Id":7,"controllerName1":"left_eye"},{"Id":7,"ScaleXmax1":2}]})");
    EXPECT_THAT(table.BoneNameSet[0], ElementsAre("left_eye", "right_eye"));
}

TEST(AvatarControls, UnknownAxisIsRefused) {
    CustomizationAvatarControlData table;
    EXPECT_THROW(table.ParseJson(R"({"0":[{"Id":1,"controlXYZ":"W"}]})"), JsonError);
}

TEST(AvatarEquipment, EquipmentOfOneTypeIsNumberedAcrossBothSets) {
    CustomizationAvatarInitEquipData table;
    // Set 0 has the hat twice, set 1 once. 33 is the type StandardHat.
    const std::string hat = R"({"equip_id":1,"equip_type":33,"equip_path":"p","equip_name":"n"})";
    table.ParseJson(R"({"0":{"Equips":[)" + hat + "," + hat + R"(]},"1":{"Equips":[)" + hat + "]}}");

    // Each set keeps its last hat.
    EXPECT_EQ(table.StandardEquipData[0][AvatarPartType::StandardHat]->part_index, 2);
    EXPECT_EQ(table.StandardEquipData[1][AvatarPartType::StandardHat]->part_index, 3);
}

// --- Characters

TEST(SpecialCharacters, CharacterIsShownUnlessAvatarShowIsZero) {
    SpecialCharacterEditorData table;
    table.ParseJson(
        R"([{"avatarId":3,"avatarShow":1},{"avatarId":1,"avatarShow":0},{"avatarId":2,"avatarShow":2}])");
    table.RefreshShowAvatars();
    std::vector<int32_t> shown;
    for (const auto& [id, item] : table.showAvatars) shown.push_back(id);
    EXPECT_THAT(shown, ElementsAre(3, 2));

    // The characters are numbered in the order of the text.
    EXPECT_EQ(table.avatars.At(2)->nid, 3u);

    EXPECT_THROW(table.ParseJson(R"([{"avatarId":3}])"), JsonError);    // the table has this id already
    EXPECT_THROW(table.ParseJson(R"([{"avatarId":"4"}])"), JsonError);  // the id isn't a number
}

TEST(WornGear, ItemWithoutModelIsWrittenWithModelZero) {
    // The second item has a model for men, but none for women.
    PlayerAllGears::Worn worn;
    worn.Set(9, {.equipType = 9, .EquipModel1 = "55;56", .nID = 7});
    worn.Set(10, {.equipType = 10, .EquipModel2 = "60", .nID = 8});
    const bool isMale = false;
    const std::string text = PlayerAllGears::GetPlayerAllGears(worn, isMale);
    EXPECT_EQ(text, R"({"items":[{"status":1,"id":7,"modelItemID":55,"part":"9"},)"
                    R"({"status":1,"id":8,"modelItemID":0,"part":"10"}]})");
    EXPECT_THAT(PlayerAllGears::GetPlayerAllGearsNID(worn), ElementsAre("7", "8"));

    // The text can be read back.
    const PlayerAllGears gears = PlayerAllGears::Parse(text);
    ASSERT_EQ(gears.items.size(), 2u);
    EXPECT_EQ(gears.items[0].part, 9);
}

TEST(WornGear, TextWithoutItemsIsRead) {
    EXPECT_TRUE(PlayerAllGears::Parse("").items.empty());
    EXPECT_TRUE(PlayerAllGears::Parse("{}").items.empty());
}

TEST(AvatarTransformation, ParametersEndAtTheNextSpace) {
    // The text has an avatar's id and its parameters. Between the two spaces, the parameters are empty.
    const AvatarTransformation shape("2001  x");
    EXPECT_EQ(shape.avatar_id, 2001u);
    EXPECT_EQ(shape.ex_params, "");
}

TEST(RandomAvatars, OutfitsAreReadByPart) {
    CharacterRandomAvatarData table;
    table.ParseJson(R"([{"staticId":100,"equips":[{"Hair":3},{"Hair":"4"}]}])");
    const auto& secondOutfit = table.parts[100][1];
    EXPECT_EQ(secondOutfit.at(AvatarPartType::Hair), 4);
}

TEST(RandomAvatars, InvalidOutfitsAreRefused) {
    const std::pair<const char*, const char*> cases[] = {
        {"no outfits", R"([{"staticId":1}])"},
        {"an unknown part", R"([{"equips":[{"Tail":3}]}])"},
        {"the same model twice", R"([{"equips":[]},{"equips":[]}])"},
    };
    CharacterRandomAvatarData table;
    for (const auto& [what, text] : cases) EXPECT_THROW(table.ParseJson(text), JsonError) << what;
}

// --- Bones

TEST_F(ModelHandlersTest, RestPoseOfModelComesFromItsFirstAvatar) {
    Start();
    const auto firstRoot = engine::SceneObject::Create("hips");
    const auto bone = engine::SceneObject::Create("spine", firstRoot);
    bone->Transform().SetLocalEuler({350, 90, 180});
    bone->Transform().SetLocalScale({1, 2, 1});

    // All numbers are multiplied by 10000. Angles are between -180 and 180 degrees, so 350 becomes -10.
    constexpr int32_t ModelId = -7;  // no other test uses it
    const auto& restPose = AvatarBoneIniData::GetIniBoneData(ModelId, firstRoot->Transform());
    EXPECT_NEAR(restPose.at("spine").rotation.x, -100000, 1);
    EXPECT_NEAR(restPose.at("spine").rotation.z, 1800000, 1);
    EXPECT_EQ(restPose.at("spine").scale.y, 20000);

    // For a second avatar with the same model, the rest pose stays.
    const auto secondRoot = engine::SceneObject::Create("other");
    EXPECT_EQ(&AvatarBoneIniData::GetIniBoneData(ModelId, secondRoot->Transform()), &restPose);
    EXPECT_FALSE(restPose.contains("other"));
}

/// Reads the shipped bone index, which a build tool has written.
std::string ReadShippedIndex() { return engine::files::Read(BUILD_FOLDER "/models/assets/BoneIndex.bytes"); }

TEST(BoneIndex, ShippedIndexHasBothStandardModels) {
    const auto index = ReadBinaryMap(ReadShippedIndex());
    ASSERT_TRUE(index);
    ASSERT_TRUE(index->contains(100));
    ASSERT_TRUE(index->contains(101));
    EXPECT_EQ(index->at(100).at("hips"), 0);
    EXPECT_EQ(index->at(100).size(), index->at(101).size());
}

TEST(BoneIndex, CutIndexIsRefused) {
    const std::string bytes = ReadShippedIndex();
    for (size_t length = 0; length < bytes.size(); length += 7)
        EXPECT_ANY_THROW(ReadBinaryMap(bytes.substr(0, length))) << length;
}

TEST(BoneIndex, DamagedIndexThrowsNothingButRuntimeErrors) {
    const std::string bytes = ReadShippedIndex();
    uint32_t random = 1;
    for (int i = 0; i < 3000; ++i) {
        // Replace three of the first 700 bytes, which describe the structure.
        std::string damaged = bytes;
        for (int change = 0; change < 3; ++change) {
            random = random * 1664525 + 1013904223;
            damaged[random % 700 % damaged.size()] = static_cast<char>(random >> 24);
        }
        // The damage may also leave the index readable. Another exception or a crash ends this test.
        try {
            ReadBinaryMap(damaged);
        } catch (const std::runtime_error&) {
        }
    }
}

TEST(BoneIndex, StoredNullIsReadAsNoIndex) {
    // A header, a null (0x0A) and the end (0x0B).
    const std::string null("\0\1\0\0\0\xFF\xFF\xFF\xFF\1\0\0\0\0\0\0\0\x0A\x0B", 19);
    EXPECT_FALSE(ReadBinaryMap(null));
}

}  // namespace
