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
    // Other code may close the dialog without an answer. That counts as a confirmation.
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

void Question::CloseAndAnswer(std::function<void(bool)> answer, bool confirmed) {
    Close();
    answer(confirmed);
}

Question::Window& Question::Open(const std::string& title, const std::string& text, Type type,
                                 const std::string& cancel, const std::string& confirm) {
    Close();
    const auto prefab = engine::Resources::Load<engine::Template>(
        Zuzi::QEL::MetaCore::AssetsCenter::GetAssetsPath("UI/ServiceRetaining"));
    engine::SceneObject* object = engine::Instantiate(prefab->Root());
    m_window = object->GetComponent<Window>().Get();
    m_window->Init(title, text, type, cancel, confirm, Zuzi::QEL::UI::RemindWindowColor::bule);
    VaskUI::Instance()->Open(object);
    return *m_window;
}

void Question::Close() {
    if (!m_window) return;
    engine::SceneObject& object = m_window->Owner();
    if (const auto root = VaskUI::Instance()) root->Close(&object);
    object.Destroy();
}

}  // namespace Telvo::Vask::Internal::UI
