#include "client/venue/effects/Assembly.h"

#include "client/venue/effects/AlphaBloomFeature.h"
#include "client/venue/effects/FogFeature.h"
#include "client/venue/effects/GaussianBlurRenderPassFeature.h"
#include "client/venue/effects/Highlighter.h"
#include "client/venue/effects/HighlighterFeature.h"
#include "client/venue/effects/HizFeatures.h"
#include "client/venue/effects/PictureFeatures.h"
#include "client/venue/effects/TargetLayerOutline.h"
#include "engine/render/FeatureTypes.h"

void RegisterVenueEffects() {
    using engine::ComponentType;
    using engine::RenderFeature;
    using namespace TelvoVR::HighlightRendering;
    RenderFeature::Register<HizDepthFeature>();
    RenderFeature::Register<HizCullingFeature>();
    RenderFeature::Register<AlphaBloomFeature>();
    RenderFeature::Register<FogFeature>();
    RenderFeature::Register<HighlighterFeature>();
    RenderFeature::Register<CopyFeature>();
    RenderFeature::Register<DepthFeature>();
    RenderFeature::Register<GaussianBlurRenderPassFeature>();
    RenderFeature::Register<TargetLayerOutline>();
    ComponentType::Register<engine::Volume<OutlineVolume>>();
    ComponentType::Register<Highlighter>();
    ComponentType::Register<HightLightOn>();
    ComponentType::Register<FlashOn>();
}
