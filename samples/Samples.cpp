#include "samples/Samples.h"

#include "engine/scene/FieldValues.h"
#include "samples/EffectsPage.h"
#include "samples/GalleryIcons.h"
#include "samples/HeadsetPage.h"
#include "samples/ScreensPage.h"
#include "samples/ToolsPage.h"
#include "samples/WidgetPage.h"
#include "samples/WindowPage.h"

void RegisterSamples() {
    using engine::ComponentType;
    ComponentType::Register<GalleryIcons>();
    ComponentType::Register<WindowPage>();
    ComponentType::Register<HeadsetPage>();
    ComponentType::Register<CloseView>();
    ComponentType::Register<NewsButton>();
    ComponentType::Register<WidgetPage>();
    ComponentType::Register<NotchSwitch>();
    ComponentType::Register<PlayerPanel>();
    ComponentType::Register<ScreensPage>();
    ComponentType::Register<EffectsPage>();
    ComponentType::Register<ToolsPage>();
}
