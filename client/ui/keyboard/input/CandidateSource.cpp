#include "client/ui/keyboard/input/CandidateSource.h"

namespace Telvo::VR::IME {

std::shared_ptr<const CandidateInfo> CandidateSource::GetNextCandidate(
    const std::function<std::shared_ptr<const CandidateInfo>()>& RequestMorePage) {
    if (_pages.empty()) return CandidateInfo::NONE;
    const size_t stride = _pages.front()->PageSize;
    const size_t page = stride ? _globalIndex / stride : 0;
    const size_t place = stride ? _globalIndex % stride : _globalIndex;
    if (page >= _pages.size()) return _pages.back()->HasNextPage ? RequestMorePage() : CandidateInfo::NONE;
    const Page::CandidateList& candidates = _pages[page]->Candidates;
    if (place >= candidates.size()) return CandidateInfo::NONE;
    ++_globalIndex;
    return candidates[place];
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
