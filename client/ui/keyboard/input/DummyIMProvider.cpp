#include "client/ui/keyboard/input/DummyIMProvider.h"

#include "engine/base/Text.h"

namespace Telvo::VR::IME {

namespace {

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
    constexpr int32_t Followers = 20;
    if (!compositionString.empty()) return Convert(compositionString);
    return Repeat(Followers, engine::Format("({0}, {1})", pageNumber, selectedIndexInPage), "").Build();
}

std::shared_ptr<const Page> DummyIMProvider::PageDown() {
    return Repeat(PAGE_SIZE, "dummy", "").HasPrevPage(true).Build();
}

}  // namespace Telvo::VR::IME
