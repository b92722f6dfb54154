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
    const auto first = LoadSprite(url);
    ASSERT_EQ(first.code, Tools::Success);
    EXPECT_EQ(first.value->texture->GetPixel(1, 1), Red);
    EXPECT_EQ(first.value->pivot, (engine::Vector2{0.5f, 0.5f}));

    // The picture is in memory now, so it's passed before the call returns.
    bool isPassed = false;
    Tools::LoadSprite(url, [&](int32_t, const Tools::Sprite& again) { isPassed = again == first.value; });
    EXPECT_TRUE(isPassed);

    // LoadTexture2D() uses the same cache file.
    const auto texture =
        AwaitResult<Tools::Picture>([&](auto callback) { Tools::LoadTexture2D(url, callback); });
    EXPECT_EQ(texture.code, Tools::Success);

    // After a restart, no picture is in memory, but the cache file is still there.
    Tools::ReleaseAll();
    EXPECT_FALSE(first.value);
    EXPECT_TRUE(LoadSprite(url).value);

    EXPECT_EQ(CountDownloads(), 1u);
    EXPECT_THAT(log, ElementsAre());
}

TEST_F(LocalCacheTest, InvalidPicturesFailAndAreNotCached) {
    const std::string text = Publish("a.png", "no picture");
    const std::string large = Publish("b.png", CreateSquare({}, /*side=*/64));

    EXPECT_EQ(LoadSprite(text).code, Tools::Failed);
    EXPECT_EQ(LoadSprite(large, {.longestSide = 63}).code, Tools::Failed);
    EXPECT_THAT(CachedFiles(), ElementsAre());

    // Both load as soon as the limit allows the size, and the server has a picture.
    EXPECT_EQ(LoadSprite(large, {.longestSide = 64}).code, Tools::Success);
    Publish("a.png", CreateSquare(Green));
    EXPECT_TRUE(LoadSprite(text).value);
}

TEST_F(LocalCacheTest, PictureIsDownloadedAgainIfItsCacheFileIsDamaged) {
    const std::string url = Publish("a.png", CreateSquare(Green));
    EXPECT_TRUE(LoadSprite(url).value);

    Tools::ReleaseAll();
    for (const std::string& file : CachedFiles())
        engine::files::Write(engine::folders::Cache() + "/ostrel/cache/" + file, "damaged");

    EXPECT_TRUE(LoadSprite(url).value);
}

TEST_F(LocalCacheTest, WidePictureIsScaledDownToTheMaximumWidth) {
    // Each row has one transparent pixel, two red ones and three blue ones.
    engine::Texture wide(6, 2);
    for (int x = 1; x < 6; ++x) {
        for (int y = 0; y < 2; ++y) wide.SetPixel(x, y, x < 3 ? Red : Blue);
    }
    const std::string url = Publish("a.png", wide.EncodePng());

    const auto small = LoadSprite(url, {.maxWidth = 2}).value->texture;
    EXPECT_EQ(small->Width(), 2);
    EXPECT_EQ(small->Height(), 1);
    // The left pixel stands for three, of which one is transparent: its opacity is 2/3, or 170 of 255.
    EXPECT_EQ(small->GetPixel(0, 0), (engine::Colour{1, 0, 0, 170 / 255.0f}));
    EXPECT_EQ(small->GetPixel(1, 0), Blue);

    // Without a limit, the same file is shown in its full size.
    EXPECT_EQ(LoadSprite(url).value->texture->Width(), 6);

    // The limit is for the width even if the picture is higher than it's wide.
    const std::string high = Publish("b.png", engine::Texture(4, 5).EncodePng());
    EXPECT_EQ(LoadSprite(high, {.maxWidth = 2}).value->texture->Width(), 2);

    // One download for each of the two files.
    EXPECT_EQ(CountDownloads(), 2u);
}

TEST_F(LocalCacheTest, OnlyReleaseSpriteRemovesAPictureThatIsShown) {
    const std::string url = Publish("a.png", CreateSquare(Red));
    auto shown = LoadSprite(url).value;
    auto shownElsewhere = shown;
    const std::string name = shown->name;
    EXPECT_FALSE(Tools::ReleaseUnusedSprite(name));

    shown = shownElsewhere = nullptr;
    EXPECT_TRUE(Tools::ReleaseUnusedSprite(name));
    // The picture has left the memory, so there's nothing more to release.
    EXPECT_FALSE(Tools::ReleaseSprite(url));

    shown = LoadSprite(url).value;
    const Tools::Picture texture = shown->texture;
    EXPECT_TRUE(Tools::ReleaseSprite(url));
    EXPECT_FALSE(shown);
    EXPECT_FALSE(texture);
}

// --- Pictures that users choose

TEST_F(LocalCacheTest, UserPictureHasItsOwnCacheFileWithALongHash) {
    const std::string url = Publish("a.png", CreateSquare(Red));

    EXPECT_TRUE(LoadSprite(url, {.isOfUser = true}).value);
    EXPECT_TRUE(LoadSprite(url).value);

    EXPECT_THAT(CachedFiles(),
                ElementsAre(testing::StartsWith("Images/"), testing::MatchesRegex("Portraits/[0-9a-f]{64}")));
}

TEST_F(LocalCacheTest, UserPicturesAreRemovedFromTheCacheAbove200Megabytes) {
    const std::string url = Publish("a.png", CreateSquare(Red));
    const std::string large = engine::folders::Cache() + "/ostrel/cache/Portraits/large";
    engine::files::Write(large, "");
    std::filesystem::resize_file(large, 201 << 20);

    // The size is checked for every 50th user picture.
    for (int i = 0; i < 50; ++i) {
        Tools::ReleaseAll();
        EXPECT_TRUE(LoadSprite(url, {.isOfUser = true}).value);
    }

    EXPECT_TRUE(app->RunUntil([&] { return !engine::files::Exists(large); }));
    // The picture that was loaded last is still in memory.
    EXPECT_TRUE(Tools::ReleaseSprite(url));
}

// --- Files

TEST_F(LocalCacheTest, CacheFileIsNamedAfterHashAndExtensionOfItsUrl) {
    const struct {
        const char* rule;
        const char* url;
        const char* name;
    } cases[] = {
        {"without a dot, all of it is the extension", "abc", "1099313834.abc"},
        {"an empty URL has no extension", "", "371857150"},
        {"a usual URL", "http://x/a.png", "1891511011.png"},
        {"an extension with a question mark is left out", "http://x/a.png?k=1", "1082177635"},
        {"a URL in Chinese", "http://x/头像.jpg", "1680559629.jpg"},
    };
    for (const auto& [rule, url, name] : cases) {
        // None of these URLs can be downloaded. So the path is only found if the file is there already.
        const std::string path = engine::folders::Cache() + "/ostrel/cache/Files/" + name;
        engine::files::Write(path, "x");
        EXPECT_EQ(LoadFilePath(url).value, path) << rule;
    }
    // One warning for each of the two URLs without a valid extension.
    EXPECT_THAT(log, ElementsAre("非法后缀名", "非法后缀名"));
}

TEST_F(LocalCacheTest, FailedDownloadLeavesNoFileAndNoParametersInTheLog) {
    const std::string missing = server.Url("/files/none.png") + "?key=secret";
    EXPECT_EQ(LoadSprite(missing).code, Tools::Failed);

    // The server accepts this request, but never answers it.
    server.AddFault("/files/slow.png", {.silent = true});
    const std::string slow = server.Url("/files/slow.png");
    EXPECT_EQ(LoadSprite(slow, {.timeout = std::chrono::milliseconds(50)}).code, Tools::Failed);

    // LoadFilePath() also passes the path after a failure, but there's no file.
    const auto path = LoadFilePath(missing);
    EXPECT_EQ(path.code, Tools::Failed);
    EXPECT_FALSE(engine::files::Exists(path.value));
    EXPECT_THAT(CachedFiles(), ElementsAre());

    // The log has the URL without its parameters.
    EXPECT_THAT(log, testing::Contains(HasSubstr("request.isHttpError:True, request.isNetworkError:False, "
                                                 "URL:" +
                                                 server.Url("/files/none.png"))));
    EXPECT_THAT(log, testing::Each(testing::Not(HasSubstr("secret"))));
}

TEST_F(LocalCacheTest, FileIsLoadedForMessagesUntilTheListenerIsRemoved) {
    const std::string url = Publish("a.txt", "text");
    Tools::Bytes bytes;
    const Tools::Callback<Tools::Bytes> storeBytes = [&](int32_t, const Tools::Bytes& loaded) {
        bytes = loaded;
    };
    const auto postLoadFile = [&](const engine::Payload& callback) {
        engine::MessageBus::Get().Post("LoadFile",
                                       std::make_shared<Message::Args2>(Message::Args2{url, callback}));
    };

    Tools::Instance()->AddListener();
    postLoadFile(storeBytes);
    ASSERT_TRUE(app->RunUntil([&] { return bool(bytes); }));
    EXPECT_EQ(*bytes, "text");

    // A message without a callback is no error.
    postLoadFile({});
    EXPECT_THAT(log, ElementsAre());

    Tools::Instance()->RemoveListener();
    bytes = nullptr;
    postLoadFile(storeBytes);
    EXPECT_FALSE(app->RunUntil([&] { return bool(bytes); }, /*frames=*/3));
}

// --- Bundles

/// Fixture with a text file on the server, and catalogs that refer to it. A bundle is the URL of such a
/// catalog.
class BundleTest : public LocalCacheTest {
protected:
    /// Returns a catalog with the entry "Hello". `check` has the members with the size and hash of its file.
    static std::string CreateCatalog(const std::string& url, const std::string& check) {
        return R"({"format":1,"entries":[{"key":"Hello","kind":"text","url":")" + url + "\"" + check + "}]}";
    }

    const std::string text = "Hello";
    const std::string textUrl = Publish("hello.txt", text);
    const std::string check = R"(,"size":5,"sha256":")" + engine::ToHex(engine::Sha256(text)) + "\"";
};

TEST_F(BundleTest, AssetIsLoadedFromBundle) {
    const auto bundle = LoadBundle(Publish("good.json", CreateCatalog(textUrl, check)));
    ASSERT_EQ(bundle.code, Tools::Success);

    const auto load = bundle.value->LoadAsset<engine::TextFile>("Hello");
    ASSERT_TRUE(app->RunUntil([&] { return load->Done(); }));

    EXPECT_EQ(load->Result()->bytes, text);
}

TEST_F(BundleTest, InvalidBundleFailsAndIsNotCached) {
    // The cache contains one valid bundle.
    ASSERT_EQ(LoadBundle(Publish("good.json", CreateCatalog(textUrl, check))).code, Tools::Success);
    const size_t cachedBefore = CachedFiles().size();

    const std::pair<const char*, std::string> cases[] = {
        {"no hash", CreateCatalog(textUrl, "")},
        {"relative URL", CreateCatalog("hello.txt", check)},
        {"file of this device", CreateCatalog("/etc/passwd", check)},
        {"no catalog", "{}"},
    };
    for (const auto& [fault, catalog] : cases) {
        const std::string url = Publish(engine::ReplaceAll(fault, " ", "-") + ".json", catalog);
        EXPECT_EQ(LoadBundle(url).code, Tools::Failed) << fault;
    }

    EXPECT_EQ(CachedFiles().size(), cachedBefore);
}

}  // namespace
