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
using testing::Contains;
using testing::HasSubstr;

/// Fixture with a server that answers as the cloud service for speech does. Its tokens are "t", and are valid
/// for 30 seconds. No token has been requested yet. The secret key may not be logged.
class CloudTest : public engine::test::SceneTest {
protected:
    CloudTest() {
        server.Route("GET", "/oauth/2.0/token", [](const Request& request, Reply reply) {
            EXPECT_EQ(request.target,
                      "/oauth/2.0/token?grant_type=client_credentials&client_id=ak&client_secret=topsecret");
            reply.Send(R"({"access_token":"t","expires_in":30})");
        });
        for (const char* path : {"/server_api", "/pro_api"})
            server.Route("POST", path,
                         [](const Request&, Reply reply) { reply.Send(R"({"result":["hi"]})"); });
        server.Start();
        account = {server.Url(""), server.Url(""), "ak", "topsecret"};
    }
    ~CloudTest() override { EXPECT_THAT(log, testing::Not(Contains(HasSubstr("topsecret")))); }
    /// Runs frames until the task has ended. No time passes for the client.
    void Run(engine::Task<> task) {
        const auto handle = Telvo::APPFramework::Utility::App::Instance()->StartTask(std::move(task));
        for (int i = 0; i < 10000 && handle.Running(); ++i) {
            app.RunFrame(0);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        EXPECT_FALSE(handle.Running());
    }
    /// Returns the paths of all requests that the server has received.
    Lines RequestedPaths() {
        Lines paths;
        for (const Request& request : server.Requests()) paths.push_back(request.path);
        return paths;
    }

    outside::LocalServer server;
    OruAccount account;
};

/// The user's id, which the client makes from the token "t".
constexpr const char* Cuid = "E3-58-EF-A4-89-F5-80-62-F1-0D-D7-31-6B-65-64-9E";

TEST_F(CloudTest, EachKindOfRecognitionHasItsOwnRequest) {
    ASR asr(account);
    JsonData options;
    options["rate"] = 8000;
    options["dev_pid"] = 7;

    // If the request contains the recording itself, the options can replace its rate.
    Run(asr.Recognize("abc", "pcm", /*rate=*/16000, options));
    EXPECT_EQ(asr.Result.Write(), R"({"result":["hi"]})");
    EXPECT_EQ(
        server.Requests().back().body,
        engine::Format(R"({"format":"pcm","rate":8000,"dev_pid":7,"cuid":"{0}","channel":1,"len":3,)", Cuid) +
            R"("speech":"YWJj","token":"t"})");

    // If it only contains the recording's address, they can't.
    Run(asr.Recognize("url", "back", "pcm", /*rate=*/16000, options));
    EXPECT_EQ(
        server.Requests().back().body,
        engine::Format(
            R"({"rate":16000,"dev_pid":7,"url":"url","callback":"back","format":"pcm","cuid":"{0}",)", Cuid) +
            R"("channel":1,"token":"t"})");

    Run(asr.RecognizePro("abc", "pcm", /*rate=*/16000, /*devPid=*/80, {}));
    EXPECT_EQ(server.Requests().back().path, "/pro_api");
    EXPECT_THAT(server.Requests().back().body, testing::EndsWith(R"("token":"t","dev_pid":80})"));
}

TEST_F(CloudTest, TokenIsRenewedASecondBeforeItExpires) {
    ASR asr(account);
    const auto recognise = [&] { Run(asr.Recognize("abc", "pcm", /*rate=*/16000, {})); };
    // The token is valid for 30 seconds.
    recognise();
    app.RunFrame(28.9);
    recognise();
    EXPECT_EQ(RequestedPaths(), (Lines{"/oauth/2.0/token", "/server_api", "/server_api"}));

    app.RunFrame(0.2);
    recognise();
    EXPECT_EQ(RequestedPaths(),
              (Lines{"/oauth/2.0/token", "/server_api", "/server_api", "/oauth/2.0/token", "/server_api"}));
}

TEST_F(CloudTest, TokenIsRequestedAgainAfterAFailure) {
    ASR asr(account);
    server.AddFault("/oauth/2.0/token", {.times = 1, .status = 500});
    Run(asr.Recognize("abc", "pcm", /*rate=*/16000, {}));
    EXPECT_THAT(server.Requests().back().body, HasSubstr(R"("token":"")"));

    Run(asr.Recognize("abc", "pcm", /*rate=*/16000, {}));
    EXPECT_THAT(server.Requests().back().body, HasSubstr(R"("token":"t")"));
}

TEST_F(CloudTest, FailedSynthesisKeepsTheLastSound) {
    const auto respond = [&](const char* type, const char* body) {
        server.Route("POST", "/text2audio", [=](const Request&, Reply reply) { reply.Send(body, type); });
    };
    TTS tts(account);
    JsonData options;
    options["lan"] = "en";
    respond("audio/mp3", "sound");
    Run(tts.Synthesis("a 好/", options));
    EXPECT_EQ(server.Requests().back().body,
              engine::Format("lan=en&cuid={0}&ctp=1&tok=t&tex=a%20%E5%A5%BD/", Cuid));
    EXPECT_EQ(tts.ErrorCode, 0);
    EXPECT_EQ(tts.Data, "sound");

    const struct {
        const char *type, *body;
        int errorCode;
        const char* errorMessage;
    } failures[] = {
        {"application/json; charset=utf-8", R"({"err_no":3,"err_msg":"bad","sn":"id","idx":1})", 3, "bad"},
        {"application/json", "{", -1, "Can't parse the response"},
        {"text/html", "<html>", -1, "The response is a web page instead of sound"},
    };
    for (const auto& [type, body, errorCode, errorMessage] : failures) {
        SCOPED_TRACE(body);
        respond(type, body);
        Run(tts.Synthesis("a", {}));
        EXPECT_EQ(tts.ErrorCode, errorCode);
        EXPECT_EQ(tts.ErrorMsg, errorMessage);
        EXPECT_EQ(tts.Sn, "id") << "the id of the last error that had one";
        EXPECT_EQ(tts.Data, "sound");
    }

    server.AddFault("/text2audio", {.times = 1, .status = 502});
    Run(tts.Synthesis("a", {}));
    EXPECT_EQ(tts.ErrorCode, 502);
    EXPECT_NE(tts.ErrorMsg, "");
    server.AddFault("/text2audio", {.cutAfter = 0});
    Run(tts.Synthesis("a", {}));
    EXPECT_FALSE(tts.Success());
    EXPECT_EQ(tts.Data, "sound");
}

TEST(OruHttpRequest, SignatureCoversMethodPathQueryHeadersAndTime) {
    OruHttpRequest request{.Uri = "https://host/x/y"};
    request.Method = "POST";
    request.BodyType = OruHttpRequest::BodyFormat::Json;
    // The query is sorted by name. It contains "oruSdk" by default, and "authorization" is left out.
    request.Querys.Set("a/b-c", "e");
    request.Querys.Set("a/b", "c/d");
    request.Querys.Set("authorization", "no");
    EXPECT_EQ(request.CanonicalRequest(),
              "POST\n/x/y\na/b=c%2Fd&a/b-c=e&oruSdk=native\ncontent-type:application%2Fjson\nhost:host");

    // The port belongs to the host.
    request.Uri = "http://host:8080/";
    EXPECT_THAT(request.CanonicalRequest(), testing::EndsWith("\nhost:host%3A8080"));

    // The signature also contains the access key and the time. It's valid for 1200 seconds.
    engine::Application app;
    app.clock.SetManual(1766050205000);
    const engine::HttpCall call = request.GenerateCloudRequest("ak", "sk", /*timeout=*/1);
    EXPECT_EQ(call.headers["x-qor-date"], "2025-12-18T09:30:05Z");
    EXPECT_THAT(
        call.headers["Authorization"],
        testing::MatchesRegex("qor-auth-v1/ak/2025-12-18T09:30:05Z/1200/content-type;host/[0-9a-f]{64}"));
}

}  // namespace
}  // namespace LOM::Moxel
