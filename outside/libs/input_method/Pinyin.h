#pragma once

#include <libime/pinyin/pinyincontext.h>
#include <libime/pinyin/pinyinime.h>

#include <libime/core/prediction.h>
#include <optional>
#include <string>
#include <vector>

namespace input_method {

/// A word or a whole sentence, as the words that it is made of.
using Words = std::vector<std::string>;
std::string Joined(const Words& words);

/// Chinese for pinyin, and words that may follow, both the likeliest first.
class Pinyin {
public:
    /// Reads all data, so that no letter waits for it. Throws when there is none.
    Pinyin();

    /// Only what uses all letters.
    std::vector<Words> Convert(const std::string& letters);
    /// The letters of the last conversion, parted: "ni'hao".
    std::string Parted() const;

    std::vector<Words> Follow(const Words& words);

private:
    libime::PinyinIME m_engine;
    std::optional<libime::PinyinContext> m_context;
    libime::Prediction m_prediction;
};

}  // namespace input_method
