#include "client/effects/Assembly.h"

#include "client/effects/AlphaBloomFeature.h"
#include "client/effects/BrightnessSaturationAndContrast.h"
#include "client/effects/FogFeature.h"
#include "client/effects/GaussianBlurRenderPassFeature.h"
#include "client/effects/Highlighter.h"
#include "client/effects/HighlighterFeature.h"
#include "client/effects/HizFeatures.h"
#include "client/effects/PictureFeatures.h"
#include "client/effects/TargetLayerOutline.h"
#include "engine/render/FeatureTypes.h"

void RegisterEffectTypes() {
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
    ComponentType::Register<BrightnessSaturationAndContrast>();
}
