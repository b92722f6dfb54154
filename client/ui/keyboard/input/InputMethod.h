#pragma once

#include <memory>

#include "client/ui/keyboard/input/CandidateInfo.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::VR::IME {

class InputMethodImpl;

/// Receives the result of starting the input method's engine. Implemented by InputMethod.
class IInputMethodView {
public:
    virtual ~IInputMethodView() = default;
    /// Returns the component on which the input method's engine runs its start-up tasks.
    virtual engine::Component& GetMonoContext() = 0;
    virtual void InitFail() = 0;
    virtual void InitSuccess() = 0;
};

/// Turns typed letters into Chinese words. All callers share the one component in the scene:
///
///     if (InputMethod::HandleInput("nihao")) word = InputMethod::GetCandidate()->Word;    // 你好
///
/// The pinyin engine needs several frames to start. Until it has started, or if that fails, the functions
/// below log an error and return false, CandidateInfo::NONE or an empty text.
class InputMethod : public engine::Component, public IInputMethodView {
public:
    /// Maximum number of letters that a keyboard collects.
    static constexpr int32_t MAX_INPUT_LENGTH = 20;

    InputMethod();
    ~InputMethod() override;

    /// Returns whether the pinyin engine has started, so that the functions below work.
    static bool IsReady() { return static_cast<bool>(_instance); }

    /// Finds words for these letters. Returns true if there is a result, even if it contains no words.
    static bool HandleInput(const std::string& input);
    /// Call this after the user has chosen a candidate, with its page and its index on that page. Finds words
    /// for the letters that are left in `compositionString` or, if there are none, words that may come next.
    /// Returns true if there is a result, even if it contains no words.
    static bool HandleSelection(const std::string& compositionString, int32_t pageNumber,
                                int32_t indexInPage);
    /// Returns the next candidate, or CandidateInfo::NONE. Begins with the first one again after each call of
    /// HandleInput() and HandleSelection().
    static std::shared_ptr<const CandidateInfo> GetCandidate();
    /// Returns the pinyin of a candidate, divided into syllables ("ni'hao"): CandidateInfo::Pinyin. Empty if
    /// there is no such candidate.
    static std::string GetPinyinSep(int32_t page, int32_t index);

    void OnCreated() override;
    void OnDestroyed() override;

    engine::Component& GetMonoContext() override { return *this; }
    void InitFail() override {}
    void InitSuccess() override;

    BOOST_DESCRIBE_CLASS(InputMethod, (engine::Component), (), (), ())

private:
    void DisableAsDuplicate();
    /// Returns the logic of the InputMethod whose pinyin engine has started. If there is none, logs an error
    /// and returns null.
    static InputMethodImpl* ActiveLogic();

    /// The InputMethod whose pinyin engine has started; null until then.
    inline static engine::Ref<InputMethod> _instance;
    std::unique_ptr<InputMethodImpl> Impl;
};

}  // namespace Telvo::VR::IME
