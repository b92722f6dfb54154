#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "outside/server/speech/Samples.h"

struct ps_decoder_s;

namespace outside::speech {

/// Understands spoken English: digits, the sentences that it expects, and most others nearly.
///
/// It hears one voice at a time. Loading its model takes a while and 100 MB, as does each long sentence; it
/// may move from thread to thread. Throws std::runtime_error when there is no model.
class Ear {
public:
    Ear();
    ~Ear();

    /// Sentences as people write them. One with a word that the ear doesn't know is left out.
    void Expect(const std::vector<std::string>& sentences);

    /// What was said; digits as such ("472915"). Empty when nobody has spoken.
    std::string Hear(std::span<const int16_t> recording);

    /// Of a speech that goes on: what its present sentence is so far, or is in the end.
    struct Heard {
        std::string text;
        bool finished = false;
    };
    /// The next part of the speech. None: there is nothing else to say than before.
    std::optional<Heard> Listen(std::span<const int16_t> part);
    /// The end of the speech. None when its last sentence has been told.
    std::optional<Heard> Finish();
    /// The same for a speech that nobody asks about any more.
    void Forget();

private:
    /// One look at a whole recording. The score is better the nearer to zero it is.
    struct Look {
        std::string text;
        int score = 0, frames = 0, spoken = 0;
    };
    Look Decode(const char* search, std::span<const int16_t> recording);
    /// What the present search has come to.
    Look End();
    /// Between what the general model has heard in the recording and the expected sentences.
    std::string Choose(const Look& any, std::span<const int16_t> recording);
    void StartSentence();
    std::string Write(const std::string& words) const;

    std::unique_ptr<ps_decoder_s, int (*)(ps_decoder_s*)> m_decoder;
    std::vector<std::string> m_expected;
    /// By their plain words.
    std::map<std::string, std::string> m_sentences;

    // Of a speech that goes on:
    bool m_listens = false, m_speaks = false;
    Samples m_sentence;
    std::string m_told;
};

}  // namespace outside::speech
