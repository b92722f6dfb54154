#include "client/avatar/clothes/AvatarClothingPropsManager.h"
#include "client/avatar/clothes/EquipmentData.h"
#include "engine/assets/Content.h"
#include "engine/base/Crypto.h"
#include "tests/client/backend/BackendTest.h"

namespace Telvo::Zuzi::QEL::test {

using Avatar::Abstract::BaseAvatarEquipmentData;
using Avatar::Protocol::AvatarClothingPropsManager;
using Config::Define::Avatar::AvatarDefine;
using Config::Define::Avatar::AvatarEquipItem;
using Config::Define::Avatar::AvatarGender;
using testing::ElementsAre;
using testing::HasSubstr;

// --- Parts of an outfit

TEST(EquipmentData, KnowsTheEmptyStateOfEveryPart) {
    const auto count = [](const std::string& state) {
        const auto& parts = BaseAvatarEquipmentData::NullPartDict();
        return std::ranges::count(parts, state, [](const auto& entry) { return entry.second; });
    };
    BaseAvatarEquipmentData::NullPartDict().Clear();
    EXPECT_EQ(count("0"), 12);
    EXPECT_EQ(count("-1"), 23);
    EXPECT_EQ(BaseAvatarEquipmentData::NullPartDictnew().Count(), 12u);
    EXPECT_EQ(BaseAvatarEquipmentData::DefaultColorDic().Count(), 33u);
    EXPECT_EQ(BaseAvatarEquipmentData::DefaultColorDic().At("CM_Hair 01_Vask_Avatar_ALL_Mat "), "#2f0200");

    const AvatarClothingPropsManager::Texts worn{{"10010", "7"}, {"20030", "-1"}, {"5", "-1"}};
    const auto zipped = AvatarClothingPropsManager::ZipPartDict(worn);
    EXPECT_EQ(zipped.Count(), 1u);
    const auto all = AvatarClothingPropsManager::ReZipPartDict(zipped);
    EXPECT_EQ(all.Count(), 35u);
    EXPECT_EQ(all.At("10010"), "7");
    EXPECT_EQ(all.At("10020"), "-1");
}

// --- Outfits

class OutfitTest : public testing::Test {
protected:
    OutfitTest() {
        for (const uint64_t id : {501, 901, 902}) {
            clothes.staticIDInfoDict.Set(id, {id, "f" + engine::ToText(id), "m" + engine::ToText(id), 102});
            clothes.quickstaticIDInfoDict.Set(id, {id, {.id = "woman's"}, {.id = "man's"}});
        }
    }
    ~OutfitTest() override {
        clothes.staticIDInfoDict.Clear();
        clothes.quickstaticIDInfoDict.Clear();
    }

    static std::string Pack(const std::string& json) {
        return "newstandard:" + AvatarClothingPropsManager::Compress(json);
    }

    AvatarClothingPropsManager& clothes = AvatarClothingPropsManager::Instance();
    bool isIdNotFound = true;
};

TEST_F(OutfitTest, ComesBackAsItWasWritten) {
    const AvatarEquipItem worn{.modelMaterial = {"a", "b"}, .StaticID = 501, .nID = 77};
    const std::string text = clothes.ItemDict2CompressString(
        {{102, worn}}, {{102, {.modelMaterial = {"c"}, .StaticID = 901}}, {104, {.StaticID = 902}}});
    ASSERT_TRUE(text.starts_with("newstandard:"));
    EXPECT_EQ(AvatarClothingPropsManager::Decompress(text.substr(12)),
              R"({"102":"501,77,901,a|b","104":",,902,"})");

    for (const std::string& form : {text, text.substr(12)}) {
        const auto outfit = clothes.CompressString2ItemDict(form, isIdNotFound);
        EXPECT_FALSE(isIdNotFound);
        ASSERT_EQ(outfit.itemDict.Count(), 1u);
        EXPECT_EQ(outfit.itemDict.At(102).nID, 77u);
        EXPECT_EQ(outfit.itemDict.At(102).EquipModel2, "m501");
        EXPECT_THAT(outfit.itemDict.At(102).modelMaterial, ElementsAre("a", "b"));
        EXPECT_EQ(outfit.baseDict.At(102).nID, 0u);
        EXPECT_EQ(outfit.baseDict.At(104).StaticID, 902u);
        EXPECT_THAT(outfit.baseDict.At(104).modelMaterial, ElementsAre());
    }
    const auto quick = clothes.NewCompressString2ItemDict(text, isIdNotFound, AvatarGender::None);
    EXPECT_FALSE(isIdNotFound);
    EXPECT_EQ(quick.itemDict.At(102).info.id, "man's");
    EXPECT_EQ(
        clothes.NewCompressString2ItemDict(text, isIdNotFound, AvatarGender::Female).baseDict.At(104).info.id,
        "woman's");
}

TEST_F(OutfitTest, LeavesOutWhatIsUnknownAndTellsSo) {
    // The three items of the default outfit aren't in the fixture's list of clothes, so they're left out.
    EXPECT_EQ(clothes.CompressString2ItemDict(AvatarDefine::baseItemMale[0], isIdNotFound).baseDict.Count(),
              0u);
    EXPECT_TRUE(isIdNotFound);
    for (const char* damaged : {R"({"102":"501,77","104":",,902"})", R"({"hat":"501,77,","104":",,902"})",
                                R"({"102":"999,1,","104":"x,,902"})"}) {
        isIdNotFound = false;
        const auto outfit = clothes.CompressString2ItemDict(Pack(damaged), isIdNotFound);
        EXPECT_TRUE(isIdNotFound) << damaged;
        EXPECT_EQ(outfit.itemDict.Count(), 0u) << damaged;
        EXPECT_EQ(outfit.baseDict.Count(), 1u) << damaged;
    }
    EXPECT_EQ(clothes.CompressString2ItemDict(Pack("{}"), isIdNotFound).itemDict.Count(), 0u);
    EXPECT_FALSE(isIdNotFound);
}

TEST_F(OutfitTest, FailsForWhatIsNone) {
    const std::string huge = R"({"102":")" + std::string(64 << 20, ' ') + R"("})";
    for (const std::string& text :
         {std::string("newstandard:"), std::string("newstandard:?"), engine::ToBase64("plain"), Pack("[]"),
          Pack(R"({"102":501})"), Pack(huge)}) {
        EXPECT_THROW(clothes.CompressString2ItemDict(text, isIdNotFound), std::runtime_error)
            << text.substr(0, 60);
        EXPECT_THROW(clothes.NewCompressString2ItemDict(text, isIdNotFound, AvatarGender::Male),
                     std::runtime_error)
            << text.substr(0, 60);
    }
}

// --- The tables

class ClothesTest : public BackendTest {
protected:
    ClothesTest() { ClearTables(); }

    /// Writes `table` as the shipped table of models, then starts the catalogs. Call it only once in a test,
    /// because the catalogs read the list of shipped files only at the start.
    void ShipModels(const std::string& table) {
        engine::files::Write(root + "/ModelInfo.json", table);
        engine::files::Write(
            root + "/catalog.json",
            engine::Format(R"({{"format":1,"entries":[{{"key":"ModelInfo.json","kind":"text",)"
                           R"("url":"ModelInfo.json","size":{0},"sha256":"{1}"}}]}})",
                           table.size(), engine::ToHex(engine::Sha256(table))));
        engine::assets::Start(app);
    }
    void Answer(const std::string& items) {
        server.Route("GET", List, [items](const outside::Request& request, outside::Reply reply) {
            EXPECT_EQ(request.Query("date_time") + request.Query("data_status"), "0online");
            EXPECT_THAT(request.Header("Cookie"), HasSubstr("vr-account-id"));
            reply.Send(items);
        });
    }
    void ClearTables() {
        clothes.staticIDInfoDict.Clear();
        clothes.quickstaticIDInfoDict.Clear();
        clothes.quicModelDict.Clear();
        clothes.saveModelDict.Clear();
    }

    static constexpr const char* List = "/ostrel/api/v2/vr/client/client_svc/static_item/increment/list";
    AvatarClothingPropsManager& clothes = AvatarClothingPropsManager::Instance();
};

constexpr const char* Items = R"({"data":[
    {"item_id":"x"}, 5,
    {"item_id":"501","equip_model1":"f_top ","equip_model2":"hat;gone;m_top","equip_type":"102"},
    {"item_id":"502","equip_model1":"","equip_model2":"hat","equip_type":101}]})";

constexpr const char* Models = R"([
    {"id":"bad","partsList":[{"id":"x","isChoose":true}]},
    {"id":"worse","boneOffsetDatas":[{"boneName":"Neck","vecOffset":"0,0"}]},
    {"id":"f_top","addressablePath":"A/f_High.prefab","boneOffsetDatas":[
        {"boneName":"Neck","vecOffset":"1,2,3","angularOffset":"0,0,0","scaleOffset":"1,1,1"}]},
    {"id":"m_top","addressablePath":"A/m.prefab","partsList":[
        {"id":"10040","isChoose":true},{"id":"10045","isChoose":true,"lowPriority":true},{"id":"10080"}]},
    {"id":"hat","assetsPath":"Some/Folder/hat_High.prefab","partsList":[{"id":"20030","isChoose":true}]}])";

TEST_F(ClothesTest, ItemsFindTheirModelsWhicheverComesFirst) {
    ShipModels(Models);
    Answer(Items);
    for (const int late : {0, 200}) {
        ClearTables();
        server.AddFault(List, {.times = 1, .late = std::chrono::milliseconds(late)});
        clothes.Init();
        ASSERT_TRUE(Await([&] { return clothes.quickstaticIDInfoDict.Count() == 2; })) << log;
        EXPECT_EQ(clothes.saveModelDict.Count(), 3u);
        EXPECT_EQ(clothes.quickstaticIDInfoDict.At(501).info1.addressablePath, "A/f_Low.prefab");
        EXPECT_EQ(clothes.quickstaticIDInfoDict.At(501).info1.boneOffsetDatas.at(0).vecOffset.z, 3);
        EXPECT_EQ(clothes.quickstaticIDInfoDict.At(502).info2.addressablePath, "hat_Low");
        EXPECT_EQ(clothes.FindSaveInfo("hat")->addressablePath, "hat_High");
    }

    const AvatarEquipItem top = clothes.CreateAvatarItemByStaticID(501);
    EXPECT_THAT(clothes.GetMoXingZhanWeiHeightIDs(top, AvatarGender::None), ElementsAre("20030", "10040"));
    EXPECT_THAT(clothes.GetMoXingZhanWeiLowIDs(top, AvatarGender::Male), ElementsAre("10045"));
    EXPECT_EQ(clothes.FindModelInfoSaveByPartID(top, "10080", AvatarGender::Male)->id, "m_top");
    EXPECT_EQ(clothes.FindModelInfoSaveByPartID(top, "10080", AvatarGender::Female), nullptr);
}

TEST_F(ClothesTest, AFailureKeepsWhatWasThere) {
    ShipModels(R"([{"id":"f"}])");
    Answer(R"({"data":[{"item_id":"501","equip_model1":"f"}]})");
    clothes.Init();
    ASSERT_TRUE(Await([&] { return !clothes.quickstaticIDInfoDict.Empty(); }));
    EXPECT_THAT(errors, ElementsAre());
    for (const char* damaged : {"no JSON", "[]"}) {
        Answer(damaged);
        clothes.Init();
        ASSERT_TRUE(Await([&] { return !errors.empty(); })) << damaged;
        errors.clear();
    }
    server.AddFault(List, {.status = 500});
    clothes.Init();
    ASSERT_TRUE(Await([&] { return !errors.empty(); }));
    EXPECT_THAT(errors.at(0), HasSubstr("装备信息拉取失败  "));
    EXPECT_EQ(clothes.staticIDInfoDict.Count(), 1u);
    EXPECT_EQ(clothes.quickstaticIDInfoDict.At(501).info1.id, "f");
}

TEST_F(ClothesTest, AListThatCouldntBeHadIsAskedForAgain) {
    ShipModels(R"([{"id":"f"}])");
    Answer(R"({"data":[{"item_id":"501","equip_model1":"f"}]})");
    server.AddFault(List, {.times = 1, .status = 500});
    clothes.Init();
    ASSERT_TRUE(Await([&] { return !errors.empty(); }));
    EXPECT_TRUE(clothes.staticIDInfoDict.Empty());
    for (int i = 0; i < 110; ++i) app.RunFrame(0.1f);
    EXPECT_TRUE(Await([&] { return clothes.quickstaticIDInfoDict.Has(501); }));
}

TEST_F(ClothesTest, WithoutATableOfModelsThePreparedOnesStay) {
    engine::assets::Start(app);
    clothes.quicModelDict.Set("f", {.id = "f"});
    clothes.saveModelDict.Set("f", nullptr);
    clothes.LoadSaveInfos();
    ASSERT_TRUE(Await([&] { return clothes.saveModelDict.Empty(); }));
    EXPECT_TRUE(clothes.quicModelDict.Has("f"));
}

}  // namespace Telvo::Zuzi::QEL::test
