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

// --- Updates

/// Values of "upgrade_status", as the server sends them.
constexpr const char *NoUpdate = "0", *OptionalUpdate = "1", *ForcedUpdate = "2", *UnknownStatus = "7";

/// Returns the server's answer to the question for a new version.
std::string UpdateAnswer(const std::string& status) {
    return R"({"code":0,"data":{"upgrade_status":)" + status +
           R"(,"new_version":"2.0","title":"t","upgrade_infos":[{"info":"一"},{"info":"二"}]}})";
}

TEST(VersionData, StatusSaysWhetherUpdateIsForced) {
    VersionData version;
    // The second time, the lines of the first answer must be gone.
    for (int i = 0; i < 2; ++i) {
        version.ParseJson(UpdateAnswer(ForcedUpdate));
        EXPECT_TRUE(version.HasUpdate);
        EXPECT_TRUE(version.ForcedUpdating);
        EXPECT_EQ(version.UpdateInfo, "一\n二\n");
        EXPECT_EQ(version.NewVersionNumber, "2.0");
    }

    version.ParseJson(UpdateAnswer(OptionalUpdate));
    EXPECT_TRUE(version.HasUpdate);
    EXPECT_FALSE(version.ForcedUpdating);
}

TEST(VersionData, AnswerWithoutUpdateRemovesTheOldOne) {
    const std::pair<const char*, std::string> answers[] = {
        {"no update", UpdateAnswer(NoUpdate)},
        {"unknown status", UpdateAnswer(UnknownStatus)},
        {"error code", R"({"code":3,"message":"no"})"},
        {"not JSON", "{"},
        {"a line that is a number", R"({"code":0,"data":{"upgrade_status":2,"upgrade_infos":[7]}})"},
    };
    VersionData version;
    for (const auto& [what, answer] : answers) {
        version.ParseJson(UpdateAnswer(ForcedUpdate));
        version.ParseJson(answer);
        EXPECT_FALSE(version.HasUpdate) << what;
        EXPECT_FALSE(version.ForcedUpdating) << what;
    }
    // The last answer was an error.
    EXPECT_NE(version.Message, "");
    EXPECT_NE(version.ErrorCode, 0);
}

// --- Pictures

TEST(HeadIconConfig, IconWithoutGenderIsInBothLists) {
    HeadIcon::HeadIconConfig table;
    table.ParseJson(
        R"([{"Gender":"male","LocalPath":"a"},{"Gender":"female"},{"Gender":"x","LocalPath":"c"}])");

    // An icon's id is its index in the text.
    const auto getIds = [](const std::vector<HeadIcon::HeadIconData>& icons) {
        std::vector<int32_t> ids;
        for (const auto& icon : icons) ids.push_back(icon.Id);
        return ids;
    };
    EXPECT_THAT(getIds(table.AllHeadIcons), ElementsAre(0, 1, 2));
    EXPECT_THAT(getIds(table.AllMaleHeadIcons), ElementsAre(0, 2));
    EXPECT_THAT(getIds(table.AllFemaleHeadIcons), ElementsAre(1, 2));
    EXPECT_EQ(table.AllMaleHeadIcons[1].LocalPath, "c");
}

TEST(PhotoFrames, StylesOfSameTypeBeginWithTheGivenOne) {
    PhotoFrame::PhotoFrameConfig table;
    table.ParseJson(
        R"([{"id":1,"type":1},{"id":2,"type":2},{"id":3,"type":1,"scale_display":0.5},{"id":4,"type":1}])");
    const auto given = table.config[2];  // the one with the id 3
    std::vector<int32_t> ids;
    for (const auto& style : table.GetTypeStyles(given)) ids.push_back(style->id);
    EXPECT_THAT(ids, ElementsAre(3, 1, 4));

    // A scale that the text lacks is 1.
    EXPECT_EQ(given->scale_display, 0.5f);
    EXPECT_EQ(given->scale_editor, 1);
}

TEST(LoadingPictures, LaterEntryReplacesEarlierOneWithSameName) {
    Loading::CarouseImageData carousel;
    carousel.ParseJson(
        R"([{"name":"a","pic_num":1,"text":["x"]},{"name":"a","pic_num":2,"text":["y","z"]}])");
    EXPECT_EQ(carousel.imgCountDic["a"], 2);
    EXPECT_THAT(carousel.guideTextDic["a"], ElementsAre("y", "z"));
}

TEST(QuestionBank, QuestionIsEmptyUntilTableIsRead) {
    QuestionBank questions;
    EXPECT_EQ(questions.GetRandomQuestion(), "");
    questions.ParseJson(R"(["喝茶吗？"])");
    EXPECT_EQ(questions.GetRandomQuestion(), "喝茶吗？");
}

// --- Collections

TEST(Collection, TabNeedsAsManyThingsAsItsHighestStage) {
    CollectionData tabs;
    tabs.ParseJson(R"([{"id":1,"name":"a","stage_rewards":[{"stagenum":6,"rewards":"1001=2|1002=1"},
        {"stagenum":"3","rewards":"5=1"}]},{"id":2,"stage_rewards":[]}])");
    EXPECT_EQ(tabs.tabDatas.at(0)->maxCollectionRequireCount, 6);
    EXPECT_EQ(tabs.tabDatas.at(1)->maxCollectionRequireCount, 0);

    // Rewards are pairs of an item's id and a count.
    EXPECT_THAT(tabs.tabDatas.at(0)->rewards.at(0)->rewardItemData,
                ElementsAre(Pair(1001, 2), Pair(1002, 1)));
}

TEST(Collection, ThingIsInPackOnceThereAreEnoughItems) {
    CollectionItemsData things;
    things.ParseJson(R"([{"id":1,"type":"2","collect_id":"1","cango":1,"item_id":"1001","item_num":"3"}])");
    CollectionItemData& thing = *things.datas.at(0);
    EXPECT_TRUE(thing.canArrive);
    EXPECT_EQ(thing.associatedItemId, 1001u);

    // GetItemCount() updates the status. "item_num" says that three items are needed.
    thing.itemCount = 2;
    thing.GetItemCount();
    EXPECT_EQ(thing.status, CollectionItemStatus::NotCollected);
    thing.itemCount = 3;
    thing.GetItemCount();
    EXPECT_EQ(thing.status, CollectionItemStatus::InPack);

    // What has been collected stays so without any items.
    thing.status = CollectionItemStatus::Collected;
    thing.itemCount = 0;
    thing.GetItemCount();
    EXPECT_EQ(thing.status, CollectionItemStatus::Collected);
}

// --- Emojis

/// Fixture with new preferences, in which no emoji has been seen.
class EmojiTest : public engine::test::OwnFolders {
protected:
    /// Reads an emoji that two avatars can show in addition to the standard avatars. `expire` is the time in
    /// seconds since 1970 until which the user owns it, or one of the constants below.
    static std::shared_ptr<Emoj::ActionEmojData> ReadEmoji(const std::string& expire) {
        Emoj::ActionEmojDataList table;
        table.ParseJson(R"([{"item_id":7,"Avatar":"1,2","standard_avatar":true,"expire":)" + expire + "}]");
        return table.datas.at(0);
    }

    static constexpr const char *Never = "0", *Forever = "-1";
};

TEST_F(EmojiTest, EmojiIsNewUntilTheUserHasSeenIt) {
    const auto emoji = ReadEmoji(Forever);
    EXPECT_TRUE(emoji->IsOwned());
    EXPECT_TRUE(emoji->IsNew());

    // The user has seen it. That is saved, so it also holds when the table is read again.
    emoji->SetOldRedTip();
    EXPECT_FALSE(emoji->IsNew());
    EXPECT_FALSE(ReadEmoji(Forever)->IsNew());
    EXPECT_TRUE(ReadEmoji(Forever)->IsOwned());
}

TEST_F(EmojiTest, EmojiIsOwnedAndNewOnlyBeforeItExpires) {
    const auto now = static_cast<int32_t>(Emoj::ActionEmojData::GetCurrentTime() / 1000);
    EXPECT_FALSE(ReadEmoji(Never)->IsOwned());
    EXPECT_FALSE(ReadEmoji(std::to_string(now - 60))->IsNew());

    const auto emoji = ReadEmoji(std::to_string(now + 60));
    EXPECT_TRUE(emoji->IsOwned());
    EXPECT_TRUE(emoji->IsNew());

    emoji->SetEndTime(0);  // never
    EXPECT_FALSE(emoji->IsOwned());
    EXPECT_FALSE(emoji->IsNew());
}

TEST_F(EmojiTest, StandardAvatarsAreAddedToTheNamedOnes) {
    // 100 and 101 are the standard avatars.
    const auto emoji = ReadEmoji(Never);
    EXPECT_THAT(emoji->avatarList(), ElementsAre(1, 2, 100, 101));
    emoji->SetAvatar("3");
    EXPECT_THAT(emoji->avatarList(), ElementsAre(3, 100, 101));
    emoji->SetStandard_avatar(false);
    EXPECT_THAT(emoji->avatarList(), ElementsAre(3));
}

TEST_F(EmojiTest, EmojiWithEmptyAvatarIsRefused) {
    Emoj::ActionEmojDataList table;
    EXPECT_THROW(table.ParseJson(R"([{"item_id":1,"Avatar":""}])"), engine::JsonError);
}

}  // namespace
