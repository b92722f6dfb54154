#include "session/Lamp.h"

#include "engine/physics/Collider.h"
#include "engine/render/Light.h"
#include "engine/render/Renderer.h"
#include "engine/scene/Scenes.h"
#include "session/boards/Tap.h"

namespace Hotfix {

using engine::SceneObject;

void Lamp::AddToStreetLamps() {
    engine::Scenes::Get().Walk(/*withInactive=*/false, [](SceneObject& object) {
        if (object.Name() == "StreetLamp" && object.GetComponent<engine::Collider>())
            object.GetOrAddComponent<Lamp>();
    });
}

void Lamp::OnCreated() { Owner().GetOrAddComponent<Tap>()->onTap += {this, &Lamp::Toggle}; }

/// Switches the lamp on or off.
void Lamp::Toggle() {
    m_isOn = !m_isOn;

    for (auto* light : Owner().GetComponentsBelow<engine::Light>()) light->SetEnabled(m_isOn);

    // Change the colour of the glass, too. Its material is unlit, so switching the lights doesn't affect it.
    constexpr engine::Colour DarkGlass{0.16f, 0.15f, 0.14f, 1};
    const engine::Colour glassColour = m_isOn ? engine::Colour::White() : DarkGlass;
    for (auto* part : Owner().GetComponentsBelow<engine::MeshRenderer>()) {
        const auto& materials = part->SharedMaterials();
        for (size_t i = 0; i < materials.size(); ++i) {
            const bool isGlass = materials[i] && materials[i]->name.starts_with("Light");
            // Change only this lamp's copy of the material, which all lamps share.
            if (isGlass) part->OwnMaterials()[i]->SetColour("_Color", glassColour);
        }
    }
}

}  // namespace Hotfix
