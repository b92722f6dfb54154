#include "client/ui/keyboard/input/InputMethodImpl.h"

#include "client/ui/keyboard/input/PinyinIMProvider.h"
#include "engine/base/Log.h"

namespace Telvo::VR::IME {

std::unique_ptr<IInputMethodProvider> InputMethodImpl::IMComponentFactory::CreateIMProvider() {
    return std::make_unique<PinyinIMProvider>();
}

std::unique_ptr<ICandidateSource> InputMethodImpl::IMComponentFactory::CreateCandidateSource() {
    return std::make_unique<CandidateSource>();
}

InputMethodImpl::InputMethodImpl(IInputMethodView& view)
    : _view(view), _imProvider(IMComponentFactory::CreateIMProvider()) {
    _imProvider->Initialize([this] { OnInitSuccess(); }, [this] { OnInitFail(); }, _view.GetMonoContext());
}

void InputMethodImpl::OnInitSuccess() {
    if (!_candidateSource) _candidateSource = IMComponentFactory::CreateCandidateSource();
    _view.InitSuccess();
}

void InputMethodImpl::OnInitFail() {
    engine::LogError("input method engine initialization fail.");
    _view.InitFail();
}

bool InputMethodImpl::HandleInput(const std::string& input) {
    _candidateSource->Clear();
    return _candidateSource->AddPage(_imProvider->Convert(input));
}

bool InputMethodImpl::HandleSelection(const std::string& compositionString, int32_t pageNumber,
                                      int32_t indexInPage) {
    _candidateSource->Clear();
    return _candidateSource->AddPage(
        _imProvider->HandleSelection(compositionString, pageNumber, indexInPage));
}

std::shared_ptr<const CandidateInfo> InputMethodImpl::GetCandidate() {
    return _candidateSource->GetNextCandidate([this] { return OnRunOut(); });
}

/// Called when all pages are used up. Gets the next page from the pinyin engine. Returns its first word, or
/// CandidateInfo::NONE if there is no further page.
std::shared_ptr<const CandidateInfo> InputMethodImpl::OnRunOut() {
    const bool hasNewPage = _candidateSource->AddPage(_imProvider->PageDown());
    return hasNewPage ? GetCandidate() : CandidateInfo::NONE;
}

std::string InputMethodImpl::GetPinyinSep(int32_t page, int32_t index) const {
    const auto& pages = _candidateSource->GetPages();
    if (page < 0 || index < 0 || static_cast<size_t>(page) >= pages.size()) return "";
    const Page::CandidateList& candidates = pages[page]->Candidates;
    return static_cast<size_t>(index) < candidates.size() ? candidates[index]->Pinyin : "";
}

}  // namespace Telvo::VR::IME
