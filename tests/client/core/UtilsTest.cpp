#include "client/core/Utils.h"

#include "client/core/BaseXRBehaviour.h"
#include "client/core/UserHeadIconTools.h"
#include "client/core/assets/AtlasManager.h"
#include "engine/base/Crypto.h"
#include "engine/base/Errors.h"
#include "engine/render/Texture.h"
#include "engine/ui/Ui.h"
#include "engine/ui/widgets/Image.h"
#include "tests/client/backend/BackendTest.h"

namespace {

using namespace Telvo::Zuzi::QEL;
using namespace Telvo::Zuzi::QEL::MetaCore;
using engine::SceneObject;
using RestApi::Protocol::RestApiManager;
using testing::ElementsAre;
using testing::HasSubstr;

/// Fixture with the client's back-end services and a local server. `errors` gets the warnings and errors.
class UtilsTest : public test::BackendTest {
protected:
    UtilsTest() { engine::ui::RegisterUiTypes(); }
};

// --- Subscriptions

/// Fixture with a handler "plain", which always receives the messages of the topic "News". `heard` gets the
/// name of each handler that is called.
class SubscriptionTest : public UtilsTest {
protected:
    SubscriptionTest() { Utils::OnReceive("News", CreateHandler("plain"), Immediately); }

    Utils::Handler CreateHandler(const char* name) {
        return [this, name](const engine::Message&) { heard.push_back(name); };
    }
    /// Posts "News" with the filter "sport".
    static void PostSportNews() { engine::MessageBus::Get().Post("News", {}, 0, "sport"); }

    static constexpr bool Immediately = true;
    SceneObject* owner = SceneObject::Create("Owner");
    test::Lines heard;
};

TEST_F(SubscriptionTest, MessageWithoutFilterReachesEachUnfilteredHandlerOnce) {
    const Utils::Handler owned = CreateHandler("owned");
    // The second subscription of the same handler changes nothing.
    Utils::OnReceive("News", owner, owned, Immediately);
    Utils::OnReceive("News", owner, owned, Immediately);
    Utils::OnReceive("News", SceneObject::Create("Other"), CreateHandler("other"), Immediately);
    Utils::OnReceive("News", "sport", CreateHandler("filtered"), Immediately);

    Utils::Send("News");

    EXPECT_THAT(heard, ElementsAre("plain", "owned", "other"));
}

TEST_F(SubscriptionTest, HandlerIsCalledUntilItIsRemovedOrItsOwnerDestroyed) {
    SceneObject* other = SceneObject::Create("Other");
    const Utils::Handler owned = CreateHandler("owned"), filtered = CreateHandler("filtered");
    Utils::OnReceive("News", other, CreateHandler("other"), Immediately);
    for (int i = 0; i < 2; ++i) Utils::OnReceive("News", owner, owned, Immediately);
    Utils::OnReceive("News", "sport", filtered, Immediately);
    Utils::OnReceive("News", "sport", filtered);

    // One removal is enough for the handler that was subscribed twice. A message with a filter also reaches
    // the handlers for that filter.
    Utils::BeRemoved("News", owner, owned, Immediately);
    other->Destroy();
    PostSportNews();
    EXPECT_THAT(heard, ElementsAre("plain", "filtered"));

    // Remove all handlers of an owner, and all with a filter.
    heard.clear();
    Utils::OnReceive("News", owner, CreateHandler("again"), Immediately);
    Utils::BeRemoved("News", owner, Immediately);
    Utils::BeRemoved("News", "sport", Immediately);
    PostSportNews();
    EXPECT_THAT(heard, ElementsAre("plain"));

    // Remove all handlers of the topic.
    Utils::BeRemoved("News", Immediately);
    Utils::Send("News");
    EXPECT_THAT(heard, ElementsAre("plain"));
}

// --- Delayed calls

TEST_F(UtilsTest, DelayInvokeUsesRealTimeAndInvokeDelayGameTime) {
    test::Lines calls;
    const auto runFrames = [&](int count) {
        for (int i = 0; i < count; ++i) app.RunFrame(0.1);
    };
    // All calls are due after one second. At first, game time stands still.
    app.clock.SetTimeScale(0);
    Utils::DelayInvoke(1, [&] { calls.push_back("real time"); });
    Utils::InvokeDelay(1, [&] { calls.push_back("game time"); });
    engine::TweenHandle stopped = Utils::InvokeDelay(1, [&] { calls.push_back("stopped"); });

    runFrames(9);
    EXPECT_THAT(calls, ElementsAre());
    runFrames(3);
    EXPECT_THAT(calls, ElementsAre("real time"));

    app.clock.SetTimeScale(1);
    stopped.Stop();
    runFrames(12);
    EXPECT_THAT(calls, ElementsAre("real time", "game time"));
}

// --- Parts of templates

TEST_F(UtilsTest, PartOfTemplateIsFoundByIndexAndInvalidIndexIsLogged) {
    // The window has one part: its button.
    const auto object = SceneObject::Create("Window"), button = SceneObject::Create("Button");
    const auto window = object->AddComponent<BaseXRBehaviour>();
    window->ExtralDatas.push_back({&button->Transform(), "button"});

    EXPECT_EQ(Utils::Get(0, window), button);
    EXPECT_THAT(errors, ElementsAre());

    EXPECT_FALSE(Utils::Get(1, window));
    EXPECT_FALSE(Utils::Get(-1, window));
    EXPECT_FALSE(Utils::Get(0, nullptr));
    EXPECT_THAT(errors, ElementsAre(HasSubstr("index1 invalid!"), HasSubstr("index-1 invalid!"),
                                    HasSubstr("behavior invalid!堆栈信息:\n")));
}

// --- Times, texts and encrypted files

TEST(UtilsTextTest, FormatTimeWritesHoursMinutesAndSeconds) {
    EXPECT_EQ(Utils::FormatTime(3725), "01:02:05");
    EXPECT_EQ(Utils::FormatTime(360000), "100:00:00");
}

TEST(UtilsTextTest, FormatTwoTimeLeavesOutHoursBelowOne) {
    EXPECT_EQ(Utils::FormatTwoTime(65), "01:05");
    EXPECT_EQ(Utils::FormatTwoTime(599), "09:59");
    EXPECT_EQ(Utils::FormatTwoTime(3600), "01:00:00");
}

TEST(UtilsTextTest, LongTextIsCutToTheLengthIncludingDots) {
    EXPECT_EQ(Utils::GetLongStr(10, "elevenchars"), "elevenc...");
    EXPECT_EQ(Utils::GetLongStr(10, "ten chars."), "ten chars.");
    EXPECT_EQ(Utils::GetLongStr(5, "欢迎来到广场"), "欢迎...");

    // An emoji counts as two characters. There's room for only one of them, so the emoji is left out.
    EXPECT_EQ(Utils::GetLongStr(4, "🙂🙂🙂"), "...");

    // There's no room for the three dots.
    EXPECT_THROW(Utils::GetLongStr(2, "abc"), engine::InvalidArgumentError);
}

TEST(UtilsTextTest, Md5IsWrittenInHexadecimal) {
    EXPECT_EQ(Utils::MD5("abc"), "900150983cd24fb0d6963f7d28e17f72");
}

TEST(UtilsTextTest, DifferenceOfDatesHasWholeSecondsAndNoSign) {
    constexpr int64_t Month = 30LL * 24 * 3600;
    const auto begin = Utils::ParseDateTime(1'700'000'000'000);

    EXPECT_EQ(Utils::DataDiff(begin, begin + std::chrono::seconds(Month) + std::chrono::milliseconds(999)),
              Month);
    EXPECT_EQ(Utils::DataDiff(begin, begin - std::chrono::seconds(Month)), Month);
}

TEST_F(UtilsTest, FileIsDecryptedOnlyWithItsKey) {
    const std::string key = "0123456789abcdef", text(3000, 'x');
    engine::files::Write(root + "/secret", engine::EncryptAesEcb(text, key));

    // A wrong key is logged and leaves no file.
    EXPECT_FALSE(Utils::AesDecrypt(root + "/secret", root + "/plain", "another key 16 b"));
    EXPECT_FALSE(engine::files::Exists(root + "/plain"));
    EXPECT_THAT(errors, testing::SizeIs(1));

    EXPECT_TRUE(Utils::AesDecrypt(root + "/secret", root + "/plain", key));
    EXPECT_EQ(engine::files::Read(root + "/plain"), text);

    // A key with an invalid size, and a missing file.
    EXPECT_ANY_THROW(Utils::AesDecrypt(root + "/secret", root + "/plain", "short"));
    EXPECT_ANY_THROW(Utils::AesDecrypt(root + "/none", root + "/plain", key));
}

// --- Head icons

/// Fixture with an atlas that has the head icons "head_1" and "head_2", of which the second is the default
/// one, and the placeholder "user_icon". The server has two pictures: "me.png" is valid, and "huge.png" is
/// one pixel too high.
class HeadIconTest : public UtilsTest {
protected:
    HeadIconTest() {
        const auto atlas = engine::Asset<engine::ui::SpriteAtlas>::Make();
        for (const char* name : {"head_1", "head_2", "user_icon"}) {
            const auto sprite = engine::ui::Sprite::Of(engine::Asset<engine::Texture>::Make(1, 1));
            sprite->name = name;
            atlas->sprites[name] = sprite;
        }
        const auto atlases = AtlasManager::Instance();
        atlases->IconAtlas = atlases->HeadIconAtlas = atlas;
        atlases->HeadIconNameSet = {"head_1", "head_2"};
        atlases->DefaultHeadSprite = atlas->Find("head_2");
        // The width tells this picture from the icons of the atlas.
        engine::files::Write(root + "/pictures/me.png", engine::Texture(2, 2).EncodePng());
        engine::files::Write(root + "/pictures/huge.png", engine::Texture(1, 2049).EncodePng());
        server.ServeFolder("/pictures", root + "/pictures");
        pictureUrl = server.Url("/pictures/me.png");
    }
    ~HeadIconTest() override { LocalCacheTools::ReleaseAll(); }

    struct Icon {
        int32_t code = -1;
        /// The icon's name in the atlas, or "me.png" for the downloaded picture.
        std::string name;
    };
    Icon LoadIcon(const std::string& iconData) {
        Icon icon;
        Utils::GetHeadIconSprite(iconData, [&](int32_t code, const Utils::Sprite& sprite) {
            icon = {code, sprite->texture->Width() == 2 ? "me.png" : sprite->name};
        });
        EXPECT_TRUE(Await([&] { return !icon.name.empty(); }));
        return icon;
    }
    size_t CountRequests(const std::string& path) {
        const auto requests = server.Requests();
        return static_cast<size_t>(std::count_if(requests.begin(), requests.end(),
                                                 [&](const auto& request) { return request.path == path; }));
    }
    static engine::Ref<engine::ui::Image> CreateImage() {
        return SceneObject::Create("Image", nullptr, true)->AddComponent<engine::ui::Image>();
    }

    std::string pictureUrl;
};

TEST_F(HeadIconTest, IconIsLoadedOrReplacedByTheDefaultOne) {
    const struct {
        const char* rule;
        std::string data;
        int32_t code;
        const char* name;
    } cases[] = {
        {"no data", "", Utils::NoData, "head_2"},
        {"icon of the atlas", R"({"LocalPath":"head_1"})", Utils::Success, "head_1"},
        {"URL in JSON", R"({"LocalPath":"","CloudUrl":")" + pictureUrl + "\"}", Utils::Success, "me.png"},
        {"URL alone", pictureUrl, Utils::Success, "me.png"},
        {"neither name nor URL", R"({"LocalPath":"","CloudUrl":""})", Utils::NoAddress, "head_2"},
        {"damaged JSON", R"({"LocalPath":)", Utils::NoAddress, "head_2"},
        {"JSON of another kind", "[]", Utils::NoAddress, "head_2"},
        {"file of this device, which an icon must not show",
         R"({"CloudUrl":")" + root + "/pictures/me.png\"}", Utils::NoPicture, "head_2"},
        {"invalid URL", "http:/me.png", Utils::NoPicture, "head_2"},
        {"missing picture", server.Url("/pictures/none.png"), Utils::NoPicture, "head_2"},
        {"picture higher than 2048 pixels", server.Url("/pictures/huge.png"), Utils::NoPicture, "head_2"},
    };
    for (const auto& [rule, data, code, name] : cases) {
        const Icon icon = LoadIcon(data);
        EXPECT_EQ(icon.code, code) << rule;
        EXPECT_EQ(icon.name, name) << rule;
    }
}

TEST_F(HeadIconTest, IconOfTheAtlasIsPassedWhenTheAtlasIsLoaded) {
    // The atlas isn't loaded yet.
    const auto atlas = std::exchange(AtlasManager::Instance()->HeadIconAtlas, nullptr);
    std::string name;
    Utils::GetHeadIconSprite(R"({"LocalPath":"head_1"})",
                             [&](int32_t, const Utils::Sprite& sprite) { name = sprite->name; });
    app.RunFrame();
    EXPECT_EQ(name, "");

    AtlasManager::Instance()->HeadIconAtlas = atlas;
    app.RunFrame();
    EXPECT_EQ(name, "head_1");
}

TEST_F(HeadIconTest, SimultaneousRequestsForAPictureShareOneDownload) {
    int successes = 0;
    for (int i = 0; i < 20; ++i) {
        Utils::GetHeadIconSprite(pictureUrl, [&](int32_t code, const Utils::Sprite&) {
            if (code == Utils::Success) ++successes;
        });
    }

    EXPECT_TRUE(Await([&] { return successes == 20; }));
    EXPECT_EQ(CountRequests("/pictures/me.png"), 1u);
}

TEST_F(HeadIconTest, DownloadedPictureStaysInMemoryOnlyWhileItIsUsed) {
    Utils::Sprite used;
    Utils::GetHeadIconSprite(pictureUrl, [&](int32_t, const Utils::Sprite& sprite) { used = sprite; });
    EXPECT_TRUE(Await([&] { return bool(used); }));
    for (int i = 0; i < 3; ++i) app.RunFrame();
    // This returns whether the picture was still in memory.
    EXPECT_TRUE(LocalCacheTools::ReleaseSprite(pictureUrl));

    // Load it again, but don't use it.
    LoadIcon(pictureUrl);
    for (int i = 0; i < 3; ++i) app.RunFrame();
    EXPECT_FALSE(LocalCacheTools::ReleaseSprite(pictureUrl));
}

TEST_F(HeadIconTest, ImageShowsTheIconOfTheUserWhoWasRequestedLast) {
    // User 1 has a picture on the server, user 2 an icon of the atlas, and user 3 none.
    UserHeadIconTools::UpdateAvartarHeadRes("1", pictureUrl);
    UserHeadIconTools::UpdateAvartarHeadRes("2", R"({"LocalPath":"head_1"})");
    UserHeadIconTools::UpdateAvartarHeadRes("3", "");

    // The icon of user 2 is there at once, while the picture of user 1 is still being downloaded. Another
    // image that waits for the picture is destroyed meanwhile.
    const auto image = CreateImage(), destroyed = CreateImage();
    Utils::GetAvartarHeadIcon(image, "1");
    Utils::GetAvartarHeadIcon(destroyed, "1");
    Utils::GetAvartarHeadIcon(image, "2");
    destroyed->Owner().Destroy();
    EXPECT_EQ(image->Sprite()->name, "head_1");

    // This waits until the picture has arrived.
    const Icon picture = LoadIcon(pictureUrl);
    EXPECT_EQ(picture.code, Utils::Success);
    EXPECT_EQ(picture.name, "me.png");
    EXPECT_EQ(image->Sprite()->name, "head_1");

    Utils::GetAvartarHeadIcon(image, "1");
    EXPECT_EQ(image->Sprite()->texture->Width(), 2);

    // User 3 has no icon, so the image shows the placeholder. Nothing shows the picture any more, so it has
    // left the memory.
    Utils::GetAvartarHeadIcon(image, "3");
    EXPECT_EQ(image->Sprite()->name, "user_icon");
    EXPECT_FALSE(LocalCacheTools::ReleaseSprite(pictureUrl));
}

TEST_F(HeadIconTest, ChosenIconIsRequestedOnceAMinuteAndAfterAChange) {
    // User 7 is signed in and chooses an icon.
    server.Options().accounts->Set("7", "token");
    RestApiManager::SetAccountId("7");
    RestApiManager::SetToken("token");
    int64_t status = 0;
    Utils::SetAvartarHeadIcon("http://me", [&](int64_t code) { status = code; });
    ASSERT_TRUE(Await([&] { return status != 0; }));
    EXPECT_EQ(status, 200);

    // Gets the icon from the client, which has it in its cache or requests it.
    constexpr bool Cached = true, Requested = false;
    using Choice = std::pair<std::string, bool>;
    const auto getChoice = [&] {
        std::optional<std::string> icon;
        Utils::GetAvartarHeadRes("7", [&](const std::string& data) { icon = data; });
        const bool isCached = icon.has_value();
        EXPECT_TRUE(Await([&] { return icon.has_value(); }));
        return Choice(icon.value_or("none"), isCached);
    };
    EXPECT_EQ(getChoice(), Choice("http://me", Requested));
    app.RunFrame(59);
    EXPECT_EQ(getChoice(), Choice("http://me", Cached));

    // 61 seconds have passed. This time, the server has no icon. That is cached, too.
    constexpr const char* Query = "/ostrel/api/v2/vr/client/avatar/query";
    app.clock.AddTime(2);
    app.RunFrame(0);
    server.AddFault(Query, {.times = 1, .status = 404});
    EXPECT_EQ(getChoice(), Choice("", Requested));
    EXPECT_EQ(getChoice(), Choice("", Cached));

    // A request is sent before the icon changes, and its response arrives afterwards: it says that there's no
    // icon. It must not replace the new icon.
    UserHeadIconTools::DeleteAvartarHeadRes("7");
    const size_t requestsBefore = CountRequests(Query);
    bool hasLateResponse = false;
    server.AddFault(Query, {.times = 1, .late = std::chrono::milliseconds(100), .status = 404});
    Utils::GetAvartarHeadRes("7", [&](const std::string&) { hasLateResponse = true; });
    ASSERT_TRUE(Await([&] { return CountRequests(Query) > requestsBefore; }));
    UserHeadIconTools::DeleteAvartarHeadRes("7");
    EXPECT_EQ(getChoice(), Choice("http://me", Requested));
    EXPECT_TRUE(Await([&] { return hasLateResponse; }));
    EXPECT_EQ(getChoice(), Choice("http://me", Cached));
    UserHeadIconTools::DeleteAvartarHeadRes("7");
}

}  // namespace
