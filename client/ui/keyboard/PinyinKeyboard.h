#pragma once

#include "client/ui/keyboard/AbstractKeyboard.h"
#include "client/ui/keyboard/pager/ICandidatePager.h"

namespace Telvo::VR::IME::Keyboard {

/// The input method for Chinese. Collects typed letters, and shows the words that they can stand for in the
/// candidate strip. When the user chooses a word, it goes to the text field. The Return key, and characters
/// other than letters, send the collected letters to the field as they are.
class PinyinKeyboard : public AbstractKeyboard {
public:
    /// `candidatePager` is the strip that shows the words. If it's null, the user can type, but not choose
    /// words.
    explicit PinyinKeyboard(ICandidatePager* candidatePager);
    ~PinyinKeyboard() override;

    void ProcessKeyDown(engine::ui::KeyCode code, char32_t c, uint32_t modifiers) override;
    void InputSequence(const std::string& input) override;
    void SetActive(bool active) override;
    void FinishInput(FinishAction action) override;
    void ClearInput() override;
    SupportedInputMethod GetCurrentInputMethod() const override { return SupportedInputMethod::PINYIN; }

    /// Returns whether there are pinyin letters that the user hasn't turned into words yet.
    bool IsComposing() const { return !_compositionString.empty(); }
    /// Sends the collected pinyin letters to the text field as they are, without turning them into words.
    void FlushBuffer();

private:
    void OnCandidateClick(std::shared_ptr<const CandidateInfo> candidate);
    /// The next two functions change the collected letters, and show the words for them.
    void AddLetter(char32_t letter);
    void DeleteLetter();
    /// Finds words for the collected letters, and shows them in the candidate strip.
    void ShowCandidates();
    void HideCandidates();

    /// The collected letters, which the user hasn't turned into words yet.
    std::u32string _compositionString;
    engine::Ref<ICandidatePager> _candidatePager;
};

}  // namespace Telvo::VR::IME::Keyboard
