#pragma once

#include "client/ui/keyboard/input/IInputMethodProvider.h"
#include "engine/base/JsonData.h"

namespace Telvo::VR::IME {

/// The pinyin engine, a native library with one session for the whole process.
///
/// What is typed stands in no log, since a password may be typed through here: "***" takes the place of
/// letters and of what the engine answers.
class PinyinIMProvider : public IInputMethodProvider {
public:
    static constexpr int32_t MAX_INPUT_LEGNTH = 20;
    static constexpr int32_t PAGE_SIZE = 48;
    static constexpr const char* DICT_FOLDER_NAME = "Dict_Telvo";

    /// Copies the shipped dictionary to the persistent data, where the engine can read it, and opens it.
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

    /// What a page needs to know of a result beside its words.
    struct Summary {
        int32_t count = 0;
        bool hasNextPage = false;
        std::string pinyin;
    };
    static void ForgetResult();
    /// Takes the engine's result over as the latest one.
    static Summary ReadResult();
    static Page::CandidateList ReadCandidates(int32_t count, const std::string& pinyin, int32_t matchLength);

    std::function<void()> _onSuccess, _onFail;
    std::string _currentInput;
    engine::Ref<engine::Component> _monoContext;

    // The latest result. Shared, as the engine's session is.
    inline static std::string codes;
    /// An array, or none.
    inline static engine::JsonData cands;
    inline static int32_t current_page = 0;
};

}  // namespace Telvo::VR::IME
