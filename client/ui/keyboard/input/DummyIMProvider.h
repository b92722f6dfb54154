#pragma once

#include "client/ui/keyboard/input/IInputMethodProvider.h"

namespace Telvo::VR::IME {

/// Returns fixed words, to try out the keyboard without the pinyin engine.
class DummyIMProvider : public IInputMethodProvider {
public:
    static constexpr int32_t PAGE_SIZE = 48;

    void Initialize(std::function<void()> OnSuccess, std::function<void()>, engine::Component&) override {
        OnSuccess();
    }
    void ShutDown() override {}
    std::shared_ptr<const Page> Convert(const std::string& input) override;
    std::shared_ptr<const Page> HandleSelection(const std::string& compositionString, int32_t pageNumber,
                                                int32_t selectedIndexInPage) override;
    std::shared_ptr<const Page> PageDown() override;
};

}  // namespace Telvo::VR::IME
