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
    /// Tells the input method that the user has chosen a word, and that no typed letters are left.
    static bool ChooseWord(int page, int index) {
        return InputMethod::HandleSelection(/*compositionString=*/"", page, index);
    }
    /// Creates an input method whose engine finds these words for every input.
    void StartWithFakeEngine(const Lines& words = {}) {
        UseFakeEngine(words);
        ASSERT_TRUE(Start());
    }
};

TEST_F(InputMethodTest, FindsWordsForLettersAndNextWords) {
    ASSERT_TRUE(Start()) << testing::PrintToString(log);
    ASSERT_TRUE(InputMethod::HandleInput("women"));
    EXPECT_EQ(InputMethod::GetPinyinSep(/*page=*/0, /*index=*/0), "wo'men");
    const auto first = InputMethod::GetCandidate();
    EXPECT_EQ(first->Word, "我们");
    EXPECT_EQ(first->MatchLength, 5);  // the word stands for all five letters

    // After a word has been chosen, the engine suggests next words. They stand for no typed letters.
    ASSERT_TRUE(ChooseWord(/*page=*/0, /*index=*/0));
    const auto next = InputMethod::GetCandidate();
    EXPECT_NE(next->Word, "");
    EXPECT_EQ(next->MatchLength, 0);
    EXPECT_TRUE(ChooseWord(/*page=*/0, /*index=*/0));

    // Type a whole sentence letter by letter, and choose it. Then type other letters.
    const std::string sentence = "womenqubeijing";
    for (size_t length = 1; length <= sentence.size(); ++length)
        InputMethod::HandleInput(sentence.substr(0, length));
    EXPECT_EQ(InputMethod::GetCandidate()->Word, "我们去北京");
    EXPECT_TRUE(ChooseWord(/*page=*/0, /*index=*/0));
    for (const auto& [letters, word] :
         {std::pair{"womenq", "我们去"}, {"Women", "我们"}, {"nihao", "你好"}}) {
        InputMethod::HandleInput(letters);
        EXPECT_EQ(InputMethod::GetCandidate()->Word, word);
    }
    InputMethod::HandleInput("é");  // no letter of pinyin
    EXPECT_EQ(InputMethod::GetCandidate(), CandidateInfo::NONE);
}

TEST_F(InputMethodTest, CandidatesComeInPagesOf48) {
    StartWithFakeEngine();
    for (const int count : {0, 48, 49, 96, 100}) {
        SCOPED_TRACE(count);
        UseFakeEngine(NumberedWords(count));
        EXPECT_TRUE(InputMethod::HandleInput("ni"));

        const auto candidates = TakeCandidates();
        ASSERT_EQ(candidates.size(), static_cast<size_t>(count));
        for (int i = 0; i < count; ++i) {
            const CandidateInfo& candidate = *candidates[static_cast<size_t>(i)];
            EXPECT_EQ(candidate.Word, "w" + std::to_string(i));
            EXPECT_EQ(candidate.PageNumber, i / 48);
            EXPECT_EQ(candidate.IndexInPage, i % 48);
            EXPECT_EQ(candidate.MatchLength, 2);  // the letters "ni"
        }
    }
}

TEST_F(InputMethodTest, MissingWordsBecomeEmptyCandidates) {
    StartWithFakeEngine();
    UseFakeEngine({"a", "b", "c"}, /*count=*/5);
    EXPECT_TRUE(InputMethod::HandleInput("ni"));

    Lines words;
    std::vector<int> matchLengths;
    for (const auto& candidate : TakeCandidates()) {
        words.push_back(candidate->Word);
        matchLengths.push_back(candidate->MatchLength);
    }
    EXPECT_THAT(words, ElementsAre("a", "b", "c", "", ""));
    EXPECT_THAT(matchLengths, ElementsAre(2, 2, 2, 0, 0));
}

TEST_F(InputMethodTest, EngineGetsTheLettersAndTheChosenWord) {
    StartWithFakeEngine(NumberedWords(150));
    InputMethod::HandleInput("ni");
    // "py26" is pinyin on a full keyboard. Without "more", the engine lists only the first words.
    EXPECT_THAT(s_engineCommands, ElementsAre("clear", "py26", "ni", "more"));

    TakeCandidates();
    EXPECT_TRUE(ChooseWord(/*page=*/2, /*index=*/5));
    EXPECT_EQ(s_engineCommands.back(), "w101");  // 2 * 48 + 5
    // The words that may come next have no pinyin.
    EXPECT_EQ(InputMethod::GetPinyinSep(/*page=*/0, /*index=*/0), "");
}

TEST_F(InputMethodTest, InvalidEngineResultGivesNoCandidates) {
    StartWithFakeEngine();
    for (const char* result : {"", "text", "[\"text\"]", "{\"cands\":null,\"cand_count\":null}",
                               "{\"cands\":\"text\",\"cand_count\":\"-3\"}", "{\"cand_count\":{}}"}) {
        SCOPED_TRACE(result);
        s_engineResult = result;
        EXPECT_TRUE(InputMethod::HandleInput("ni"));
        EXPECT_EQ(InputMethod::GetCandidate(), CandidateInfo::NONE);
        EXPECT_FALSE(ChooseWord(/*page=*/0, /*index=*/0));
    }
}

TEST_F(InputMethodTest, NumbersInEngineResultAreConverted) {
    StartWithFakeEngine();
    s_engineResult = R"({"codes":12,"cand_count":2.9,"cands":[7,"b"]})";
    InputMethod::HandleInput("ni");
    const auto candidates = TakeCandidates();
    ASSERT_EQ(candidates.size(), 2u);
    EXPECT_EQ(candidates[0]->Word, "7");
}

TEST_F(InputMethodTest, MoreThanTwentyLettersAreRefused) {
    StartWithFakeEngine();
    EXPECT_FALSE(InputMethod::HandleInput(std::string(21, 'a')));
    EXPECT_THAT(log, ElementsAre("input length out of range."));
}

TEST_F(InputMethodTest, TypedLettersAndFoundWordsAreNotLogged) {
    std::string everything;
    engine::Logger::Shared().SetSink(
        [&](engine::Severity, std::string_view line) { everything += std::string(line) + "\n"; });
    StartWithFakeEngine({"password"});
    InputMethod::HandleInput("mima");
    ChooseWord(/*page=*/0, /*index=*/0);
    s_engineResult = "password";  // invalid, since it's no JSON
    InputMethod::HandleInput("mima");

    EXPECT_THAT(everything, HasSubstr("***"));
    EXPECT_THAT(everything, Not(HasSubstr("mima")));
    EXPECT_THAT(everything, Not(HasSubstr("password")));
}

TEST_F(InputMethodTest, EngineStartsOnlyWithCompleteDictionary) {
    const std::string dictionary = UseOwnDictionary();
    ASSERT_TRUE(Start());
    host->Destroy();
    EXPECT_FALSE(InputMethod::IsReady());

    // The copy that the first start has made replaces a missing file.
    std::filesystem::remove(dictionary + "/en5.bin");
    EXPECT_TRUE(Start());
    EXPECT_THAT(log, ElementsAre(HasSubstr("en5.bin can't be read")));
    host->Destroy();

    // In another data folder, there is no such copy.
    engine::Settings::Get().data = root + "/other";
    EXPECT_FALSE(Start());
    EXPECT_THAT(log, testing::Contains("input method engine initialization fail."));
    log.clear();
    EXPECT_FALSE(InputMethod::HandleInput("ni"));
    EXPECT_EQ(InputMethod::GetCandidate(), CandidateInfo::NONE);
    EXPECT_THAT(log, testing::Each("InputMethod has not been initialized successfully."));

    // With a damaged file, the engine can't start either.
    log.clear();
    engine::files::Write(dictionary + "/en5.bin", "damaged");
    EXPECT_FALSE(Start());
}

TEST_F(InputMethodTest, SecondInputMethodIsDisabledAndLeavesTheEngineRunning) {
    StartWithFakeEngine();
    engine::SceneObject* secondHost = engine::SceneObject::Create("Second");
    EXPECT_FALSE(secondHost->AddComponent<InputMethod>()->Enabled());
    EXPECT_EQ(log.size(), 1u);

    secondHost->Destroy();
    EXPECT_TRUE(InputMethod::HandleInput("ni"));
    host->Destroy();
    EXPECT_FALSE(InputMethod::IsReady());
}

}  // namespace

}  // namespace Telvo::VR::IME
