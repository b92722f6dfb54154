#pragma once

#include <memory>

#include "client/ui/keyboard/input/CandidateInfo.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::VR::IME {

class InputMethodImpl;

/// Whom the input method's logic reports to.
class IInputMethodView {
public:
    virtual ~IInputMethodView() = default;
    /// What the engine's start-up runs on.
    virtual engine::Component& GetMonoContext() = 0;
    virtual void InitFail() = 0;
    virtual void InitSuccess() = 0;
};

/// Turns typed letters into Chinese words. One component in the scene serves everybody:
///
///     if (InputMethod::HandleInput("nihao")) word = InputMethod::GetCandidate()->Word;    // 你好
///
/// The engine starts over several frames. Until then, and for ever when it fails, the calls below log an
/// error and answer false, CandidateInfo::NONE or the empty text.
class InputMethod : public engine::Component, public IInputMethodView {
public:
    /// The most letters that a keyboard collects.
    static constexpr int32_t MAX_INPUT_LENGTH = 20;

    InputMethod();
    ~InputMethod() override;

    /// Whether the calls below work.
    static bool IsReady() { return static_cast<bool>(_instance); }

    /// Converts these letters. True when there is a page, even one without words.
    static bool HandleInput(const std::string& input);
    /// After the candidate at this place was chosen and `compositionString` was left: converts the rest, or
    /// finds words that may follow.
    static bool HandleSelection(const std::string& compositionString, int32_t pageNumber,
                                int32_t indexInPage);
    /// The next candidate, from the first one after each of the calls above.
    static std::shared_ptr<const CandidateInfo> GetCandidate();
    static std::string GetPinyinSep(int32_t page, int32_t index);

    void OnCreated() override;
    void OnDestroyed() override;

    engine::Component& GetMonoContext() override { return *this; }
    void InitFail() override {}
    void InitSuccess() override;

    BOOST_DESCRIBE_CLASS(InputMethod, (engine::Component), (), (), ())

private:
    void Refuse();
    /// None, with a log line, before the engine has started.
    static InputMethodImpl* Ready();

    /// The one whose engine has started.
    inline static engine::Ref<InputMethod> _instance;
    std::unique_ptr<InputMethodImpl> Impl;
};

}  // namespace Telvo::VR::IME
