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

TEST(AvatarEditor, WhatIsWrittenReadsBackEqual) {
    CustomizationAvatarEditorData editor;
    editor.ParseJson(Tree);
    EXPECT_THAT(editor.bones, ElementsAre("spine"));
    EXPECT_EQ(editor.secondLevelTabs.At(EditorType::Bodytype)[0]->camera->position, Vector3(0, 1, 2));
    EXPECT_THAT(*editor.items.At("build")[0]->sections, ElementsAre("3", "5", "7"));
    EXPECT_THAT(*editor.items.At("build")[1]->materials, ElementsAre("Skin"));
    ASSERT_EQ(editor.sections.At("hair").size(), 3u);
    EXPECT_EQ(editor.sections.At("hair")[2]->index, 2);
    EXPECT_TRUE(editor.items.Has("eye_size"));

    const std::string path = testing::TempDir() + "editor.json", again = testing::TempDir() + "again.json";
    editor.SerializeToJson(path, true);
    CustomizationAvatarEditorData copy;
    copy.ParseJson(engine::files::Read(path));
    copy.SerializeToJson(again, true);
    EXPECT_EQ(engine::files::Read(path), engine::files::Read(again));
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

TEST(AvatarEditor, ChangesCanBeTakenBackAndSavedOrNot) {
    CustomizationAvatarEditorData editor;
    editor.ParseJson(Tree);
    editor.items.At("build")[0]->current = "9";
    const std::string path = testing::TempDir() + "editor.json";
    const auto saved = [&](bool current) {
        editor.SerializeToJson(path, current);
        const JsonData tree = JsonData::Parse(engine::files::Read(path));
        return tree.At(size_t{0}).At("build").At("bodyItems").At(size_t{0}).At("current").AsText();
    };
    EXPECT_EQ(saved(true), "9");
    EXPECT_EQ(saved(false), "3");
    editor.ResetData();
    EXPECT_EQ(editor.items.At("build")[0]->current, "3");

    ItemData one, other;
    one.current = "#AABBCC";
    other.current = "aabbcc";
    EXPECT_TRUE(one.Equals(other));
    EXPECT_FALSE(other.Equals(one));
}

TEST(AvatarEditor, RefusesWhatHasNoMeaning) {
    for (const char* text :
         {"[]", R"([{"poses":{}}, 7])", R"([{"a":{"bodyItems":[{"type":"Knob"}]}},{"poses":{}}])",
          R"([{"a":{"camScale":"wide"}},{"poses":{}}])",
          R"([{"a":{"group":"g","bodyItems":[]},"b":{"group":"g","bodyItems":[]}},{"poses":{}}])",
          R"([{},{},{},{},{},{"a":{}},{"poses":{}}])"}) {
        EXPECT_THROW(CustomizationAvatarEditorData().ParseJson(text), JsonError) << text;
    }
}

// --- Models

class ModelHandlersTest : public engine::test::CatalogTest {
protected:
    static Thing Text(const std::string& key, const std::string& text) { return {key, "json", key, text}; }
    template <typename Table>
    std::shared_ptr<Table> Read(const char* text) {
        const auto table = std::make_shared<Table>();
        table->ParseJson(text);
        return table;
    }
};

TEST_F(ModelHandlersTest, LoadTheModelsThatTheirTextNames) {
    Ship(
        {Text("a.json", R"({"id":1,"Bones":[{"ControlName":"nose","ScaleX":"","ScaleY":1.5}]})"),
         Text("b.json", R"({"id":2,"Materials":[{"material":"Skin","Color":"red"}]})"),
         Text(
             "h.json",
             R"([{"modelname":"a.json","id":1},{"modelname":"b.json","id":2},{"modelname":"no.json","id":3}])"),
         Text("index.json",
              R"([{"name":"h.json","className":")" + engine::TypeName<AvatarModelHandlerData>() + R"("}])")});
    Start();
    const auto later =
        Read<AvatarModelHandlerData>(R"([{"modelname":"a.json","id":1},{"modelname":"b.json","id":2}])");
    EXPECT_TRUE(later->allModelData().empty());
    EXPECT_TRUE(app->RunUntil([&] { return later->isDoneAll; }));
    EXPECT_TRUE(app->RunUntil([&] { return later->allModelData().size() == 2; }));
    const BoneItem& nose = later->GetModelData(1)->allBoneData[1][0];
    EXPECT_EQ(nose.scale, Vector3(UnsetNumber, 1.5f, UnsetNumber));
    EXPECT_THAT(later->GetModelData(2)->allColorData[2], ElementsAre(Pair("Skin", "red")));

    // If GetConfig() loads a table on demand, it also loads the table's models before it returns.
    const auto manager = Protocol::ConfigManagerFactory::Create();
    const auto load = manager->LoadAllConfig("index.json", {engine::TypeName<AvatarModelHandlerData>()});
    EXPECT_TRUE(app->RunUntil([&] { return load->IsDone(); }));
    const auto now = AvatarModelHandlerData::GetConfig(*manager);
    ASSERT_TRUE(now);
    EXPECT_EQ(now->allModelData().size(), 3u);
    EXPECT_TRUE(now->GetModelData(2));
    EXPECT_FALSE(now->GetModelData(3));
}

TEST_F(ModelHandlersTest, TemplatesWithOneModelShareIt) {
    Ship({Text("a.json", R"({"id":1})")});
    Start();
    const auto table = Read<TemplateAvatarHandlerData>(R"([
        {"configName":"a.json","gender":0,"type":0},{"configName":"a.json","gender":0,"type":2}])");
    const auto& types = table->AllTemplateData.At(0);
    EXPECT_TRUE(app->RunUntil([&] { return types.At(2)[0]->model != nullptr; }));
    EXPECT_EQ(types.At(0)[0]->model, types.At(2)[0]->model);
    EXPECT_EQ(types.At(0)[0]->controlType, ControlItem::CONTROL_BODY);
    EXPECT_EQ(types.At(2)[0]->controlType, ControlItem::CONTROL_HEAD);
}

TEST(ModelInfo, KeepsItsOffsets) {
    const auto info = ModelInfoSave::Parse(JsonData::Parse(R"({"addressablePath":"hat","equipPart":101,
        "boneOffsetDatas":[{"boneName":"head","vecOffset":"0,0.5,0"}],"partsList":[{"isChoose":1},{"isChoose":"true"}]})"));
    EXPECT_EQ(info.name, "hat");
    EXPECT_TRUE(info.partsList[0].isChoose);
    EXPECT_FALSE(info.partsList[1].isChoose);
    ModelBonesOffsetData offset = ModelBonesOffsetData::Parse(info.boneOffsetDatas[0]);
    EXPECT_EQ(offset.vecOffset, Vector3(0, 0.5f, 0));
    EXPECT_EQ(offset.scaleOffset, Vector3());
    offset.scaleOffset = {1, 1, 0.1f};
    const auto saved = ModelBonesOffsetDataSave::Parse(offset);
    EXPECT_EQ(saved.scaleOffset, "1,1,0.1");
    EXPECT_EQ(ModelBonesOffsetData::Parse(saved).scaleOffset, offset.scaleOffset);
    EXPECT_THROW(ModelBonesOffsetData::Parse(JsonData::Parse(R"({"vecOffset":"1,2"})")), JsonError);
    EXPECT_EQ(ModelInfoSave::EquipPartString2int("套装"), 5000);
    EXPECT_ANY_THROW(ModelInfoSave::EquipPartString2int("套"));
}

// --- Controls, equipment, characters

TEST(AvatarControls, AreReadWithTheirLimitsAndMirrors) {
    CustomizationAvatarControlData table;
    table.ParseJson(R"({"0":[{"Id":7,"controlFactor":"CONTROL_FACTOR_SCALE","controllerName1":"left_eye",
        "PositionXmin1":"","PositionYmin1":0.5,"Mirroring1":"1"},{"Name":"no id"},{"Id":7,"ScaleXmax1":2}],"1":[]})");
    const ControlItem& control = *table.controlData[0].at(7);
    EXPECT_EQ(control.ctrlFactor, ControlItem::CONTROL_FACTOR_SCALE);
    EXPECT_EQ(control.positionMin[0], UnsetVector);
    EXPECT_EQ(control.scaleMax[0], Vector3(2, UnsetNumber, UnsetNumber));
    EXPECT_EQ(control.mirror[0], 1);
    EXPECT_EQ(control.mirrortype[0], UnsetMirror);
    EXPECT_THAT(table.BoneNameSet[0], ElementsAre("left_eye", "right_eye"));
    EXPECT_THROW(table.ParseJson(R"({"0":[{"Id":1,"controlXYZ":"W"}]})"), JsonError);
}

TEST(AvatarEquipment, IsCountedOverBothSets) {
    CustomizationAvatarInitEquipData table;
    const std::string hat = R"({"equip_id":1,"equip_type":33,"equip_path":"p","equip_name":"n"})";
    table.ParseJson(R"({"0":{"Equips":[)" + hat + "," + hat + R"(]},"1":{"Equips":[)" + hat + "]}}");
    EXPECT_EQ(table.StandardEquipData[0][AvatarPartType::StandardHat]->part_index, 2);
    EXPECT_EQ(table.StandardEquipData[1][AvatarPartType::StandardHat]->part_index, 3);
}

TEST(SpecialCharacters, AreShownWhenTheirTextSaysSo) {
    SpecialCharacterEditorData table;
    table.ParseJson(
        R"([{"avatarId":3,"avatarShow":1},{"avatarId":1,"avatarShow":0},{"avatarId":2,"avatarShow":2}])");
    table.RefreshShowAvatars();
    std::vector<int32_t> shown;
    for (const auto& [id, item] : table.showAvatars) shown.push_back(id);
    EXPECT_THAT(shown, ElementsAre(3, 2));
    EXPECT_EQ(table.avatars.At(2)->nid, 3u);
    EXPECT_THROW(table.ParseJson(R"([{"avatarId":3}])"), JsonError);
    EXPECT_THROW(table.ParseJson(R"([{"avatarId":"4"}])"), JsonError);
}

TEST(WornGear, OneThingWithoutAModelDoesNotHideTheOthers) {
    PlayerAllGears::Worn worn;
    worn.Set(9, {.equipType = 9, .EquipModel1 = "55;56", .nID = 7});
    worn.Set(10, {.equipType = 10, .EquipModel2 = "60", .nID = 8});
    const std::string text = PlayerAllGears::GetPlayerAllGears(worn, false);
    EXPECT_EQ(text, R"({"items":[{"status":1,"id":7,"modelItemID":55,"part":"9"},)"
                    R"({"status":1,"id":8,"modelItemID":0,"part":"10"}]})");
    const PlayerAllGears gears = PlayerAllGears::Parse(text);
    ASSERT_EQ(gears.items.size(), 2u);
    EXPECT_EQ(gears.items[0].part, 9);
    EXPECT_TRUE(PlayerAllGears::Parse("").items.empty());
    EXPECT_TRUE(PlayerAllGears::Parse("{}").items.empty());
    EXPECT_THAT(PlayerAllGears::GetPlayerAllGearsNID(worn), ElementsAre("7", "8"));
    const AvatarTransformation shape("2001  x");
    EXPECT_EQ(shape.avatar_id, 2001u);
    EXPECT_EQ(shape.ex_params, "");
}

TEST(RandomAvatars, NameOnlyKnownParts) {
    CharacterRandomAvatarData table;
    table.ParseJson(R"([{"staticId":100,"equips":[{"Hair":3},{"Hair":"4"}]}])");
    EXPECT_EQ(table.parts[100][1][AvatarPartType::Hair], 4);
    for (const char* text :
         {R"([{"staticId":1}])", R"([{"equips":[{"Tail":3}]}])", R"([{"equips":[]},{"equips":[]}])"})
        EXPECT_THROW(table.ParseJson(text), JsonError) << text;
}

// --- Bones

TEST_F(ModelHandlersTest, TheFirstAvatarOfAModelTellsHowItsBonesRest) {
    Start();
    const auto root = engine::SceneObject::Create("hips"), other = engine::SceneObject::Create("other");
    const auto bone = engine::SceneObject::Create("spine", root);
    bone->Transform().SetLocalEuler({350, 90, 180});
    bone->Transform().SetLocalScale({1, 2, 1});
    const auto& rest = AvatarBoneIniData::GetIniBoneData(-7, root->Transform());
    EXPECT_NEAR(rest.at("spine").rotation.x, -100000, 1);
    EXPECT_NEAR(rest.at("spine").rotation.z, 1800000, 1);
    EXPECT_EQ(rest.at("spine").scale.y, 20000);
    EXPECT_EQ(&AvatarBoneIniData::GetIniBoneData(-7, other->Transform()), &rest);
    EXPECT_FALSE(rest.contains("other"));
}

/// Reads the shipped bone index, which a build tool has written.
std::string ShippedIndex() { return engine::files::Read(BUILD_FOLDER "/models/assets/BoneIndex.bytes"); }

TEST(BoneIndex, IsReadWhateverIsWrongWithIt) {
    const std::string bytes = ShippedIndex();
    const auto index = ReadBinaryMap(bytes);
    ASSERT_TRUE(index && index->contains(100) && index->contains(101));
    EXPECT_EQ(index->at(100).at("hips"), 0);
    EXPECT_EQ(index->at(100).size(), index->at(101).size());

    for (size_t length = 0; length < bytes.size(); length += 7)
        EXPECT_ANY_THROW(ReadBinaryMap(bytes.substr(0, length)));
    uint32_t random = 1;
    for (int i = 0; i < 3000; ++i) {
        std::string damaged = bytes;
        for (int change = 0; change < 3; ++change) {
            random = random * 1664525 + 1013904223;
            damaged[random % 700 % damaged.size()] = static_cast<char>(random >> 24);
        }
        try {
            ReadBinaryMap(damaged);
        } catch (const std::runtime_error&) {
        }
    }
    const std::string null("\0\1\0\0\0\xFF\xFF\xFF\xFF\1\0\0\0\0\0\0\0\x0A\x0B", 19);
    EXPECT_FALSE(ReadBinaryMap(null));
}

}  // namespace
