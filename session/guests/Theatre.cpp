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

    SceneObject& screenChoices = *bar.Find("Choices");
    const auto toggleChoices = [&screenChoices] { screenChoices.SetActive(!screenChoices.Active()); };
    button("Buttons/Picture")->onClick += {&bar, toggleChoices};
}

}  // namespace

void Theatre::OnCreated() {
    const auto onCoreEvent = [](const std::shared_ptr<CoreEvent>& event) {
        if (event->type != CoreEventType::EnterSpace) return;
        // Every space with seats is a theatre.
        if (const auto seats = Find<SeatsPool>()) seats->Owner().GetOrAddComponent<Usher>();
    };
    const auto onInternalCoreEvent = [this](const std::shared_ptr<CoreEvent>& event) {
        // The next space is going to load now. Hide the buttons until the user has arrived there.
        if (event->type == CoreEventType::EnterWorldSpaceSuccessed) m_bar.Hide();
    };
    // `m_bar` listens to the same CoreEvent, and then checks whether there is an Usher. So subscribe before
    // m_bar.Init(), to create the Usher first.
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Topics::CoreEvent, {this, onCoreEvent}, engine::Immediately);
    bus.Subscribe(Topics::InternalCoreEvent, {this, onInternalCoreEvent}, engine::Immediately);

    // Only theatres have an Usher, and need the buttons.
    const auto isTheatre = [] { return static_cast<bool>(Find<Usher>()); };
    m_bar.Init(*this, "UI/TheatreBar.prefab", &ConnectButtons, isTheatre);
}

}  // namespace Hotfix
