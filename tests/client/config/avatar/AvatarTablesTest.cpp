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

// --- The avatar editor

using Editor = CustomizationAvatarEditorData;

/// Returns the editor's text for these tabs. They are a JSON object, with the tabs' keys as members.
std::string EditorText(EditorType type, const std::string& tabs) {
    std::string text = "[";
    // The tabs of the types before are empty.
    for (int i = 0; i < static_cast<int>(type); ++i) text += "{},";
    return text + tabs + R"(,{"poses":{}}])";
}

/// Reads the editor's text, saves it, and returns what is read from the saved file.
Editor ReadSaveAndReadAgain(const std::string& text) {
    const std::string path = testing::TempDir() + "editor.json";
    Editor editor, copy;
    editor.ParseJson(text);
    editor.SerializeToJson(path, /*saveCurrent=*/true);
    const std::string saved = engine::files::Read(path);

    copy.ParseJson(saved);
    copy.SerializeToJson(path, /*saveCurrent=*/true);
    EXPECT_EQ(engine::files::Read(path), saved);
    return copy;
}

TEST(SavedAvatarEditor, TabHasCamerasForScreenAndHeadset) {
    const Editor editor = ReadSaveAndReadAgain(EditorText(EditorType::Bodytype, R"({"build":{"group":"build",
        "camPos":"0|1|2","camView":30,"camBones":"spine","camScale":"1.5","vrcamRotation":"0|90|0"}})"));
    const TabData& tab = *editor.secondLevelTabs.At(EditorType::Bodytype)[0];
    EXPECT_EQ(tab.camera->position, Vector3(0, 1, 2));
    EXPECT_EQ(tab.camera->view, 30);
    EXPECT_EQ(tab.camera->bones, "spine");
    EXPECT_EQ(tab.camera->scale, 1.5f);
    EXPECT_EQ(tab.vrCamera->rotation, Vector3(0, 90, 0));
    EXPECT_THAT(editor.bones, ElementsAre("spine"));
}

TEST(SavedAvatarEditor, TabHasItsSliderAndPalette) {
    const Editor editor = ReadSaveAndReadAgain(EditorText(EditorType::Bodytype, R"({"build":{"group":"build",
        "bodyItems":[{"type":"Slider","current":"3","sections":"5,7"},
                     {"type":"Palette","materials":"Skin","paletteon":1}]}})"));
    const auto& items = editor.items.At("build");
    EXPECT_THAT(*items[0]->sections, ElementsAre("3", "5", "7"));  // begins with the current value
    EXPECT_THAT(*items[1]->materials, ElementsAre("Skin"));
    EXPECT_EQ(items[1]->paletteon, 1);
}

TEST(SavedAvatarEditor, HairTabHasSectionsAndTabsBelow) {
    const Editor editor = ReadSaveAndReadAgain(EditorText(EditorType::Hair, R"({"hair":{"group":"hair",
        "hairSections":[{"type":"Model","index":0,"modelPath":"long"},{"type":"Single","index":1}],
        "facialFeaturesSubtypes":[{"subtype":"fringe","facialFeaturesSections":[{"type":"Overall"}]}]}})"));
    // A section for the whole part is added at the beginning.
    const auto& sections = editor.sections.At("hair");
    ASSERT_EQ(sections.size(), 3u);
    EXPECT_EQ(sections[0]->index, 0);
    EXPECT_EQ(sections[1]->modelPath, "long");
    EXPECT_EQ(sections[2]->index, 2);

    EXPECT_EQ(editor.thirdLevelTabs.At("hair")[0]->group, "fringe");
    EXPECT_TRUE(editor.sections.Has("fringe"));
}

TEST(SavedAvatarEditor, FaceTabHasTwoLevelsOfTabsBelow) {
    const Editor editor =
        ReadSaveAndReadAgain(EditorText(EditorType::FacialFeatures, R"({"eyes":{"group":"eyes",
        "facialFeaturesSubtypes":[{"subtype":"eye","facialFeaturesTabs":[
            {"subtype":"size","facialFeaturesItems":[{"type":"Slider"}]},
            {"subtype":"place"}]}]}})"));
    EXPECT_EQ(editor.thirdLevelTabs.At("eyes")[0]->group, "eye");
    const auto& lowestTabs = editor.fourthLevelTabs.At("eye");
    ASSERT_EQ(lowestTabs.size(), 2u);
    EXPECT_EQ(lowestTabs[1]->group, "place");
    EXPECT_TRUE(editor.items.Has("size"));
}

TEST(SavedAvatarEditor, PoseHasItsAnimation) {
    const Editor editor = ReadSaveAndReadAgain(R"([{"poses":{"PoseItems":[{"animation":"idle"}]}}])");
    EXPECT_EQ(editor.poses[0]->animation, "idle");
}

TEST(AvatarEditor, ChangedValueCanBeSavedOrReset) {
    Editor editor;
    editor.ParseJson(EditorText(EditorType::Bodytype, R"({"build":{"group":"build",
        "bodyItems":[{"type":"Slider","current":"3"}]}})"));
    editor.items.At("build")[0]->current = "9";

    const auto saveAndReadSlider = [&](bool saveCurrent) {
        const std::string path = testing::TempDir() + "editor.json";
        editor.SerializeToJson(path, saveCurrent);
        Editor saved;
        saved.ParseJson(engine::files::Read(path));
        return saved.items.At("build")[0]->current;
    };
    EXPECT_EQ(saveAndReadSlider(/*saveCurrent=*/true), "9");
    EXPECT_EQ(saveAndReadSlider(/*saveCurrent=*/false), "3");

    editor.ResetData();
    EXPECT_EQ(editor.items.At("build")[0]->current, "3");
}

ItemData Palette(const std::string& colour) {
    ItemData palette;
    palette.current = colour;
    return palette;
}

TEST(AvatarEditor, ColoursAreEqualDespiteCaseAndNumberSignOfFirstOne) {
    EXPECT_TRUE(Palette("#AABBCC").Equals(Palette("aabbcc")));
    EXPECT_FALSE(Palette("aabbcc").Equals(Palette("#AABBCC")));
}

TEST(AvatarEditor, InvalidTextIsRefused) {
    const std::pair<const char*, const char*> cases[] = {
        {"no poses", "[]"},
        {"a number in place of the poses", R"([{"poses":{}}, 7])"},
        {"an unknown type of item", R"([{"a":{"bodyItems":[{"type":"Knob"}]}},{"poses":{}}])"},
        {"a scale that is no number", R"([{"a":{"camScale":"wide"}},{"poses":{}}])"},
        {"two lists for one group",
         R"([{"a":{"group":"g","bodyItems":[]},"b":{"group":"g","bodyItems":[]}},{"poses":{}}])"},
        {"six types of tabs, but there are only five", R"([{},{},{},{},{},{"a":{}},{"poses":{}}])"},
    };
    for (const auto& [what, text] : cases) EXPECT_THROW(Editor().ParseJson(text), JsonError) << what;
}

// --- Models

TEST(AvatarModel, BonesAndColoursAreRead) {
    CustomizationAvatarModelData model;
    model.ParseJson(R"({"id":7,"Bones":[{"ControlName":"nose","ScaleX":"","ScaleY":1.5}],
        "Materials":[{"material":"Skin","Color":"red"}]})");
    EXPECT_EQ(model.allBoneData[7][0].scale, Vector3(UnsetNumber, 1.5f, UnsetNumber));
    EXPECT_THAT(model.allColorData[7], ElementsAre(Pair("Skin", "red")));
}

/// Fixture for tables that load their models from files. Each test ships the files that it needs.
class ModelHandlersTest : public engine::test::CatalogTest {
protected:
    static Thing File(const std::string& name, const std::string& text) { return {name, "json", name, text}; }
    template <typename Table>
    std::shared_ptr<Table> Parse(const char* text) {
        const auto table = std::make_shared<Table>();
        table->ParseJson(text);
        return table;
    }
};

TEST_F(ModelHandlersTest, ModelsAreLoadedInBackground) {
    Ship({File("a.json", "{}"), File("b.json", "{}")});
    Start();
    const auto table =
        Parse<AvatarModelHandlerData>(R"([{"modelname":"a.json","id":1},{"modelname":"b.json","id":2}])");
    EXPECT_TRUE(table->allModelData().empty());
    EXPECT_TRUE(app->RunUntil([&] { return table->allModelData().size() == 2; }));
    EXPECT_TRUE(table->isDoneAll);
    EXPECT_TRUE(table->GetModelData(1));
    EXPECT_TRUE(table->GetModelData(2));
}

TEST_F(ModelHandlersTest, DelayedTableHasItsModelsAtOnce) {
    Ship({File("a.json", "{}"),
          File("table.json", R"([{"modelname":"a.json","id":1},{"modelname":"missing.json","id":2}])"),
          File("index.json", R"([{"name":"table.json","className":")" +
                                 engine::TypeName<AvatarModelHandlerData>() + R"("}])")});
    Start();
    const auto manager = Protocol::ConfigManagerFactory::Create();
    const std::vector<std::string> delayed = {engine::TypeName<AvatarModelHandlerData>()};
    const auto load = manager->LoadAllConfig("index.json", delayed);
    EXPECT_TRUE(app->RunUntil([&] { return load->IsDone(); }));

    // This loads the table and its models without a frame.
    const auto table = AvatarModelHandlerData::GetConfig(*manager);
    ASSERT_TRUE(table);
    EXPECT_EQ(table->allModelData().size(), 2u);
    EXPECT_TRUE(table->GetModelData(1));
    EXPECT_FALSE(table->GetModelData(2));
}

TEST_F(ModelHandlersTest, TemplatesWithSameFileShareTheModel) {
    Ship({File("a.json", "{}")});
    Start();
    const auto table = Parse<TemplateAvatarHandlerData>(
        R"([{"gender":0,"type":0,"configName":"a.json"},{"gender":0,"type":2,"configName":"a.json"}])");
    const auto& templatesByType = table->AllTemplateData.At(/*gender=*/0);
    const auto &body = templatesByType.At(0)[0], &head = templatesByType.At(2)[0];
    EXPECT_TRUE(app->RunUntil([&] { return head->model != nullptr; }));
    EXPECT_EQ(body->model, head->model);

    // Type 0 is the body, all others belong to the head.
    EXPECT_EQ(body->controlType, ControlItem::CONTROL_BODY);
    EXPECT_EQ(head->controlType, ControlItem::CONTROL_HEAD);
}

// --- Models of clothes

TEST(ModelInfo, NameAndChosenPartsAreRead) {
    const auto info = ModelInfoSave::Parse(
        JsonData::Parse(R"({"addressablePath":"hat","partsList":[{"isChoose":1},{"isChoose":"true"}]})"));
    EXPECT_EQ(info.name, "hat");  // the path, because there is no name
    EXPECT_TRUE(info.partsList[0].isChoose);
    EXPECT_FALSE(info.partsList[1].isChoose);  // a text is never true
}

TEST(ModelInfo, BoneOffsetIsReadAndSavedAsText) {
    const auto info =
        ModelInfoSave::Parse(JsonData::Parse(R"({"boneOffsetDatas":[{"vecOffset":"0,0.5,0"}]})"));
    ModelBonesOffsetData offset = ModelBonesOffsetData::Parse(info.boneOffsetDatas[0]);
    EXPECT_EQ(offset.vecOffset, Vector3(0, 0.5f, 0));
    EXPECT_EQ(offset.scaleOffset, Vector3());

    offset.scaleOffset = {1, 1, 0.1f};
    const auto saved = ModelBonesOffsetDataSave::Parse(offset);
    EXPECT_EQ(saved.scaleOffset, "1,1,0.1");
    EXPECT_EQ(ModelBonesOffsetData::Parse(saved).scaleOffset, Vector3(1, 1, 0.1f));

    const JsonData twoNumbers = JsonData::Parse(R"({"vecOffset":"1,2"})");
    EXPECT_THROW(ModelBonesOffsetData::Parse(twoNumbers), JsonError);
}

TEST(ModelInfo, PartIsFoundOnlyByItsWholeName) {
    EXPECT_EQ(ModelInfoSave::EquipPartString2int("套装"), 5000);
    EXPECT_ANY_THROW(ModelInfoSave::EquipPartString2int("套"));
}

// --- The controls with which users shape their avatars

TEST(AvatarControls, LaterRowWithSameIdReplacesOnlyTheLimits) {
    CustomizationAvatarControlData table;
    table.ParseJson(R"({"0":[
        {"Id":7,"PositionYmin1":0.5,"controlFactor":"CONTROL_FACTOR_SCALE","Mirroring1":"1"},
        {"Id":7,"ScaleXmax1":2}]})");
    const ControlItem& control = *table.controlData[0].at(7);
    EXPECT_EQ(control.positionMin[0], UnsetVector);
    EXPECT_EQ(control.scaleMax[0], Vector3(2, UnsetNumber, UnsetNumber));
    EXPECT_EQ(control.ctrlFactor, ControlItem::CONTROL_FACTOR_SCALE);
    EXPECT_EQ(control.mirror[0], 1);
}

TEST(AvatarControls, MissingNumbersAreUnsetAndRowWithoutIdIsLeftOut) {
    CustomizationAvatarControlData table;
    table.ParseJson(R"({"0":[{"Id":7,"PositionXmin1":"","PositionYmin1":0.5},{"PositionXmin1":1}]})");
    ASSERT_EQ(table.controlData[0].size(), 1u);
    const ControlItem& control = *table.controlData[0].at(7);
    EXPECT_EQ(control.positionMin[0], Vector3(UnsetNumber, 0.5f, UnsetNumber));
    EXPECT_EQ(control.mirrortype[0], UnsetMirror);
}

TEST(AvatarControls, BoneOnTheLeftAlsoNamesTheOneOnTheRight) {
    CustomizationAvatarControlData table;
    table.ParseJson(R"({"0":[{"Id":7,"controllerName1":"left_eye"},{"Id":8}]})");
    EXPECT_THAT(table.BoneNameSet[0], ElementsAre("left_eye", "right_eye"));
}

TEST(AvatarControls, UnknownAxisIsRefused) {
    CustomizationAvatarControlData table;
    EXPECT_THROW(table.ParseJson(R"({"0":[{"Id":7,"controlXYZ":"W"}]})"), JsonError);
}

// --- Equipment

TEST(AvatarEquipment, HatsForMenAndWomenAreNumberedTogether) {
    const std::string hat = R"({"equip_id":1,"equip_type":33,"equip_path":"","equip_name":""})";
    const std::string twoHats = R"({"Equips":[)" + hat + "," + hat + "]}";
    const std::string oneHat = R"({"Equips":[)" + hat + "]}";
    CustomizationAvatarInitEquipData table;
    table.ParseJson(R"({"0":)" + twoHats + R"(,"1":)" + oneHat + "}");

    // The table keeps only the last hat for each.
    constexpr int32_t Men = 0, Women = 1;
    EXPECT_EQ(table.StandardEquipData[Men][AvatarPartType::StandardHat]->part_index, 2);
    EXPECT_EQ(table.StandardEquipData[Women][AvatarPartType::StandardHat]->part_index, 3);
}

TEST(WornGear, ItemsAreWrittenWithTheirFirstModelForThisGender) {
    PlayerAllGears::Worn worn;
    worn.Set(9, {.equipType = 9, .EquipModel1 = "55;56", .nID = 7});
    worn.Set(10, {.equipType = 10, .EquipModel2 = "60", .nID = 8});  // has no model for women
    EXPECT_EQ(PlayerAllGears::GetPlayerAllGears(worn, /*isMale=*/false),
              R"({"items":[{"status":1,"id":7,"modelItemID":55,"part":"9"},)"
              R"({"status":1,"id":8,"modelItemID":0,"part":"10"}]})");
    EXPECT_THAT(PlayerAllGears::GetPlayerAllGearsNID(worn), ElementsAre("7", "8"));

    const auto gears = PlayerAllGears::Parse(PlayerAllGears::GetPlayerAllGears(worn, /*isMale=*/true));
    ASSERT_EQ(gears.items.size(), 2u);
    EXPECT_EQ(gears.items[0].part, 9);
    EXPECT_EQ(gears.items[1].modelItemID, 60);
}

TEST(WornGear, TextWithoutItemsIsRead) {
    EXPECT_TRUE(PlayerAllGears::Parse("").items.empty());
    EXPECT_TRUE(PlayerAllGears::Parse("{}").items.empty());
}

// --- Characters

TEST(SpecialCharacters, CharacterIsShownUnlessAvatarShowIsZero) {
    SpecialCharacterEditorData table;
    table.ParseJson(
        R"([{"avatarId":30,"avatarShow":1},{"avatarId":10,"avatarShow":0},{"avatarId":20,"avatarShow":2}])");
    table.RefreshShowAvatars();
    std::vector<int32_t> shown;
    for (const auto& [id, character] : table.showAvatars) shown.push_back(id);
    EXPECT_THAT(shown, ElementsAre(30, 20));
    EXPECT_EQ(table.avatars.At(20)->nid, 3u);  // its number in the text
}

TEST(SpecialCharacters, SecondCharacterWithSameIdAndIdThatIsNoNumberAreRefused) {
    SpecialCharacterEditorData table;
    table.ParseJson(R"([{"avatarId":30}])");
    EXPECT_THROW(table.ParseJson(R"([{"avatarId":30}])"), JsonError);
    EXPECT_THROW(table.ParseJson(R"([{"avatarId":"31"}])"), JsonError);
}

TEST(AvatarTransformation, ParametersEndAtTheNextSpace) {
    const AvatarTransformation tall("2001 tall red");
    EXPECT_EQ(tall.avatar_id, 2001u);
    EXPECT_EQ(tall.ex_params, "tall");

    const AvatarTransformation twoSpaces("2001  red");
    EXPECT_EQ(twoSpaces.ex_params, "");
}

TEST(RandomAvatars, OutfitsAreReadByPart) {
    CharacterRandomAvatarData table;
    table.ParseJson(R"([{"staticId":100,"equips":[{"Hair":3},{"Hair":"4"}]}])");
    const auto& outfits = table.parts[100];
    EXPECT_EQ(outfits.at(0).at(AvatarPartType::Hair), 3);
    EXPECT_EQ(outfits.at(1).at(AvatarPartType::Hair), 4);
}

TEST(RandomAvatars, InvalidOutfitsAreRefused) {
    const std::pair<const char*, const char*> cases[] = {
        {"no outfits", R"([{"staticId":100}])"},
        {"an unknown part", R"([{"staticId":100,"equips":[{"Tail":3}]}])"},
        {"the same model twice", R"([{"staticId":100,"equips":[]},{"staticId":100,"equips":[]}])"},
    };
    CharacterRandomAvatarData table;
    for (const auto& [what, text] : cases) EXPECT_THROW(table.ParseJson(text), JsonError) << what;
}

// --- Bones

TEST_F(ModelHandlersTest, RestPoseOfModelComesFromItsFirstAvatar) {
    Start();
    const auto first = engine::SceneObject::Create("first"), second = engine::SceneObject::Create("second");
    const auto spine = engine::SceneObject::Create("spine", first);
    spine->Transform().SetLocalEuler({350, 90, 180});
    spine->Transform().SetLocalScale({1, 2, 1});

    // All numbers are stored times 10000.
    constexpr int32_t ModelId = 7001;
    const auto& restPose = AvatarBoneIniData::GetIniBoneData(ModelId, first->Transform());
    EXPECT_NEAR(restPose.at("spine").rotation.x, -100000, 1);  // 350 degrees are -10 degrees
    EXPECT_NEAR(restPose.at("spine").rotation.z, 1800000, 1);
    EXPECT_EQ(restPose.at("spine").scale.y, 20000);

    EXPECT_EQ(&AvatarBoneIniData::GetIniBoneData(ModelId, second->Transform()), &restPose);
    EXPECT_FALSE(restPose.contains("second"));
}

/// Reads the shipped bone index, which a build tool has written.
std::string ReadShippedIndex() { return engine::files::Read(BUILD_FOLDER "/models/assets/BoneIndex.bytes"); }

TEST(BoneIndex, ShippedIndexHasBothStandardModels) {
    const auto index = ReadBinaryMap(ReadShippedIndex());
    ASSERT_TRUE(index);
    constexpr int32_t Man = 100, Woman = 101;
    ASSERT_TRUE(index->contains(Man));
    ASSERT_TRUE(index->contains(Woman));
    EXPECT_EQ(index->at(Man).at("hips"), 0);
    EXPECT_EQ(index->at(Man).size(), index->at(Woman).size());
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
