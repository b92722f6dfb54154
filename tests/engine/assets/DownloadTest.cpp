#include <chrono>

#include "outside/server/LocalServer.h"
#include "tests/engine/assets/CatalogFixture.h"

namespace engine::test {

using outside::Reply;
using outside::Request;
using testing::HasSubstr;

/// The catalog has two texts, whose files are on a server. "lamp" depends on "shade". Before each test,
/// neither is downloaded.
class DownloadTest : public CatalogTest {
protected:
    DownloadTest() {
        server.Route("GET", "/lamp", [this](const Request&, Reply reply) { reply.Send(lamp); });
        server.Route("GET", "/shade", [this](const Request&, Reply reply) { reply.Send(shade); });
        server.Start();
        Ship({{"lamp", "text", server.Url("/lamp"), lamp, {"shade"}},
              {"shade", "text", server.Url("/shade"), shade}});
        Start();
    }
    ~DownloadTest() override { app = nullptr; }

    /// Ends the requests that are done, so that later ones read their files again.
    void ReleaseLoadedTexts() { app->RunFrame(); }

    const std::string lamp = "light", shade = std::string(3 << 20, 's');
    outside::LocalServer server;
};

TEST_F(DownloadTest, TwoRequestsShareADownloadWithRisingProgress) {
    // "lamp" needs "shade", which comes so late that the download takes several frames.
    server.AddFault("/shade", {.times = 1, .late = std::chrono::milliseconds(50)});

    const auto first = Catalog::OfSpace().Download("lamp"), second = Catalog::OfSpace().Download("lamp");
    EXPECT_FALSE(first->Done());
    float progress = 0;
    const auto areBothComplete = [&] {
        EXPECT_GE(first->Progress(), progress);
        progress = first->Progress();
        return !first->KeepWaiting() && !second->KeepWaiting();
    };
    app->RunUntil(areBothComplete, /*frames=*/1 << 30);

    EXPECT_EQ(first->Status(), LoadStatus::Succeeded) << first->Error();
    EXPECT_EQ(first->Progress(), 1);
    EXPECT_EQ(server.Requests().size(), 2u);  // "lamp" and "shade"
}

TEST_F(DownloadTest, DownloadedFilesAreKeptUntilTheyAreCleared) {
    Catalog& catalog = Catalog::OfSpace();
    catalog.Download("lamp")->Wait();
    EXPECT_TRUE(catalog.Download("lamp")->Done());
    EXPECT_EQ(TextOf(catalog, "lamp"), "light");
    EXPECT_EQ(server.Requests().size(), 2u);  // "lamp", and "shade", which it needs

    // This clears both files, so both are requested again.
    ReleaseLoadedTexts();
    catalog.ClearCached("lamp");
    const auto shadeDownload = catalog.Download("shade");
    EXPECT_FALSE(shadeDownload->Done());
    shadeDownload->Wait();
    EXPECT_EQ(TextOf(catalog, "lamp"), "light");
    EXPECT_EQ(server.Requests().size(), 4u);

    EXPECT_TRUE(Catalog::ClearDownloads());
    EXPECT_THAT(files::List(folders::Cache()), testing::IsEmpty());
}

TEST_F(DownloadTest, WrongOrIncompleteFileIsRefusedAndTheNextTrySucceeds) {
    const struct {
        outside::Fault fault;
        std::string reason;  // a part of the error's text
    } cases[] = {
        {{.times = 1, .otherBytes = true}, "checksum"},
        {{.times = 1, .cutAfter = 2}, ""},  // any reason
        {{.times = 1, .status = 404}, "404"},
    };
    for (const auto& expected : cases) {
        server.AddFault("/lamp", expected.fault);

        const auto load = Catalog::OfSpace().Download("lamp");
        load->Wait();

        EXPECT_EQ(load->Status(), LoadStatus::Failed);
        EXPECT_THAT(load->Error(), HasSubstr("\"lamp\" can't be loaded"));
        EXPECT_THAT(load->Error(), HasSubstr(expected.reason));
        EXPECT_THAT(load->Error(), testing::Not(HasSubstr("127.0.0.1")));  // the server's address
    }

    EXPECT_EQ(TextOf(Catalog::OfSpace(), "lamp"), "light");
}

TEST_F(DownloadTest, DamagedCopyInTheCacheIsDownloadedAgain) {
    EXPECT_EQ(TextOf(Catalog::OfSpace(), "lamp"), "light");
    ReleaseLoadedTexts();

    // The copy's name is the checksum of its content.
    const std::string copy = folders::Cache() + "/assets/" + ToHex(Sha256("light"));
    files::Write(copy, "LIGHT");

    EXPECT_EQ(TextOf(Catalog::OfSpace(), "lamp"), "light");
    EXPECT_EQ(files::Read(copy), "light");
}

TEST_F(DownloadTest, ApplicationEndsWithoutWaitingForADownload) {
    server.AddFault("/lamp", {.silent = true});
    const auto load = Catalog::OfSpace().Download("lamp");
    server.WaitForRequests(1);

    const auto begin = std::chrono::steady_clock::now();
    app = nullptr;

    // The download itself would give up after 10 seconds.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(3));
    EXPECT_TRUE(load->KeepWaiting());
}

}  // namespace engine::test
