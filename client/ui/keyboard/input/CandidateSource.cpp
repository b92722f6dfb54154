#include "client/ui/keyboard/input/CandidateSource.h"

namespace Telvo::VR::IME {

std::shared_ptr<const CandidateInfo> CandidateSource::GetNextCandidate(
    const std::function<std::shared_ptr<const CandidateInfo>()>& RequestMorePage) {
    if (_pages.empty()) return CandidateInfo::NONE;

    // `_globalIndex` words have been returned so far. All pages are as long as the first, except the last
    // one. If no words were found, the only page has the size 0: don't divide by it.
    const size_t pageSize = _pages.front()->PageSize;
    const size_t page = pageSize ? _globalIndex / pageSize : 0;
    const size_t indexInPage = pageSize ? _globalIndex % pageSize : _globalIndex;

    const bool needsNewPage = page >= _pages.size();
    if (needsNewPage) return _pages.back()->HasNextPage ? RequestMorePage() : CandidateInfo::NONE;

    const Page::CandidateList& candidates = _pages[page]->Candidates;
    if (indexInPage >= candidates.size()) return CandidateInfo::NONE;
    ++_globalIndex;
    return candidates[indexInPage];
}

bool CandidateSource::AddPage(std::shared_ptr<const Page> page) {
    if (page == Page::EMPTY) return false;
    _pages.push_back(std::move(page));
    return true;
}

void CandidateSource::Clear() {
    _pages.clear();
    _globalIndex = 0;
}

}  // namespace Telvo::VR::IME
