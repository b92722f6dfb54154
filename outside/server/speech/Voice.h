#pragma once

#include <string_view>

#include "outside/server/speech/Samples.h"

namespace outside::speech {

/// The number with which clients request the male voice. Any other number means the female voice.
constexpr int MaleVoice = 106;

/// How to speak a text. Speed, pitch and volume go from 0 to 15, and 5 is normal.
struct SynthesisOptions {
    bool woman = true;
    int speed = 5, pitch = 5, volume = 5;
};

/// The sound of a spoken text, and the time in seconds at which each of its phonemes starts. Phonemes have
/// other names in Chinese than in English.
struct Speech {
    struct Phoneme {
        double start;
        std::string name;
    };

    bool chinese = false;
    Samples samples;
    std::vector<Phoneme> phonemes;

    double Duration() const { return static_cast<double>(samples.size()) / Rate; }
};

/// Name of the thread on which Synthesise() has to run (see LocalServer::RunInBackground()).
constexpr char SpeakingThread[] = "speaking";

/// Returns whether the text contains a common Chinese character, from U+4000 to U+9FFF.
bool IsChinese(std::string_view text);

/// Speaks a text, in Chinese if it contains Chinese characters and otherwise in English. If nothing in it can
/// be spoken, the result has no samples. Throws std::runtime_error if there is no voice. This takes a while.
/// Only one thread may call it.
Speech Synthesise(const std::string& text, const SynthesisOptions& options = {});

}  // namespace outside::speech
