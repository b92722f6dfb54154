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

/// Names of the two ways in which the speech recognition can search for text. `Any` finds any English
/// sentence, `Expected` only digits and the sentences from Expect().
constexpr char Any[] = "any", Expected[] = "expected";

/// Names to add to the dictionary of the speech recognition, with their phonemes.
constexpr std::pair<const char*, const char*> Names[] = {{"nollo", "N OW L OW"}, {"ostrel", "AO S T R AH L"}};

constexpr std::string_view Digits[] = {"zero", "one", "two",   "three", "four",
                                       "five", "six", "seven", "eight", "nine"};

std::vector<std::string> Words(const std::string& sentence) {
    std::string plain;
    for (const unsigned char c : sentence)
        plain += std::isalnum(c) || c == '\'' ? static_cast<char>(std::tolower(c)) : ' ';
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

}  // namespace

Recogniser::Recogniser() : m_decoder(nullptr, &ps_free) {
    const std::string folder = SPEECH_MODELS "/en-us/";
    const std::string model = folder + "en-us", words = folder + "cmudict-en-us.dict";
    // Search fewer candidates at a time than by default. That's a quarter faster, and the results are the
    // same.
    const std::unique_ptr<cmd_ln_t, int (*)(cmd_ln_t*)> settings(
        cmd_ln_init(nullptr, ps_args(), TRUE, "-hmm", model.c_str(), "-dict", words.c_str(), "-maxhmmpf",
                    "3000", "-maxwpf", "10", "-logfn", "/dev/null", nullptr),
        &cmd_ln_free_r);
    if (settings) m_decoder.reset(ps_init(settings.get()));
    if (!m_decoder || ps_set_lm_file(m_decoder.get(), Any, (folder + "en-us.lm.bin").c_str()) != 0)
        throw std::runtime_error("can't load the model for English speech from " + folder);
    for (const auto& [name, sounds] : Names) ps_add_word(m_decoder.get(), name, sounds, TRUE);
    Expect({});
}

Recogniser::~Recogniser() = default;

void Recogniser::Expect(const std::vector<std::string>& sentences) {
    if (sentences == m_expected && !m_sentences.empty()) return;
    m_expected = sentences;
    m_sentences.clear();
    const auto isKnown = [this](const std::string& word) {
        char* const sounds = ps_lookup_word(m_decoder.get(), word.c_str());
        ckd_free(sounds);
        return sounds != nullptr;
    };
    std::string grammar = "#JSGF V1.0;\ngrammar expected;\npublic <said> = <digits>";
    for (const std::string& sentence : sentences) {
        const std::vector<std::string> words = Words(sentence);
        if (words.empty() || !std::all_of(words.begin(), words.end(), isKnown)) continue;
        if (m_sentences.emplace(Join(words), sentence).second) grammar += " | " + Join(words);
    }
    // Don't make the rule <digits> recursive: the decoder would then also accept an expected sentence in the
    // middle of a number. `MostDigits` is enough for all numbers that users say.
    constexpr int MostDigits = 14;
    std::string digits = "<digit>";
    for (int i = 1; i < MostDigits; ++i) digits = "<digit> [" + digits + "]";
    grammar += ";\n<digits> = " + digits + ";\n<digit> = ";
    for (const std::string_view digit : Digits)
        grammar += (digit == Digits[0] ? "" : " | ") + std::string(digit);
    grammar += ";\n";
    ps_set_jsgf_string(m_decoder.get(), Expected, grammar.c_str());
}

Recogniser::SearchResult Recogniser::Decode(const char* search, std::span<const int16_t> recording) {
    ps_set_search(m_decoder.get(), search);
    ps_start_utt(m_decoder.get());
    ps_process_raw(m_decoder.get(), recording.data(), recording.size(), FALSE, TRUE);
    return EndSearch();
}

Recogniser::SearchResult Recogniser::EndSearch() {
    ps_decoder_t* const decoder = m_decoder.get();
    ps_end_utt(decoder);
    SearchResult result;
    if (const char* text = ps_get_hyp(decoder, &result.score)) result.text = text;
    result.frames = ps_get_n_frames(decoder);
    for (ps_seg_t* word = ps_seg_iter(decoder); word; word = ps_seg_next(word)) {
        // Skip silence and noise, which have names like "<sil>".
        if (!std::isalnum(static_cast<unsigned char>(ps_seg_word(word)[0]))) continue;
        int first = 0, last = 0;
        ps_seg_frames(word, &first, &last);
        result.spoken += last - first + 1;
    }
    return result;
}

std::string Recogniser::Recognise(std::span<const int16_t> recording) {
    return ChooseBetterText(Decode(Any, recording), recording);
}

std::string Recogniser::ChooseBetterText(const SearchResult& any, std::span<const int16_t> recording) {
    if (any.text.empty()) return "";
    const SearchResult expected = Decode(Expected, recording);
    // Take the expected sentence only if it covers nearly all that was said, and if its score is clearly
    // better. A small difference says nothing: the general model loses score with each word, because it
    // chooses from so many.
    constexpr int Margin = 4;
    const bool covers = expected.spoken * 100 > any.spoken * 85;
    const bool better = expected.score - any.score > Margin * expected.frames;
    if (!covers || !better || expected.text.empty()) return any.text;
    // Don't accept a long row of digits if the general model hasn't heard a single digit: nearly any sentence
    // can be mistaken for so many digits.
    constexpr size_t Many = 4;
    const std::vector<std::string> words = Words(expected.text), heard = Words(any.text);
    const bool isGuess =
        words.size() >= Many && std::ranges::all_of(words, IsDigit) && std::ranges::none_of(heard, IsDigit);
    return isGuess ? any.text : NormalSpelling(expected.text);
}

std::string Recogniser::NormalSpelling(const std::string& words) const {
    const auto sentence = m_sentences.find(words);
    if (sentence != m_sentences.end()) return sentence->second;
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
    if (std::exchange(m_listens, false)) ps_end_utt(m_decoder.get());
}

void Recogniser::StartSentence() {
    m_listens = true;
    m_speaks = false;
    m_sentence.clear();
    m_told.clear();
    ps_set_search(m_decoder.get(), Any);
    ps_start_utt(m_decoder.get());
}

std::optional<Recogniser::LiveText> Recogniser::RecogniseNext(std::span<const int16_t> part) {
    // `Before`: samples of silence to keep before a sentence. `Longest`: samples after which a sentence ends
    // even if the user goes on speaking.
    constexpr size_t Before = Rate, Longest = 30 * Rate;
    if (!m_listens) StartSentence();
    m_sentence.insert(m_sentence.end(), part.begin(), part.end());
    ps_process_raw(m_decoder.get(), part.data(), part.size(), FALSE, FALSE);
    int score = 0;
    const char* const text = ps_get_hyp(m_decoder.get(), &score);
    const bool speaks = ps_get_in_speech(m_decoder.get());
    m_speaks |= speaks || text;
    if ((m_speaks && !speaks) || m_sentence.size() > Longest) return Finish();
    if (!m_speaks && m_sentence.size() > Before)
        m_sentence.erase(m_sentence.begin(), m_sentence.end() - Before);
    if (!text || text == m_told) return std::nullopt;
    m_told = text;
    return LiveText{m_told};
}

std::optional<Recogniser::LiveText> Recogniser::Finish() {
    if (!m_listens) return std::nullopt;
    m_listens = false;
    const SearchResult any = EndSearch();
    const std::string text = m_speaks ? ChooseBetterText(any, m_sentence) : "";
    if (text.empty() && m_told.empty()) return std::nullopt;
    return LiveText{text, true};
}

}  // namespace outside::speech
