#include "outside/logic/hotfix/theatre/Theatre.h"

#include "client/core/CoreEvent.h"
#include "client/core/MessageNames.h"
#include "engine/ui/widgets/Selectable.h"
#include "outside/logic/hotfix/theatre/House.h"

namespace Hotfix {

using engine::SceneObject;
using Telvo::Zuzi::QEL::MetaCore::Message::CoreEvent;
using Telvo::Zuzi::QEL::MetaCore::Message::CoreEventType;
using Topics = Telvo::Zuzi::QEL::MetaCore::Message::Type;

namespace {

engine::Maybe<House> FindHouse() { return engine::Scenes::Get().FindFirst<House>(); }

}  // namespace

void Theatre::OnCreated() {
    const auto arrived = [](const std::shared_ptr<CoreEvent>& event) {
        if (event->type != CoreEventType::EnterSpace) return;
        if (const auto seats = engine::Scenes::Get().FindFirst<SeatsPool>())
            seats->Owner().GetOrAddComponent<House>();
    };
    const auto left = [this](const std::shared_ptr<CoreEvent>& event) {
        if (event->type == CoreEventType::EnterWorldSpaceSuccessed || event->type == CoreEventType::Logout)
            m_bar.Leave();
    };
    engine::MessageBus::Get().Subscribe(Topics::CoreEvent, {this, arrived}, true);
    engine::MessageBus::Get().Subscribe(Topics::InternalCoreEvent, {this, left}, true);

    const auto wire = [this](SceneObject& bar) {
        bar.Find("Clap")->GetComponent<engine::ui::Button>()->onClick +=
            {this, [] {
                 if (const auto house = FindHouse()) house->Clap();
             }};
    };
    m_bar.Begin(*this, "UI/TheatreBar.prefab", wire, [] { return static_cast<bool>(FindHouse()); });
}

}  // namespace Hotfix
