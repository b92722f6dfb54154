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

}  // namespace

void RegisterUiTypes() {
    SceneObject::SetRectangleType(ComponentType::Register<RectangleTransform>());
    Register<Canvas, CanvasScaler, CanvasGroup, Clip, CanvasRenderer>();
    Register<LayoutElement, SizeFitter, HorizontalLayout, VerticalLayout, GridLayout>();
    Register<Image, RawImage, Portrait, Label, RichLabel>();
    Register<Selectable, Button, Toggle, ToggleGroup, Slider, ScrollView, InputField, PressTrigger>();
    Register<EventSystem, StandardInputModule, GraphicRayCaster, PhysicsRayCaster>();
    using Place = RectangleTransform;
    AnimatedValue::Register<&Place::AnchoredPosition3D, &Place::SetAnchoredPosition3D>("position");
    AnimatedValue::Register<&Place::Size, &Place::SetSize>("size");
    AnimatedValue::Register<&CanvasGroup::Alpha, &CanvasGroup::SetAlpha>("opacity");
    AnimatedValue::Register<&Graphic::Colour, &Graphic::SetColour>("colour");
    render::RegisterAssetKinds();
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
    // Loop by index, since callbacks of widgets may add or remove canvases.
    const auto each = [](const std::vector<Canvas*>& (*list)(), auto&& work) {
        for (size_t i = 0; i < list().size(); ++i) work(*list()[i]);
    };
    each(&Canvas::Roots, [](Canvas& canvas) { canvas.FitScreen(); });
    Layout::Run();
    CanvasDrawing::InvalidateMoved();
    each(&Canvas::AllEnabled, [](Canvas& canvas) { canvas.Drawing().CheckDensity(); });
    const uint32_t generation = Atlas::Shared().Generation();
    RebuildQueue::Run();
    if (Atlas::Shared().Generation() != generation) {
        // The atlas was cleared during the rebuild, so widgets that were built before must be built again.
        each(&Canvas::AllEnabled, [](Canvas& canvas) { canvas.Drawing().RebuildWidgets(); });
        RebuildQueue::Run();
    }
    each(&Canvas::AllEnabled, [](Canvas& canvas) { canvas.Drawing().Update(); });
    each(&Canvas::Roots, [](Canvas& canvas) {
        if (canvas.Mode() != CanvasMode::ScreenOverlay) CanvasDisplay::UploadMeshes(canvas);
    });
}

void Start(Application& application) {
    RegisterUiTypes();
    Theme::Current().Load();
    // Load the fonts and the atlas in the background while the window opens. If other code needs them
    // earlier, it waits.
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
