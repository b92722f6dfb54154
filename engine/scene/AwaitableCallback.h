#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <tuple>

#include "engine/scene/Application.h"

namespace engine {

/// Lets a task wait for a callback, with a time limit:
///
///     const AwaitableCallback<int, std::string> answer;
///     service.AskName(id, answer);                   // converts to a callback with these arguments
///     const auto got = co_await answer.WithTimeout(30);   // empty if the callback isn't called in time
///     if (!got) throw std::runtime_error("No answer");
///     const auto& [status, name] = *got;
///
/// The result is a std::optional of the callback's argument, or of a tuple if there are several. Without
/// arguments it is a bool. Only the first call within the time limit counts. Copies share their result.
template <typename... Args>
class AwaitableCallback {
public:
    /// The callback's argument, or a tuple if there are several.
    using Value = decltype([] {
        if constexpr (sizeof...(Args) == 1)
            return std::tuple_element_t<0, std::tuple<Args...>>();
        else
            return std::tuple<Args...>();
    }());
    using Got = std::conditional_t<sizeof...(Args) == 0, bool, std::optional<Value>>;

    void operator()(Args... args) const {
        // Only the first call within the time limit counts.
        if (m_state->isOver) return;
        m_state->isOver = true;
        if constexpr (sizeof...(Args) == 0)
            m_state->got = true;
        else
            m_state->got.emplace(std::move(args)...);
    }

    /// Returns an object for `co_await`. The wait ends when the callback is called, or after `seconds` of
    /// game time.
    auto WithTimeout(double seconds) const {
        m_state->deadline = Application::Get().clock.Time() + seconds;
        return m_state;
    }

private:
    struct State : WaitStep {
        Got got{};
        /// Whether the callback was called or the time limit has passed. Later calls are ignored.
        bool isOver = false;
        /// The time limit, in game time.
        double deadline = 0;

        bool KeepWaiting() override {
            const bool isTimeout = Application::Get().clock.Time() >= deadline;
            if (isTimeout) isOver = true;
            return !isOver;
        }
        Got Result() { return std::move(got); }
    };

    std::shared_ptr<State> m_state = std::make_shared<State>();
};

/// Waits for a condition, with a time limit. The function UntilOrTimeout() below creates it.
class LimitedWait : public WaitStep {
public:
    LimitedWait(double seconds, std::function<bool()> condition)
        : m_condition(std::move(condition)), m_deadline(Application::Get().clock.Time() + seconds) {}

    bool KeepWaiting() override {
        m_holds = m_condition();
        return !m_holds && Application::Get().clock.Time() < m_deadline;
    }
    bool Result() const { return m_holds; }

private:
    std::function<bool()> m_condition;
    double m_deadline;
    /// What the condition returned last.
    bool m_holds = false;
};

/// Waits until `condition` holds, but at most for `seconds` of game time. `co_await` returns whether the
/// condition held in time:
///
///     if (!co_await UntilOrTimeout(10, [this] { return m_ready; })) LogWarning("Nobody came");
template <typename F>
requires(std::is_lvalue_reference_v<F> || std::is_trivially_destructible_v<F>)  // see Until in Task.h
    std::shared_ptr<LimitedWait> UntilOrTimeout(double seconds, F&& condition) {
    return std::make_shared<LimitedWait>(seconds, std::forward<F>(condition));
}

}  // namespace engine
