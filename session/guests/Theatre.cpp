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

/// Sets up the buttons of `bar`, which has just loaded.
void ConnectButtons(SceneObject& bar) {
    const auto clap = [] {
        if (const auto usher = Find<Usher>()) usher->Clap();
    };
    const auto leave = [] {
        // The theatre has a sign that leads back to the town.
        if (const auto exit = Find<SpaceSign>()) exit->EnterSpace();
    };
    const auto button = [&bar](const char* path) {
        return bar.Find(path)->GetComponent<engine::ui::Button>();
    };
    button("Buttons/Clap")->onClick += {&bar, clap};
    button("Buttons/Leave")->onClick += {&bar, leave};

    SceneObject& choices = *bar.Find("Choices");
    const auto toggleChoices = [&choices] { choices.SetActive(!choices.Active()); };
    button("Buttons/Picture")->onClick += {&bar, toggleChoices};
}

}  // namespace

void Theatre::OnCreated() {
    const auto onCoreEvent = [](const std::shared_ptr<CoreEvent>& event) {
        if (event->type != CoreEventType::EnterSpace) return;
        if (const auto seats = Find<SeatsPool>()) seats->Owner().GetOrAddComponent<Usher>();
    };
    const auto onInternalCoreEvent = [this](const std::shared_ptr<CoreEvent>& event) {
        // The server has let the user into a space, which is going to load now.
        if (event->type == CoreEventType::EnterWorldSpaceSuccessed) m_bar.Hide();
    };
    // Subscribe to the event before `m_bar` does: the bar then finds the Usher.
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Topics::CoreEvent, {this, onCoreEvent}, /*immediate=*/true);
    bus.Subscribe(Topics::InternalCoreEvent, {this, onInternalCoreEvent}, /*immediate=*/true);

    const auto isTheatre = [] { return static_cast<bool>(Find<Usher>()); };
    m_bar.Init(*this, "UI/TheatreBar.prefab", &ConnectButtons, isTheatre);
}

}  // namespace Hotfix
