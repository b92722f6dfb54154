#include "client/core/Utils.h"

#include <cmath>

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

/// Fixture without subscriptions. `heard` gets the name of each handler that is called.
class SubscriptionTest : public UtilsTest {
protected:
    Utils::Handler CreateHandler(const char* name) {
        return [this, name](const engine::Message&) { heard.push_back(name); };
    }
    /// Without this argument, Utils would subscribe and unsubscribe handlers in the next frame.
    static constexpr bool Immediately = true;
    SceneObject* owner = SceneObject::Create("Owner");
    test::Lines heard;
};

TEST_F(SubscriptionTest, MessageWithoutFilterReachesEachHandlerWithoutFilterOnce) {
    const Utils::Handler owned = CreateHandler("with owner");
    Utils::OnReceive("News", CreateHandler("plain"), Immediately);
    for (int i = 0; i < 2; ++i) Utils::OnReceive("News", owner, owned, Immediately);
    Utils::OnReceive("News", "sport", CreateHandler("with filter"), Immediately);
    Utils::Send("News");
    EXPECT_THAT(heard, ElementsAre("plain", "with owner"));

    // One removal is enough for the handler that was subscribed twice.
    heard.clear();
    Utils::BeRemoved("News", owner, owned, Immediately);
    Utils::Send("News");
    EXPECT_THAT(heard, ElementsAre("plain"));
}

TEST_F(SubscriptionTest, HandlerIsCalledUntilItIsRemovedOrItsOwnerDestroyed) {
    SceneObject* other = SceneObject::Create("Other");
    const Utils::Handler filtered = CreateHandler("with filter");
    Utils::OnReceive("News", CreateHandler("plain"), Immediately);
    Utils::OnReceive("News", owner, CreateHandler("with owner"), Immediately);
    Utils::OnReceive("News", other, CreateHandler("with other owner"), Immediately);
    Utils::OnReceive("News", "sport", filtered, Immediately);
    Utils::OnReceive("News", "sport", filtered);  // subscribed already, so this changes nothing
    const auto postSportNews = [&] {
        heard.clear();
        engine::MessageBus::Get().Post("News", /*payload=*/{}, /*delay=*/0, /*filter=*/"sport");
    };
    postSportNews();
    EXPECT_THAT(heard, ElementsAre("plain", "with owner", "with other owner", "with filter"));

    other->Destroy();
    postSportNews();
    EXPECT_THAT(heard, ElementsAre("plain", "with owner", "with filter"));

    Utils::BeRemoved("News", owner, Immediately);
    postSportNews();
    EXPECT_THAT(heard, ElementsAre("plain", "with filter"));

    Utils::BeRemoved("News", "sport", Immediately);
    postSportNews();
    EXPECT_THAT(heard, ElementsAre("plain"));

    // This removes all handlers of the topic.
    Utils::BeRemoved("News", Immediately);
    postSportNews();
    EXPECT_THAT(heard, ElementsAre());
}

// --- Delayed calls

TEST_F(UtilsTest, DelayInvokeUsesRealTimeAndInvokeDelayGameTime) {
    const auto runFor = [&](double seconds) {
        for (int i = 0; i < std::lround(seconds * 10); ++i) app.RunFrame(0.1);
    };
    test::Lines calls;
    app.clock.SetTimeScale(0);  // stops game time
    Utils::DelayInvoke(1, [&] { calls.push_back("real time"); });
    Utils::InvokeDelay(1, [&] { calls.push_back("game time"); });
    engine::TweenHandle stopped = Utils::InvokeDelay(1, [&] { calls.push_back("stopped"); });

    runFor(0.9);
    EXPECT_THAT(calls, ElementsAre());
    runFor(0.3);
    EXPECT_THAT(calls, ElementsAre("real time"));

    app.clock.SetTimeScale(1);
    stopped.Stop();
    runFor(1.2);
    EXPECT_THAT(calls, ElementsAre("real time", "game time"));
}

// --- Objects that belong to a behaviour

TEST_F(UtilsTest, ObjectOfABehaviourIsFoundByItsIndexAndAnInvalidIndexIsLogged) {
    const auto window = SceneObject::Create("Window")->AddComponent<BaseXRBehaviour>();
    const auto button = SceneObject::Create("Button");
    window->ExtralDatas.push_back({&button->Transform(), "button"});
    EXPECT_EQ(Utils::Get(0, window), button);
    EXPECT_THAT(errors, ElementsAre());

    EXPECT_FALSE(Utils::Get(1, window));
    EXPECT_FALSE(Utils::Get(-1, window));
    EXPECT_FALSE(Utils::Get(0, /*behaviour=*/nullptr));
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

TEST(UtilsTextTest, DifferenceOfTimesHasWholeSecondsAndNoSign) {
    constexpr std::chrono::seconds Month(2'592'000);
    const Utils::DateTime begin = Utils::ParseDateTime(1'700'000'000'000);
    const Utils::DateTime end = begin + Month + std::chrono::milliseconds(999);

    EXPECT_EQ(Utils::DataDiff(begin, end), 2'592'000);
    EXPECT_EQ(Utils::DataDiff(end, begin), 2'592'000);
}

TEST_F(UtilsTest, FileIsDecryptedOnlyWithItsKey) {
    const std::string key = "0123456789abcdef", text(3000, 'x');
    const std::string secret = root + "/secret", plain = root + "/plain";
    engine::files::Write(secret, engine::EncryptAesEcb(text, key));

    // A wrong key is logged and leaves no file.
    EXPECT_FALSE(Utils::AesDecrypt(secret, plain, "another key 16 b"));
    EXPECT_FALSE(engine::files::Exists(plain));
    EXPECT_THAT(errors, testing::SizeIs(1));

    EXPECT_TRUE(Utils::AesDecrypt(secret, plain, key));
    EXPECT_EQ(engine::files::Read(plain), text);

    // A key with an invalid size, and a missing file.
    EXPECT_ANY_THROW(Utils::AesDecrypt(secret, plain, "short"));
    EXPECT_ANY_THROW(Utils::AesDecrypt(root + "/missing", plain, key));
}

// --- Head icons

/// Fixture with an atlas that has the head icons "cat" and "default", and the placeholder "user_icon". The
/// server has two pictures: "me.png" is valid, and "huge.png" is one pixel too high.
class HeadIconTest : public UtilsTest {
protected:
    HeadIconTest() {
        const auto atlas = engine::Asset<engine::ui::SpriteAtlas>::Make();
        for (const char* name : {"cat", "default", "user_icon"}) {
            const auto sprite = engine::ui::Sprite::Of(engine::Asset<engine::Texture>::Make(1, 1));
            sprite->name = name;
            atlas->sprites[name] = sprite;
        }
        const auto atlases = AtlasManager::Instance();
        atlases->IconAtlas = atlases->HeadIconAtlas = atlas;
        atlases->HeadIconNameSet = {"cat", "default"};
        atlases->DefaultHeadSprite = atlas->Find("default");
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

    /// Returns whether a downloaded picture is still in memory after the client has released unused ones.
    bool StaysInMemory(const std::string& url) {
        for (int i = 0; i < 3; ++i) app.RunFrame();
        return LocalCacheTools::ReleaseSprite(url);
    }

    /// The URL of "me.png".
    std::string pictureUrl;
};

TEST_F(HeadIconTest, IconIsLoadedOrReplacedByTheDefaultOne) {
    const struct {
        const char* rule;
        std::string data;
        int32_t code;
        const char* name;
    } cases[] = {
        {"no data", "", Utils::NoData, "default"},
        {"icon of the atlas", R"({"LocalPath":"cat"})", Utils::Success, "cat"},
        {"URL in JSON", R"({"LocalPath":"","CloudUrl":")" + pictureUrl + "\"}", Utils::Success, "me.png"},
        {"URL alone", pictureUrl, Utils::Success, "me.png"},
        {"neither name nor URL", R"({"LocalPath":"","CloudUrl":""})", Utils::NoAddress, "default"},
        {"damaged JSON", R"({"LocalPath":)", Utils::NoAddress, "default"},
        {"JSON of another kind", "[]", Utils::NoAddress, "default"},
        {"path of a file on this device", R"({"CloudUrl":")" + root + "/pictures/me.png\"}", Utils::NoPicture,
         "default"},
        {"invalid URL", "http:/me.png", Utils::NoPicture, "default"},
        {"missing picture", server.Url("/pictures/none.png"), Utils::NoPicture, "default"},
        {"picture higher than 2048 pixels", server.Url("/pictures/huge.png"), Utils::NoPicture, "default"},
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
    Utils::GetHeadIconSprite(R"({"LocalPath":"cat"})",
                             [&](int32_t, const Utils::Sprite& sprite) { name = sprite->name; });
    app.RunFrame();
    EXPECT_EQ(name, "");

    AtlasManager::Instance()->HeadIconAtlas = atlas;
    app.RunFrame();
    EXPECT_EQ(name, "cat");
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
    EXPECT_TRUE(StaysInMemory(pictureUrl));

    // Load it again, but don't use it.
    LoadIcon(pictureUrl);
    EXPECT_FALSE(StaysInMemory(pictureUrl));
}

TEST_F(HeadIconTest, ImageShowsTheIconOfTheUserWhoWasRequestedLast) {
    UserHeadIconTools::UpdateAvartarHeadRes("Ann", pictureUrl);
    UserHeadIconTools::UpdateAvartarHeadRes("Bob", R"({"LocalPath":"cat"})");
    UserHeadIconTools::UpdateAvartarHeadRes("Cas", "");

    // Bob's icon is there at once, while Ann's picture is still being downloaded. Another image that waits
    // for her picture is destroyed meanwhile.
    const auto image = CreateImage(), destroyed = CreateImage();
    Utils::GetAvartarHeadIcon(image, "Ann");
    Utils::GetAvartarHeadIcon(destroyed, "Ann");
    Utils::GetAvartarHeadIcon(image, "Bob");
    destroyed->Owner().Destroy();
    EXPECT_EQ(image->Sprite()->name, "cat");

    // This waits until the picture has arrived.
    const Icon picture = LoadIcon(pictureUrl);
    EXPECT_EQ(picture.code, Utils::Success);
    EXPECT_EQ(picture.name, "me.png");
    EXPECT_EQ(image->Sprite()->name, "cat");

    Utils::GetAvartarHeadIcon(image, "Ann");
    EXPECT_EQ(image->Sprite()->texture->Width(), 2);  // the width of "me.png"

    // Cas has no icon, so the image shows the placeholder. Nothing shows the picture any more, so it has left
    // the memory.
    Utils::GetAvartarHeadIcon(image, "Cas");
    EXPECT_EQ(image->Sprite()->name, "user_icon");
    EXPECT_FALSE(LocalCacheTools::ReleaseSprite(pictureUrl));
}

/// Fixture with a signed-in user, id 7, who has chosen the icon "http://me". The client hasn't requested it
/// from the server yet.
class ChosenIconTest : public HeadIconTest {
protected:
    ChosenIconTest() {
        server.Options().accounts->Set("7", "token");
        RestApiManager::SetAccountId("7");
        RestApiManager::SetToken("token");
        int64_t status = 0;
        Utils::SetAvartarHeadIcon("http://me", [&](int64_t code) { status = code; });
        EXPECT_TRUE(Await([&] { return status != 0; }));
        EXPECT_EQ(status, 200);
    }
    ~ChosenIconTest() override { UserHeadIconTools::DeleteAvartarHeadRes("7"); }

    std::string GetIcon() {
        std::optional<std::string> icon;
        Utils::GetAvartarHeadRes("7", [&](const std::string& data) { icon = data; });
        EXPECT_TRUE(Await([&] { return icon.has_value(); }));
        return icon.value_or("no response");
    }

    /// Path of the requests for icons.
    static constexpr const char* Query = "/ostrel/api/v2/vr/client/avatar/query";
};

TEST_F(ChosenIconTest, IconIsRequestedOnceAMinuteEvenIfThereIsNone) {
    EXPECT_EQ(GetIcon(), "http://me");
    app.RunFrame(59);
    EXPECT_EQ(GetIcon(), "http://me");
    EXPECT_EQ(CountRequests(Query), 1u);

    server.AddFault(Query, {.times = 1, .status = 404});
    app.RunFrame(2);
    EXPECT_EQ(GetIcon(), "");
    EXPECT_EQ(GetIcon(), "");
    EXPECT_EQ(CountRequests(Query), 2u);
}

TEST_F(ChosenIconTest, LateResponseDoesNotReplaceANewerIcon) {
    // The first response is late, and says that there's no icon.
    server.AddFault(Query, {.times = 1, .late = std::chrono::milliseconds(100), .status = 404});
    bool hasLateResponse = false;
    Utils::GetAvartarHeadRes("7", [&](const std::string&) { hasLateResponse = true; });
    ASSERT_TRUE(Await([&] { return CountRequests(Query) == 1; }));

    // Forget the icon, as after a change. So the client requests it again.
    UserHeadIconTools::DeleteAvartarHeadRes("7");
    EXPECT_EQ(GetIcon(), "http://me");

    EXPECT_TRUE(Await([&] { return hasLateResponse; }));
    EXPECT_EQ(GetIcon(), "http://me");
    EXPECT_EQ(CountRequests(Query), 2u);
}

}  // namespace
