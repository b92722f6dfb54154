#include "client/entrance/windows/Question.h"

#include "client/core/assets/AssetsCenter.h"
#include "client/entrance/loading/Utils.h"
#include "client/entrance/windows/VaskUI.h"
#include "engine/assets/Resources.h"
#include "engine/scene/Scenes.h"

namespace Telvo::Vask::Internal::UI {

Question::Window& Question::Open(const std::string& title, const std::string& text, Type type,
                                 const std::string& cancel, const std::string& confirm) {
    Close();
    const auto prefab = engine::Resources::Load<engine::Template>(
        Zuzi::QEL::MetaCore::AssetsCenter::GetAssetsPath("UI/ServiceRetaining"));
    engine::SceneObject* object = engine::Instantiate(prefab->Root());
    m_window = object->GetComponent<Window>().Get();
    m_window->Init(title, text, type, cancel, confirm, Zuzi::QEL::UI::RemindWindowColor::bule);
    VaskUI::Instance()->Open(object);
    Zuzi::QEL::Loading::Utils::NoteQuestion(*object);
    return *m_window;
}

void Question::Close() {
    if (!m_window) return;
    engine::SceneObject& object = m_window->Owner();
    if (const auto root = VaskUI::Instance()) root->Close(&object);
    object.Destroy();
    Zuzi::QEL::Loading::Utils::ShowHands();
}

}  // namespace Telvo::Vask::Internal::UI
