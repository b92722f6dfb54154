#pragma once

#include <functional>

#include "client/ui/keyboard/input/Page.h"
#include "engine/scene/Component.h"

namespace Telvo::VR::IME {

/// An input method engine. Finds words for typed letters, and returns them page by page.
class IInputMethodProvider {
public:
    virtual ~IInputMethodProvider() = default;
    /// Starts the input method engine, then calls `OnSuccess` or `OnFail`. The start-up tasks run on the
    /// component `monoObject`.
    virtual void Initialize(std::function<void()> OnSuccess, std::function<void()> OnFail,
                            engine::Component& monoObject) = 0;
    virtual void ShutDown() = 0;
    /// Returns the first page of words for the letters in `input`.
    virtual std::shared_ptr<const Page> Convert(const std::string& input) = 0;
    /// Returns the first page to show after the user has chosen a candidate. If letters are left in
    /// `compositionString`, the page has words for them, otherwise words that may come next.
    virtual std::shared_ptr<const Page> HandleSelection(const std::string& compositionString,
                                                        int32_t pageNumber, int32_t selectedIndexInPage) = 0;
    /// Returns the next page of the latest result; Page::EMPTY if there is none.
    virtual std::shared_ptr<const Page> PageDown() = 0;
};

}  // namespace Telvo::VR::IME
