#pragma once

#include "client/ui/keyboard/AbstractKeyboard.h"
#include "client/ui/keyboard/pager/ICandidatePager.h"

namespace Telvo::VR::IME::Keyboard {

/// Collects letters, and has the strip show the Chinese words that they may stand for. A chosen word goes to
/// the field; any key that is no letter sends the letters there as they are.
class PinyinKeyboard : public AbstractKeyboard {
public:
    /// Without a strip it types, but offers no words.
    explicit PinyinKeyboard(ICandidatePager* candidatePager);
    ~PinyinKeyboard() override;

    void ProcessKeyDown(engine::ui::KeyCode code, char32_t c, uint32_t modifiers) override;
    void InputSequence(const std::string& input) override;
    void SetActive(bool active) override;
    void FinishInput(FinishAction action) override;
    void ClearInput() override;
    SupportedInputMethod GetCurrentInputMethod() const override { return SupportedInputMethod::PINYIN; }

    /// Letters wait for a word.
    bool IsComposing() const { return !_compositionString.empty(); }
    /// Types the waiting letters as they are.
    void FlushBuffer();

private:
    void OnCandidateClick(std::shared_ptr<const CandidateInfo> candidate);
    void Convert();
    void DeleteLetter();
    void HideWords();

    std::u32string _compositionString;
    engine::Ref<ICandidatePager> _candidatePager;
};

}  // namespace Telvo::VR::IME::Keyboard
