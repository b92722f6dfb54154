#pragma once

#include <functional>

#include "client/ui/keyboard/input/Page.h"
#include "engine/scene/Component.h"

namespace Telvo::VR::IME {

/// An engine that finds words for letters, a page at a time.
class IInputMethodProvider {
public:
    virtual ~IInputMethodProvider() = default;
    /// Calls one of the two when the engine has started or failed. Its tasks run on `monoObject`.
    virtual void Initialize(std::function<void()> OnSuccess, std::function<void()> OnFail,
                            engine::Component& monoObject) = 0;
    virtual void ShutDown() = 0;
    /// The first page for these letters.
    virtual std::shared_ptr<const Page> Convert(const std::string& input) = 0;
    /// What to show after the candidate at this place was chosen and `compositionString` was left.
    virtual std::shared_ptr<const Page> HandleSelection(const std::string& compositionString,
                                                        int32_t pageNumber, int32_t selectedIndexInPage) = 0;
    /// The next page of the latest result, or Page::EMPTY.
    virtual std::shared_ptr<const Page> PageDown() = 0;
};

}  // namespace Telvo::VR::IME
