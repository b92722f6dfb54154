#include "client/voice/chat/SmartChatHandler.h"
#include "tests/client/voice/chat/ChatTest.h"

namespace Telvo::Zuzi::QEL::test {

using outside::Reply;
using outside::Request;

/// The paths for answers that come at once, and for those that come in pieces.
constexpr const char* Plain = "/meta/client/api/ai/v1/smart/chat/text_to_text/assemble";
constexpr const char* Streamed = "/meta/client/api/ai/v1/smart/chat/text_to_text/assemble/stream";

/// Fixture for questions to the assistant. Each test sets how the server answers.
class SmartChatTest : public ChatTest {
protected:
    /// Makes the server answer the question "?" with this body.
    void Answer(const std::string& path, const std::string& body) {
        server.Route("POST", path, [body](const Request& request, Reply reply) {
            EXPECT_EQ(request.body, R"({"content":"?","skill_id":"123","extra":{},"slu_tags":[]})");
            reply.Send(body);
        });
    }
    /// Starts a session with the skill "123". Collects its results.
    std::shared_ptr<ISmartChatSession> Start(const std::string& customUrl = "") {
        const auto session = CollectResults(Service().NewSmartChatSession());
        session->SetSkillId("123");
        session->SetCustomUrl(customUrl);
        session->Start();
        return session;
    }
    // These two ask "?". The answer comes at once, or in pieces. The client must replace the additional data,
    // which isn't JSON, by an empty object.
    static void Ask(ISmartChatSession& session) { session.TextChat("?", {}, "no JSON", nullptr); }
    static void AskForStream(ISmartChatSession& session) {
        session.TextChat("?", {}, "no JSON", [](const std::string&) {});
    }
};

TEST(ChatEvents, StreamGivesTheSameEventsWhereverItIsCut) {
    // The strings in these events contain all that could be taken for the beginning or end of an event.
    const std::string events[] = {R"({"a":"{ 喷泉 \" } data: {"})", R"({"b":{"c":[{"d":"\\"}]}})", R"({})"};
    const std::string stream =
        "id:1\ndata:" + events[0] + "\n\ndata: " + events[1] + "\r\n\r\ndatadata:" + events[2] + "\ndata:";

    // Reads the stream in pieces: the first one has `first` bytes, and the others `rest` bytes.
    const auto readInPieces = [&](size_t first, size_t rest) {
        AIChat::Core::ChatEventParser reader;
        Lines found;
        for (size_t place = 0, size = first; place < stream.size(); place += size, size = rest)
            reader.Add(std::string_view(stream).substr(place, size),
                       [&](const std::string& event) { found.push_back(event); });
        EXPECT_FALSE(reader.IsUnfinished());
        return found;
    };
    for (size_t cut = 1; cut <= stream.size(); ++cut)
        ASSERT_THAT(readInPieces(cut, stream.size()), testing::ElementsAreArray(events))
            << "with a cut after " << cut << " bytes";
    EXPECT_THAT(readInPieces(1, 1), testing::ElementsAreArray(events));
}

/// Fixture whose server answers a question in two parts: "你" and, 30 ms later, "好" with the session's id
/// "s". Neither the question nor the answer may be logged.
class StreamedChatTest : public SmartChatTest {
protected:
    StreamedChatTest() {
        secrets.emplace_back("喷泉");
        secrets.emplace_back("你");
        const std::string end = R"({"error_code":"suc0000","data":{"answer":"好","session_id":"s"}})";
        server.Route("POST", Streamed, [this, end](const Request& request, Reply reply) {
            EXPECT_EQ(request.body,
                      R"({"content":"喷泉在哪里？","skill_id":"123","extra":{"x":1},"slu_tags":["t"]})");
            reply.Write(R"(data:{"error_code":"suc0000","data":{"answer":"你"}})");
            server.After(std::chrono::milliseconds(30), [=] {
                reply.Write("\n\ndata:{}\n\ndata:" + end + "\n\ndata:{\"error_code\":\"suc0000\"}");
                reply.End();
            });
        });
    }
    void Ask(ISmartChatSession::Received onReceived = [](const std::string&) {}) {
        session->TextChat("喷泉在哪里？", {"t"}, R"({"x":1})", std::move(onReceived));
    }

    std::shared_ptr<ISmartChatSession> session = Start();
};

TEST_F(StreamedChatTest, AnswerGrowsWithEachPart) {
    Lines answers;
    Ask([&](const std::string& answer) { answers.push_back(answer); });
    EXPECT_EQ(TakeResults(), Lines{"你好, session s"});
    EXPECT_EQ(answers, (Lines{"你", "你好"}));
}

TEST_F(StreamedChatTest, SecondQuestionIsRefusedUnlessTheFirstWasCancelled) {
    Ask();
    Ask();
    EXPECT_EQ(TakeResults(2), (Lines{"error: TextChat failed, previous not finished", "你好, session s"}));

    Ask();
    session->CancelChat();
    Ask();
    EXPECT_EQ(TakeResults(), Lines{"你好, session s"});
}

TEST_F(StreamedChatTest, StoppedSessionIgnoresTheRestOfTheAnswer) {
    int parts = 0;
    Ask([&](const std::string&) {
        ++parts;
        session->Stop();
    });
    // The second part arrives during these ten seconds.
    const double end = app.clock.Time() + 10;
    EXPECT_TRUE(AwaitLong([&] { return app.clock.Time() > end; }));
    EXPECT_EQ(parts, 1);
    EXPECT_EQ(results, Lines{});
}

TEST_F(SmartChatTest, EachResponseGivesOneResult) {
    const auto success = [](const std::string& data) {
        return R"({"error_code":"suc0000","data":)" + data + "}";
    };
    const struct {
        const char* what;
        std::string response, result;
    } cases[] = {
        {"an answer", success(R"({"answer":"hi","session_id":"s"})"), "hi, session s"},
        {"a number as the session's id", success(R"({"answer":"hi","session_id":7,"violation":"no"})"),
         "hi, session 7"},
        {"an answer among the actions", success(R"({"actions":[{"say":""},{"say":"hi"}]})"), "hi"},
        {"a place to which the user wants to be guided",
         success(R"({"answer":"go","intents":[{"intent_name":"NAV","slots":[{"slot_name":"other"},)"
                 R"({"slot_name":"user_nav_target","slot_values":[{"normalized_word":"gate 3"}]}]}]})"),
         R"(go, {"type":"NAV","destination":"gate 3"})"},
        {"a wish to be guided without a place",
         success(R"({"answer":"no","intents":[{"intent_name":"OTHER"},{"intent_name":"NAV"}]})"), "no"},
        {"an error", R"({"error_code":"err7","error_msg":"busy","data":""})", "error err7: busy"},
        {"a success without data", R"({"error_code":"suc0000"})", "error: Can't parse the response"},
        {"an answer of a wrong type", R"({"error_code":"suc0000","data":{"answer":{}}})",
         "error: Can't parse the response"},
        {"a web page", "<html>", "error: Can't parse the response"},
        {"nothing", "", "error: Can't parse the response"},
    };
    const auto session = Start();
    for (const auto& [what, response, result] : cases) {
        SCOPED_TRACE(what);
        Answer(Plain, response);
        Ask(*session);
        EXPECT_EQ(TakeResults(), Lines{result});

        Answer(Streamed, "data:" + response);
        AskForStream(*session);
        EXPECT_EQ(TakeResults(), Lines{result}) << "as a stream";
    }
}

TEST_F(SmartChatTest, StreamThatIsMissingOrCutOffGivesAnError) {
    const auto session = Start();
    // In a stream, "data:" would stand before the object.
    Answer(Streamed, R"({"error_code":"err7","error_msg":"no skill"})");
    AskForStream(*session);
    EXPECT_EQ(TakeResults(), Lines{"error err7: no skill"});

    server.AddFault(Streamed, {.cutAfter = 20});
    AskForStream(*session);
    EXPECT_THAT(TakeResults()[0], testing::StartsWith("error: "));
}

TEST_F(SmartChatTest, ClientAsksForAPictureOnceASecondUntilItIsReadyOrHasFailed) {
    // The server answers with the id of a task that makes the picture. Then it tells one status for each
    // request.
    Answer(Plain, R"({"error_code":"suc0000","data":{"task_id":"a&b"}})");
    Lines statuses;
    server.Route("GET", "/meta/client/api/ai/v1/smart/chat/text_to_img/task/info",
                 [&](const Request& request, Reply reply) {
                     EXPECT_EQ(request.Query("task_id"), "a&b");
                     reply.Send(R"({"error_code":"suc0000","data":{"img_url":"picture","task_status":")" +
                                statuses.at(0) + R"("}})");
                     statuses.erase(statuses.begin());
                 });
    const auto session = Start();
    for (const auto& [lastStatus, result] :
         {std::pair{"success", "picture from task a&b"}, {"fail", "error: check draw task failed"}}) {
        statuses = {"inProcess", "inProcess", lastStatus};
        const double start = app.clock.Time();
        Ask(*session);
        EXPECT_EQ(TakeResults(), Lines{result});
        EXPECT_GE(app.clock.Time() - start, 3) << "three requests must take three seconds";
    }
}

TEST_F(SmartChatTest, InternalEnvironmentSendsTheCookieOnlyToItsOwnServers) {
    Service().SetIsInternalEnv(true);
    RestApiManager::SetAccountId("ann");
    // Both servers answer with the cookie that they have received.
    const auto answerWithCookie = [](const Request& request, Reply reply) {
        reply.Send(R"({"error_code":"suc0000","data":{"answer":")" + request.Header("Cookie") + R"("}})");
    };
    server.Route("POST", "/ostrel/api/v2/vr/client/ai/smart/chat/text_to_text/assemble", answerWithCookie);
    server.Route("POST", "/ask", answerWithCookie);
    outside::LocalServer foreignServer;
    foreignServer.Route("POST", "/ask", answerWithCookie);
    foreignServer.Start();

    const std::string cookie = "vr-account-id=ann;X-telvovr-auth-token=";
    Ask(*Start());
    EXPECT_EQ(TakeResults(), Lines{cookie});
    Ask(*Start(server.Url("/ask")));
    EXPECT_EQ(TakeResults(), Lines{cookie});
    Ask(*Start(foreignServer.Url("/ask")));
    EXPECT_EQ(TakeResults(), Lines{""});
}

}  // namespace Telvo::Zuzi::QEL::test
