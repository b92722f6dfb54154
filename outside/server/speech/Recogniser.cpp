#include "outside/server/speech/Recogniser.h"

#include <pocketsphinx.h>

#include <algorithm>
#include <cctype>
#include <iterator>
#include <sstream>
#include <stdexcept>
#include <utility>

namespace outside::speech {

namespace {

/// Names of the two ways in which the speech recognition can search for text. `GeneralSearch` finds any
/// English sentence, `ExpectedSearch` only digits and the sentences from Expect().
constexpr char GeneralSearch[] = "any", ExpectedSearch[] = "expected";

/// Names to add to the dictionary of the speech recognition, with their phonemes.
constexpr std::pair<const char*, const char*> Names[] = {{"nollo", "N OW L OW"}, {"ostrel", "AO S T R AH L"}};

constexpr std::string_view Digits[] = {"zero", "one", "two",   "three", "four",
                                       "five", "six", "seven", "eight", "nine"};

/// Returns the words of a sentence in lower case, without punctuation.
std::vector<std::string> Words(const std::string& sentence) {
    std::string plain;
    for (const unsigned char c : sentence) {
        const bool isPartOfWord = std::isalnum(c) || c == '\'';
        plain += isPartOfWord ? static_cast<char>(std::tolower(c)) : ' ';
    }
    std::istringstream words(plain);
    return {std::istream_iterator<std::string>(words), {}};
}

bool IsDigit(const std::string& word) {
    return std::find(std::begin(Digits), std::end(Digits), word) != std::end(Digits);
}

std::string Join(const std::vector<std::string>& words) {
    std::string text;
    for (const std::string& word : words) text += (text.empty() ? "" : " ") + word;
    return text;
}

/// Returns the grammar rules for numbers, which are spoken digit by digit.
std::string DigitRules() {
    // Don't make the rule <digits> recursive: the decoder would then also accept an expected sentence in the
    // middle of a number. `MostDigits` is enough for all numbers that users say.
    constexpr int MostDigits = 14;
    // With three digits, the rule would be "<digit> [<digit> [<digit>]]".
    std::string digits = "<digit>";
    for (int i = 1; i < MostDigits; ++i) digits = "<digit> [" + digits + "]";

    std::string digit;
    for (const std::string_view name : Digits) digit += (digit.empty() ? "" : " | ") + std::string(name);
    return "<digits> = " + digits + ";\n<digit> = " + digit + ";\n";
}

}  // namespace

/// Loads the model for English speech, which takes a while.
Recogniser::Recogniser() : m_decoder(nullptr, &ps_free) {
    const std::string folder = SPEECH_MODELS "/en-us/";
    const std::string model = folder + "en-us", words = folder + "cmudict-en-us.dict";
    // Search fewer candidates at a time than by default. That's a quarter faster, and the results are the
    // same.
    const std::unique_ptr<cmd_ln_t, int (*)(cmd_ln_t*)> settings(
        cmd_ln_init(/*inout_cmdln=*/nullptr, ps_args(), /*strict=*/TRUE, "-hmm", model.c_str(), "-dict",
                    words.c_str(), "-maxhmmpf", "3000", "-maxwpf", "10", "-logfn", "/dev/null", nullptr),
        &cmd_ln_free_r);
    if (settings) m_decoder.reset(ps_init(settings.get()));
    if (!m_decoder || ps_set_lm_file(m_decoder.get(), GeneralSearch, (folder + "en-us.lm.bin").c_str()) != 0)
        throw std::runtime_error("can't load the model for English speech from " + folder);
    for (const auto& [name, sounds] : Names) ps_add_word(m_decoder.get(), name, sounds, /*update=*/TRUE);
    // Until there are sentences to expect, `ExpectedSearch` finds only numbers.
    Expect({});
}

Recogniser::~Recogniser() = default;

void Recogniser::Expect(const std::vector<std::string>& sentences) {
    // Don't compare only with `m_expected`: it equals the empty list that the constructor passes, but there's
    // no grammar yet.
    const bool isUnchanged = sentences == m_expected && !m_normalSpellings.empty();
    if (isUnchanged) return;
    m_expected = sentences;
    m_normalSpellings.clear();

    const auto isKnown = [this](const std::string& word) {
        char* const sounds = ps_lookup_word(m_decoder.get(), word.c_str());
        ckd_free(sounds);
        return sounds != nullptr;
    };
    std::string grammar = "#JSGF V1.0;\ngrammar expected;\npublic <said> = <digits>";
    for (const std::string& sentence : sentences) {
        const std::vector<std::string> words = Words(sentence);
        if (words.empty() || !std::all_of(words.begin(), words.end(), isKnown)) continue;
        const std::string text = Join(words);
        const bool isNew = m_normalSpellings.emplace(text, sentence).second;
        if (isNew) grammar += " | " + text;
    }
    grammar += ";\n" + DigitRules();
    ps_set_jsgf_string(m_decoder.get(), ExpectedSearch, grammar.c_str());
}

/// Searches for the text of a whole recording. `search`: GeneralSearch or ExpectedSearch.
Recogniser::SearchResult Recogniser::Decode(const char* search, std::span<const int16_t> recording) {
    ps_set_search(m_decoder.get(), search);
    ps_start_utt(m_decoder.get());
    ps_process_raw(m_decoder.get(), recording.data(), recording.size(), /*no_search=*/FALSE,
                   /*full_utt=*/TRUE);
    return EndSearch();
}

/// Ends the current search and returns its result.
Recogniser::SearchResult Recogniser::EndSearch() {
    ps_decoder_t* const decoder = m_decoder.get();
    ps_end_utt(decoder);
    SearchResult result;
    if (const char* text = ps_get_hyp(decoder, &result.score)) result.text = text;
    result.frameCount = ps_get_n_frames(decoder);
    for (ps_seg_t* word = ps_seg_iter(decoder); word; word = ps_seg_next(word)) {
        // Skip silence and noise, which have names like "<sil>".
        if (!std::isalnum(static_cast<unsigned char>(ps_seg_word(word)[0]))) continue;
        int first = 0, last = 0;
        ps_seg_frames(word, &first, &last);
        result.spokenFrames += last - first + 1;
    }
    return result;
}

std::string Recogniser::Recognise(std::span<const int16_t> recording) {
    return PreferExpectedSentence(Decode(GeneralSearch, recording), recording);
}

/// Returns the expected sentence or number that was said in the recording. If none fits clearly better than
/// `general`, the result of GeneralSearch, returns the text of `general`.
std::string Recogniser::PreferExpectedSentence(const SearchResult& general,
                                               std::span<const int16_t> recording) {
    if (general.text.empty()) return "";
    const SearchResult expected = Decode(ExpectedSearch, recording);

    // Take the expected sentence only if it covers nearly all that was said, and if its score is clearly
    // better. A small difference says nothing: the general model's score gets lower with each word, because
    // it has so many words to choose from.
    constexpr int MarginPerFrame = 4;
    const bool coversSpeech = expected.spokenFrames * 100 > general.spokenFrames * 85;
    const bool isBetter = expected.score - general.score > MarginPerFrame * expected.frameCount;
    if (!coversSpeech || !isBetter || expected.text.empty()) return general.text;

    // Don't accept a long row of digits if the general model hasn't heard a single digit: nearly any sentence
    // can be mistaken for so many digits.
    constexpr size_t LongRow = 4;
    const std::vector<std::string> expectedWords = Words(expected.text), generalWords = Words(general.text);
    const bool isGuess = expectedWords.size() >= LongRow && std::ranges::all_of(expectedWords, IsDigit) &&
                         std::ranges::none_of(generalWords, IsDigit);
    return isGuess ? general.text : NormalSpelling(expected.text);
}

/// Returns the normal spelling of a text that the search `ExpectedSearch` has found. It's either one of the
/// expected sentences or a number.
std::string Recogniser::NormalSpelling(const std::string& words) const {
    const auto sentence = m_normalSpellings.find(words);
    if (sentence != m_normalSpellings.end()) return sentence->second;

    std::string digits;
    for (const std::string& word : Words(words)) {
        const auto digit = std::find(std::begin(Digits), std::end(Digits), word);
        if (digit == std::end(Digits)) return words;
        digits += static_cast<char>('0' + (digit - std::begin(Digits)));
    }
    return digits;
}

// ---- Live speech

void Recogniser::Cancel() {
    if (!m_isListening) return;
    m_isListening = false;
    ps_end_utt(m_decoder.get());
}

/// Prepares for the next sentence of live speech.
void Recogniser::StartSentence() {
    m_isListening = true;
    m_hasSpeechBegun = false;
    m_sentenceSamples.clear();
    m_lastText.clear();
    ps_set_search(m_decoder.get(), GeneralSearch);
    ps_start_utt(m_decoder.get());
}

std::optional<Recogniser::LiveText> Recogniser::RecogniseNext(std::span<const int16_t> part) {
    // `SilenceBefore`: samples of silence to keep before a sentence. `LongestSentence`: samples after which a
    // new sentence begins even if the user goes on speaking.
    constexpr size_t SilenceBefore = Rate, LongestSentence = 30 * Rate;
    if (!m_isListening) StartSentence();
    m_sentenceSamples.insert(m_sentenceSamples.end(), part.begin(), part.end());
    ps_process_raw(m_decoder.get(), part.data(), part.size(), /*no_search=*/FALSE, /*full_utt=*/FALSE);

    int unusedScore = 0;
    const char* const text = ps_get_hyp(m_decoder.get(), &unusedScore);
    const bool isSpeaking = ps_get_in_speech(m_decoder.get());
    if (isSpeaking || text) m_hasSpeechBegun = true;
    const bool hasSpeechEnded = m_hasSpeechBegun && !isSpeaking;
    if (hasSpeechEnded || m_sentenceSamples.size() > LongestSentence) return Finish();

    // While the user is silent, keep only the latest samples.
    if (!m_hasSpeechBegun && m_sentenceSamples.size() > SilenceBefore)
        m_sentenceSamples.erase(m_sentenceSamples.begin(), m_sentenceSamples.end() - SilenceBefore);

    if (!text || text == m_lastText) return std::nullopt;
    m_lastText = text;
    return LiveText{m_lastText};
}

std::optional<Recogniser::LiveText> Recogniser::Finish() {
    if (!m_isListening) return std::nullopt;
    m_isListening = false;
    const SearchResult general = EndSearch();
    const std::string text = m_hasSpeechBegun ? PreferExpectedSentence(general, m_sentenceSamples) : "";
    // If RecogniseNext() has returned a text for this sentence, also return the sentence's end, even if the
    // final text is empty.
    if (text.empty() && m_lastText.empty()) return std::nullopt;
    return LiveText{.text = text, .finished = true};
}

}  // namespace outside::speech
