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
    co_await engine::Until([&] { return answer || !question; });
    co_return answer.value_or(true);
}

void Question::Ask(const std::string& title, const std::string& text, const std::string& cancel,
                   const std::string& confirm, std::function<void(bool)> answer) {
    Window& window = Open(title, text, cancel.empty() ? Type::OneChoosen : Type::TwoChoosen, cancel, confirm);
    const auto close = [this, answer = std::move(answer)](bool confirmed) {
        return [=, this] {
            const auto chosen = answer;
            Close();
            chosen(confirmed);
        };
    };
    window.onConfirmClick() += {&window, close(true)};
    window.onCancelClick() += {&window, close(false)};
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
