#pragma once

#include "client/ui/keyboard/input/CandidateInfo.h"
#include "engine/base/Delegate.h"

namespace Telvo::VR::IME::Keyboard {

/// The strip with the words to choose from, as the pinyin keyboard sees it.
class ICandidatePager {
public:
    using CandidateHandler = engine::Delegate<void(std::shared_ptr<const CandidateInfo>)>;

    virtual ~ICandidatePager() = default;
    /// Gets each candidate that is clicked.
    virtual const CandidateHandler& OnCandidateClickDelegate() const = 0;
    virtual void SetOnCandidateClickDelegate(CandidateHandler handler) = 0;
    virtual void Show() = 0;
    virtual void Hide() = 0;
    virtual bool IsActive() const = 0;
    /// Shows the input method's candidates from the first one on.
    virtual void UpdateWords() = 0;
};

}  // namespace Telvo::VR::IME::Keyboard
