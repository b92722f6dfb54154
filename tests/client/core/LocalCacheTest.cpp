#include <gmock/gmock.h>

#include "client/core/Message.h"
#include "client/core/assets/LocalCacheTools.h"
#include "engine/render/Texture.h"
#include "outside/server/LocalServer.h"
#include "tests/engine/assets/CatalogFixture.h"

namespace {

using namespace Telvo::Zuzi::QEL::MetaCore;
using engine::test::CatalogTest;
using testing::ElementsAre;
using testing::HasSubstr;
using Tools = LocalCacheTools;

std::string PictureFile(engine::Colour colour, int side = 2) {
    engine::Texture texture(side, side);
    for (int i = 0; i < side * side; ++i) texture.SetPixel(i % side, i / side, colour);
    return texture.EncodePng();
}

/// Fixture with a client, and a server that serves the files in the folder "served".
class LocalCacheTest : public CatalogTest {
protected:
    LocalCacheTest() {
        engine::files::CreateFolder(root + "/served");
        server.ServeFolder("/files", root + "/served");
        server.Start();
        Ship({});
        Start();
    }
    ~LocalCacheTest() override { Tools::ReleaseAll(); }

    /// Stores `bytes` as a file on the server and returns its URL.
    std::string Put(const std::string& name, const std::string& bytes) {
        engine::files::Write(root + "/served/" + name, bytes);
        return server.Url("/files/" + name);
    }
    template <typename T>
    struct Got {
        int32_t code = -1;
        T thing;
    };
    template <typename T, typename Load>
    Got<T> Await(Load load) {
        Got<T> got;
        load([&](int32_t code, const T& thing) { got = {code, thing}; });
        EXPECT_TRUE(app->RunUntil([&] { return got.code >= 0; }));
        return got;
    }
    Got<Tools::Sprite> Sprite(const std::string& url, PictureLimits limits = {}) {
        return Await<Tools::Sprite>([&](auto callback) { Tools::LoadSprite(url, callback, limits); });
    }
    Got<Tools::Bundle> Bundle(const std::string& url) {
        return Await<Tools::Bundle>([&](auto callback) { Tools::LoadBundle(url, callback); });
    }
    Got<std::string> Path(const std::string& url) {
        return Await<std::string>([&](auto callback) { Tools::LoadFilePath(url, callback); });
    }
    std::vector<std::string> Kept() const {
        return engine::files::List(engine::folders::Cache() + "/ostrel/cache");
    }
    size_t Downloads() const { return server.Requests().size(); }

    outside::LocalServer server;
};

TEST_F(LocalCacheTest, APictureIsDownloadedOnceAndThenAnsweredAtOnce) {
    const std::string url = Put("a.png", PictureFile({1, 0, 0, 1}));
    const auto first = Sprite(url);
    ASSERT_EQ(first.code, Tools::Success);
    EXPECT_EQ(first.thing->texture->GetPixel(1, 1), (engine::Colour{1, 0, 0, 1}));
    EXPECT_EQ(first.thing->pivot, (engine::Vector2{0.5f, 0.5f}));

    bool answered = false;
    Tools::LoadSprite(url, [&](int32_t, const Tools::Sprite& again) { answered = again == first.thing; });
    EXPECT_TRUE(answered);

    // LoadTexture2D() must use the same downloaded file, and so must LoadSprite() after a restart of the
    // client. ReleaseAll() stands for the restart.
    EXPECT_EQ(Await<Tools::Picture>([&](auto callback) { Tools::LoadTexture2D(url, callback); }).code, 0);
    Tools::ReleaseAll();
    EXPECT_FALSE(first.thing);
    EXPECT_TRUE(Sprite(url).thing);
    EXPECT_EQ(Downloads(), 1u);
    EXPECT_THAT(log, ElementsAre());
}

TEST_F(LocalCacheTest, FilesLieUnderTheHashOfTheirAddress) {
    const std::pair<const char*, const char*> cases[] = {{"abc", "1099313834.abc"},
                                                         {"", "371857150"},
                                                         {"http://x/a.png", "1891511011.png"},
                                                         {"http://x/a.png?k=1", "1082177635"},
                                                         {"http://x/头像.jpg", "1680559629.jpg"}};
    for (const auto& [url, name] : cases) {
        const std::string path = engine::folders::Cache() + "/ostrel/cache/Files/" + name;
        engine::files::Write(path, "x");
        EXPECT_EQ(Path(url).thing, path);
    }
    EXPECT_THAT(log, ElementsAre("非法后缀名", "非法后缀名"));
}

TEST_F(LocalCacheTest, WhatIsNoPictureIsNotKept) {
    const std::string url = Put("a.png", "no picture"), large = Put("b.png", PictureFile({}, 64));
    EXPECT_EQ(Sprite(url).code, Tools::Failed);
    EXPECT_EQ(Sprite(large, {.longestSide = 63}).code, Tools::Failed);
    EXPECT_THAT(Kept(), ElementsAre());
    EXPECT_EQ(Sprite(large, {.longestSide = 64}).code, Tools::Success);

    // If a cached file is damaged, it's downloaded again.
    Put("a.png", PictureFile({0, 1, 0, 1}));
    EXPECT_TRUE(Sprite(url).thing);
    Tools::ReleaseAll();
    for (const std::string& file : Kept())
        engine::files::Write(engine::folders::Cache() + "/ostrel/cache/" + file, "damaged");
    EXPECT_TRUE(Sprite(url).thing);
}

TEST_F(LocalCacheTest, APictureCanComeSmallerThanItIs) {
    engine::Texture wide(6, 2);
    for (int x = 1; x < 6; ++x) {
        for (int y = 0; y < 2; ++y)
            wide.SetPixel(x, y, x < 3 ? engine::Colour{1, 0, 0, 1} : engine::Colour{0, 0, 1, 1});
    }
    const std::string url = Put("a.png", wide.EncodePng());
    const auto small = Sprite(url, {.maxWidth = 2}).thing->texture;
    EXPECT_EQ(small->Width(), 2);
    EXPECT_EQ(small->Height(), 1);
    EXPECT_EQ(small->GetPixel(0, 0), (engine::Colour{1, 0, 0, 170 / 255.0f}));
    EXPECT_EQ(small->GetPixel(1, 0), (engine::Colour{0, 0, 1, 1}));
    EXPECT_EQ(Sprite(url).thing->texture->Width(), 6);
    const std::string high = Put("b.png", engine::Texture(4, 5).EncodePng());
    EXPECT_EQ(Sprite(high, {.maxWidth = 2}).thing->texture->Width(), 2) << "as wide as it is shown";
    EXPECT_EQ(Downloads(), 2u);
}

TEST_F(LocalCacheTest, PicturesOfUsersReplaceNoOthersAndFillNoDisk) {
    const std::string url = Put("a.png", PictureFile({1, 0, 0, 1}));
    const PictureLimits limits{.isOfUser = true};
    EXPECT_TRUE(Sprite(url, limits).thing);
    EXPECT_TRUE(Sprite(url).thing);
    EXPECT_THAT(Kept(),
                ElementsAre(testing::StartsWith("Images/"), testing::MatchesRegex("Portraits/[0-9a-f]{64}")));

    const std::string large = engine::folders::Cache() + "/ostrel/cache/Portraits/large";
    engine::files::Write(large, "");
    std::filesystem::resize_file(large, 201 << 20);
    // The size is checked only from time to time.
    for (int i = 0; i < 50; ++i) {
        Tools::ReleaseAll();
        EXPECT_TRUE(Sprite(url, limits).thing);
    }
    EXPECT_TRUE(app->RunUntil([&] { return !engine::files::Exists(large); }));
    EXPECT_TRUE(Tools::ReleaseSprite(url));
}

TEST_F(LocalCacheTest, AFailureHasACodeAndLeavesNothing) {
    server.AddFault("/files/slow.png", {.silent = true});
    const std::string gone = server.Url("/files/none.png") + "?key=secret";
    EXPECT_EQ(Sprite(gone).code, Tools::Failed);
    EXPECT_EQ(Sprite(server.Url("/files/slow.png"), {.timeout = std::chrono::milliseconds(50)}).code,
              Tools::Failed);
    const auto path = Path(gone);
    EXPECT_EQ(path.code, Tools::Failed);
    EXPECT_FALSE(engine::files::Exists(path.thing));
    EXPECT_THAT(Kept(), ElementsAre());
    EXPECT_THAT(log, testing::Contains(HasSubstr("request.isHttpError:True, request.isNetworkError:False, "
                                                 "URL:" +
                                                 server.Url("/files/none.png"))));
    EXPECT_THAT(log, testing::Each(testing::Not(HasSubstr("secret"))));
}

TEST_F(LocalCacheTest, ABundleIsACatalogWhoseFilesCanBeChecked) {
    const std::string text = "Hello", at = Put("hello.txt", text);
    const auto catalog = [&](const std::string& url, const std::string& check) {
        return R"({"format":1,"entries":[{"key":"Hello","kind":"text","url":")" + url + "\"" + check + "}]}";
    };
    const std::string check = R"(,"size":5,"sha256":")" + engine::ToHex(engine::Sha256(text)) + "\"";
    const auto good = Bundle(Put("good.json", catalog(at, check)));
    ASSERT_EQ(good.code, Tools::Success);
    const auto load = good.thing->LoadAsset<engine::TextFile>("Hello");
    ASSERT_TRUE(app->RunUntil([&] { return load->Done(); }));
    EXPECT_EQ(load->Result()->bytes, text);

    const size_t kept = Kept().size();
    for (const std::string& refused :
         {catalog(at, ""), catalog("hello.txt", check), catalog("/etc/passwd", check), std::string("{}")}) {
        EXPECT_EQ(Bundle(Put(std::to_string(refused.size()) + ".json", refused)).code, Tools::Failed)
            << refused;
    }
    EXPECT_EQ(Kept().size(), kept);
}

TEST_F(LocalCacheTest, APictureLeavesTheMemoryWhenItIsReleased) {
    const std::string url = Put("a.png", PictureFile({1, 0, 0, 1}));
    auto shown = Sprite(url).thing;
    const std::string name = shown->name;
    auto other = shown;
    EXPECT_FALSE(Tools::ReleaseUnusedSprite(name));
    other = shown = nullptr;
    EXPECT_TRUE(Tools::ReleaseUnusedSprite(name));
    EXPECT_FALSE(Tools::ReleaseSprite(url));

    shown = Sprite(url).thing;
    const Tools::Picture texture = shown->texture;
    EXPECT_TRUE(Tools::ReleaseSprite(url));
    EXPECT_FALSE(shown);
    EXPECT_FALSE(texture);
}

TEST_F(LocalCacheTest, ItServesTheBus) {
    const std::string url = Put("a.txt", "text");
    Tools::Instance()->AddListener();
    Tools::Bytes bytes;
    const Tools::Callback<Tools::Bytes> note = [&](int32_t, const Tools::Bytes& got) { bytes = got; };
    const auto post = [&](const engine::Payload& callback) {
        engine::MessageBus::Get().Post("LoadFile",
                                       std::make_shared<Message::Args2>(Message::Args2{url, callback}));
    };
    post(note);
    ASSERT_TRUE(app->RunUntil([&] { return bool(bytes); }));
    EXPECT_EQ(*bytes, "text");
    post({});
    EXPECT_THAT(log, ElementsAre());

    Tools::Instance()->RemoveListener();
    bytes = nullptr;
    post(note);
    EXPECT_FALSE(app->RunUntil([&] { return bool(bytes); }, 3));
}

}  // namespace
