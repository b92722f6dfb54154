#include "client/entrance/windows/Question.h"

#include <optional>

#include "client/core/assets/AssetsCenter.h"
#include "client/entrance/windows/VaskUI.h"
#include "engine/assets/Resources.h"
#include "engine/scene/Scenes.h"

namespace Telvo::Vask::Internal::UI {

engine::Task<bool> Question::Ask(std::string title, std::string text, std::string cancel,
                                 std::string confirm) {
    Question question;
    std::optional<bool> answer;
    question.Ask(title, text, cancel, confirm, [&answer](bool confirmed) { answer = confirmed; });
    // Other code may close the dialog without an answer. That counts as a confirmation, because the callers'
    // confirm button only tries again, while the cancel button gives up.
    co_await engine::Until([&] { return answer || !question; });
    co_return answer.value_or(true);
}

void Question::Ask(const std::string& title, const std::string& text, const std::string& cancel,
                   const std::string& confirm, std::function<void(bool)> answer) {
    const Type type = cancel.empty() ? Type::OneChoosen : Type::TwoChoosen;
    Window& window = Open(title, text, type, cancel, confirm);
    const auto onConfirm = [this, answer] { CloseAndAnswer(answer, /*confirmed=*/true); };
    const auto onCancel = [this, answer] { CloseAndAnswer(answer, /*confirmed=*/false); };
    window.onConfirmClick() += {&window, onConfirm};
    window.onCancelClick() += {&window, onCancel};
}

/// Takes a copy of `answer`, because Close() destroys the button handler that contains it.
void Question::CloseAndAnswer(std::function<void(bool)> answer, bool confirmed) {
    Close();
    answer(confirmed);
}

Question::Window& Question::Open(const std::string& title, const std::string& text, Type type,
                                 const std::string& cancel, const std::string& confirm) {
    // Close the previous dialog, if there is one.
    Close();
    const auto dialogTemplate = engine::Resources::Load<engine::Template>(
        Zuzi::QEL::MetaCore::AssetsCenter::GetAssetsPath("UI/ServiceRetaining"));
    engine::SceneObject* object = engine::Instantiate(dialogTemplate->Root());
    m_window = object->GetComponent<Window>().Get();
    m_window->Init(title, text, type, cancel, confirm, Zuzi::QEL::UI::RemindWindowColor::bule);
    VaskUI::Instance()->Open(object);
    return *m_window;
}

/// Closes the dialog if it's open.
void Question::Close() {
    if (!m_window) return;
    engine::SceneObject& object = m_window->Owner();
    // VaskUI only hides the dialog, and shows the window that was open before.
    if (const auto vaskUI = VaskUI::Instance()) vaskUI->Close(&object);
    object.Destroy();
}

}  // namespace Telvo::Vask::Internal::UI
