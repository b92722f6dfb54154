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

/// Fixture with a local server that has the back end's routes. Nobody is signed in.
class RestTest : public BackendTest {
protected:
    /// Sends a GET request. Returns a line for each callback that was called: "ok STATUS TEXT" or "failed
    /// STATUS".
    Lines SendGet(const std::string& url, HttpHeaders headers = {}, int timeout = 0, bool withLogin = false) {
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

    /// These three return callbacks that add a line to `heard`: "in ACCOUNT" for a sign-in, "ok TEXT" for
    /// another response, and "refused STATUS CODE" for a failure. CODE is the back end's error code, or
    /// RequestFailed if there is none.
    auto OnLogin() {
        return [this](const std::string& account, const std::string& token) {
            heard.push_back("in " + account);
            EXPECT_TRUE(server.Options().accounts->IsValidToken(account, token));
            secrets.push_back(token);
        };
    }
    auto OnText() {
        return [this](const std::string& text) { heard.push_back("ok " + text); };
    }
    auto OnRefused() {
        return [this](int64_t status, int32_t code, const std::string&) {
            heard.push_back("refused " + engine::ToText(status) + " " + engine::ToText(code));
        };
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

TEST_F(RestTest, RequestNamesAccountOnlyIfAskedTo) {
    // The server responds with four of the request's headers: "COOKIE|STAGE|CONTENT-TYPE|TENANT|". It also
    // sets a cookie, which the client must never send back.
    server.Route("GET", "/who", [](const Request& request, Reply reply) {
        reply.Header("Set-Cookie", "kept=1");
        std::string text;
        for (const char* name : {"Cookie", "stage", "Content-Type", "X-Zuzi-Tenant-Id"})
            text += request.Header(name) + "|";
        reply.Send(text);
    });
    const std::string url = server.Url("/who");
    const bool withLogin = true;

    // Nobody is signed in. With the login, its empty cookie replaces the caller's. The caller's content type
    // stays.
    EXPECT_EQ(SendGet(url), Lines{"ok 200 |online|application/json||"});
    EXPECT_EQ(SendGet(url, {{"content-type", "text/plain"}, {"Cookie", "own"}}, 0, withLogin),
              Lines{"ok 200 vr-account-id=;X-telvovr-auth-token=|online|text/plain||"});

    // A user is signed in. Without the login, the caller's cookie stays. The caller can't change the stage.
    RestApiManager::SetAccountId("7");
    RestApiManager::SetToken("t==");
    RestApiManager::SetTenantId("tea");
    ServiceManager::Get<IEnvironmentManager>()->SetVersion(Environment::Protocol::RunVersion::DEVELOP);
    EXPECT_EQ(SendGet(url, {{"Cookie", "own"}, {"stage", "own"}}),
              Lines{"ok 200 own|dev|application/json|tea|"});
    EXPECT_EQ(SendGet(url, {}, 0, withLogin),
              Lines{"ok 200 vr-account-id=7;X-telvovr-auth-token=t==|dev|application/json|tea|"});
}

TEST_F(RestTest, FailedRequestIsReportedOnce) {
    server.Route("GET", "/fine", [](const Request&, Reply reply) { reply.Send(""); });
    const std::string url = server.Url("/fine");
    EXPECT_EQ(SendGet(url), Lines{"ok 200 "});

    EXPECT_EQ(SendGet(server.Url("/nowhere")), Lines{"failed 404"});

    // The status is 0 if there is no response: the server stays silent until the timeout of one second, no
    // server listens at the port, or the URL is invalid.
    server.AddFault("/fine", {.times = 1, .silent = true});
    EXPECT_EQ(SendGet(url, {}, /*timeout=*/1), Lines{"failed 0"});
    EXPECT_EQ(SendGet("http://127.0.0.1:1/"), Lines{"failed 0"});
    EXPECT_EQ(SendGet(""), Lines{"failed 0"});
    EXPECT_EQ(SendGet("/etc/hostname"), Lines{"failed 0"});

    // The line break in this tenant would add a header, so the request isn't sent.
    RestApiManager::SetTenantId("tea\r\nCookie: more");
    EXPECT_EQ(SendGet(url), Lines{"failed 0"});
}

TEST_F(RestTest, ResponseIsDroppedIfAnotherLoginHasBegun) {
    server.Route("GET", "/own", [](const Request&, Reply reply) { reply.Send("secret"); });
    const struct {
        const char* what;
        bool withLogin;
        const char* nextAccount;
        const char* outcome;
    } cases[] = {
        {"a request without login stays valid", false, "8", "secret"},
        {"another account signs in", true, "8", "failed"},
        {"the same account signs in again", true, "7", "failed"},
    };
    for (const auto& [what, withLogin, nextAccount, outcome] : cases) {
        RestApiManager::SetAccountId("7");
        const auto onText = [this](int64_t, auto&, const std::string& text) { heard.push_back(text); };
        const auto onFailed = [this](int64_t, const std::string&) { heard.push_back("failed"); };
        APPFramework::Utility::App::Instance()->StartTask(
            RestApiManager::_http(server.Url("/own"), "GET", "", {}, onText, onFailed, 0, withLogin));

        // Sign out and in again before the response arrives.
        RestApiManager::SetAccountId("");
        RestApiManager::SetAccountId(nextAccount);
        EXPECT_EQ(AwaitAndTakeHeard(), Lines{outcome}) << what;
    }
}

TEST_F(RestTest, StreamFailsIfAnotherAccountSignsIn) {
    server.Route("GET", "/own", [](const Request&, Reply reply) { reply.Send("secret"); });
    RestApiManager::SetAccountId("7");
    const auto onFailed = [this](int64_t, auto&) { heard.push_back("failed"); };
    const auto onPiece = [this](const std::string& text) { heard.push_back(text); };
    const bool withLogin = true;
    APPFramework::Utility::App::Instance()->StartTask(RestApiManager::_http_stream(
        server.Url("/own"), "GET", "", {}, nullptr, onFailed, 0, withLogin, onPiece));

    RestApiManager::SetAccountId("8");
    EXPECT_EQ(AwaitAndTakeHeard(), Lines{"failed"});
}

TEST_F(RestTest, StreamWaitsForTheRestOfACharacter) {
    // The server sends the three bytes of "欧" in two pieces.
    server.Route("GET", "/stream", [this](const Request&, Reply reply) {
        reply.Write("data: \xE6\xAC");
        server.After(std::chrono::milliseconds(30), [reply] {
            reply.Write("\xA7\n");
            reply.End();
        });
    });

    Lines pieces;
    Run(RestApiManager::_http_stream(
        server.Url("/stream"), "GET", "", {},
        [&](int64_t, auto&, const std::string& text) { pieces.push_back("end " + text); }, nullptr, 0, false,
        [&](const std::string& text) { pieces.push_back(text); }));
    EXPECT_EQ(pieces, (Lines{"data: ", "欧\n", "end "}));
}

// --- Signing in. LoginTelvoTessera() signs in to the device's anonymous account if its last argument is
// true, or else to the account of the cookie.

TEST_F(RestTest, DeviceKeepsAnonymousAccountUntilUserSignsIn) {
    const std::string device = engine::Device::Get().UniqueId();
    const std::string head = R"({"systemId":"sys-vr-mvp","accountType":1)";

    // The first sign-in creates an account for the device.
    RestApiManager::LoginTelvoTessera("", OnLogin(), OnRefused(), true);
    const Lines first = AwaitAndTakeHeard();
    const std::string account = first[0].substr(3);  // the part after "in "
    EXPECT_EQ(LastPostedBody(), head + R"(,"anonymousId":")" + device + R"(","update":1})");
    EXPECT_EQ(Preferences::Get().GetText("anonymousAccountId"), account);

    // The second one gets the same account.
    RestApiManager::LoginTelvoTessera("", OnLogin(), OnRefused(), true);
    EXPECT_EQ(AwaitAndTakeHeard(), first);
    EXPECT_EQ(LastPostedBody(), head + R"(,"anonymousId":")" + device + R"(","update":0})");

    // A user signs in. The request names the anonymous account, and the client forgets it.
    RestApiManager::LoginTelvoTessera("KAVRO=someone", OnLogin(), OnRefused(), false);
    EXPECT_NE(AwaitAndTakeHeard(), first);
    EXPECT_EQ(LastPostedBody(), head + R"(,"anonymousAccountId":")" + account + R"("})");
    EXPECT_EQ(Preferences::Get().GetText("anonymousAccountId"), "");
}

TEST_F(RestTest, SlowAnonymousSignInFailsIfUserSignsInMeanwhile) {
    RestApiManager::LoginTelvoTessera("KAVRO=someone", OnLogin(), OnRefused(), false);
    AwaitAndTakeHeard();

    // Now the same user signs in again, while a slow anonymous sign-in is running.
    server.AddFault("/vr/account/platform/auth/v1/anonymous/login",
                    {.times = 1, .late = std::chrono::milliseconds(300)});
    RestApiManager::LoginTelvoTessera("", OnLogin(), OnRefused(), true);
    RestApiManager::LoginTelvoTessera("KAVRO=someone", OnLogin(), OnRefused(), false);

    // The user's sign-in ends first.
    EXPECT_TRUE(Await([this] { return heard.size() == 2; }));
    EXPECT_EQ(AwaitAndTakeHeard()[1], "refused 200 -2147483647");
    EXPECT_EQ(Preferences::Get().GetText("anonymousAccountId"), "");
}

TEST_F(RestTest, PhoneSignInNeedsTheRightCodeAndLastsUntilAccountIsCancelled) {
    // Another user is signed in.
    RestApiManager::LoginTelvoTessera("KAVRO=someone", OnLogin(), OnRefused(), false);
    AwaitAndTakeHeard();

    const std::string phone = "13900123456";
    secrets.push_back(phone);
    RestApiManager::SMSCodeLogin(phone, OnText(), OnRefused());
    EXPECT_EQ(AwaitAndTakeHeard(), Lines{R"(ok {"error_code":0,"error_msg":""})"});

    // 30002 is the back end's error code for a wrong verification code.
    RestApiManager::VerifySMSCodeLogin(phone, "000000", OnLogin(), OnRefused());
    EXPECT_EQ(AwaitAndTakeHeard(), Lines{"refused 200 30002"});

    // The right code is the end of the phone number.
    RestApiManager::VerifySMSCodeLogin(phone, "123456", OnLogin(), OnRefused());
    EXPECT_EQ(AwaitAndTakeHeard().size(), 1u);
    EXPECT_EQ(LastPostedBody(), R"({"phone_number":"13900123456","verification_code":"123456"})");

    // The user cancels the account. Requests for its data are refused now.
    RestApiManager::AccountCancel(OnText(), OnRefused());
    EXPECT_EQ(AwaitAndTakeHeard(), Lines{R"(ok {"code":0,"message":""})"});
    RestApiManager::GetTenant(OnText(), OnRefused());
    EXPECT_EQ(AwaitAndTakeHeard(), Lines{"refused 401 -2147483647"});
}

TEST_F(RestTest, SignInWorksWithWrongDeviceClock) {
    const int64_t rightTime = app.clock.UtcMilliseconds();
    // The last case sets the clock right again.
    for (const int hoursFast : {2, -2, 0}) {
        app.clock.SetManual(rightTime + hoursFast * 3'600'000);
        RestApiManager::LoginTelvoTessera("", OnLogin(), OnRefused(), true);
        EXPECT_THAT(AwaitAndTakeHeard().front(), testing::StartsWith("in ")) << hoursFast;
    }
}

TEST_F(RestTest, AccountAndTokenAreReadFromCookies) {
    // The cases build on each other: a cookie that is missing leaves the value from the case before.
    const struct {
        const char* what;
        /// One "Set-Cookie" header per line.
        const char* cookies;
        /// "ACCOUNT TOKEN", or the failure.
        const char* outcome;
    } cases[] = {
        {"two headers", "vr-account-id=1; Path=/\nX-telvovr-auth-token=a; Path=/", "1 a"},
        {"one header with both, and a token with '='", "vr-account-id=2,X-telvovr-auth-token=bQ==", "2 bQ=="},
        {"a date with a comma, and spaces",
         "X-telvovr-auth-token=c; Expires=Wed, 21 Oct 2026 07:28:00 GMT; Path=/, vr-account-id = 3 ;Secure",
         "3 c"},
        {"only a token", "X-telvovr-auth-token=d", "3 d"},
        {"only the same account", "vr-account-id=3", "3 d"},
        {"only another account, to which the old token doesn't belong", "vr-account-id=4", "4 "},
        {"a cookie whose value is such a name", "other=vr-account-id", "4 "},
        {"no cookies", "", "refused 200 -2147483647"},
    };
    server.Route("GET", "/ostrel/api/v2/vr/client/tenant/query", [](const Request&, Reply reply) {
        reply.Send(R"({"code":0,"data":{"tenant_id":"t"},"more":1})");
    });
    const auto onLogin = [this](const std::string& account, const std::string& token) {
        heard.push_back(account + " " + token);
    };

    for (const auto& each : cases) {
        server.Route("POST", "/vr/account/platform/auth/v1/anonymous/login",
                     [each](const Request&, Reply reply) {
                         for (const std::string& cookie : engine::Split(each.cookies, "\n")) {
                             if (!cookie.empty()) reply.Header("Set-Cookie", cookie);
                         }
                         reply.Send(R"({"error_code":0})");
                     });
        RestApiManager::LoginTelvoTessera("", onLogin, OnRefused(), true);
        EXPECT_EQ(AwaitAndTakeHeard(), Lines{each.outcome}) << each.what;
    }
}

// A sign-in consists of two requests: one for the login, and one for the account's tenant.
TEST_F(RestTest, SignInWithBadResponseIsRefusedOnce) {
    const char* const fineLogin = R"({"error_code":0,"error_msg":"","new":[1]})";
    const char* const unreadable = "refused 200 -2147483647";
    const struct {
        const char* what;
        int loginStatus;
        const char* login;
        const char* tenant;
        const char* outcome;
    } cases[] = {
        {"login with an error status", 500, fineLogin, "", "refused 500 -2147483647"},
        {"empty login", 200, "", "", unreadable},
        {"login that isn't JSON", 200, "<html>", "", unreadable},
        {"login without an object", 200, "null", "", unreadable},
        {"error code as text", 200, R"({"error_code":"0"})", "", unreadable},
        {"error code that is too large", 200, R"({"error_code":99999999999})", "", unreadable},
        {"login with an error code", 200, R"({"error_code":12,"error_msg":"no"})", "", "refused 200 12"},
        {"tenant without an object", 200, fineLogin, "[]", unreadable},
        {"tenant without data", 200, fineLogin, R"({"code":0,"message":""})", unreadable},
        {"tenant id as number", 200, fineLogin, R"({"code":0,"data":{"tenant_id":7}})", unreadable},
        {"tenant with an error code", 200, fineLogin, R"({"code":31,"data":null})", "refused 200 31"},
    };
    for (const auto& each : cases) {
        server.Route("POST", "/vr/account/platform/auth/v1/verification_code/verify",
                     [each](const Request&, Reply reply) {
                         reply.Header("Set-Cookie", "vr-account-id=1");
                         reply.Status(each.loginStatus).Send(each.login);
                     });
        server.Route("GET", "/ostrel/api/v2/vr/client/tenant/query",
                     [each](const Request&, Reply reply) { reply.Send(each.tenant); });
        RestApiManager::VerifySMSCodeLogin("1", "1", OnLogin(), OnRefused());
        EXPECT_EQ(AwaitAndTakeHeard(), Lines{each.outcome}) << each.what;
    }
}

TEST_F(RestTest, SignInWithBrokenConnectionIsRefusedOnce) {
    // The connection breaks after three bytes of the response.
    server.AddFault("/ostrel/*", {.times = 1, .cutAfter = 3});
    RestApiManager::LoginDevelop(nullptr, OnRefused());
    EXPECT_EQ(AwaitAndTakeHeard().size(), 1u);
}

TEST_F(RestTest, SignInIsRefusedIfEnvironmentHasNoServers) {
    // The environment table lacks the test environment.
    ServiceManager::Get<IEnvironmentManager>()->SetEnvironment(Environment::Protocol::TEST_ENVIRONMENT);
    RestApiManager::LoginTelvoTessera("", OnLogin(), OnRefused(), true);
    EXPECT_EQ(AwaitAndTakeHeard(), Lines{"refused 0 -2147483647"});
}

TEST_F(RestTest, RecordIsReadDespiteUnknownMembers) {
    using namespace RestApi::Protocol;
    // The record has no member "x".
    const auto detail = engine::FromJson<UserMaterialDetailResponse>(JsonData::Parse(
        R"({"code":0,"data":{"shared_img_url":"s","created_time":18446744073709551615,"role_name":"r","x":{},
            "thumb_img_encoded":{"astc":{"width":4}}}})"));
    const UserMaterial& material = *detail.data;
    EXPECT_EQ(material.shared_img_url, "s");
    EXPECT_EQ(detail.data->role_name, "r");
    EXPECT_EQ(material.created_time, UINT64_MAX);
    EXPECT_EQ(material.thumb_img_encoded->astc->width, 4);
    EXPECT_FALSE(material.detail_img_encoded);
}

}  // namespace Telvo::Zuzi::QEL::test
