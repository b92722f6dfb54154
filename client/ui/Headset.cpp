#include "client/ui/Headset.h"

#include "client/player/laser/EventSystemGUIProvider.h"
#include "client/ui/keyboard/VRKeyboard.h"
#include "engine/assets/Resources.h"
#include "engine/render/SheetStack.h"
#include "engine/scene/Scenes.h"

namespace Telvo::Zuzi::QEL::UI::headset {

using VR::IME::Keyboard::VRKeyboard;

void StandInWorld(engine::ui::Canvas& canvas) {
    /// Lenses show less of a wall than a screen does, and its texts have to be larger.
    constexpr engine::Vector2 Size{1440, 1040};
    /// Metres.
    constexpr float Width = 3.9f;
    canvas.SetMode(engine::ui::CanvasMode::World);
    canvas.Sheets().inFront = true;
    canvas.SetScaleFactor(1);
    canvas.Owner().GetOrAddComponent<VR::AddEventSystemGUI>();
    canvas.Rectangle().SetSize(Size);
    canvas.Rectangle().SetLocalScale(engine::Vector3::One() * (Width / Size.x));
}

/// Where the head faces on level ground.
static engine::Vector3 LevelForward(const engine::Transform& head) {
    return engine::Quaternion::Euler({0, head.Euler().y, 0}) * engine::Vector3::Forward();
}

engine::Vector3 PointBefore(const engine::Transform& head, float distance) {
    return head.Position() + LevelForward(head) * distance;
}

engine::Vector3 PlaceBefore(engine::Transform& wall, const engine::Transform& head, float distance) {
    const engine::Vector3 middle = PointBefore(head, distance);
    wall.SetPosition(middle);
    wall.LookAt(middle + LevelForward(head));
    return middle;
}

void BringForward(engine::Transform& layer, const engine::Transform& head, float distance) {
    /// Metres: nearer than the keyboard and the entrance's windows, too.
    constexpr float Nearer = 1.2f;
    const auto canvas = layer.Owner().GetComponent<engine::ui::Canvas>();
    if (!canvas) return;
    canvas->SetMode(engine::ui::CanvasMode::World);
    canvas->Sheets().inFront = true;
    PlaceBefore(layer, head, distance - Nearer);
    layer.SetLocalScale(engine::Vector3::One() * ((distance - Nearer) / distance));
}

void MakeKeyboard() {
    if (VRKeyboard::Instance) return;
    const auto prefab = engine::Resources::Load<engine::Template>("mobile/UI/Keyboard");
    if (!prefab) return;
    engine::SceneObject* keyboard = engine::Instantiate(prefab->Root());
    keyboard->SurviveSceneLoads();
    // Nearer than the views that it types into, and over them.
    for (auto* canvas : keyboard->GetComponentsBelow<engine::ui::Canvas>(true))
        canvas->Sheets().inFront = true;
}

void PlaceKeyboard(const engine::Transform& head, float distance) {
    /// Metres.
    constexpr float Lower = 1.5f, Nearer = 1;
    const engine::Ref<VRKeyboard>& keyboard = VRKeyboard::Instance;
    if (!keyboard) return;
    const engine::Vector3 below = LevelForward(head) * distance - engine::Vector3::Up() * Lower;
    const engine::Vector3 away = below.Normalised();
    keyboard->Transform().SetPosition(head.Position() + below - away * Nearer);
    keyboard->Transform().SetForward(away);
}

}  // namespace Telvo::Zuzi::QEL::UI::headset
