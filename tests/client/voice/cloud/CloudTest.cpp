#include <thread>

#include "client/framework/App.h"
#include "client/voice/cloud/SpeechClients.h"
#include "outside/server/LocalServer.h"
#include "tests/engine/scene/Recorder.h"

namespace LOM::Moxel {
namespace {

using engine::JsonData;
using engine::test::Lines;
using outside::Reply;
using outside::Request;

/// Fixture with a server that answers as the cloud service for speech does. Its tokens are "t", and are valid
/// for 30 seconds. No token has been requested yet.
class CloudTest : public engine::test::SceneTest {
protected:
    CloudTest() {
        server.Route("GET", "/oauth/2.0/token", [](const Request& request, Reply reply) {
            EXPECT_EQ(request.target,
                      "/oauth/2.0/token?grant_type=client_credentials&client_id=ak&client_secret=sk");
            reply.Send(R"({"access_token":"t","expires_in":30})");
        });
        for (const char* path : {"/server_api", "/pro_api"})
            server.Route("POST", path,
                         [](const Request&, Reply reply) { reply.Send(R"({"result":["hi"]})"); });
        server.Start();
        account = {server.Url(""), server.Url(""), "ak", "sk"};
    }
    void Run(engine::Task<> task) {
        const auto handle = Telvo::APPFramework::Utility::App::Instance()->StartTask(std::move(task));
        for (int i = 0; i < 10000 && handle.Running(); ++i) {
            app.RunFrame(0);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        EXPECT_FALSE(handle.Running());
    }
    /// Returns the paths of all requests that the server has received.
    Lines Paths() {
        Lines paths;
        for (const Request& request : server.Requests()) paths.push_back(request.path);
        return paths;
    }

    outside::LocalServer server;
    OruAccount account;
};

/// The user's id, which the client makes from the token "t".
constexpr const char* Cuid = "E3-58-EF-A4-89-F5-80-62-F1-0D-D7-31-6B-65-64-9E";

TEST_F(CloudTest, OptionsReplaceTheRateOfARecordingOnlyIfItIsSentItself) {
    ASR asr(account);
    JsonData options;
    options["dev_pid"] = 7;
    options["rate"] = 8000;
    Run(asr.Recognize("abc", "pcm", 16000, options));
    EXPECT_EQ(asr.Result.Write(), R"({"result":["hi"]})");
    // The rate is the one from the options.
    EXPECT_EQ(
        server.Requests().back().body,
        engine::Format(R"({"format":"pcm","rate":8000,"dev_pid":7,"cuid":"{0}","channel":1,"len":3,)", Cuid) +
            R"("speech":"YWJj","token":"t"})");

    // Of this recording, only the address is sent.
    Run(asr.Recognize("url", "back", "pcm", 16000, options));
    EXPECT_EQ(
        server.Requests().back().body,
        engine::Format(
            R"({"dev_pid":7,"rate":16000,"url":"url","callback":"back","format":"pcm","cuid":"{0}",)", Cuid) +
            R"("channel":1,"token":"t"})");
}

TEST_F(CloudTest, TokenIsRenewedASecondBeforeItExpires) {
    ASR asr(account);
    Run(asr.Recognize("abc", "pcm", 16000, {}));

    app.RunFrame(28.9);
    Run(asr.RecognizePro("abc", "pcm", 16000, /*devPid=*/80, {}));
    EXPECT_THAT(server.Requests().back().body, testing::EndsWith(R"("token":"t","dev_pid":80})"));

    app.RunFrame(0.2);
    Run(asr.Recognize("url", "back", "pcm", 16000, {}));
    EXPECT_EQ(Paths(),
              (Lines{"/oauth/2.0/token", "/server_api", "/pro_api", "/oauth/2.0/token", "/server_api"}));
}

TEST_F(CloudTest, TokenIsRequestedAgainAfterAFailure) {
    server.AddFault("/oauth/2.0/token", {.times = 1, .status = 500});
    ASR asr(account);

    // The first request is sent without a token.
    Run(asr.Recognize("abc", "pcm", 8000, {}));
    EXPECT_THAT(server.Requests().back().body, testing::HasSubstr(R"("token":"")"));

    Run(asr.Recognize("abc", "pcm", 8000, {}));
    EXPECT_THAT(server.Requests().back().body, testing::HasSubstr(R"("token":"t")"));
}

TEST_F(CloudTest, ResponseWithoutSoundIsAnErrorAndKeepsTheLastSound) {
    struct Case {
        const char *type, *body;
        int errorCode;
        const char* errorMessage;
    };
    const Case cases[] = {
        {"audio/mp3", "sound", 0, ""},
        // An error of the service
        {"application/json; charset=utf-8", R"({"err_no":502,"err_msg":"bad","sn":"s","idx":1})", 502, "bad"},
        // Damaged JSON
        {"application/json", "{", -1, "Can't parse the response"},
        {"text/html", "<html>", -1, "The response is a web page instead of sound"},
    };
    TTS tts(account);
    JsonData options;
    options["lan"] = "en";
    for (const Case& each : cases) {
        SCOPED_TRACE(each.body);
        server.Route("POST", "/text2audio", [&](const Request& request, Reply reply) {
            EXPECT_EQ(request.body, engine::Format("lan=en&cuid={0}&ctp=1&tok=t&tex=a%20%E5%A5%BD/", Cuid));
            reply.Status(200).Send(each.body, each.type);
        });
        Run(tts.Synthesis("a 好/", options));
        EXPECT_EQ(tts.ErrorCode, each.errorCode);
        EXPECT_EQ(tts.ErrorMsg, each.errorMessage);
        EXPECT_EQ(tts.Data, "sound");
    }

    // With an HTTP error, the code is the HTTP status. The service's id for the last error stays.
    server.AddFault("/text2audio", {.status = 502});
    Run(tts.Synthesis("a", {}));
    EXPECT_EQ(tts.ErrorCode, 502);
    EXPECT_NE(tts.ErrorMsg, "");
    EXPECT_EQ(tts.Sn, "s");

    // The connection ends before the response.
    server.AddFault("/text2audio", {.cutAfter = 0});
    Run(tts.Synthesis("a", {}));
    EXPECT_FALSE(tts.Success());

    // "sk" is the secret key.
    for (const std::string& line : log) EXPECT_THAT(line, testing::Not(testing::HasSubstr("sk")));
}

TEST(OruHttpRequest, SignatureCoversMethodPathQueryHeadersAndTime) {
    OruHttpRequest request{.Uri = "https://host/x/y"};
    request.Method = "POST";
    request.BodyType = OruHttpRequest::BodyFormat::Json;
    // The query is sorted by name. "authorization" is left out.
    request.Querys.Set("a/b-c", "e");
    request.Querys.Set("a/b", "c/d");
    request.Querys.Set("authorization", "no");
    EXPECT_EQ(request.CanonicalRequest(),
              "POST\n/x/y\na/b=c%2Fd&a/b-c=e&oruSdk=native\ncontent-type:application%2Fjson\nhost:host");

    // A port belongs to the host.
    request.Uri = "http://host:8080/";
    EXPECT_THAT(request.CanonicalRequest(), testing::EndsWith("\nhost:host%3A8080"));

    // The signature also has the key and the time.
    engine::Application app;
    app.clock.SetManual(1766050205000);
    const engine::HttpCall call = request.GenerateCloudRequest("ak", "sk", 1);
    EXPECT_EQ(call.headers["x-qor-date"], "2025-12-18T09:30:05Z");
    EXPECT_THAT(
        call.headers["Authorization"],
        testing::MatchesRegex("qor-auth-v1/ak/2025-12-18T09:30:05Z/1200/content-type;host/[0-9a-f]{64}"));
}

}  // namespace
}  // namespace LOM::Moxel
