#include "client/ui/keyboard/input/DummyIMProvider.h"

#include "engine/base/Text.h"

namespace Telvo::VR::IME {

namespace {

/// Returns a page that offers the same word `count` times. When the user chooses it, it replaces the letters
/// in `pinyin`.
Page::Builder Repeat(int32_t count, const std::string& word, const std::string& pinyin) {
    Page::CandidateList candidates;
    for (int32_t i = 0; i < count; ++i) {
        candidates.push_back(CandidateInfo::Builder()
                                 .Word(word)
                                 .Pinyin(pinyin)
                                 .IndexInPage(i)
                                 .MatchLength(static_cast<int32_t>(engine::ToCodePoints(pinyin).size()))
                                 .Build());
    }
    return Page::Builder().PageSize(count).Candidates(std::move(candidates));
}

}  // namespace

std::shared_ptr<const Page> DummyIMProvider::Convert(const std::string& input) {
    return Repeat(PAGE_SIZE, "dummy", input).Input(input).Build();
}

std::shared_ptr<const Page> DummyIMProvider::HandleSelection(const std::string& compositionString,
                                                             int32_t pageNumber,
                                                             int32_t selectedIndexInPage) {
    if (!compositionString.empty()) return Convert(compositionString);

    // Offer words that may come next. Their text is the position of the chosen word.
    constexpr int32_t Count = 20;
    const std::string word = engine::Format("({0}, {1})", pageNumber, selectedIndexInPage);
    return Repeat(Count, word, /*pinyin=*/"").Build();
}

std::shared_ptr<const Page> DummyIMProvider::PageDown() {
    return Repeat(PAGE_SIZE, "dummy", /*pinyin=*/"").HasPrevPage(true).Build();
}

}  // namespace Telvo::VR::IME
