#include "session/Lamp.h"

#include "engine/physics/Collider.h"
#include "engine/render/Light.h"
#include "engine/render/Renderer.h"
#include "engine/scene/Scenes.h"
#include "session/boards/Tap.h"

namespace Hotfix {

using engine::SceneObject;

void Lamp::AddToStreetLamps() {
    engine::Scenes::Get().Walk(false, [](SceneObject& object) {
        if (object.Name() == "StreetLamp" && object.GetComponent<engine::Collider>())
            object.GetOrAddComponent<Lamp>();
    });
}

void Lamp::OnCreated() { Owner().GetOrAddComponent<Tap>()->onTap += {this, &Lamp::Toggle}; }

void Lamp::Toggle() {
    m_isOn = !m_isOn;
    for (auto* light : Owner().GetComponentsBelow<engine::Light>()) light->SetEnabled(m_isOn);
    for (auto* part : Owner().GetComponentsBelow<engine::MeshRenderer>()) {
        const auto& shared = part->SharedMaterials();
        for (size_t i = 0; i < shared.size(); ++i) {
            // Change the colour of the glass, too. Its material is unlit, so switching the lights doesn't
            // affect it.
            if (shared[i] && shared[i]->name.starts_with("Light"))
                part->OwnMaterials()[i]->SetColour(
                    "_Color", m_isOn ? engine::Colour::White() : engine::Colour{0.16f, 0.15f, 0.14f, 1});
        }
    }
}

}  // namespace Hotfix
