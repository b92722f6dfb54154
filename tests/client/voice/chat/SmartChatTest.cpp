#include "client/voice/chat/SmartChatHandler.h"
#include "tests/client/voice/chat/ChatTest.h"

namespace Telvo::Zuzi::QEL::test {

using outside::Reply;
using outside::Request;
using testing::HasSubstr;
using testing::Not;

/// The paths for answers that come at once, and for those that come in pieces.
constexpr const char* Plain = "/meta/client/api/ai/v1/smart/chat/text_to_text/assemble";
constexpr const char* Streamed = "/meta/client/api/ai/v1/smart/chat/text_to_text/assemble/stream";

/// Fixture for questions to the assistant. Each test sets how the server answers.
class SmartChatTest : public ChatTest {
protected:
    /// Starts a session with the skill "123". Collects its results.
    std::shared_ptr<ISmartChatSession> Start(const std::string& customUrl = "") {
        const auto session = CollectResults(Service().NewSmartChatSession());
        session->SetSkillId("123");
        session->SetCustomUrl(customUrl);
        session->Start();
        return session;
    }
};

TEST(ChatEvents, StreamGivesTheSameEventsWhereverItIsCut) {
    // Braces, quotes and "data:" inside a string don't count.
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

/// Fixture whose server answers the question "喷泉在哪里？" in two parts: "你}" and "好". The second part
/// comes 30 ms later.
class StreamedChatTest : public SmartChatTest {
protected:
    StreamedChatTest() {
        const std::string end = R"({"error_code":"suc0000","data":{"answer":"好","session_id":"s"}})";
        server.Route("POST", Streamed, [this, end](const Request& request, Reply reply) {
            EXPECT_EQ(request.body,
                      R"({"content":"喷泉在哪里？","skill_id":"123","extra":{"x":1},"slu_tags":["t"]})");
            reply.Write(R"(data:{"error_code":"suc0000","data":{"answer":"你}"}})");
            server.After(std::chrono::milliseconds(30), [=] {
                reply.Write("\n\ndata:{}\n\ndata:" + end + "\n\ndata:{\"error_code\":\"suc0000\"}");
                reply.End();
            });
        });
    }
    void Ask(ISmartChatSession::Received onReceived) {
        session->TextChat("喷泉在哪里？", {"t"}, R"({"x":1})", std::move(onReceived));
    }

    std::shared_ptr<ISmartChatSession> session = Start();
};

TEST_F(StreamedChatTest, AnswerGrowsWithEachPartAndIsNotLogged) {
    Lines answers;
    Ask([&](const std::string& text) { answers.push_back(text); });
    EXPECT_EQ(TakeResults(), Lines{"你}好|s|"});
    EXPECT_EQ(answers, (Lines{"你}", "你}好"}));
    EXPECT_THAT(log + serverLog, Not(testing::AnyOf(HasSubstr("喷泉"), HasSubstr("你}"))));
}

TEST_F(StreamedChatTest, SecondQuestionIsRefusedWhileOneRuns) {
    Ask([](const std::string&) {});
    session->TextChat("and", {}, "", nullptr);
    EXPECT_EQ(TakeResults(2), (Lines{"error : TextChat failed, previous not finished", "你}好|s|"}));
}

TEST_F(StreamedChatTest, SessionThatIsStoppedInItsOwnCallbackReportsNothingMore) {
    Ask([&](const std::string&) { session->Stop(); });
    const double end = app.clock.Time() + 3;
    EXPECT_TRUE(AwaitLong([&] { return app.clock.Time() > end; }));
    EXPECT_EQ(results, Lines{});
}

TEST_F(SmartChatTest, EachResponseGivesOneResult) {
    const auto success = [](const std::string& data) {
        return R"({"error_code":"suc0000","data":)" + data + "}";
    };
    struct Case {
        const char* what;
        std::string body, result;
    };
    const Case cases[] = {
        {"an answer with a session", success(R"({"answer":"hi","session_id":"s"})"), "hi|s|"},
        {"a number as the session's id", success(R"({"answer":"hi","session_id":7,"violation":"no"})"),
         "hi|7|"},
        {"no answer, but something to say", success(R"({"actions":[{"say":""},{"say":"b"}]})"), "b||"},
        {"a way to a place",
         success(R"({"answer":"go","intents":[{"intent_name":"NAV","slots":[{"slot_name":"other"},)"
                 R"({"slot_name":"user_nav_target","slot_values":[{"normalized_word":"gate 3"}]}]}]})"),
         R"(go||{"type":"NAV","destination":"gate 3"})"},
        {"a way without a place",
         success(R"({"answer":"no","intents":[{"intent_name":"OTHER"},{"intent_name":"NAV"}]})"), "no||"},
        {"an error", R"({"error_code":"err7","error_msg":"busy","data":""})", "error err7: busy"},
        {"a success without data", R"({"error_code":"suc0000"})", "error : Can't parse the response"},
        {"an answer of a wrong type", R"({"error_code":"suc0000","data":{"answer":{}}})",
         "error : Can't parse the response"},
        {"a web page", "<html>", "error : Can't parse the response"},
        {"nothing", "", "error : Can't parse the response"},
    };
    const auto session = Start();
    for (const bool streamed : {false, true}) {
        for (const Case& each : cases) {
            SCOPED_TRACE(std::string(each.what) + (streamed ? ", streamed" : ""));
            Answer(streamed ? Streamed : Plain, streamed ? "data:" + each.body : each.body);
            session->TextChat("?", {}, "no JSON",
                              streamed ? [](const std::string&) {} : ISmartChatSession::Received());
            EXPECT_EQ(TakeResults(), Lines{each.result});
        }
    }
    // The text "no JSON" counts as an empty object.
    EXPECT_THAT(server.Requests().back().body, HasSubstr(R"("extra":{},"slu_tags":[])"));
}

TEST_F(SmartChatTest, StreamThatIsMissingOrCutOffGivesAnError) {
    // There is no "data:" in front of the object.
    Answer(Streamed, R"({"error_code":"err7","error_msg":"no skill"})");
    const auto session = Start();
    session->TextChat("?", {}, "", [](const std::string&) {});
    EXPECT_EQ(TakeResults(), Lines{"error err7: no skill"});

    server.AddFault(Streamed, {.cutAfter = 20});
    session->TextChat("?", {}, "", [](const std::string&) {});
    EXPECT_THAT(TakeResults()[0], testing::StartsWith("error : "));
}

TEST_F(SmartChatTest, ClientAsksForAPictureOnceASecondUntilItIsReadyOrHasFailed) {
    // The server answers each question with a task. The first two times when the client asks for its status,
    // the picture is still being made. The third time, the status is `finalStatus`.
    Answer(Plain, R"({"error_code":"suc0000","data":{"task_id":"t&1"}})");
    int statusRequests = 0;
    std::string finalStatus;
    server.Route("GET", "/meta/client/api/ai/v1/smart/chat/text_to_img/task/info",
                 [&](const Request& request, Reply reply) {
                     EXPECT_EQ(request.Query("task_id"), "t&1");
                     const bool isReady = ++statusRequests % 3 == 0;
                     reply.Send(R"({"error_code":"suc0000","data":{"img_url":"u","task_status":")" +
                                (isReady ? finalStatus : "inProcess") + R"("}})");
                 });
    const auto session = Start();
    for (const auto& [status, result] :
         {std::pair{"success", "picture u t&1"}, {"fail", "error : check draw task failed"}}) {
        finalStatus = status;
        const double start = app.clock.Time();
        session->TextChat("画一张喷泉", {}, "", nullptr);
        EXPECT_EQ(TakeResults(), Lines{result});
        EXPECT_GE(app.clock.Time() - start, 3);
    }

    // A cancelled question gives no result, and makes room for the next one.
    session->TextChat("画一张喷泉", {}, "", nullptr);
    session->CancelChat();
    session->TextChat("画一张喷泉", {}, "", nullptr);
    EXPECT_EQ(TakeResults().size(), 1u);
}

TEST_F(SmartChatTest, OnlyTheProductsOwnServersGetTheUsersCookie) {
    Service().SetIsInternalEnv(true);
    RestApiManager::SetAccountId("7");
    // Both servers answer with the cookie that they have received.
    outside::LocalServer other;
    for (outside::LocalServer* each : {&other, &server}) {
        each->Route("POST", "/ask", [](const Request& request, Reply reply) {
            reply.Send(R"({"error_code":"suc0000","data":{"answer":")" + request.Header("Cookie") + R"("}})");
        });
    }
    other.Start();

    Start(server.Url("/ask"))->TextChat("?", {}, "", nullptr);
    EXPECT_EQ(TakeResults(), Lines{"vr-account-id=7;X-telvovr-auth-token=||"});
    Start(other.Url("/ask"))->TextChat("?", {}, "", nullptr);
    EXPECT_EQ(TakeResults(), Lines{"||"});
}

TEST_F(SmartChatTest, InternalEnvironmentUsesTheProductsOwnChat) {
    Service().SetIsInternalEnv(true);
    RestApiManager::SetAccountId("7");
    Answer("/ostrel/api/v2/vr/client/ai/smart/chat/text_to_text/assemble",
           R"({"error_code":"suc0000","data":{"answer":"own"}})");
    Start()->TextChat("?", {}, "", nullptr);
    EXPECT_EQ(TakeResults(), Lines{"own||"});
}

}  // namespace Telvo::Zuzi::QEL::test
