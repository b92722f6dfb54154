#pragma once

#include <functional>

#include "client/ui/remind/CommonRemindWindow.h"
#include "engine/scene/Task.h"

namespace Telvo::Vask::Internal::UI {

/// A dialog over everything, for those who have no UI of their own yet.
///
///     engine::Task<bool> question = Question::Ask("启动失败", reason, "退出应用", "重试");
///     const bool again = co_await std::move(question);
///
/// Whoever may have to take it back keeps one, which goes with its owner and replaces what it asked when it
/// is opened again:
///
///     m_question.Ask("错误提示", reason, "", "重试", [this](bool) { Again(); });
class Question {
public:
    using Window = Zuzi::QEL::UI::CommonRemindWindow;
    using Type = Zuzi::QEL::UI::RemindWindowType;

    Question() = default;
    Question(const Question&) = delete;
    Question& operator=(const Question&) = delete;
    ~Question() { Close(); }

    /// Answers whether the user confirms; also when somebody else has taken the window away. The question
    /// goes with the task.
    static engine::Task<bool> Ask(std::string title, std::string text, std::string cancel,
                                  std::string confirm);
    /// Closes before it calls. Without a cancel text one can only confirm.
    void Ask(const std::string& title, const std::string& text, const std::string& cancel,
             const std::string& confirm, std::function<void(bool confirmed)> answer);
    /// For those who see to the buttons themselves. Empty button texts are the usual ones.
    Window& Open(const std::string& title, const std::string& text, Type type, const std::string& cancel = "",
                 const std::string& confirm = "");
    void Close();
    explicit operator bool() const { return static_cast<bool>(m_window); }
    Window* operator->() const { return &*m_window; }

private:
    engine::Ref<Window> m_window;
};

}  // namespace Telvo::Vask::Internal::UI
