#include "client/backend/RestRecords.h"
#include "engine/base/JsonMapping.h"
#include "engine/device/Device.h"
#include "engine/device/Preferences.h"
#include "tests/client/backend/BackendTest.h"

namespace Telvo::Zuzi::QEL::test {

using engine::HttpHeaders;
using engine::JsonData;
using engine::Preferences;
using outside::Reply;
using outside::Request;
using testing::ElementsAre;
using testing::StartsWith;

/// Fixture with a local server that has the back end's routes. Nobody is signed in.
class RestTest : public BackendTest {
protected:
    RestTest() {
        server.Route("GET", "/page", [](const Request&, Reply reply) { reply.Send("text"); });
    }

    /// Whether a request contains the account and its token.
    static constexpr bool WithLogin = true, WithoutLogin = false;

    /// Sends a GET request. Returns a line for each callback that was called: "ok STATUS TEXT" or "failed
    /// STATUS".
    Lines SendGet(const std::string& url, HttpHeaders headers = {}, bool withLogin = WithoutLogin,
                  int timeout = 0) {
        Lines outcomes;
        Run(RestApiManager::_http(
            url, "GET", "", headers,
            [&](int64_t status, auto&, const std::string& text) {
                outcomes.push_back("ok " + engine::ToText(status) + " " + text);
            },
            [&](int64_t status, const std::string& error) {
                EXPECT_NE(error, "");
                outcomes.push_back("failed " + engine::ToText(status));
            },
            timeout, withLogin));
        return outcomes;
    }
    /// Starts a GET request. Adds the response or "failed" to `heard`.
    void StartGet(const std::string& url, bool withLogin) {
        const auto onText = [this](int64_t, auto&, const std::string& text) { heard.push_back(text); };
        const auto onFailed = [this](int64_t, const std::string&) { heard.push_back("failed"); };
        APPFramework::Utility::App::Instance()->StartTask(
            RestApiManager::_http(url, "GET", "", {}, onText, onFailed, /*timeout=*/0, withLogin));
    }
    /// Reads a stream. Adds each piece to `heard`, then "end" or "failed".
    engine::Task<> ReadStream(const std::string& url, bool withLogin) {
        const auto onPiece = [this](const std::string& text) { heard.push_back(text); };
        const auto onEnd = [this](int64_t, auto&, const std::string& text) {
            EXPECT_EQ(text, "");
            heard.push_back("end");
        };
        const auto onFailed = [this](int64_t, const std::string&) { heard.push_back("failed"); };
        return RestApiManager::_http_stream(url, "GET", "", {}, onEnd, onFailed, /*timeout=*/0, withLogin,
                                            onPiece);
    }
    /// Returns a header of the last request, or an empty text.
    std::string LastRequestHeader(const std::string& name) { return server.Requests().back().Header(name); }

    /// These three return callbacks that add a line to `heard`: "signed in as ACCOUNT", "ok TEXT" for another
    /// response, and "refused STATUS code CODE" or "refused STATUS without code" for a failure. The code is
    /// the back end's error code.
    auto OnLogin() {
        return [this](const std::string& account, const std::string& token) {
            heard.push_back("signed in as " + account);
            EXPECT_TRUE(server.Options().accounts->IsValidToken(account, token));
            secrets.push_back(token);
        };
    }
    auto OnText() {
        return [this](const std::string& text) { heard.push_back("ok " + text); };
    }
    auto OnRefused() {
        return [this](int64_t status, int32_t code, const std::string&) {
            constexpr int32_t NoCode = -2147483647;  // what callers get if the request itself has failed
            heard.push_back("refused " + engine::ToText(status) +
                            (code == NoCode ? " without code" : " code " + engine::ToText(code)));
        };
    }
    /// Signs in to the device's anonymous account.
    void SignInAnonymously() {
        RestApiManager::LoginTelvoTessera("", OnLogin(), OnRefused(), /*anonymous=*/true);
    }
    /// Signs in a user with the cookie of the account service. It's always the same user.
    void SignInAsUser() {
        RestApiManager::LoginTelvoTessera("KAVRO=someone", OnLogin(), OnRefused(), /*anonymous=*/false);
    }
    /// Waits until a callback has been called, and runs five more frames, so that a second call would be seen
    /// too. Returns the lines in `heard` and removes them.
    Lines AwaitAndTakeHeard() {
        EXPECT_TRUE(Await([this] { return !heard.empty(); }));
        for (int i = 0; i < 5; ++i) app.RunFrame(0);
        return std::exchange(heard, {});
    }

    /// Returns the body of the last POST request that the server has got.
    std::string LastPostedBody() {
        std::string body;
        for (const Request& request : server.Requests()) {
            if (request.method == "POST") body = request.body;
        }
        return body;
    }

    Lines heard;
};

// --- Requests

TEST_F(RestTest, RequestHasCookieOfCallerOrLogin) {
    // The client never sends back the cookie that the server sets.
    server.Route("GET", "/cookie", [](const Request&, Reply reply) {
        reply.Header("Set-Cookie", "server=1");
        reply.Send("text");
    });
    const std::string url = server.Url("/cookie");
    const HttpHeaders ownCookie{{"Cookie", "own=1"}};
    SendGet(url, ownCookie, WithLogin);
    EXPECT_EQ(LastRequestHeader("Cookie"), "vr-account-id=;X-telvovr-auth-token=");  // nobody is signed in

    RestApiManager::SetAccountId("7");
    RestApiManager::SetToken("token==");
    SendGet(url, ownCookie, WithoutLogin);
    EXPECT_EQ(LastRequestHeader("Cookie"), "own=1");
    SendGet(url, {}, WithoutLogin);
    EXPECT_EQ(LastRequestHeader("Cookie"), "");
    SendGet(url, {}, WithLogin);
    EXPECT_EQ(LastRequestHeader("Cookie"), "vr-account-id=7;X-telvovr-auth-token=token==");
}

TEST_F(RestTest, CallerCanChangeContentTypeButNotStage) {
    SendGet(server.Url("/page"));
    EXPECT_EQ(LastRequestHeader("Content-Type"), "application/json");
    EXPECT_EQ(LastRequestHeader("stage"), "online");
    EXPECT_EQ(LastRequestHeader("X-Zuzi-Tenant-Id"), "");

    ServiceManager::Get<IEnvironmentManager>()->SetVersion(Environment::Protocol::RunVersion::DEVELOP);
    RestApiManager::SetTenantId("my tenant");
    SendGet(server.Url("/page"), {{"content-type", "text/plain"}, {"stage", "own"}});
    EXPECT_EQ(LastRequestHeader("Content-Type"), "text/plain");
    EXPECT_EQ(LastRequestHeader("stage"), "dev");
    EXPECT_EQ(LastRequestHeader("X-Zuzi-Tenant-Id"), "my tenant");
}

TEST_F(RestTest, OutcomeOfRequestIsReportedOnce) {
    server.Route("GET", "/empty", [](const Request&, Reply reply) { reply.Send(""); });
    EXPECT_EQ(SendGet(server.Url("/empty")), Lines{"ok 200 "});
    EXPECT_EQ(SendGet(server.Url("/page")), Lines{"ok 200 text"});
    EXPECT_EQ(SendGet(server.Url("/nowhere")), Lines{"failed 404"});

    // Without a response, the status is 0.
    for (const char* url : {"http://127.0.0.1:1/", "/etc/hostname", ""})
        EXPECT_EQ(SendGet(url), Lines{"failed 0"}) << url;
    server.AddFault("/page", {.times = 1, .silent = true});
    EXPECT_EQ(SendGet(server.Url("/page"), {}, WithoutLogin, /*timeout=*/1), Lines{"failed 0"});

    // The line break in this tenant would add a header, so the request isn't sent.
    RestApiManager::SetTenantId("my tenant\r\nCookie: more");
    EXPECT_EQ(SendGet(server.Url("/page")), Lines{"failed 0"});
}

TEST_F(RestTest, StreamWaitsForTheRestOfACharacter) {
    // The server sends two of the three bytes of "欧", and the test sends the last one.
    std::optional<Reply> openReply;
    server.Route("GET", "/stream", [&](const Request&, Reply reply) {
        reply.Write("data: \xE6\xAC");
        openReply.emplace(reply);
    });
    APPFramework::Utility::App::Instance()->StartTask(ReadStream(server.Url("/stream"), WithoutLogin));
    ASSERT_TRUE(Await([this] { return !heard.empty(); }));
    server.Run([&] {
        openReply->Write("\xA7\n");
        openReply->End();
        openReply.reset();
    });
    EXPECT_TRUE(Await([this] { return heard.size() == 3; }));
    EXPECT_EQ(heard, (Lines{"data: ", "欧\n", "end"}));
}

// --- A sign-in during a request

TEST_F(RestTest, OnlyRequestWithLoginFailsIfUserSignsInMeanwhile) {
    const struct {
        const char* what;
        bool withLogin;
        const char *nextAccount, *outcome;
    } cases[] = {
        {"another user signs in", WithLogin, "8", "failed"},
        {"the same user signs in again", WithLogin, "7", "failed"},
        {"the request has no login", WithoutLogin, "8", "text"},
    };
    for (const auto& [what, withLogin, nextAccount, outcome] : cases) {
        RestApiManager::SetAccountId("7");
        StartGet(server.Url("/page"), withLogin);
        RestApiManager::SetAccountId("");
        RestApiManager::SetAccountId(nextAccount);
        EXPECT_EQ(AwaitAndTakeHeard(), Lines{outcome}) << what;
    }
}

TEST_F(RestTest, StreamWithLoginFailsIfAnotherUserSignsInMeanwhile) {
    RestApiManager::SetAccountId("7");
    APPFramework::Utility::App::Instance()->StartTask(ReadStream(server.Url("/page"), WithLogin));
    RestApiManager::SetAccountId("8");
    EXPECT_EQ(AwaitAndTakeHeard(), Lines{"failed"});
}

// --- Signing in

TEST_F(RestTest, DeviceKeepsAnonymousAccountUntilUserSignsIn) {
    const std::string beginning = R"({"systemId":"sys-vr-mvp","accountType":1,)";
    const std::string device = R"("anonymousId":")" + engine::Device::Get().UniqueId() + "\",";
    // The first sign-in creates an account for the device.
    SignInAnonymously();
    const Lines first = AwaitAndTakeHeard();
    const std::string account = Preferences::Get().GetText("anonymousAccountId");
    EXPECT_EQ(first, Lines{"signed in as " + account});
    EXPECT_EQ(LastPostedBody(), beginning + device + R"("update":1})");

    // The second one gets the same account.
    SignInAnonymously();
    EXPECT_EQ(AwaitAndTakeHeard(), first);
    EXPECT_EQ(LastPostedBody(), beginning + device + R"("update":0})");

    // The user takes over the anonymous account, and the client forgets it.
    SignInAsUser();
    EXPECT_NE(AwaitAndTakeHeard(), first);
    EXPECT_EQ(LastPostedBody(), beginning + R"("anonymousAccountId":")" + account + R"("})");
    EXPECT_EQ(Preferences::Get().GetText("anonymousAccountId"), "");
}

TEST_F(RestTest, SlowAnonymousSignInFailsIfUserSignsInAgainMeanwhile) {
    SignInAsUser();
    AwaitAndTakeHeard();

    server.AddFault("/vr/account/platform/auth/v1/anonymous/login",
                    {.times = 1, .late = std::chrono::milliseconds(300)});
    SignInAnonymously();
    SignInAsUser();
    EXPECT_TRUE(Await([this] { return heard.size() == 2; }));
    EXPECT_THAT(AwaitAndTakeHeard(),
                testing::UnorderedElementsAre(StartsWith("signed in as "), "refused 200 without code"));
    EXPECT_EQ(Preferences::Get().GetText("anonymousAccountId"), "");
}

TEST_F(RestTest, PhoneSignInNeedsTheRightCodeAndLastsUntilAccountIsCancelled) {
    SignInAsUser();
    const Lines otherUser = AwaitAndTakeHeard();

    // The server's code is the end of the phone number.
    const std::string phone = "13900123456";
    secrets.push_back(phone);
    RestApiManager::SMSCodeLogin(phone, OnText(), OnRefused());
    EXPECT_EQ(AwaitAndTakeHeard(), Lines{R"(ok {"error_code":0,"error_msg":""})"});
    RestApiManager::VerifySMSCodeLogin(phone, "000000", OnLogin(), OnRefused());
    EXPECT_EQ(AwaitAndTakeHeard(), Lines{"refused 200 code 30002"});
    RestApiManager::VerifySMSCodeLogin(phone, "123456", OnLogin(), OnRefused());
    const Lines phoneUser = AwaitAndTakeHeard();
    EXPECT_THAT(phoneUser, ElementsAre(StartsWith("signed in as ")));
    EXPECT_NE(phoneUser, otherUser);
    EXPECT_EQ(LastPostedBody(), R"({"phone_number":"13900123456","verification_code":"123456"})");

    RestApiManager::AccountCancel(OnText(), OnRefused());
    EXPECT_EQ(AwaitAndTakeHeard(), Lines{R"(ok {"code":0,"message":""})"});
    RestApiManager::GetTenant(OnText(), OnRefused());
    EXPECT_EQ(AwaitAndTakeHeard(), Lines{"refused 401 without code"});
}

TEST_F(RestTest, SignInWorksWithWrongDeviceClock) {
    const int64_t rightTime = app.clock.UtcMilliseconds();
    // The last sign-in tells the client that its clock is right again.
    for (const int hoursFast : {2, -2, 0}) {
        app.clock.SetManual(rightTime + hoursFast * 3'600'000);
        SignInAnonymously();
        EXPECT_THAT(AwaitAndTakeHeard(), ElementsAre(StartsWith("signed in as "))) << hoursFast;
    }
}

TEST_F(RestTest, SignInIsRefusedIfEnvironmentHasNoServers) {
    ServiceManager::Get<IEnvironmentManager>()->SetEnvironment(Environment::Protocol::TEST_ENVIRONMENT);
    SignInAnonymously();
    EXPECT_EQ(AwaitAndTakeHeard(), Lines{"refused 0 without code"});
}

TEST_F(RestTest, AccountRequestWithBrokenConnectionIsRefusedOnce) {
    server.AddFault("/ostrel/*", {.times = 1, .cutAfter = 3});
    RestApiManager::LoginDevelop(/*onSuccessed=*/nullptr, OnRefused());
    EXPECT_THAT(AwaitAndTakeHeard(), ElementsAre(StartsWith("refused ")));
}

// --- Responses to a sign-in. It consists of two requests: one for the login, and one for the account's
// tenant

/// Fixture in which tests choose how the server responds to a sign-in.
class SignInResponseTest : public RestTest {
protected:
    void SetLoginResponse(int status, const std::string& text, const Lines& cookies = {"vr-account-id=1"}) {
        server.Route("POST", "/vr/account/platform/auth/v1/verification_code/verify",
                     [=](const Request&, Reply reply) {
                         for (const std::string& cookie : cookies) reply.Header("Set-Cookie", cookie);
                         reply.Status(status).Send(text);
                     });
    }
    void SetTenantResponse(const std::string& text) {
        server.Route("GET", "/ostrel/api/v2/vr/client/tenant/query",
                     [text](const Request&, Reply reply) { reply.Send(text); });
    }
    /// Signs in. Returns "account ACCOUNT, token TOKEN", or the refusal.
    Lines SignIn() {
        const auto onLogin = [this](const std::string& account, const std::string& token) {
            heard.push_back("account " + account + ", token " + token);
        };
        RestApiManager::VerifySMSCodeLogin("phone", "code", onLogin, OnRefused());
        return AwaitAndTakeHeard();
    }
    /// Signs in at a server that sends these cookies, each in a header of its own.
    Lines SignInWithCookies(const Lines& cookies) {
        // Both responses also have a member that the client doesn't know.
        SetLoginResponse(200, R"({"error_code":0,"new":[1]})", cookies);
        SetTenantResponse(R"({"code":0,"data":{"tenant_id":"my tenant"},"new":1})");
        return SignIn();
    }
};

TEST_F(SignInResponseTest, BadLoginIsRefusedOnce) {
    const char* const unreadable = "refused 200 without code";
    const struct {
        const char* what;
        int status;
        const char *text, *outcome;
    } cases[] = {
        {"an error status", 500, R"({"error_code":0})", "refused 500 without code"},
        {"an error code", 200, R"({"error_code":12,"error_msg":"no"})", "refused 200 code 12"},
        {"an error code as text", 200, R"({"error_code":"0"})", unreadable},
        {"an error code that is too large", 200, R"({"error_code":99999999999})", unreadable},
        {"no text", 200, "", unreadable},
        {"no JSON", 200, "<html>", unreadable},
        {"no object", 200, "null", unreadable},
    };
    for (const auto& [what, status, text, outcome] : cases) {
        SetLoginResponse(status, text);
        EXPECT_EQ(SignIn(), Lines{outcome}) << what;
    }
}

TEST_F(SignInResponseTest, BadTenantIsRefusedOnce) {
    SetLoginResponse(200, R"({"error_code":0})");
    const struct {
        const char *what, *text, *outcome;
    } cases[] = {
        {"an error code", R"({"code":31,"data":null})", "refused 200 code 31"},
        {"no object", "[]", "refused 200 without code"},
        {"no data", R"({"code":0,"message":""})", "refused 200 without code"},
        {"a number as id", R"({"code":0,"data":{"tenant_id":7}})", "refused 200 without code"},
    };
    for (const auto& [what, text, outcome] : cases) {
        SetTenantResponse(text);
        EXPECT_EQ(SignIn(), Lines{outcome}) << what;
    }
}

TEST_F(SignInResponseTest, AccountAndTokenAreReadFromCookies) {
    EXPECT_EQ(SignInWithCookies({"vr-account-id=1; Path=/", "X-telvovr-auth-token=a; Path=/"}),
              Lines{"account 1, token a"});
    EXPECT_EQ(SignInWithCookies({"vr-account-id=2,X-telvovr-auth-token=bQ=="}),
              Lines{"account 2, token bQ=="});
    EXPECT_EQ(SignInWithCookies({"X-telvovr-auth-token=c; Expires=Wed, 21 Oct 2026 07:28:00 GMT; Path=/, "
                                 "vr-account-id = 3 ;Secure"}),
              Lines{"account 3, token c"});

    // A missing cookie keeps the earlier value, but an old token isn't valid for another account.
    EXPECT_EQ(SignInWithCookies({"X-telvovr-auth-token=d"}), Lines{"account 3, token d"});
    EXPECT_EQ(SignInWithCookies({"vr-account-id=3"}), Lines{"account 3, token d"});
    EXPECT_EQ(SignInWithCookies({"vr-account-id=4"}), Lines{"account 4, token "});
    EXPECT_EQ(SignInWithCookies({"other=vr-account-id"}), Lines{"account 4, token "});
    EXPECT_EQ(SignInWithCookies({}), Lines{"refused 200 without code"});
}

TEST_F(RestTest, RecordIsReadDespiteUnknownMembers) {
    const auto response = engine::FromJson<RestApi::Protocol::UserMaterialDetailResponse>(JsonData::Parse(
        R"({"code":0,"data":{"shared_img_url":"url","created_time":18446744073709551615,"role_name":"Ann",
            "unknown":{},"thumb_img_encoded":{"astc":{"width":4}}}})"));
    EXPECT_EQ(response.data->shared_img_url, "url");
    EXPECT_EQ(response.data->created_time, 18446744073709551615u);
    EXPECT_EQ(response.data->role_name, "Ann");
    EXPECT_EQ(response.data->thumb_img_encoded->astc->width, 4);
    EXPECT_FALSE(response.data->detail_img_encoded);
}

}  // namespace Telvo::Zuzi::QEL::test
