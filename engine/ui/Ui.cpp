#include "engine/ui/Ui.h"

#include <fstream>
#include <iterator>
#include "engine/render/Camera.h"

#include "engine/assets/AssetKinds.h"
#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/render/Drawing.h"
#include "engine/render/Mesh.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"
#include "engine/ui/Atlas.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasDisplay.h"
#include "engine/ui/CanvasDrawing.h"
#include "engine/ui/Robot.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/RayCaster.h"
#include "engine/ui/layout/Groups.h"
#include "engine/ui/widgets/InputField.h"
#include "engine/ui/widgets/ScrollView.h"
#include "engine/ui/widgets/Slider.h"
#include "engine/ui/widgets/Toggle.h"

namespace engine::ui {

namespace {

template <typename... Types>
void Register() {
    (ComponentType::Register<Types>(), ...);
}

std::string ReadScript(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) LogError("The robot's script {0} can't be read", path);
    return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

void RegisterUiTypes() {
    SceneObject::SetRectangleType(ComponentType::Register<RectangleTransform>());
    Register<Canvas, CanvasScaler, CanvasGroup, Clip, CanvasRenderer>();
    Register<LayoutElement, SizeFitter, HorizontalLayout, VerticalLayout, GridLayout>();
    Register<Image, RawImage, Label, RichLabel>();
    Register<Selectable, Button, Toggle, ToggleGroup, Slider, ScrollView, InputField, PressTrigger>();
    Register<EventSystem, StandardInputModule, GraphicRayCaster>();
}

void UpdateCanvases() {
    for (Canvas* canvas : Canvas::All()) canvas->FitScreen();
    Layout::Run();
    const uint32_t generation = Atlas::Shared().Generation();
    CanvasRebuild::Run();
    if (Atlas::Shared().Generation() != generation) {
        // What was drawn before the atlas started anew has lost its place there.
        for (Canvas* canvas : Canvas::All()) {
            for (const CanvasDrawing::Entry& entry : canvas->Drawing().Entries()) entry.renderer->Refill();
        }
        CanvasRebuild::Run();
    }
    for (Canvas* canvas : Canvas::All()) {
        const bool changed = canvas->Drawing().Update();
        if (changed && canvas->Mode() != CanvasMode::ScreenOverlay) CanvasDisplay::ShowInWorld(*canvas);
    }
}

void Start(Application& application) {
    RegisterUiTypes();
    AssetKinds::Register<Sprite>("texture", [](std::string bytes, const std::string& key) {
        return Sprite::Of(Texture::Decode(bytes, key));
    });
    Theme::Current().Load();
    FontFamily::Default();
    if (!Settings::Get().robot.empty()) {
        const auto robot = std::make_shared<Robot>(ReadScript(Settings::Get().robot));
        application.AddStep(FrameMoment::Devices, [robot] { robot->Step(); });
    }
    application.AddStep(FrameMoment::Input, [] {
        if (EventSystem* system = EventSystem::Current()) system->Step();
    });
    application.AddStep(FrameMoment::Layout, UpdateCanvases);
    render::SetOverlay(CanvasDisplay::DrawOverlays);
}

}  // namespace engine::ui
