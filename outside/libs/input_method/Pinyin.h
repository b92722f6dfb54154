#pragma once

#include <libime/pinyin/pinyincontext.h>
#include <libime/pinyin/pinyinime.h>

#include <libime/core/prediction.h>
#include <optional>
#include <string>
#include <vector>

namespace input_method {

/// The words of a candidate, which may be a single word or a whole sentence.
using Words = std::vector<std::string>;
std::string JoinWords(const Words& words);

/// Converts pinyin to Chinese, and finds words that may follow. The most likely results come first.
class Pinyin {
public:
    /// Loads all data now, so that no input has to wait for it. Throws an exception if there is no data.
    Pinyin();

    /// Returns the words and sentences for which all `letters` stand, not only the first ones. The most
    /// likely come first.
    std::vector<Words> Convert(const std::string& letters);
    /// Returns the letters of the last conversion, split into syllables, such as "ni'hao".
    std::string Syllables() const;

    /// Returns words that may follow `words`, each as a candidate of its own.
    std::vector<Words> PredictNext(const Words& words);

private:
    libime::PinyinIME m_engine;
    std::optional<libime::PinyinContext> m_context;
    libime::Prediction m_prediction;
};

}  // namespace input_method
