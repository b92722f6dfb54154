#include "engine/ui/Ui.h"

#include "engine/assets/AssetKinds.h"
#include "engine/base/WorkPool.h"
#include "engine/render/Camera.h"
#include "engine/render/Drawing.h"
#include "engine/render/Mesh.h"
#include "engine/render/RenderKinds.h"
#include "engine/render/animation/AnimatedValue.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"
#include "engine/ui/Atlas.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasDisplay.h"
#include "engine/ui/CanvasDrawing.h"
#include "engine/ui/SpriteAtlas.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/PhysicsRayCaster.h"
#include "engine/ui/events/RayCaster.h"
#include "engine/ui/layout/Groups.h"
#include "engine/ui/widgets/InputField.h"
#include "engine/ui/widgets/Portrait.h"
#include "engine/ui/widgets/ScrollView.h"
#include "engine/ui/widgets/Slider.h"
#include "engine/ui/widgets/Toggle.h"

namespace engine::ui {

namespace {

template <typename... Types>
void Register() {
    (ComponentType::Register<Types>(), ...);
}

using CanvasList = const std::vector<Canvas*>& (*)();

/// Calls `visit` for each canvas of Canvas::Roots() or Canvas::AllEnabled(). Gets the list anew for each
/// canvas, because callbacks of widgets may add or remove canvases meanwhile.
template <typename Visit>
void EachCanvas(CanvasList list, const Visit& visit) {
    for (size_t i = 0; i < list().size(); ++i) visit(*list()[i]);
}

/// Lets all widgets that have changed build their meshes.
void RebuildMeshes() {
    const uint32_t generation = Atlas::Shared().Generation();
    RebuildQueue::Run();

    const bool wasAtlasCleared = Atlas::Shared().Generation() != generation;
    if (!wasAtlasCleared) return;
    // The atlas no longer contains the images of widgets that were built before, so build them again.
    EachCanvas(&Canvas::AllEnabled, [](Canvas& canvas) { canvas.Drawing().RebuildWidgets(); });
    RebuildQueue::Run();
}

}  // namespace

void RegisterUiTypes() {
    // Objects on canvases get this type of transform.
    SceneObject::SetRectangleType(ComponentType::Register<RectangleTransform>());
    Register<Canvas, CanvasScaler, CanvasGroup, Clip, CanvasRenderer>();
    Register<LayoutElement, SizeFitter, HorizontalLayout, VerticalLayout, GridLayout>();
    Register<Image, RawImage, Portrait, Label, RichLabel>();
    Register<Selectable, Button, Toggle, ToggleGroup, Slider, ScrollView, InputField, PressTrigger>();
    Register<EventSystem, StandardInputModule, GraphicRayCaster, PhysicsRayCaster>();

    // Animations find these values by their names.
    AnimatedValue::Register<&RectangleTransform::AnchoredPosition3D,
                            &RectangleTransform::SetAnchoredPosition3D>("position");
    AnimatedValue::Register<&RectangleTransform::Size, &RectangleTransform::SetSize>("size");
    AnimatedValue::Register<&CanvasGroup::Alpha, &CanvasGroup::SetAlpha>("opacity");
    AnimatedValue::Register<&Graphic::Colour, &Graphic::SetColour>("colour");

    render::RegisterAssetKinds();
    // Where scene data needs a sprite, it can also refer to a texture file.
    AssetKinds::RegisterConversion<Sprite, Texture>("texture", &Sprite::Of);
    AssetKinds::Register<SpriteAtlas>(
        "atlas", &AssetKinds::ReadBytes,
        [](std::string json, const std::string&) { return SpriteAtlas::Load(JsonData::Parse(json)); });
}

Event<>& OnBeforeCanvases() {
    static Event<>& event = *new Event<>;
    return event;
}

void UpdateCanvases() {
    OnBeforeCanvases().Raise();

    // Set all sizes and positions first, because the meshes depend on them.
    EachCanvas(&Canvas::Roots, [](Canvas& canvas) { canvas.FitScreen(); });
    Layout::Run();
    CanvasDrawing::InvalidateMoved();

    EachCanvas(&Canvas::AllEnabled, [](Canvas& canvas) { canvas.Drawing().UpdateDensity(); });
    RebuildMeshes();
    EachCanvas(&Canvas::AllEnabled, [](Canvas& canvas) { canvas.Drawing().Update(); });

    // Upload the meshes to the graphics card. For overlays, DrawOverlays() does that.
    EachCanvas(&Canvas::Roots, [](Canvas& canvas) {
        if (canvas.Mode() != CanvasMode::ScreenOverlay) CanvasDisplay::UploadMeshes(canvas);
    });
}

void Start(Application& application) {
    RegisterUiTypes();
    Theme::Current().Load();
    // The first calls of these functions load the fonts and create the atlas. Do that in the background while
    // the window opens. If other code needs them earlier, it waits.
    WorkPool::Shared().Run([] {
        FontFamily::Default();
        Atlas::Shared();
    });
    application.AddStep(FrameMoment::Input, [] {
        if (EventSystem* system = EventSystem::Current()) system->ProcessInput();
    });
    application.AddStep(FrameMoment::Layout, UpdateCanvases);
    render::SetOverlay([] { CanvasDisplay::DrawOverlays(TargetHandle::Place::Screen); });
}

}  // namespace engine::ui
