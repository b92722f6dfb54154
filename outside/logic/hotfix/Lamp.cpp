#include "outside/logic/hotfix/Lamp.h"

#include <algorithm>
#include <optional>

#include "client/player/rig/TeleportEventListener.h"
#include "engine/physics/Collider.h"
#include "engine/render/Light.h"
#include "engine/render/Renderer.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/InputSource.h"

namespace Hotfix {

using engine::SceneObject;
using engine::Vector2;
using engine::ui::InputSource;
using engine::ui::TouchPhase;
using Telvo::Zuzi::QEL::MetaCore::Event::TeleportEventListener;

namespace {

/// The finger that has just come down; none means the mouse.
std::optional<int> NewFinger() {
    for (const auto& touch : InputSource::Current().Touches()) {
        if (touch.phase == TouchPhase::Began) return touch.finger;
    }
    return std::nullopt;
}

struct Press {
    Vector2 place;
    bool isHeld;
};

Press Follow(std::optional<int> finger, Vector2 last) {
    const InputSource& input = InputSource::Current();
    if (!finger) return {input.MousePosition(), input.ButtonHeld(0)};
    for (const auto& touch : input.Touches()) {
        if (touch.finger == *finger) return {touch.position, touch.phase < TouchPhase::Ended};
    }
    return {last, false};
}

}  // namespace

void Lamp::WireUp() {
    engine::Scenes::Get().Walk(false, [](SceneObject& object) {
        if (object.Name() == "StreetLamp" && object.GetComponent<engine::Collider>())
            object.GetOrAddComponent<Lamp>();
    });
}

void Lamp::OnCreated() {
    Owner().GetOrAddComponent<TeleportEventListener>()->onTriggerClick +=
        {this, [this](Teleport::GazeType) { StartTask(SwitchOnRelease()); }};
}

engine::Task<> Lamp::SwitchOnRelease() {
    const std::optional<int> finger = NewFinger();
    const Vector2 start = InputSource::Current().TapPosition();
    const auto events = engine::ui::EventSystem::Current();
    const float farthest = events ? events->dragThreshold : 10;
    for (Press press{start, true}; press.isHeld;) {
        co_await engine::NextFrame();
        press = Follow(finger, press.place);
        if ((press.place - start).Length() > farthest) co_return;
    }
    Switch();
}

void Lamp::Switch() {
    m_isOn = !m_isOn;
    for (auto* light : Owner().GetComponentsBelow<engine::Light>()) light->SetEnabled(m_isOn);
    for (auto* part : Owner().GetComponentsBelow<engine::MeshRenderer>()) {
        const auto& shared = part->SharedMaterials();
        for (size_t i = 0; i < shared.size(); ++i) {
            // The glass shines by itself.
            if (shared[i] && shared[i]->name.starts_with("Light"))
                part->OwnMaterials()[i]->SetColour(
                    "_Color", m_isOn ? engine::Colour::White() : engine::Colour{0.16f, 0.15f, 0.14f, 1});
        }
    }
}

}  // namespace Hotfix
