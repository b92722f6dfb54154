#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <tuple>

#include "engine/scene/Application.h"

namespace engine {

/// A callback for a task that waits until it is called, or until a limit is over:
///
///     const Answer<int, std::string> answer;
///     service.AskName(id, answer);                   // goes wherever such a callable does
///     const auto got = co_await answer.Within(30);
///     if (!got) throw std::runtime_error("No answer");
///     const auto& [status, name] = *got;
///
/// One value comes as itself, several as a tuple; without values the result is a bool. Only the first call
/// counts, and none after the limit. Copies are the same answer.
template <typename... Args>
class Answer {
public:
    using Value = decltype([] {
        if constexpr (sizeof...(Args) == 1)
            return std::tuple_element_t<0, std::tuple<Args...>>();
        else
            return std::tuple<Args...>();
    }());
    using Got = std::conditional_t<sizeof...(Args) == 0, bool, std::optional<Value>>;

    void operator()(Args... args) const {
        if (m_state->over) return;
        m_state->over = true;
        if constexpr (sizeof...(Args) == 0)
            m_state->got = true;
        else
            m_state->got.emplace(std::move(args)...);
    }

    /// Seconds of game time.
    auto Within(double seconds) const {
        m_state->end = Application::Get().clock.Time() + seconds;
        return m_state;
    }

private:
    struct State : WaitStep {
        Got got{};
        bool over = false;
        double end = 0;

        bool KeepWaiting() override {
            over |= Application::Get().clock.Time() >= end;
            return !over;
        }
        Got Result() { return std::move(got); }
    };

    std::shared_ptr<State> m_state = std::make_shared<State>();
};

/// See Within().
class LimitedWait : public WaitStep {
public:
    LimitedWait(double seconds, std::function<bool()> condition)
        : m_condition(std::move(condition)), m_end(Application::Get().clock.Time() + seconds) {}

    bool KeepWaiting() override {
        m_holds = m_condition();
        return !m_holds && Application::Get().clock.Time() < m_end;
    }
    bool Result() const { return m_holds; }

private:
    std::function<bool()> m_condition;
    double m_end;
    bool m_holds = false;
};

/// Until the condition holds, or so many seconds of game time are over; tells which:
///
///     if (!co_await Within(10, [this] { return m_ready; })) LogWarning("Nobody came");
template <typename F>
requires(std::is_lvalue_reference_v<F> || std::is_trivially_destructible_v<F>)  // see Until
    std::shared_ptr<LimitedWait> Within(double seconds, F&& condition) {
    return std::make_shared<LimitedWait>(seconds, std::forward<F>(condition));
}

}  // namespace engine
