#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "outside/server/speech/Samples.h"

struct ps_decoder_s;

namespace outside::speech {

/// Recognises spoken English: digits, the sentences from Expect(), and most other sentences approximately.
///
/// An instance hears one voice at a time. It may be used on different threads, but only on one at a time.
/// Creating it takes a while, and 100 MB for its model. Recognising a long sentence takes a while, too. The
/// constructor throws std::runtime_error if there is no model.
class Recogniser {
public:
    Recogniser();
    ~Recogniser();

    /// Sets the sentences to expect besides numbers, in normal spelling. Sentences with unknown words are
    /// left out.
    void Expect(const std::vector<std::string>& sentences);

    /// Returns what was said in a whole recording. Numbers are written in digits ("472915"). Returns an empty
    /// string if nobody has spoken.
    std::string Recognise(std::span<const int16_t> recording);

    /// The current sentence of live speech: what was recognised so far, or the final text if it's finished.
    struct LiveText {
        std::string text;
        bool finished = false;
    };
    /// Adds the next part of live speech. Returns `std::nullopt` if the recognised text is the same as
    /// before.
    std::optional<LiveText> RecogniseNext(std::span<const int16_t> part);
    /// Ends live speech and returns its last sentence. Returns `std::nullopt` if there is none, or if it has
    /// already been returned as finished.
    std::optional<LiveText> Finish();
    /// Ends live speech without a result.
    void Cancel();

private:
    /// The result of running the decoder once over a whole recording. `score`: the closer it is to zero, the
    /// better the text fits. `frameCount`: length of the recording. `spokenFrames`: number of these frames
    /// in which a word is spoken.
    struct SearchResult {
        std::string text;
        int score = 0, frameCount = 0, spokenFrames = 0;
    };
    SearchResult Decode(const char* search, std::span<const int16_t> recording);
    SearchResult EndSearch();
    std::string PreferExpectedSentence(const SearchResult& general, std::span<const int16_t> recording);
    void StartSentence();
    std::string NormalSpelling(const std::string& words) const;

    std::unique_ptr<ps_decoder_s, int (*)(ps_decoder_s*)> m_decoder;
    std::vector<std::string> m_expected;
    /// The expected sentences in normal spelling, by their words in lower case.
    std::map<std::string, std::string> m_normalSpellings;

    // Live speech. `m_isListening`: whether a sentence is being recognised. `m_hasSpeechBegun`: whether the
    // user has begun to speak it. `m_lastText`: the text that RecogniseNext() has last returned for it.
    bool m_isListening = false, m_hasSpeechBegun = false;
    Samples m_sentenceSamples;
    std::string m_lastText;
};

}  // namespace outside::speech
