#pragma once

#include "client/ui/remind/CommonRemindWindow.h"

namespace Telvo::Vask::Internal::UI {

/// A dialog over everything, for those who have no UI of their own yet.
///
///     Question question;
///     question.Open(Lang::Instance().FormatString("error_prompt"), reason, RemindWindowType::OneChoosen, "",
///     retry); question->onConfirmClick() += {this, &Start::Again};
///
/// Goes with its owner. Opening it again replaces what it asked.
class Question {
public:
    using Window = Zuzi::QEL::UI::CommonRemindWindow;
    using Type = Zuzi::QEL::UI::RemindWindowType;

    Question() = default;
    Question(const Question&) = delete;
    Question& operator=(const Question&) = delete;
    ~Question() { Close(); }

    /// Empty button texts are the usual ones.
    Window& Open(const std::string& title, const std::string& text, Type type, const std::string& cancel = "",
                 const std::string& confirm = "");
    void Close();
    explicit operator bool() const { return static_cast<bool>(m_window); }
    Window* operator->() const { return &*m_window; }

private:
    engine::Ref<Window> m_window;
};

}  // namespace Telvo::Vask::Internal::UI
