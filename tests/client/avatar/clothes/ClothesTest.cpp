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
using Config::Define::Avatar::EquipNetData;
using testing::ElementsAre;
using testing::HasSubstr;

// --- Parts of an outfit

/// Returns the number of parts that have this state while an avatar wears nothing.
int64_t CountParts(const std::string& state) {
    const auto& parts = BaseAvatarEquipmentData::NullPartDict();
    return std::ranges::count(parts, state, [](const auto& entry) { return entry.second; });
}

TEST(EquipmentData, NakedAvatarHasMeshesOfItsBodyAndNothingElse) {
    // The list is filled again after somebody has cleared it.
    BaseAvatarEquipmentData::NullPartDict().Clear();
    constexpr const char *BodyMesh = "0", *Nothing = "-1";
    EXPECT_EQ(CountParts(BodyMesh), 12);
    EXPECT_EQ(CountParts(Nothing), 23);
    EXPECT_EQ(BaseAvatarEquipmentData::NullPartDictnew().Count(), 12u);
}

TEST(EquipmentData, EachMaterialHasDefaultColour) {
    const auto& colours = BaseAvatarEquipmentData::DefaultColorDic();
    EXPECT_EQ(colours.Count(), 33u);
    EXPECT_EQ(colours.At("CM_All_Vask_Avatar_Face_Mat"), "#FFFFFF");
    EXPECT_EQ(colours.At("CM_Hair 01_Vask_Avatar_ALL_Mat "), "#2f0200");  // this name ends with a space
}

TEST(EquipmentData, PartsWhereNothingIsWornAreLeftOutOfShortListAndAddedAgain) {
    const auto shortList = AvatarClothingPropsManager::ZipPartDict({{"10010", "7"}, {"20030", "-1"}});
    EXPECT_EQ(shortList.Count(), 1u);

    const auto allParts = AvatarClothingPropsManager::ReZipPartDict(shortList);
    EXPECT_EQ(allParts.Count(), 35u);
    EXPECT_EQ(allParts.At("10010"), "7");
    EXPECT_EQ(allParts.At("10020"), "-1");
}

// --- Outfits. In their texts, the entry of a part has four fields: the worn item, the user's own copy of it,
// the base item underneath, and the materials

/// Fixture in which the client doesn't know any clothes until a test adds them.
class OutfitTest : public testing::Test {
protected:
    ~OutfitTest() override {
        clothes.staticIDInfoDict.Clear();
        clothes.quickstaticIDInfoDict.Clear();
    }

    void AddItem(uint64_t id, const std::string& modelForWomen = "", const std::string& modelForMen = "") {
        clothes.staticIDInfoDict.Set(id, {id, modelForWomen, modelForMen});
        clothes.quickstaticIDInfoDict.Set(id, {id, {.id = modelForWomen}, {.id = modelForMen}});
    }
    /// Returns the text that stands for an outfit with these parts.
    static std::string PackOutfit(const std::string& json) {
        return "newstandard:" + AvatarClothingPropsManager::Compress(json);
    }
    /// Reads an outfit with these parts, and sets `hasUnknownItems`.
    EquipNetData ReadOutfit(const std::string& json) {
        return clothes.CompressString2ItemDict(PackOutfit(json), hasUnknownItems);
    }

    AvatarClothingPropsManager& clothes = AvatarClothingPropsManager::Instance();
    /// Whether the last outfit had unknown items or was damaged.
    bool hasUnknownItems = true;
};

TEST_F(OutfitTest, OutfitIsWrittenAsText) {
    const AvatarEquipItem sweater{.modelMaterial = {"wool", "red"}, .StaticID = 501, .nID = 77};
    const AvatarEquipItem shirt{.modelMaterial = {"cotton"}, .StaticID = 901}, jeans{.StaticID = 902};
    // The sweater is worn over the shirt, of which only the id is written.
    const std::string text = clothes.ItemDict2CompressString(/*wornItems=*/{{102, sweater}},
                                                             /*baseItems=*/{{102, shirt}, {104, jeans}});

    const std::string prefix = "newstandard:";
    ASSERT_TRUE(text.starts_with(prefix));
    EXPECT_EQ(AvatarClothingPropsManager::Decompress(text.substr(prefix.size())),
              R"({"102":"501,77,901,wool|red","104":",,902,"})");
}

TEST_F(OutfitTest, WornAndBaseItemsAreReadWithAndWithoutPrefixOfText) {
    AddItem(501, "f_sweater", "m_sweater");
    AddItem(901);
    AddItem(902);
    const std::string text =
        AvatarClothingPropsManager::Compress(R"({"102":"501,77,901,wool|red","104":",,902"})");
    for (const std::string& form : {"newstandard:" + text, text}) {
        hasUnknownItems = true;
        const auto outfit = clothes.CompressString2ItemDict(form, hasUnknownItems);
        EXPECT_FALSE(hasUnknownItems);

        ASSERT_EQ(outfit.itemDict.Count(), 1u);
        const AvatarEquipItem& sweater = outfit.itemDict.At(102);
        EXPECT_EQ(sweater.StaticID, 501u);
        EXPECT_EQ(sweater.nID, 77u);
        EXPECT_EQ(sweater.EquipModel2, "m_sweater");
        EXPECT_THAT(sweater.modelMaterial, ElementsAre("wool", "red"));

        EXPECT_EQ(outfit.baseDict.At(102).StaticID, 901u);
        EXPECT_EQ(outfit.baseDict.At(102).nID, 0u);
        EXPECT_EQ(outfit.baseDict.At(104).StaticID, 902u);
        EXPECT_THAT(outfit.baseDict.At(104).modelMaterial, ElementsAre());
    }
}

TEST_F(OutfitTest, ModelsForMenAreUsedUnlessGenderIsFemale) {
    AddItem(501, "f_sweater", "m_sweater");
    AddItem(902, "f_jeans", "m_jeans");
    const std::string text = PackOutfit(R"({"102":"501,,,","104":",,902,"})");
    const struct {
        AvatarGender gender;
        const char *sweater, *jeans;
    } cases[] = {
        {AvatarGender::Female, "f_sweater", "f_jeans"},
        {AvatarGender::Male, "m_sweater", "m_jeans"},
        {AvatarGender::None, "m_sweater", "m_jeans"},
    };
    for (const auto& [gender, sweater, jeans] : cases) {
        const auto outfit = clothes.NewCompressString2ItemDict(text, hasUnknownItems, gender);
        EXPECT_EQ(outfit.itemDict.At(102).info.id, sweater);
        EXPECT_EQ(outfit.baseDict.At(104).info.id, jeans);
        EXPECT_FALSE(hasUnknownItems);
    }
}

TEST_F(OutfitTest, UnknownItemsOfDefaultOutfitAreLeftOut) {
    hasUnknownItems = false;
    const auto outfit = clothes.CompressString2ItemDict(AvatarDefine::baseItemMale[0], hasUnknownItems);
    EXPECT_EQ(outfit.baseDict.Count(), 0u);
    EXPECT_TRUE(hasUnknownItems);
}

TEST_F(OutfitTest, OnlyDamagedPartOfOutfitIsLeftOut) {
    AddItem(501);
    AddItem(902);
    const std::pair<const char*, const char*> cases[] = {
        {"too few fields", R"({"102":"501,77","104":",,902,"})"},
        {"a part that is no number", R"({"hat":"501,77,,","104":",,902,"})"},
        {"an unknown item", R"({"102":"999,77,,","104":",,902,"})"},
        {"an unknown item, and one that is no number", R"({"102":"999,77,,","104":"x,,902,"})"},
    };
    for (const auto& [damage, json] : cases) {
        SCOPED_TRACE(damage);
        hasUnknownItems = false;
        const auto outfit = ReadOutfit(json);
        EXPECT_TRUE(hasUnknownItems);
        EXPECT_EQ(outfit.itemDict.Count(), 0u);
        EXPECT_EQ(outfit.baseDict.At(104).StaticID, 902u);
    }
}

TEST_F(OutfitTest, EmptyOutfitIsValid) {
    EXPECT_EQ(ReadOutfit("{}").itemDict.Count(), 0u);
    EXPECT_FALSE(hasUnknownItems);
}

TEST_F(OutfitTest, TextThatIsNoOutfitThrows) {
    const std::string megabytes64(64 << 20, ' ');
    const std::pair<const char*, std::string> cases[] = {
        {"nothing after the prefix", "newstandard:"},
        {"not Base64", "newstandard:?"},
        {"not compressed", engine::ToBase64("plain")},
        {"an array", PackOutfit("[]")},
        {"a number as entry", PackOutfit(R"({"102":501})")},
        {"too long", PackOutfit(R"({"102":")" + megabytes64 + R"("})")},
    };
    for (const auto& [fault, text] : cases) {
        SCOPED_TRACE(fault);
        EXPECT_THROW(clothes.CompressString2ItemDict(text, hasUnknownItems), std::runtime_error);
        EXPECT_THROW(clothes.NewCompressString2ItemDict(text, hasUnknownItems, AvatarGender::Male),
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
    /// Loads both tables.
    void LoadTables(const std::string& models, const std::string& items) {
        ShipModels(models);
        SetItemList(items);
        clothes.Init();
        ASSERT_TRUE(Await([&] { return !clothes.quickstaticIDInfoDict.Empty(); })) << log;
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

TEST_F(ClothesTest, ItemsFindTheirModelsEvenIfTheyAreLoadedLater) {
    ShipModels(R"([{"id":"f_hat"}])");
    SetItemList(R"({"data":[{"item_id":"501","equip_model1":"f_hat"}]})");
    for (const auto delayOfItems : {std::chrono::milliseconds(0), std::chrono::milliseconds(200)}) {
        ClearTables();
        server.AddFault(List, {.times = 1, .late = delayOfItems});
        clothes.Init();
        ASSERT_TRUE(Await([&] { return clothes.quickstaticIDInfoDict.Has(501); })) << log;
        EXPECT_EQ(clothes.quickstaticIDInfoDict.At(501).info1.id, "f_hat");
    }
}

TEST_F(ClothesTest, InvalidItemsAndModelsAreSkipped) {
    LoadTables(R"([{"id":"a part that is no number","partsList":[{"id":"x","isChoose":true}]},
                   {"id":"two numbers","boneOffsetDatas":[{"boneName":"Neck","vecOffset":"0,0"}]},
                   {"id":"f_hat"}])",
               R"({"data":[5, {"item_id":"x"}, {"item_id":"501","equip_model1":"f_hat"}]})");
    EXPECT_EQ(clothes.saveModelDict.Count(), 1u);
    EXPECT_TRUE(clothes.saveModelDict.Has("f_hat"));
    EXPECT_EQ(clothes.staticIDInfoDict.Count(), 1u);
    EXPECT_TRUE(clothes.staticIDInfoDict.Has(501));
}

TEST_F(ClothesTest, ItemHasItsTypeAndModelsWithLowDetail) {
    // The hat's model has an address, the coat's model only a path. The items may have a space after the
    // model's id, and a text or a number as type.
    LoadTables(R"([{"id":"f_hat","addressablePath":"Hats/Hat_High.prefab","boneOffsetDatas":[
                       {"boneName":"Neck","vecOffset":"1,2,3",
                        "angularOffset":"0,0,0","scaleOffset":"1,1,1"}]},
                   {"id":"m_coat","assetsPath":"Some/Folder/Coat_High.prefab"}])",
               R"({"data":[{"item_id":"501","equip_model1":"f_hat ","equip_type":"102"},
                           {"item_id":"502","equip_model2":"m_coat","equip_type":101}]})");
    EXPECT_EQ(clothes.staticIDInfoDict.At(501).equipType, 102);
    const auto& hat = clothes.quickstaticIDInfoDict.At(501).info1;
    EXPECT_EQ(hat.addressablePath, "Hats/Hat_Low.prefab");
    EXPECT_EQ(hat.boneOffsetDatas.at(0).vecOffset.z, 3);

    EXPECT_EQ(clothes.staticIDInfoDict.At(502).equipType, 101);
    EXPECT_EQ(clothes.quickstaticIDInfoDict.At(502).info2.addressablePath, "Coat_Low");
    EXPECT_EQ(clothes.FindSaveInfo("m_coat")->addressablePath, "Coat_High");
}

TEST_F(ClothesTest, ItemCoversPartsOfItsModelsForThatGender) {
    LoadTables(
        R"([{"id":"m_hat","partsList":[{"id":"20030","isChoose":true}]},
            {"id":"m_coat","partsList":[{"id":"10040","isChoose":true},
                                        {"id":"10045","isChoose":true,"lowPriority":true},
                                        {"id":"10080","isChoose":false}]},
            {"id":"f_coat"}])",
        R"({"data":[{"item_id":"501","equip_model1":"f_coat","equip_model2":"m_hat;missing;m_coat"}]})");
    const AvatarEquipItem item = clothes.CreateAvatarItemByStaticID(501);
    // First the parts with high priority, then those with low priority.
    EXPECT_THAT(clothes.GetMoXingZhanWeiHeightIDs(item, AvatarGender::None), ElementsAre("20030", "10040"));
    EXPECT_THAT(clothes.GetMoXingZhanWeiLowIDs(item, AvatarGender::Male), ElementsAre("10045"));
    EXPECT_EQ(clothes.FindModelInfoSaveByPartID(item, "10080", AvatarGender::Male)->id, "m_coat");
    EXPECT_EQ(clothes.FindModelInfoSaveByPartID(item, "10080", AvatarGender::Female), nullptr);
}

// --- Failures

TEST_F(ClothesTest, FailedOrDamagedListOfItemsKeepsLoadedItems) {
    LoadTables(R"([{"id":"f_hat"}])", R"({"data":[{"item_id":"501","equip_model1":"f_hat"}]})");
    EXPECT_THAT(errors, ElementsAre());

    for (const char* damaged : {"no JSON", "[]"}) {
        SetItemList(damaged);
        clothes.Init();
        ASSERT_TRUE(Await([&] { return !errors.empty(); })) << damaged;
        errors.clear();
    }
    server.AddFault(List, {.status = 500});
    clothes.Init();
    ASSERT_TRUE(Await([&] { return !errors.empty(); }));
    EXPECT_THAT(errors.at(0), HasSubstr("装备信息拉取失败  "));  // "Can't load the list of items"

    EXPECT_EQ(clothes.staticIDInfoDict.Count(), 1u);
    EXPECT_EQ(clothes.quickstaticIDInfoDict.At(501).info1.id, "f_hat");
}

TEST_F(ClothesTest, FailedRequestForItemsIsRepeatedAfterTenSeconds) {
    ShipModels(R"([{"id":"f_hat"}])");
    SetItemList(R"({"data":[{"item_id":"501","equip_model1":"f_hat"}]})");
    server.AddFault(List, {.times = 1, .status = 500});
    clothes.Init();
    ASSERT_TRUE(Await([&] { return !errors.empty(); }));
    EXPECT_TRUE(clothes.staticIDInfoDict.Empty());

    // Let 11 seconds pass.
    for (int i = 0; i < 110; ++i) app.RunFrame(0.1f);
    EXPECT_TRUE(Await([&] { return clothes.quickstaticIDInfoDict.Has(501); }));
}

TEST_F(ClothesTest, OnlyModelsWithLowDetailStayIfTableOfModelsIsMissing) {
    engine::assets::Start(app);                           // without a table of models
    clothes.quicModelDict.Set("f_hat", {.id = "f_hat"});  // with low detail
    clothes.saveModelDict.Set("f_hat", nullptr);          // with full detail
    clothes.LoadSaveInfos();
    ASSERT_TRUE(Await([&] { return clothes.saveModelDict.Empty(); }));
    EXPECT_TRUE(clothes.quicModelDict.Has("f_hat"));
}

}  // namespace Telvo::Zuzi::QEL::test
