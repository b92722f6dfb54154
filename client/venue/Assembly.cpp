#include "client/venue/Assembly.h"

#include "client/venue/particles/HelloParticle.h"
#include "client/venue/particles/RenderParticles.h"
#include "client/venue/particles/RenderParticlesManager.h"
#include "client/venue/quads/RenderQuads.h"
#include "client/venue/quads/RenderQuadsManager.h"
#include "engine/scene/FieldValues.h"

void RegisterVenueTypes() {
    using engine::ComponentType;
    ComponentType::Register<RenderParticles>();
    ComponentType::Register<RenderParticlesManager>();
    ComponentType::Register<RenderParticlesManagerHandler>();
    ComponentType::Register<HelloParticle>();
    ComponentType::Register<RenderQuads>();
    ComponentType::Register<RenderQuadsManager>();
    ComponentType::Register<BrightnessSaturationAndContrast>();
}
