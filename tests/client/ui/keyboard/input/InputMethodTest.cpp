#include "engine/device/Files.h"
#include "tests/client/ui/keyboard/input/InputTest.h"

namespace Telvo::VR::IME {

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

/// Fixture without an input method. Start() creates one, with the real pinyin engine unless the test has
/// called UseFakeEngine().
class InputMethodTest : public InputTest {
protected:
    const std::string shipped = BUILD_FOLDER "/content/config/Dict_Telvo";

    /// Copies the shipped dictionary to the test's folder, and makes the client use that copy. Returns its
    /// path.
    std::string UseOwnDictionary() {
        std::filesystem::create_directories(root + "/content/config");
        std::filesystem::copy(shipped, root + "/content/config/Dict_Telvo");
        engine::Settings::Get().content = root + "/content";
        return root + "/content/config/Dict_Telvo";
    }
    void StopAndClearLog() {
        host->Destroy();
        EXPECT_FALSE(InputMethod::IsReady());
        log.clear();
    }
};

TEST_F(InputMethodTest, FindsWordsForLettersAndNextWords) {
    ASSERT_TRUE(Start()) << testing::PrintToString(log);
    ASSERT_TRUE(InputMethod::HandleInput("women"));
    EXPECT_EQ(InputMethod::GetPinyinSep(0, 0), "wo'men");
    const auto first = InputMethod::GetCandidate();
    EXPECT_EQ(first->Word, "我们");
    EXPECT_EQ(first->MatchLength, 5);

    // After a word has been chosen, the engine suggests next words. They don't stand for typed letters.
    ASSERT_TRUE(InputMethod::HandleSelection("", first->PageNumber, first->IndexInPage));
    const auto next = InputMethod::GetCandidate();
    EXPECT_NE(next->Word, "");
    EXPECT_EQ(next->MatchLength, 0);
    EXPECT_TRUE(InputMethod::HandleSelection("", 0, 0));

    // Type a whole sentence letter by letter, then only its beginning, and then other words.
    const std::string sentence = "womenqubeijing";
    for (size_t i = 1; i <= sentence.size(); ++i) InputMethod::HandleInput(sentence.substr(0, i));
    EXPECT_EQ(InputMethod::GetCandidate()->Word, "我们去北京");
    EXPECT_TRUE(InputMethod::HandleSelection("", 0, 0));
    for (const auto& [letters, word] :
         {std::pair{"womenq", "我们去"}, {"Women", "我们"}, {"nihao", "你好"}}) {
        InputMethod::HandleInput(letters);
        EXPECT_EQ(InputMethod::GetCandidate()->Word, word);
    }

    // This letter isn't used in pinyin.
    InputMethod::HandleInput("é");
    EXPECT_EQ(InputMethod::GetCandidate(), CandidateInfo::NONE);
}

TEST_F(InputMethodTest, CandidatesComeInPagesOf48) {
    // `count` and `listed`: how many words the engine reports, and how many it really lists. `candidates` and
    // `withWord`: how many candidates there are, and how many of them have a word.
    struct Case {
        int count, listed;
        size_t candidates, withWord;
    };
    UseFakeEngine({});
    ASSERT_TRUE(Start());
    for (const Case& c : {Case{0, 0, 0, 0},
                          {48, 48, 48, 48},
                          {49, 49, 49, 49},
                          {96, 96, 96, 96},
                          {100, 100, 100, 100},
                          {5, 3, 5, 3}}) {
        SCOPED_TRACE(c.count);
        UseFakeEngine(Numbered(c.listed), c.count);
        EXPECT_TRUE(InputMethod::HandleInput("ni"));
        EXPECT_THAT(s_commands, ElementsAre("clear", "py26", "ni", "more"));

        const auto all = Rest();
        ASSERT_EQ(all.size(), c.candidates);
        size_t withWord = 0;
        for (size_t i = 0; i < all.size(); ++i) {
            withWord += !all[i]->Word.empty();
            EXPECT_EQ(all[i]->PageNumber * 48 + all[i]->IndexInPage, static_cast<int>(i));
            EXPECT_EQ(all[i]->MatchLength, all[i]->Word.empty() ? 0 : 2);
        }
        EXPECT_EQ(withWord, c.withWord);
    }

    // The word with index 5 on page 2 is word 2 * 48 + 5.
    UseFakeEngine(Numbered(150));
    InputMethod::HandleInput("ni");
    Rest();
    EXPECT_TRUE(InputMethod::HandleSelection("", 2, 5));
    EXPECT_EQ(s_commands.back(), "w101");
    EXPECT_EQ(InputMethod::GetPinyinSep(0, 0), "");
}

TEST_F(InputMethodTest, InvalidEngineResultGivesNoCandidates) {
    UseFakeEngine({});
    ASSERT_TRUE(Start());
    for (const char* result : {"", "secret", "[\"secret\"]", "{\"cands\":null,\"cand_count\":null}",
                               "{\"cands\":\"secret\",\"cand_count\":\"-3\"}", "{\"cand_count\":{}}"}) {
        s_result = result;
        EXPECT_TRUE(InputMethod::HandleInput("ni")) << result;
        EXPECT_EQ(InputMethod::GetCandidate(), CandidateInfo::NONE) << result;
        EXPECT_FALSE(InputMethod::HandleSelection("", 0, 0)) << result;
    }

    // Numbers in place of texts are converted, and fractions are cut off.
    s_result = R"({"codes":12,"cand_count":2.9,"cands":[7,"b"]})";
    InputMethod::HandleInput("ni");
    const auto words = Rest();
    ASSERT_EQ(words.size(), 2u);
    EXPECT_EQ(words[0]->Word, "7");
}

TEST_F(InputMethodTest, MoreThanTwentyLettersAreRefused) {
    UseFakeEngine({});
    ASSERT_TRUE(Start());
    log.clear();
    EXPECT_FALSE(InputMethod::HandleInput(std::string(21, 'a')));
    EXPECT_THAT(log, ElementsAre("input length out of range."));
}

TEST_F(InputMethodTest, TypedLettersAndWordsAreNotLogged) {
    std::string everything;
    engine::Logger::Shared().SetSink(
        [&](engine::Severity, std::string_view line) { everything += std::string(line) + "\n"; });
    // The user types "mima", and the engine finds "password".
    UseFakeEngine({"password"});
    host = engine::SceneObject::Create("Input");
    host->AddComponent<InputMethod>();
    app->RunUntil([] { return InputMethod::IsReady(); });
    InputMethod::HandleInput("mima");
    InputMethod::HandleSelection("", 0, 0);
    // An invalid result isn't logged either.
    s_result = "password";
    InputMethod::HandleInput("mima");

    EXPECT_THAT(everything, HasSubstr("***"));
    EXPECT_THAT(everything, Not(HasSubstr("mima")));
    EXPECT_THAT(everything, Not(HasSubstr("password")));
}

TEST_F(InputMethodTest, EngineStartsOnlyWithCompleteDictionary) {
    const std::string dictionary = UseOwnDictionary();
    ASSERT_TRUE(Start());
    StopAndClearLog();

    // If a shipped file can't be read, the copy from an earlier start stays in use.
    std::filesystem::remove(dictionary + "/en5.bin");
    EXPECT_TRUE(Start());
    EXPECT_EQ(log.size(), 1u);
    StopAndClearLog();

    // Without the dictionary's copy from an earlier start, the engine can't start, because the shipped file
    // "en5.bin" is missing.
    engine::Settings::Get().data = root + "/other";
    EXPECT_FALSE(Start());
    EXPECT_THAT(log, testing::Contains("input method engine initialization fail."));
    log.clear();
    EXPECT_FALSE(InputMethod::HandleInput("ni"));
    EXPECT_EQ(InputMethod::GetCandidate(), CandidateInfo::NONE);
    EXPECT_THAT(log, testing::Each("InputMethod has not been initialized successfully."));
    log.clear();

    // The engine can't start with a damaged file either.
    engine::files::Write(dictionary + "/en5.bin", "dictionary");
    EXPECT_FALSE(Start());
}

TEST_F(InputMethodTest, SecondInputMethodIsDisabled) {
    UseFakeEngine({"a"});
    ASSERT_TRUE(Start());
    const auto first = host;
    host = engine::SceneObject::Create("Second");
    const auto second = host->AddComponent<InputMethod>();
    EXPECT_FALSE(second->Enabled());
    EXPECT_EQ(log.size(), 1u);

    // Only the end of the first one ends the engine.
    host->Destroy();
    EXPECT_TRUE(InputMethod::HandleInput("ni"));
    first->Destroy();
    EXPECT_FALSE(InputMethod::IsReady());
}

}  // namespace

}  // namespace Telvo::VR::IME
