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

class UtilsTest : public test::BackendTest {
protected:
    UtilsTest() { engine::ui::RegisterUiTypes(); }
};

TEST_F(UtilsTest, MessagesEndWithTheirOwnerAndKnowTheirFilter) {
    test::Lines heard;
    const auto note = [&](const char* who) {
        return Utils::Handler([&heard, who](const engine::Message&) { heard.push_back(who); });
    };
    const auto owner = SceneObject::Create("Owner"), other = SceneObject::Create("Other");
    const Utils::Handler plain = note("plain"), owned = note("owned"), filtered = note("filtered");
    Utils::OnReceive("News", plain, true);
    Utils::OnReceive("News", owner, owned, true);
    Utils::OnReceive("News", owner, owned, true);
    Utils::OnReceive("News", other, note("other"), true);
    Utils::OnReceive("News", "sport", filtered, true);
    Utils::Send("News");
    EXPECT_THAT(heard, ElementsAre("plain", "owned", "other"));

    heard.clear();
    Utils::BeRemoved("News", owner, owned, true);
    other->Destroy();
    Utils::OnReceive("News", "sport", filtered);
    engine::MessageBus::Get().Post("News", {}, 0, "sport");
    EXPECT_THAT(heard, ElementsAre("plain", "filtered"));

    heard.clear();
    Utils::OnReceive("News", owner, note("again"), true);
    Utils::BeRemoved("News", owner, true);
    Utils::BeRemoved("News", "sport", true);
    engine::MessageBus::Get().Post("News", {}, 0, "sport");
    EXPECT_THAT(heard, ElementsAre("plain"));
    Utils::BeRemoved("News", true);
    Utils::Send("News");
    EXPECT_THAT(heard, ElementsAre("plain"));
}

TEST_F(UtilsTest, DelaysFollowTheirOwnClocks) {
    test::Lines calls;
    app.clock.SetTimeScale(0);
    Utils::DelayInvoke(1, [&] { calls.push_back("device"); });
    Utils::InvokeDelay(1, [&] { calls.push_back("game"); });
    engine::TweenHandle cancelled = Utils::InvokeDelay(1, [&] { calls.push_back("cancelled"); });
    for (int i = 0; i < 9; ++i) app.RunFrame(0.1);
    EXPECT_THAT(calls, ElementsAre());
    for (int i = 0; i < 3; ++i) app.RunFrame(0.1);
    EXPECT_THAT(calls, ElementsAre("device"));
    app.clock.SetTimeScale(1);
    cancelled.Stop();
    for (int i = 0; i < 12; ++i) app.RunFrame(0.1);
    EXPECT_THAT(calls, ElementsAre("device", "game"));
}

TEST_F(UtilsTest, ATemplatesPartsAreFoundByPlace) {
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

TEST(UtilsTextTest, TimesAndTextsAreWrittenShort) {
    EXPECT_EQ(Utils::FormatTime(3725), "01:02:05");
    EXPECT_EQ(Utils::FormatTime(360000), "100:00:00");
    EXPECT_EQ(Utils::FormatTwoTime(65), "01:05");
    EXPECT_EQ(Utils::FormatTwoTime(599), "09:59");
    EXPECT_EQ(Utils::FormatTwoTime(3600), "01:00:00");
    EXPECT_EQ(Utils::GetLongStr(10, "elevenchars"), "elevenc...");
    EXPECT_EQ(Utils::GetLongStr(10, "ten chars."), "ten chars.");
    EXPECT_EQ(Utils::GetLongStr(5, "欢迎来到广场"), "欢迎...");
    EXPECT_EQ(Utils::GetLongStr(4, "🙂🙂🙂"), "...");
    EXPECT_THROW(Utils::GetLongStr(2, "abc"), engine::InvalidArgumentError);
    EXPECT_EQ(Utils::MD5("abc"), "900150983cd24fb0d6963f7d28e17f72");
    constexpr int64_t Month = 30LL * 24 * 3600;
    const auto begin = Utils::ParseDateTime(1'700'000'000'000);
    EXPECT_EQ(Utils::DataDiff(begin, begin + std::chrono::seconds(Month) + std::chrono::milliseconds(999)),
              Month);
    EXPECT_EQ(Utils::DataDiff(begin, begin - std::chrono::seconds(Month)), Month);
}

TEST_F(UtilsTest, AFileIsDecryptedWholeOrNotAtAll) {
    const std::string key = "0123456789abcdef", text(3000, 'x');
    engine::files::Write(root + "/secret", engine::EncryptAesEcb(text, key));
    EXPECT_FALSE(Utils::AesDecrypt(root + "/secret", root + "/plain", "another key 16 b"));
    EXPECT_FALSE(engine::files::Exists(root + "/plain"));
    EXPECT_THAT(errors, testing::SizeIs(1));
    EXPECT_TRUE(Utils::AesDecrypt(root + "/secret", root + "/plain", key));
    EXPECT_EQ(engine::files::Read(root + "/plain"), text);
    EXPECT_ANY_THROW(Utils::AesDecrypt(root + "/secret", root + "/plain", "short"));
    EXPECT_ANY_THROW(Utils::AesDecrypt(root + "/none", root + "/plain", key));
}

// --- Head icons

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
        engine::files::Write(root + "/pictures/me.png", engine::Texture(2, 2).EncodePng());
        engine::files::Write(root + "/pictures/huge.png", engine::Texture(1, 2049).EncodePng());
        server.ServeFolder("/pictures", root + "/pictures");
    }
    ~HeadIconTest() override { LocalCacheTools::ReleaseAll(); }

    /// Loads a head icon and returns "CODE NAME". The name of a downloaded icon is "picture".
    std::string Load(const std::string& iconData) {
        std::string result;
        Utils::GetHeadIconSprite(iconData, [&](int32_t code, const Utils::Sprite& sprite) {
            result = std::to_string(code) + " " + (sprite->texture->Width() == 2 ? "picture" : sprite->name);
        });
        EXPECT_TRUE(Await([&] { return !result.empty(); }));
        return result;
    }
    size_t CountRequests(const std::string& path) {
        const auto requests = server.Requests();
        return static_cast<size_t>(std::count_if(requests.begin(), requests.end(),
                                                 [&](const auto& request) { return request.path == path; }));
    }
    static engine::Ref<engine::ui::Image> NewImage() {
        return SceneObject::Create("Image", nullptr, true)->AddComponent<engine::ui::Image>();
    }
};

constexpr const char* Query = "/ostrel/api/v2/vr/client/avatar/query";

TEST_F(HeadIconTest, AnyIconDataGivesACodeAndAPicture) {
    const std::string picture = server.Url("/pictures/me.png");
    const std::pair<std::string, std::string> cases[] = {
        {"", "1 head_2"},
        {R"({"LocalPath":"head_1"})", "0 head_1"},
        {R"({"LocalPath":"","CloudUrl":")" + picture + "\"}", "0 picture"},
        {picture, "0 picture"},
        {R"({"LocalPath":"","CloudUrl":""})", "3 head_2"},
        {R"({"LocalPath":)", "3 head_2"},
        {"[]", "3 head_2"},
        // Paths of local files are refused, because an icon mustn't show a file of this device.
        {R"({"CloudUrl":")" + root + "/pictures/me.png\"}", "2 head_2"},
        {"http:/me.png", "2 head_2"},
        {server.Url("/pictures/none.png"), "2 head_2"},
        {server.Url("/pictures/huge.png"), "2 head_2"}};
    for (const auto& [data, result] : cases) EXPECT_EQ(Load(data), result) << data;
}

TEST_F(HeadIconTest, AnIconOfTheAtlasWaitsForIt) {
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

TEST_F(HeadIconTest, APictureForManyIsDownloadedOnce) {
    int answers = 0;
    for (int i = 0; i < 20; ++i)
        Utils::GetHeadIconSprite(server.Url("/pictures/me.png"),
                                 [&](int32_t code, const Utils::Sprite&) { answers += code == 0; });
    EXPECT_TRUE(Await([&] { return answers == 20; }));
    EXPECT_EQ(CountRequests("/pictures/me.png"), 1u);
}

TEST_F(HeadIconTest, APictureThatNobodyShowsLeavesTheMemory) {
    std::string name;
    Utils::Sprite shown;
    Utils::GetHeadIconSprite(server.Url("/pictures/me.png"), [&](int32_t, const Utils::Sprite& sprite) {
        shown = sprite;
        name = sprite->name;
    });
    EXPECT_TRUE(Await([&] { return !name.empty(); }));
    for (int i = 0; i < 3; ++i) app.RunFrame();
    EXPECT_TRUE(LocalCacheTools::ReleaseSprite(name));

    Load(server.Url("/pictures/me.png"));
    for (int i = 0; i < 3; ++i) app.RunFrame();
    EXPECT_FALSE(LocalCacheTools::ReleaseSprite(name));
}

TEST_F(HeadIconTest, WhatAUserHasChosenIsAskedForOnceAMinute) {
    server.Options().accounts->Set("7", "token");
    RestApiManager::SetAccountId("7");
    RestApiManager::SetToken("token");
    int64_t status = 0;
    Utils::SetAvartarHeadIcon("http://me", [&](int64_t code) { status = code; });
    ASSERT_TRUE(Await([&] { return status != 0; }));
    EXPECT_EQ(status, 200);

    test::Lines answers;
    const auto ask = [&] {
        const size_t count = answers.size();
        Utils::GetAvartarHeadRes("7", [&](const std::string& data) { answers.push_back(data); });
        const bool atOnce = answers.size() > count;
        EXPECT_TRUE(Await([&] { return answers.size() > count; }));
        return atOnce;
    };
    EXPECT_FALSE(ask());
    app.RunFrame(59);
    EXPECT_TRUE(ask());
    app.clock.AddTime(2);
    app.RunFrame(0);
    server.AddFault(Query, {.times = 1, .status = 404});
    EXPECT_FALSE(ask());
    EXPECT_TRUE(ask());
    EXPECT_THAT(answers, ElementsAre("http://me", "http://me", "", ""));

    // A request is sent before the icon changes, and its response arrives afterwards. It must not replace the
    // new icon.
    UserHeadIconTools::DeleteAvartarHeadRes("7");
    const size_t asked = CountRequests(Query);
    bool late = false;
    server.AddFault(Query, {.times = 1, .late = std::chrono::milliseconds(100), .status = 404});
    Utils::GetAvartarHeadRes("7", [&](const std::string&) { late = true; });
    ASSERT_TRUE(Await([&] { return CountRequests(Query) > asked; }));
    UserHeadIconTools::DeleteAvartarHeadRes("7");
    EXPECT_FALSE(ask());
    EXPECT_TRUE(Await([&] { return late; }));
    EXPECT_TRUE(ask());
    EXPECT_EQ(answers.back(), "http://me");
    UserHeadIconTools::DeleteAvartarHeadRes("7");
}

TEST_F(HeadIconTest, AnImageShowsWhomItWasAskedForLast) {
    const auto image = NewImage(), gone = NewImage();
    UserHeadIconTools::UpdateAvartarHeadRes("1", server.Url("/pictures/me.png"));
    UserHeadIconTools::UpdateAvartarHeadRes("2", R"({"LocalPath":"head_1"})");
    UserHeadIconTools::UpdateAvartarHeadRes("3", "");
    Utils::GetAvartarHeadIcon(image, "1");
    Utils::GetAvartarHeadIcon(gone, "1");
    Utils::GetAvartarHeadIcon(image, "2");
    gone->Owner().Destroy();
    EXPECT_EQ(image->Sprite()->name, "head_1");
    EXPECT_EQ(Load(server.Url("/pictures/me.png")), "0 picture");
    EXPECT_EQ(image->Sprite()->name, "head_1");

    Utils::GetAvartarHeadIcon(image, "1");
    EXPECT_EQ(image->Sprite()->texture->Width(), 2);
    Utils::GetAvartarHeadIcon(image, "3");
    EXPECT_EQ(image->Sprite()->name, "user_icon");
    // The downloaded icon was released, because no image shows it any more.
    EXPECT_FALSE(LocalCacheTools::ReleaseSprite(server.Url("/pictures/me.png")));
}

}  // namespace
