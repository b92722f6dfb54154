#include "client/ui/Headset.h"

#include "client/player/laser/EventSystemGUIProvider.h"
#include "client/ui/keyboard/VRKeyboard.h"
#include "engine/assets/Resources.h"
#include "engine/render/SheetStack.h"
#include "engine/scene/Scenes.h"

namespace Telvo::Zuzi::QEL::UI::headset {

using VR::IME::Keyboard::VRKeyboard;

/// Makes the canvas a part of the world, and draws it over all other transparent objects. Otherwise, an
/// object that is partly behind the canvas could cover it.
static void ShowInWorld(engine::ui::Canvas& canvas) {
    canvas.SetMode(engine::ui::CanvasMode::World);
    canvas.Sheets().inFront = true;
}

void MakeWorldCanvas(engine::ui::Canvas& canvas) {
    /// Size of the canvas in canvas units. Smaller than on a screen, because a headset shows less at once and
    /// needs larger texts.
    constexpr engine::Vector2 Size{1440, 1040};
    /// Width of the canvas in the world, in metres. All of it is in view from three metres away.
    constexpr float Width = 3.9f;

    ShowInWorld(canvas);
    canvas.SetScaleFactor(1);
    // Makes the canvas react to the lasers of the controllers.
    canvas.Owner().GetOrAddComponent<VR::AddEventSystemGUI>();

    canvas.Rectangle().SetSize(Size);
    canvas.Rectangle().SetLocalScale(engine::Vector3::One() * (Width / Size.x));
}

/// Returns the horizontal direction that the head faces, whether it looks up, down or straight ahead.
static engine::Vector3 LevelForward(const engine::Transform& head) {
    return engine::Quaternion::Euler({0, head.Euler().y, 0}) * engine::Vector3::Forward();
}

engine::Vector3 PointInFrontOf(const engine::Transform& head, float distance) {
    return head.Position() + LevelForward(head) * distance;
}

engine::Vector3 PlaceInFrontOf(engine::Transform& ui, const engine::Transform& head, float distance) {
    const engine::Vector3 middle = PointInFrontOf(head, distance);
    ui.SetPosition(middle);
    // A canvas is read by users who look in its forward direction, so that direction points away from them.
    ui.LookAt(middle + LevelForward(head));
    return middle;
}

void PlaceToasts(engine::Transform& layer, const engine::Transform& head, float distance) {
    /// Enough to be in front of the keyboard and of VaskUI's windows, which are nearer than `distance`, too.
    constexpr float MetresNearer = 1.2f;
    const auto canvas = layer.Owner().GetComponent<engine::ui::Canvas>();
    if (!canvas) return;
    ShowInWorld(*canvas);

    const float ownDistance = distance - MetresNearer;
    PlaceInFrontOf(layer, head, ownDistance);
    // At this scale, the layer looks as large as it would at the full distance.
    layer.SetLocalScale(engine::Vector3::One() * (ownDistance / distance));
}

void MakeKeyboard() {
    if (VRKeyboard::Instance) return;
    const auto prefab = engine::Resources::Load<engine::Template>("mobile/UI/Keyboard");
    if (!prefab) return;
    engine::SceneObject* keyboard = engine::Instantiate(prefab->Root());
    keyboard->SurviveSceneLoads();
    // Draw the keyboard over the windows and panels, which are farther away from the user.
    for (auto* canvas : keyboard->GetComponentsBelow<engine::ui::Canvas>(/*withInactive=*/true))
        canvas->Sheets().inFront = true;
}

void PlaceKeyboard(const engine::Transform& head, float distance) {
    constexpr float MetresBelowUI = 1.5f, MetresNearer = 1;
    const engine::Ref<VRKeyboard>& keyboard = VRKeyboard::Instance;
    if (!keyboard) return;

    // Begin at a point below the middle of the UI, and move the keyboard from there towards the head.
    const engine::Vector3 toPoint = LevelForward(head) * distance - engine::Vector3::Up() * MetresBelowUI;
    const engine::Vector3 direction = toPoint.Normalised();
    keyboard->Transform().SetPosition(head.Position() + toPoint - direction * MetresNearer);
    // The forward direction of a canvas points away from the user.
    keyboard->Transform().SetForward(direction);
}

}  // namespace Telvo::Zuzi::QEL::UI::headset
