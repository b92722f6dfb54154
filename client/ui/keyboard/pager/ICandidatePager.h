#pragma once

#include "client/ui/keyboard/input/CandidateInfo.h"
#include "engine/base/Delegate.h"

namespace Telvo::VR::IME::Keyboard {

/// Interface through which the pinyin keyboard uses the candidate strip, which shows the words to choose
/// from.
class ICandidatePager {
public:
    using CandidateHandler = engine::Delegate<void(std::shared_ptr<const CandidateInfo>)>;

    virtual ~ICandidatePager() = default;
    /// The next two functions get and set the handler that is called with each clicked word.
    virtual const CandidateHandler& OnCandidateClickDelegate() const = 0;
    virtual void SetOnCandidateClickDelegate(CandidateHandler handler) = 0;
    virtual void Show() = 0;
    virtual void Hide() = 0;
    virtual bool IsActive() const = 0;
    /// Shows the words that the input method currently offers, starting with the first one.
    virtual void UpdateWords() = 0;
};

}  // namespace Telvo::VR::IME::Keyboard
