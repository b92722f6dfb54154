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

TEST(EquipmentData, NakedAvatarHasMeshesOfItsBodyAndNothingElse) {
    // Clear the table, so that the next call fills it again.
    BaseAvatarEquipmentData::NullPartDict().Clear();
    const auto countParts = [](const std::string& state) {
        const auto& parts = BaseAvatarEquipmentData::NullPartDict();
        return std::ranges::count(parts, state, [](const auto& entry) { return entry.second; });
    };
    EXPECT_EQ(countParts("0"), 12);   // meshes of the body
    EXPECT_EQ(countParts("-1"), 23);  // places for things that the avatar can wear
    EXPECT_EQ(BaseAvatarEquipmentData::NullPartDictnew().Count(), 12u);
}

TEST(EquipmentData, EachMaterialHasDefaultColour) {
    EXPECT_EQ(BaseAvatarEquipmentData::DefaultColorDic().Count(), 33u);
    // The material's name really ends with a space.
    EXPECT_EQ(BaseAvatarEquipmentData::DefaultColorDic().At("CM_Hair 01_Vask_Avatar_ALL_Mat "), "#2f0200");
}

TEST(EquipmentData, EmptyPartsAreLeftOutOfShortFormAndAddedAgain) {
    // "-1" stands for an empty part.
    const AvatarClothingPropsManager::Texts worn{{"10010", "7"}, {"20030", "-1"}, {"5", "-1"}};
    const auto zipped = AvatarClothingPropsManager::ZipPartDict(worn);
    EXPECT_EQ(zipped.Count(), 1u);

    const auto all = AvatarClothingPropsManager::ReZipPartDict(zipped);
    EXPECT_EQ(all.Count(), 35u);  // the 12 meshes of the body and the 23 other places
    EXPECT_EQ(all.At("10010"), "7");
    EXPECT_EQ(all.At("10020"), "-1");
}

// --- Outfits

/// Fixture in which the client knows the items of clothing 501, 901 and 902. Their models are called "f501"
/// for women and "m501" for men, and so on.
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

    /// Returns the text that stands for an outfit with these parts.
    static std::string PackOutfit(const std::string& json) {
        return "newstandard:" + AvatarClothingPropsManager::Compress(json);
    }

    AvatarClothingPropsManager& clothes = AvatarClothingPropsManager::Instance();
    /// Set by the functions that read an outfit: whether anything in it was unknown or damaged.
    bool isIdNotFound = true;
};

/// Returns the text of an outfit. Its part 102 has the item 501 over the base item 901, and its part 104 has
/// only the base item 902.
std::string WriteOutfit(AvatarClothingPropsManager& clothes) {
    const AvatarEquipItem worn{.modelMaterial = {"a", "b"}, .StaticID = 501, .nID = 77};
    return clothes.ItemDict2CompressString(
        {{102, worn}}, {{102, {.modelMaterial = {"c"}, .StaticID = 901}}, {104, {.StaticID = 902}}});
}

TEST_F(OutfitTest, TextHasItemBaseItemAndMaterialsOfEachPart) {
    const std::string text = WriteOutfit(clothes);
    ASSERT_TRUE(text.starts_with("newstandard:"));
    EXPECT_EQ(AvatarClothingPropsManager::Decompress(text.substr(12)),
              R"({"102":"501,77,901,a|b","104":",,902,"})");
}

TEST_F(OutfitTest, TextIsReadWithAndWithoutItsPrefix) {
    const std::string text = WriteOutfit(clothes);
    const size_t prefix = std::string("newstandard:").size();
    for (const std::string& form : {text, text.substr(prefix)}) {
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
}

TEST_F(OutfitTest, ModelsOfMenAreUsedUnlessGenderIsFemale) {
    const std::string text = WriteOutfit(clothes);
    const auto outfit = clothes.NewCompressString2ItemDict(text, isIdNotFound, AvatarGender::None);
    EXPECT_FALSE(isIdNotFound);
    EXPECT_EQ(outfit.itemDict.At(102).info.id, "man's");

    const auto ofWoman = clothes.NewCompressString2ItemDict(text, isIdNotFound, AvatarGender::Female);
    EXPECT_EQ(ofWoman.baseDict.At(104).info.id, "woman's");
}

TEST_F(OutfitTest, UnknownItemsAreLeftOutAndReported) {
    // The client doesn't know the three items of the default outfit.
    isIdNotFound = false;
    const auto outfit = clothes.CompressString2ItemDict(AvatarDefine::baseItemMale[0], isIdNotFound);
    EXPECT_EQ(outfit.baseDict.Count(), 0u);
    EXPECT_TRUE(isIdNotFound);
}

TEST_F(OutfitTest, DamagedPartIsLeftOutAndReported) {
    const std::pair<const char*, const char*> cases[] = {
        {"too few values", R"({"102":"501,77","104":",,902"})"},
        {"a part that is no number", R"({"hat":"501,77,","104":",,902"})"},
        {"an unknown item, and one that is no number", R"({"102":"999,1,","104":"x,,902"})"},
    };
    for (const auto& [damage, json] : cases) {
        SCOPED_TRACE(damage);
        isIdNotFound = false;
        const auto outfit = clothes.CompressString2ItemDict(PackOutfit(json), isIdNotFound);
        EXPECT_TRUE(isIdNotFound);
        EXPECT_EQ(outfit.itemDict.Count(), 0u);
        EXPECT_EQ(outfit.baseDict.Count(), 1u);  // the base item 902 of part 104
    }
}

TEST_F(OutfitTest, EmptyOutfitIsValid) {
    EXPECT_EQ(clothes.CompressString2ItemDict(PackOutfit("{}"), isIdNotFound).itemDict.Count(), 0u);
    EXPECT_FALSE(isIdNotFound);
}

TEST_F(OutfitTest, TextThatIsNoOutfitThrows) {
    const std::string huge = R"({"102":")" + std::string(64 << 20, ' ') + R"("})";
    const std::pair<const char*, std::string> cases[] = {
        {"nothing after the prefix", "newstandard:"},
        {"not base64", "newstandard:?"},
        {"not compressed", engine::ToBase64("plain")},
        {"an array", PackOutfit("[]")},
        {"a part that is no text", PackOutfit(R"({"102":501})")},
        {"64 MB once it's decompressed", PackOutfit(huge)},
    };
    for (const auto& [fault, text] : cases) {
        SCOPED_TRACE(fault);
        EXPECT_THROW(clothes.CompressString2ItemDict(text, isIdNotFound), std::runtime_error);
        EXPECT_THROW(clothes.NewCompressString2ItemDict(text, isIdNotFound, AvatarGender::Male),
                     std::runtime_error);
    }
}

// --- The tables

/// Fixture in which the client hasn't loaded any clothes yet. They come from two tables: the shipped table of
/// models, and the server's list of items.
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
    /// Makes the server answer requests for the list of items with this text.
    void SetItemList(const std::string& items) {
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

// The first two entries are invalid. The item 501 has several models for men, of which "gone" doesn't exist.
constexpr const char* Items = R"({"data":[
    {"item_id":"x"}, 5,
    {"item_id":"501","equip_model1":"f_top ","equip_model2":"hat;gone;m_top","equip_type":"102"},
    {"item_id":"502","equip_model1":"","equip_model2":"hat","equip_type":101}]})";

// The first two models are invalid.
constexpr const char* Models = R"([
    {"id":"bad","partsList":[{"id":"x","isChoose":true}]},
    {"id":"worse","boneOffsetDatas":[{"boneName":"Neck","vecOffset":"0,0"}]},
    {"id":"f_top","addressablePath":"A/f_High.prefab","boneOffsetDatas":[
        {"boneName":"Neck","vecOffset":"1,2,3","angularOffset":"0,0,0","scaleOffset":"1,1,1"}]},
    {"id":"m_top","addressablePath":"A/m.prefab","partsList":[
        {"id":"10040","isChoose":true},{"id":"10045","isChoose":true,"lowPriority":true},{"id":"10080"}]},
    {"id":"hat","assetsPath":"Some/Folder/hat_High.prefab","partsList":[{"id":"20030","isChoose":true}]}])";

TEST_F(ClothesTest, ItemsFindTheirModelsWhicheverTableComesFirst) {
    ShipModels(Models);
    SetItemList(Items);
    // With a delay of 200 ms, the list of items comes after the table of models.
    for (const int late : {0, 200}) {
        SCOPED_TRACE(late);
        ClearTables();
        server.AddFault(List, {.times = 1, .late = std::chrono::milliseconds(late)});
        clothes.Init();
        ASSERT_TRUE(Await([&] { return clothes.quickstaticIDInfoDict.Count() == 2; })) << log;

        EXPECT_EQ(clothes.saveModelDict.Count(), 3u);
        EXPECT_EQ(clothes.FindSaveInfo("hat")->addressablePath, "hat_High");
        // Items get the variants of their models with fewer details, "Low" in place of "High".
        EXPECT_EQ(clothes.quickstaticIDInfoDict.At(501).info1.addressablePath, "A/f_Low.prefab");
        EXPECT_EQ(clothes.quickstaticIDInfoDict.At(501).info1.boneOffsetDatas.at(0).vecOffset.z, 3);
        EXPECT_EQ(clothes.quickstaticIDInfoDict.At(502).info2.addressablePath, "hat_Low");
    }
}

TEST_F(ClothesTest, PartsOfItemComeFromItsModelsForThatGender) {
    ShipModels(Models);
    SetItemList(Items);
    clothes.Init();
    ASSERT_TRUE(Await([&] { return clothes.quickstaticIDInfoDict.Count() == 2; })) << log;

    // For men, the item 501 has the models "hat" and "m_top". For women, it has "f_top", which has no parts.
    const AvatarEquipItem top = clothes.CreateAvatarItemByStaticID(501);
    EXPECT_THAT(clothes.GetMoXingZhanWeiHeightIDs(top, AvatarGender::None), ElementsAre("20030", "10040"));
    EXPECT_THAT(clothes.GetMoXingZhanWeiLowIDs(top, AvatarGender::Male), ElementsAre("10045"));
    EXPECT_EQ(clothes.FindModelInfoSaveByPartID(top, "10080", AvatarGender::Male)->id, "m_top");
    EXPECT_EQ(clothes.FindModelInfoSaveByPartID(top, "10080", AvatarGender::Female), nullptr);
}

TEST_F(ClothesTest, FailedOrDamagedReplyKeepsLoadedItems) {
    // Load a list with one item.
    ShipModels(R"([{"id":"f"}])");
    SetItemList(R"({"data":[{"item_id":"501","equip_model1":"f"}]})");
    clothes.Init();
    ASSERT_TRUE(Await([&] { return !clothes.quickstaticIDInfoDict.Empty(); }));
    EXPECT_THAT(errors, ElementsAre());

    // Load damaged lists.
    for (const char* damaged : {"no JSON", "[]"}) {
        SetItemList(damaged);
        clothes.Init();
        ASSERT_TRUE(Await([&] { return !errors.empty(); })) << damaged;
        errors.clear();
    }

    // Let the server fail.
    server.AddFault(List, {.status = 500});
    clothes.Init();
    ASSERT_TRUE(Await([&] { return !errors.empty(); }));
    EXPECT_THAT(errors.at(0), HasSubstr("装备信息拉取失败  "));

    // The item is still there.
    EXPECT_EQ(clothes.staticIDInfoDict.Count(), 1u);
    EXPECT_EQ(clothes.quickstaticIDInfoDict.At(501).info1.id, "f");
}

TEST_F(ClothesTest, FailedRequestForItemsIsRepeatedAfterTenSeconds) {
    ShipModels(R"([{"id":"f"}])");
    SetItemList(R"({"data":[{"item_id":"501","equip_model1":"f"}]})");
    server.AddFault(List, {.times = 1, .status = 500});
    clothes.Init();
    ASSERT_TRUE(Await([&] { return !errors.empty(); }));
    EXPECT_TRUE(clothes.staticIDInfoDict.Empty());

    // Let 11 seconds pass.
    for (int i = 0; i < 110; ++i) app.RunFrame(0.1f);
    EXPECT_TRUE(Await([&] { return clothes.quickstaticIDInfoDict.Has(501); }));
}

TEST_F(ClothesTest, MissingTableOfModelsKeepsPreparedModels) {
    // Start the catalogs without a table of models. One model has been prepared before.
    engine::assets::Start(app);
    clothes.quicModelDict.Set("f", {.id = "f"});
    clothes.saveModelDict.Set("f", nullptr);

    clothes.LoadSaveInfos();
    // The client clears `saveModelDict` when it notices that there is no table.
    ASSERT_TRUE(Await([&] { return clothes.saveModelDict.Empty(); }));
    EXPECT_TRUE(clothes.quicModelDict.Has("f"));
}

}  // namespace Telvo::Zuzi::QEL::test
