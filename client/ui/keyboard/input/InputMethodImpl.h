#pragma once

#include "client/ui/keyboard/input/CandidateSource.h"
#include "client/ui/keyboard/input/IInputMethodProvider.h"
#include "client/ui/keyboard/input/InputMethod.h"

namespace Telvo::VR::IME {

/// The logic of InputMethod. Contains the pinyin engine, and the pages of words that the engine has returned
/// so far.
class InputMethodImpl {
public:
    struct IMComponentFactory {
        static std::unique_ptr<IInputMethodProvider> CreateIMProvider();
        static std::unique_ptr<ICandidateSource> CreateCandidateSource();
    };

    /// Starts the pinyin engine, then tells `view` whether that has succeeded.
    explicit InputMethodImpl(IInputMethodView& view);

    bool HandleInput(const std::string& input);
    bool HandleSelection(const std::string& compositionString, int32_t pageNumber, int32_t indexInPage);
    std::shared_ptr<const CandidateInfo> GetCandidate();
    std::string GetPinyinSep(int32_t page, int32_t index) const;
    void ShutDown() { _imProvider->ShutDown(); }

private:
    void OnInitSuccess();
    void OnInitFail();
    std::shared_ptr<const CandidateInfo> OnRunOut();

    IInputMethodView& _view;
    std::unique_ptr<IInputMethodProvider> _imProvider;
    std::unique_ptr<ICandidateSource> _candidateSource;
};

}  // namespace Telvo::VR::IME
