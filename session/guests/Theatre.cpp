#include "session/guests/Theatre.h"

#include "client/core/CoreEvent.h"
#include "client/core/MessageNames.h"
#include "engine/ui/widgets/Selectable.h"
#include "session/boards/SpaceSign.h"
#include "session/guests/Usher.h"

namespace Hotfix {

using engine::SceneObject;
using Telvo::Zuzi::QEL::MetaCore::Message::CoreEvent;
using Telvo::Zuzi::QEL::MetaCore::Message::CoreEventType;
using Topics = Telvo::Zuzi::QEL::MetaCore::Message::Type;

namespace {

template <typename T>
engine::Maybe<T> Find() {
    return engine::Scenes::Get().FindFirst<T>();
}

void ConnectButtons(SceneObject& bar) {
    const auto press = [&bar](const char* button, auto action) {
        bar.Find(button)->GetComponent<engine::ui::Button>()->onClick += {&bar, std::move(action)};
    };
    press("Buttons/Clap", [] {
        if (const auto usher = Find<Usher>()) usher->Clap();
    });
    press("Buttons/Leave", [] {
        if (const auto exit = Find<SpaceSign>()) exit->EnterSpace();
    });
    SceneObject& choices = *bar.Find("Choices");
    press("Buttons/Picture", [&choices] { choices.SetActive(!choices.Active()); });
}

}  // namespace

void Theatre::OnCreated() {
    const auto arrived = [](const std::shared_ptr<CoreEvent>& event) {
        const auto seats = event->type == CoreEventType::EnterSpace ? Find<SeatsPool>() : nullptr;
        if (seats) seats->Owner().GetOrAddComponent<Usher>();
    };
    const auto left = [this](const std::shared_ptr<CoreEvent>& event) {
        if (event->type == CoreEventType::EnterWorldSpaceSuccessed) m_bar.Hide();
    };
    engine::MessageBus::Get().Subscribe(Topics::CoreEvent, {this, arrived}, true);
    engine::MessageBus::Get().Subscribe(Topics::InternalCoreEvent, {this, left}, true);
    m_bar.Init(*this, "UI/TheatreBar.prefab", &ConnectButtons,
               [] { return static_cast<bool>(Find<Usher>()); });
}

}  // namespace Hotfix
