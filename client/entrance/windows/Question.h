#pragma once

#include <functional>

#include "client/ui/remind/CommonRemindWindow.h"
#include "engine/scene/Task.h"

namespace Telvo::Vask::Internal::UI {

/// A dialog on top of everything else. It also works before the UI of a space exists.
///
///     engine::Task<bool> question = Question::Ask("启动失败", reason, "退出应用", "重试");
///     const bool again = co_await std::move(question);
///
/// If your code has to close the dialog, keep a Question object. Its destructor closes the dialog, and
/// another Ask() replaces the dialog:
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

    /// Opens the dialog and waits for the user's answer. Returns true if the user has confirmed, but also if
    /// other code has closed the dialog. If the waiting task is stopped, the dialog closes.
    static engine::Task<bool> Ask(std::string title, std::string text, std::string cancel,
                                  std::string confirm);
    /// Opens the dialog. When the user presses a button, closes the dialog and calls `answer`. If `cancel` is
    /// empty, there is only the confirm button.
    void Ask(const std::string& title, const std::string& text, const std::string& cancel,
             const std::string& confirm, std::function<void(bool confirmed)> answer);
    /// Opens the dialog without handling its buttons: the caller has to do that, and has to close the dialog.
    /// Buttons with an empty text show the default text.
    Window& Open(const std::string& title, const std::string& text, Type type, const std::string& cancel = "",
                 const std::string& confirm = "");
    void Close();
    explicit operator bool() const { return static_cast<bool>(m_window); }
    Window* operator->() const { return &*m_window; }

private:
    void CloseAndAnswer(std::function<void(bool)> answer, bool confirmed);

    engine::Ref<Window> m_window;
};

}  // namespace Telvo::Vask::Internal::UI
