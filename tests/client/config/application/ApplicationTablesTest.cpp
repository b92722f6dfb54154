#include <gmock/gmock.h>

#include "client/config/application/ActionEmojData.h"
#include "client/config/application/CollectionTables.h"
#include "client/config/application/HeadIconConfig.h"
#include "client/config/application/ScreenTables.h"
#include "client/config/application/VersionData.h"
#include "tests/engine/device/OwnFolders.h"

namespace {

using namespace Telvo::Zuzi::QEL::Config::Define;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

TEST(VersionData, EachAnswerBeginsAnew) {
    const auto answer = [](const std::string& status) {
        return R"({"code":0,"data":{"upgrade_status":)" + status +
               R"(,"new_version":"2.0","title":"t","upgrade_infos":[{"info":"一"},{"info":"二"}]}})";
    };
    VersionData version;
    for (int i = 0; i < 2; ++i) {
        version.ParseJson(answer("2"));
        EXPECT_TRUE(version.HasUpdate && version.ForcedUpdating);
        EXPECT_EQ(version.UpdateInfo, "一\n二\n");
        EXPECT_EQ(version.NewVersionNumber, "2.0");
    }
    version.ParseJson(answer("1"));
    EXPECT_TRUE(version.HasUpdate && !version.ForcedUpdating);
    for (const std::string& text :
         {answer("0"), answer("7"), std::string(R"({"code":3,"message":"no"})"), std::string("{"),
          std::string(R"({"code":0,"data":{"upgrade_status":2,"upgrade_infos":[7]}})")}) {
        version.ParseJson(answer("2"));
        version.ParseJson(text);
        EXPECT_FALSE(version.HasUpdate || version.ForcedUpdating) << text;
    }
    EXPECT_NE(version.Message, "");
    EXPECT_NE(version.ErrorCode, 0);
}

TEST(HeadIconConfig, IconsForEverybodyStandInBothLists) {
    HeadIcon::HeadIconConfig table;
    table.ParseJson(
        R"([{"Gender":"male","LocalPath":"a"},{"Gender":"female"},{"Gender":"x","LocalPath":"c"}])");
    const auto ids = [](const std::vector<HeadIcon::HeadIconData>& icons) {
        std::vector<int32_t> ids;
        for (const auto& icon : icons) ids.push_back(icon.Id);
        return ids;
    };
    EXPECT_THAT(ids(table.AllHeadIcons), ElementsAre(0, 1, 2));
    EXPECT_THAT(ids(table.AllMaleHeadIcons), ElementsAre(0, 2));
    EXPECT_THAT(ids(table.AllFemaleHeadIcons), ElementsAre(1, 2));
    EXPECT_EQ(table.AllMaleHeadIcons[1].LocalPath, "c");
}

TEST(Collection, StagesAndThingsTellWhatTheyNeed) {
    CollectionData tabs;
    tabs.ParseJson(R"([{"id":1,"name":"a","stage_rewards":[{"stagenum":6,"rewards":"1001=2|1002=1"},
        {"stagenum":"3","rewards":"5=1"}]},{"id":2,"stage_rewards":[]}])");
    EXPECT_THAT(tabs.tabDatas.at(0)->rewards.at(0)->rewardItemData,
                ElementsAre(Pair(1001, 2), Pair(1002, 1)));
    EXPECT_EQ(tabs.tabDatas[0]->maxCollectionRequireCount, 6);
    EXPECT_EQ(tabs.tabDatas.at(1)->maxCollectionRequireCount, 0);

    CollectionItemsData things;
    things.ParseJson(R"([{"id":1,"type":"2","collect_id":"1","cango":1,"item_id":"1001","item_num":"3"}])");
    CollectionItemData& thing = *things.datas.at(0);
    EXPECT_TRUE(thing.canArrive);
    EXPECT_EQ(thing.associatedItemId, 1001u);
    const auto statusWith = [&](uint64_t count) {
        thing.itemCount = count;
        thing.GetItemCount();
        return thing.status;
    };
    EXPECT_EQ(statusWith(2), CollectionItemStatus::NotCollected);
    EXPECT_EQ(statusWith(3), CollectionItemStatus::InPack);
    thing.status = CollectionItemStatus::Collected;
    EXPECT_EQ(statusWith(0), CollectionItemStatus::Collected);
}

TEST(PhotoFrames, StylesOfATypeBeginWithTheGivenOne) {
    PhotoFrame::PhotoFrameConfig table;
    table.ParseJson(
        R"([{"id":1,"type":1},{"id":2,"type":2},{"id":3,"type":1,"scale_display":0.5},{"id":4,"type":1}])");
    std::vector<int32_t> ids;
    for (const auto& style : table.GetTypeStyles(table.config[2])) ids.push_back(style->id);
    EXPECT_THAT(ids, ElementsAre(3, 1, 4));
    EXPECT_EQ(table.config[2]->scale_display, 0.5f);
    EXPECT_EQ(table.config[2]->scale_editor, 1);
}

TEST(ScreenTables, SmallOnes) {
    QuestionBank questions;
    EXPECT_EQ(questions.GetRandomQuestion(), "");
    questions.ParseJson(R"(["喝茶吗？"])");
    EXPECT_EQ(questions.GetRandomQuestion(), "喝茶吗？");

    Loading::CarouseImageData carousel;
    carousel.ParseJson(
        R"([{"name":"a","pic_num":1,"text":["x"]},{"name":"a","pic_num":2,"text":["y","z"]}])");
    EXPECT_EQ(carousel.imgCountDic["a"], 2);
    EXPECT_THAT(carousel.guideTextDic["a"], ElementsAre("y", "z"));
}

class EmojiTest : public engine::test::OwnFolders {
protected:
    static std::shared_ptr<Emoj::ActionEmojData> Read(const std::string& expire) {
        Emoj::ActionEmojDataList table;
        table.ParseJson(R"([{"item_id":7,"Avatar":"1,2","standard_avatar":true,"expire":)" + expire + "}]");
        return table.datas.at(0);
    }
};

TEST_F(EmojiTest, IsNewUntilItWasSeen) {
    const auto emoji = Read("-1");
    EXPECT_TRUE(emoji->IsOwned() && emoji->IsNew());
    emoji->SetOldRedTip();
    EXPECT_FALSE(emoji->IsNew());
    EXPECT_FALSE(Read("-1")->IsNew());
    EXPECT_TRUE(Read("-1")->IsOwned());
}

TEST_F(EmojiTest, IsOwnedUntilItsEnd) {
    const auto now = static_cast<int32_t>(Emoj::ActionEmojData::GetCurrentTime() / 1000);
    EXPECT_FALSE(Read("0")->IsOwned());
    EXPECT_FALSE(Read(std::to_string(now - 60))->IsNew());
    const auto emoji = Read(std::to_string(now + 60));
    EXPECT_TRUE(emoji->IsOwned() && emoji->IsNew());
    emoji->SetEndTime(0);
    EXPECT_FALSE(emoji->IsOwned() || emoji->IsNew());
}

TEST_F(EmojiTest, KnowsWhoCanShowIt) {
    const auto emoji = Read("0");
    EXPECT_THAT(emoji->avatarList(), ElementsAre(1, 2, 100, 101));
    emoji->SetAvatar("3");
    EXPECT_THAT(emoji->avatarList(), ElementsAre(3, 100, 101));
    emoji->SetStandard_avatar(false);
    EXPECT_THAT(emoji->avatarList(), ElementsAre(3));
    Emoj::ActionEmojDataList table;
    EXPECT_THROW(table.ParseJson(R"([{"item_id":1,"Avatar":""}])"), engine::JsonError);
}

}  // namespace
