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

/// Returns the file of a square picture in one colour.
std::string CreateSquare(engine::Colour colour, int side = 2) {
    engine::Texture texture(side, side);
    for (int i = 0; i < side * side; ++i) texture.SetPixel(i % side, i / side, colour);
    return texture.EncodePng();
}

/// Fixture with a client, and a server that serves the files in the folder "served". The client's cache is
/// empty.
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
    std::string Publish(const std::string& name, const std::string& bytes) {
        engine::files::Write(root + "/served/" + name, bytes);
        return server.Url("/files/" + name);
    }

    /// What a callback of LocalCacheTools gets.
    template <typename T>
    struct Result {
        int32_t code = -1;
        T value;
    };
    /// Calls `load` with a callback, and waits until the callback is called.
    template <typename T, typename Load>
    Result<T> AwaitResult(Load load) {
        Result<T> result;
        load([&](int32_t code, const T& value) { result = {code, value}; });
        EXPECT_TRUE(app->RunUntil([&] { return result.code >= 0; }));
        return result;
    }
    Result<Tools::Sprite> LoadSprite(const std::string& url, PictureLimits limits = {}) {
        return AwaitResult<Tools::Sprite>([&](auto callback) { Tools::LoadSprite(url, callback, limits); });
    }
    Result<Tools::Bundle> LoadBundle(const std::string& url) {
        return AwaitResult<Tools::Bundle>([&](auto callback) { Tools::LoadBundle(url, callback); });
    }
    Result<std::string> LoadFilePath(const std::string& url) {
        return AwaitResult<std::string>([&](auto callback) { Tools::LoadFilePath(url, callback); });
    }

    std::vector<std::string> CachedFiles() const {
        return engine::files::List(engine::folders::Cache() + "/ostrel/cache");
    }
    size_t CountDownloads() const { return server.Requests().size(); }

    static constexpr engine::Colour Red{1, 0, 0, 1}, Green{0, 1, 0, 1}, Blue{0, 0, 1, 1};
    outside::LocalServer server;
};

// --- Pictures

TEST_F(LocalCacheTest, PictureIsDownloadedOnlyOnce) {
    const std::string url = Publish("a.png", CreateSquare(Red));
    const auto [code, picture] = LoadSprite(url);
    ASSERT_EQ(code, Tools::Success);
    EXPECT_EQ(picture->texture->GetPixel(1, 1), Red);
    EXPECT_EQ(picture->pivot, (engine::Vector2{0.5f, 0.5f}));

    // The picture is in memory now, so it's passed before the call returns.
    Tools::Sprite again;
    Tools::LoadSprite(url, [&](int32_t, const Tools::Sprite& sprite) { again = sprite; });
    ASSERT_TRUE(again);
    EXPECT_EQ(again, picture);

    // LoadTexture2D() uses the same cache file.
    const auto texture =
        AwaitResult<Tools::Picture>([&](auto callback) { Tools::LoadTexture2D(url, callback); });
    EXPECT_EQ(texture.code, Tools::Success);

    // This removes the picture from memory, but not the cache file.
    Tools::ReleaseAll();
    EXPECT_FALSE(picture);
    EXPECT_TRUE(LoadSprite(url).value);

    EXPECT_EQ(CountDownloads(), 1u);
    EXPECT_THAT(log, ElementsAre());
}

TEST_F(LocalCacheTest, InvalidPicturesFailAndAreNotCached) {
    const std::string text = Publish("text.png", "no picture");
    const std::string large = Publish("large.png", CreateSquare(Red, /*side=*/64));
    EXPECT_EQ(LoadSprite(text).code, Tools::Failed);
    EXPECT_EQ(LoadSprite(large, {.longestSide = 63}).code, Tools::Failed);
    EXPECT_THAT(CachedFiles(), ElementsAre());

    // Now the server has a picture in place of the text, and the limit allows the size.
    Publish("text.png", CreateSquare(Green));
    EXPECT_TRUE(LoadSprite(text).value);
    EXPECT_EQ(LoadSprite(large, {.longestSide = 64}).code, Tools::Success);
}

TEST_F(LocalCacheTest, PictureIsDownloadedAgainIfItsCacheFileIsDamaged) {
    const std::string url = Publish("a.png", CreateSquare(Green));
    EXPECT_TRUE(LoadSprite(url).value);

    Tools::ReleaseAll();
    for (const std::string& file : CachedFiles())
        engine::files::Write(engine::folders::Cache() + "/ostrel/cache/" + file, "damaged");

    EXPECT_TRUE(LoadSprite(url).value);
    EXPECT_EQ(CountDownloads(), 2u);
}

TEST_F(LocalCacheTest, PictureIsScaledDownToTheMaximumWidth) {
    // Each row has one transparent pixel, two red ones and three blue ones.
    engine::Texture wide(6, 2);
    for (int x = 1; x < 6; ++x) {
        for (int y = 0; y < 2; ++y) wide.SetPixel(x, y, x < 3 ? Red : Blue);
    }
    const std::string url = Publish("wide.png", wide.EncodePng());

    const auto small = LoadSprite(url, {.maxWidth = 2}).value->texture;
    EXPECT_EQ(small->Width(), 2);
    EXPECT_EQ(small->Height(), 1);
    // The transparent pixel makes the red ones more transparent, but not darker.
    constexpr float TwoThirds = 170 / 255.0f;
    EXPECT_EQ(small->GetPixel(0, 0), (engine::Colour{1, 0, 0, TwoThirds}));
    EXPECT_EQ(small->GetPixel(1, 0), Blue);

    // Without a limit, the same picture has its full size.
    EXPECT_EQ(LoadSprite(url).value->texture->Width(), 6);
    EXPECT_EQ(CountDownloads(), 1u);

    // The limit is for the width even if the picture is higher than it's wide.
    const std::string high = Publish("high.png", engine::Texture(4, 5).EncodePng());
    EXPECT_EQ(LoadSprite(high, {.maxWidth = 2}).value->texture->Width(), 2);
}

TEST_F(LocalCacheTest, OnlyReleaseSpriteRemovesAPictureThatIsUsed) {
    const std::string url = Publish("a.png", CreateSquare(Red));
    Tools::Sprite user = LoadSprite(url).value, otherUser = user;
    const std::string name = user->name;
    EXPECT_FALSE(Tools::ReleaseUnusedSprite(name));

    user = otherUser = nullptr;
    EXPECT_TRUE(Tools::ReleaseUnusedSprite(name));
    EXPECT_FALSE(Tools::ReleaseSprite(url));  // the picture isn't in memory any more

    user = LoadSprite(url).value;
    const Tools::Picture texture = user->texture;
    EXPECT_TRUE(Tools::ReleaseSprite(url));
    EXPECT_FALSE(user);
    EXPECT_FALSE(texture);
}

// --- Pictures that users choose

TEST_F(LocalCacheTest, PictureOfAUserIsCachedInAFolderOfItsOwn) {
    const std::string url = Publish("a.png", CreateSquare(Red));

    EXPECT_TRUE(LoadSprite(url).value);
    EXPECT_TRUE(LoadSprite(url, {.isOfUser = true}).value);

    // The second file is named after the SHA-256 hash of the URL.
    EXPECT_THAT(CachedFiles(),
                ElementsAre(testing::StartsWith("Images/"), testing::MatchesRegex("Portraits/[0-9a-f]{64}")));
}

TEST_F(LocalCacheTest, UserPicturesAreRemovedFromTheCacheAbove200Megabytes) {
    const std::string large = engine::folders::Cache() + "/ostrel/cache/Portraits/large";
    engine::files::Write(large, "");
    std::filesystem::resize_file(large, 201 << 20);

    // The client only checks the size for every 50th picture.
    const std::string url = Publish("a.png", CreateSquare(Red));
    for (int i = 0; i < 50; ++i) {
        Tools::ReleaseAll();
        EXPECT_TRUE(LoadSprite(url, {.isOfUser = true}).value);
    }

    EXPECT_TRUE(app->RunUntil([&] { return !engine::files::Exists(large); }));
    EXPECT_TRUE(Tools::ReleaseSprite(url));  // the last picture was still in memory
}

// --- Files

TEST_F(LocalCacheTest, CacheFileIsNamedAfterHashAndExtensionOfItsUrl) {
    const struct {
        const char* rule;
        const char* url;
        const char* name;
    } cases[] = {
        {"a usual URL", "http://x/a.png", "1891511011.png"},
        {"a URL in Chinese", "http://x/头像.jpg", "1680559629.jpg"},
        {"without a dot, all of it is the extension", "abc", "1099313834.abc"},
        {"an extension with a question mark is invalid", "http://x/a.png?k=1", "1082177635"},
        {"an empty URL has no valid extension", "", "371857150"},
    };
    for (const auto& [rule, url, name] : cases) {
        // The URL can't be downloaded, so loading only succeeds if this is its cache file.
        const std::string path = engine::folders::Cache() + "/ostrel/cache/Files/" + name;
        engine::files::Write(path, "x");
        const auto file = LoadFilePath(url);
        EXPECT_EQ(file.code, Tools::Success) << rule;
        EXPECT_EQ(file.value, path) << rule;
    }
    // Two warnings about invalid extensions.
    EXPECT_THAT(log, ElementsAre("非法后缀名", "非法后缀名"));
}

TEST_F(LocalCacheTest, FailedDownloadLeavesNoFileAndNoParametersInTheLog) {
    const std::string missing = server.Url("/files/missing.png");
    EXPECT_EQ(LoadSprite(missing + "?key=secret").code, Tools::Failed);
    const auto file = LoadFilePath(missing + "?key=secret");
    EXPECT_EQ(file.code, Tools::Failed);
    EXPECT_FALSE(engine::files::Exists(file.value));

    server.AddFault("/files/silent.png", {.silent = true});
    const std::string silent = server.Url("/files/silent.png");
    EXPECT_EQ(LoadSprite(silent, {.timeout = std::chrono::milliseconds(50)}).code, Tools::Failed);

    EXPECT_THAT(CachedFiles(), ElementsAre());
    EXPECT_THAT(log, testing::Contains(HasSubstr(
                         "request.isHttpError:True, request.isNetworkError:False, URL:" + missing)));
    EXPECT_THAT(log, testing::Each(testing::Not(HasSubstr("secret"))));
}

TEST_F(LocalCacheTest, FileIsLoadedForMessagesUntilTheListenerIsRemoved) {
    const std::string url = Publish("a.txt", "hello");
    Tools::Bytes loaded;
    const Tools::Callback<Tools::Bytes> callback = [&](int32_t, const Tools::Bytes& bytes) {
        loaded = bytes;
    };
    const auto postLoadFile = [](const std::string& file, const engine::Payload& onLoaded) {
        engine::MessageBus::Get().Post("LoadFile",
                                       std::make_shared<Message::Args2>(Message::Args2{file, onLoaded}));
    };
    Tools::Instance()->AddListener();

    // A message needs no callback.
    postLoadFile(Publish("b.txt", "x"), {});
    EXPECT_TRUE(app->RunUntil([&] { return !CachedFiles().empty(); }));

    postLoadFile(url, callback);
    ASSERT_TRUE(app->RunUntil([&] { return bool(loaded); }));
    EXPECT_EQ(*loaded, "hello");
    EXPECT_THAT(log, ElementsAre());

    Tools::Instance()->RemoveListener();
    loaded = nullptr;
    postLoadFile(url, callback);
    EXPECT_FALSE(app->RunUntil([&] { return bool(loaded); }, /*frames=*/3));
}

// --- Bundles

/// Fixture with a text file on the server, and catalogs that refer to it. A bundle is the URL of such a
/// catalog.
class BundleTest : public LocalCacheTest {
protected:
    /// Returns a catalog with the entry "Hello". `sizeAndHash` has the JSON members for its file.
    static std::string CreateCatalog(const std::string& url, const std::string& sizeAndHash) {
        return R"({"format":1,"entries":[{"key":"Hello","kind":"text","url":")" + url + "\"" + sizeAndHash +
               "}]}";
    }

    const std::string text = "hello";
    const std::string textUrl = Publish("hello.txt", text);
    const std::string sizeAndHash = R"(,"size":5,"sha256":")" + engine::ToHex(engine::Sha256(text)) + "\"";
};

TEST_F(BundleTest, AssetIsLoadedFromBundle) {
    const auto bundle = LoadBundle(Publish("good.json", CreateCatalog(textUrl, sizeAndHash)));
    ASSERT_EQ(bundle.code, Tools::Success);

    const auto load = bundle.value->LoadAsset<engine::TextFile>("Hello");
    ASSERT_TRUE(app->RunUntil([&] { return load->Done(); }));

    EXPECT_EQ(load->Result()->bytes, text);
}

TEST_F(BundleTest, InvalidBundleFailsAndIsNotCached) {
    const std::pair<const char*, std::string> cases[] = {
        {"no hash", CreateCatalog(textUrl, "")},
        {"relative URL", CreateCatalog("hello.txt", sizeAndHash)},
        {"file of this device", CreateCatalog("/etc/passwd", sizeAndHash)},
        {"no catalog", "{}"},
    };
    for (const auto& [fault, catalog] : cases) {
        EXPECT_EQ(LoadBundle(Publish("bad.json", catalog)).code, Tools::Failed) << fault;
        EXPECT_THAT(CachedFiles(), ElementsAre()) << fault;
    }
}

}  // namespace
