#pragma once

#include <algorithm>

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
    /// starts that engine and calls `OnSuccess` or `OnFail`. The task for that runs on `monoObject`, where
    /// ShutDown() can stop it.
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

    /// A result of the pinyin engine.
    struct Result {
        /// Returns the number of words on the first page. PageDown() returns the others.
        int32_t FirstPageSize() const { return std::min(count, PAGE_SIZE); }
        bool HasSecondPage() const { return count > PAGE_SIZE && !words.IsNone(); }

        /// The typed letters that the words stand for, and their pinyin.
        std::string letters, pinyin;
        /// The words, as a JSON array. `IsNone()` is true if there is no result.
        engine::JsonData words;
        /// Number of words according to the engine, which may list fewer.
        int32_t count = 0;
    };
    static void ReadResult();
    static Page::CandidateList ReadCandidates(int32_t count, const std::string& pinyin, int32_t matchLength);

    std::function<void()> _onSuccess, _onFail;
    std::string _currentInput;
    engine::Ref<engine::Component> _monoContext;

    // The next two members are static because the pinyin engine has only one session.
    /// The latest result.
    static Result s_result;
    /// Index of the page that was created last.
    inline static int32_t s_page = 0;
};

}  // namespace Telvo::VR::IME
