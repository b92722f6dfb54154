#pragma once

#include "client/ui/keyboard/input/IInputMethodProvider.h"
#include "engine/base/JsonData.h"

namespace Telvo::VR::IME {

/// The pinyin engine: a native library with a single session for the whole process.
///
/// Letters and results are logged as "***", because the user may be typing a password.
class PinyinIMProvider : public IInputMethodProvider {
public:
    static constexpr int32_t MAX_INPUT_LEGNTH = 20;
    static constexpr int32_t PAGE_SIZE = 48;
    static constexpr const char* DICT_FOLDER_NAME = "Dict_Telvo";

    /// Copies the shipped dictionary to the persistent data folder, where the pinyin engine can read it, then
    /// starts that engine.
    void Initialize(std::function<void()> OnSuccess, std::function<void()> OnFail,
                    engine::Component& monoObject) override;
    void ShutDown() override;
    std::shared_ptr<const Page> Convert(const std::string& input) override;
    std::shared_ptr<const Page> HandleSelection(const std::string& compositionString, int32_t pageNumber,
                                                int32_t selectedIndexInPage) override;
    std::shared_ptr<const Page> PageDown() override;

private:
    engine::Task<> Start(std::string folder);
    static engine::Task<> CopyDictionary(std::string folder);
    std::shared_ptr<const Page> Predict(int32_t pageNumber, int32_t selectedIndexInPage);

    /// What is needed from the pinyin engine's result to create a page, apart from the words.
    struct Summary {
        int32_t count = 0;
        bool hasNextPage = false;
        std::string pinyin;
    };
    static void ForgetResult();
    /// Reads the pinyin engine's result. Stores its letters and words in `codes` and `cands`, and returns the
    /// rest.
    static Summary ReadResult();
    static Page::CandidateList ReadCandidates(int32_t count, const std::string& pinyin, int32_t matchLength);

    std::function<void()> _onSuccess, _onFail;
    std::string _currentInput;
    engine::Ref<engine::Component> _monoContext;

    // The next three members contain the latest result of the pinyin engine. They're static because the
    // engine has only one session.
    inline static std::string codes;
    /// The words of the result, as a JSON array. `IsNone()` is true if there is no result.
    inline static engine::JsonData cands;
    inline static int32_t current_page = 0;
};

}  // namespace Telvo::VR::IME
