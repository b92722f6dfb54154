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
using testing::Pair;

// --- Updates

/// Values of "upgrade_status", as the server sends them.
constexpr const char *NoUpdate = "0", *OptionalUpdate = "1", *ForcedUpdate = "2", *UnknownStatus = "7";

/// Returns the server's response to the question for a new version.
std::string UpdateResponse(const std::string& status, const std::string& infos = "[]") {
    return R"({"code":0,"data":{"upgrade_status":)" + status + R"(,"new_version":"2.0","upgrade_infos":)" +
           infos + "}}";
}

TEST(VersionData, LaterUpdateReplacesEarlierOne) {
    VersionData version;
    version.ParseJson(UpdateResponse(ForcedUpdate, R"([{"info":"old"}])"));
    EXPECT_TRUE(version.HasUpdate);
    EXPECT_TRUE(version.ForcedUpdating);

    version.ParseJson(UpdateResponse(OptionalUpdate, R"([{"info":"一"},{"info":"二"}])"));
    EXPECT_TRUE(version.HasUpdate);
    EXPECT_FALSE(version.ForcedUpdating);
    EXPECT_EQ(version.NewVersionNumber, "2.0");
    EXPECT_EQ(version.UpdateInfo, "一\n二\n");
}

TEST(VersionData, ResponseWithoutUpdateRemovesTheOldUpdate) {
    const std::pair<const char*, std::string> responses[] = {
        {"no update", UpdateResponse(NoUpdate)},
        {"unknown status", UpdateResponse(UnknownStatus)},
        {"error code", R"({"code":3,"message":"no"})"},
        {"not JSON", "{"},
        {"damaged description", UpdateResponse(ForcedUpdate, R"(["text"])")},
    };
    VersionData version;
    for (const auto& [what, response] : responses) {
        version.ParseJson(UpdateResponse(ForcedUpdate));
        version.ParseJson(response);
        EXPECT_FALSE(version.HasUpdate) << what;
        EXPECT_FALSE(version.ForcedUpdating) << what;
    }
    // The last response, with the damaged description, is an error.
    EXPECT_NE(version.Message, "");
    EXPECT_NE(version.ErrorCode, 0);
}

// --- Pictures

TEST(HeadIconConfig, IconWithUnknownGenderIsInBothLists) {
    HeadIcon::HeadIconConfig table;
    table.ParseJson(R"([{"Gender":"male","LocalPath":"king"},{"Gender":"female","LocalPath":"queen"},
        {"Gender":"x","LocalPath":"cat"}])");
    const auto getPaths = [](const std::vector<HeadIcon::HeadIconData>& icons) {
        std::vector<std::string> paths;
        for (const auto& icon : icons) paths.push_back(icon.LocalPath);
        return paths;
    };
    EXPECT_THAT(getPaths(table.AllHeadIcons), ElementsAre("king", "queen", "cat"));
    EXPECT_THAT(getPaths(table.AllMaleHeadIcons), ElementsAre("king", "cat"));
    EXPECT_THAT(getPaths(table.AllFemaleHeadIcons), ElementsAre("queen", "cat"));
    EXPECT_EQ(table.AllFemaleHeadIcons[0].Id, 1);  // its index in the whole table
}

TEST(PhotoFrames, StylesOfSameTypeBeginWithTheGivenOne) {
    PhotoFrame::PhotoFrameConfig table;
    table.ParseJson(R"([{"id":10,"type":1},{"id":11,"type":2},{"id":12,"type":1},{"id":13,"type":1}])");
    const auto given = table.config[2];
    std::vector<int32_t> ids;
    for (const auto& style : table.GetTypeStyles(given)) ids.push_back(style->id);
    EXPECT_THAT(ids, ElementsAre(12, 10, 13));
}

TEST(PhotoFrames, MissingScaleIsOne) {
    PhotoFrame::PhotoFrameConfig table;
    table.ParseJson(R"([{"scale_display":0.5}])");
    EXPECT_EQ(table.config[0]->scale_display, 0.5f);
    EXPECT_EQ(table.config[0]->scale_editor, 1);
}

TEST(LoadingPictures, LaterEntryReplacesEarlierOneWithSameName) {
    Loading::CarouseImageData carousel;
    carousel.ParseJson(R"([{"name":"Theatre","pic_num":5,"text":["old"]},
        {"name":"Theatre","pic_num":6,"text":["new","newer"]}])");
    EXPECT_EQ(carousel.imgCountDic["Theatre"], 6);
    EXPECT_THAT(carousel.guideTextDic["Theatre"], ElementsAre("new", "newer"));
}

TEST(QuestionBank, QuestionIsEmptyUntilTableIsRead) {
    QuestionBank questions;
    EXPECT_EQ(questions.GetRandomQuestion(), "");
    questions.ParseJson(R"(["喝茶吗？"])");
    EXPECT_EQ(questions.GetRandomQuestion(), "喝茶吗？");
}

// --- The collection book, whose pages list items to find

TEST(Collection, PageNeedsAsManyItemsAsItsHighestReward) {
    CollectionData pages;
    pages.ParseJson(R"([
        {"stage_rewards":[{"stagenum":6,"rewards":"1001=2|1002=1"},{"stagenum":"3","rewards":"1001=1"}]},
        {"stage_rewards":[]}])");
    EXPECT_EQ(pages.tabDatas.at(0)->maxCollectionRequireCount, 6);
    EXPECT_EQ(pages.tabDatas.at(1)->maxCollectionRequireCount, 0);
    // Rewards are pairs of an item's id and a count.
    EXPECT_THAT(pages.tabDatas.at(0)->rewards.at(0)->rewardItemData,
                ElementsAre(Pair(1001, 2), Pair(1002, 1)));
}

TEST(Collection, ItemIsReadFromText) {
    CollectionItemsData items;
    items.ParseJson(R"([{"type":"2","collect_id":"5","cango":1,"item_id":"1001","item_num":"3"}])");
    const CollectionItemData& item = *items.datas.at(0);
    EXPECT_EQ(item.collectionType, 2);
    EXPECT_EQ(item.tabId, 5);
    EXPECT_TRUE(item.canArrive);
    EXPECT_EQ(item.associatedItemId, 1001u);
    EXPECT_EQ(item.associatedItemRequireCount, 3);
}

TEST(Collection, ItemIsInPackOnceThereAreEnoughPieces) {
    CollectionItemData item;
    item.associatedItemRequireCount = 3;
    item.itemCount = 2;
    item.GetItemCount();  // updates the status
    EXPECT_EQ(item.status, CollectionItemStatus::NotCollected);
    item.itemCount = 3;
    item.GetItemCount();
    EXPECT_EQ(item.status, CollectionItemStatus::InPack);

    // A collected item stays collected without any pieces.
    item.status = CollectionItemStatus::Collected;
    item.itemCount = 0;
    item.GetItemCount();
    EXPECT_EQ(item.status, CollectionItemStatus::Collected);
}

// --- Emojis

/// Fixture with new preferences, in which no emoji has been seen.
class EmojiTest : public engine::test::OwnFolders {
protected:
    /// Reads an emoji. `expire` is the time in seconds since 1970 until which the user owns it, or one of the
    /// constants below.
    static std::shared_ptr<Emoj::ActionEmojData> ReadEmoji(int32_t expire) {
        Emoj::ActionEmojDataList table;
        table.ParseJson(R"([{"item_id":7,"Avatar":"1","expire":)" + std::to_string(expire) + "}]");
        return table.datas.at(0);
    }

    static constexpr int32_t NotOwned = 0, OwnedForever = -1;
    const int32_t now = static_cast<int32_t>(Emoj::ActionEmojData::GetCurrentTime() / 1000);
};

TEST_F(EmojiTest, EmojiIsOwnedAndNewUntilItExpires) {
    EXPECT_TRUE(ReadEmoji(OwnedForever)->IsOwned());
    EXPECT_FALSE(ReadEmoji(NotOwned)->IsOwned());
    EXPECT_FALSE(ReadEmoji(now - 60)->IsOwned());
    EXPECT_FALSE(ReadEmoji(now - 60)->IsNew());

    const auto emoji = ReadEmoji(now + 60);
    EXPECT_TRUE(emoji->IsOwned());
    EXPECT_TRUE(emoji->IsNew());
    emoji->SetEndTime(NotOwned);
    EXPECT_FALSE(emoji->IsOwned());
    EXPECT_FALSE(emoji->IsNew());
}

TEST_F(EmojiTest, EmojiIsNewUntilTheUserHasSeenIt) {
    const auto emoji = ReadEmoji(OwnedForever);
    EXPECT_TRUE(emoji->IsNew());
    emoji->SetOldRedTip();  // the user has seen the emoji
    EXPECT_FALSE(emoji->IsNew());

    const auto sameEmoji = ReadEmoji(OwnedForever);
    EXPECT_FALSE(sameEmoji->IsNew());
    EXPECT_TRUE(sameEmoji->IsOwned());
}

TEST_F(EmojiTest, StandardAvatarsAreAddedToTheNamedOnes) {
    Emoj::ActionEmojDataList table;
    table.ParseJson(R"([{"Avatar":"1,2","standard_avatar":true}])");
    Emoj::ActionEmojData& emoji = *table.datas.at(0);
    EXPECT_THAT(emoji.avatarList(), ElementsAre(1, 2, 100, 101));
    emoji.SetAvatar("3");
    EXPECT_THAT(emoji.avatarList(), ElementsAre(3, 100, 101));
    emoji.SetStandard_avatar(false);
    EXPECT_THAT(emoji.avatarList(), ElementsAre(3));
}

TEST_F(EmojiTest, EmojiWithEmptyAvatarIsRefused) {
    Emoj::ActionEmojDataList table;
    EXPECT_THROW(table.ParseJson(R"([{"Avatar":""}])"), engine::JsonError);
}

}  // namespace
