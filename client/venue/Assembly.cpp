#include "client/venue/Assembly.h"

#include "client/venue/particles/HelloParticle.h"
#include "client/venue/particles/RenderParticles.h"
#include "client/venue/particles/RenderParticlesManager.h"
#include "client/venue/pool/AniMapPlayer.h"
#include "client/venue/pool/SeatsPool.h"
#include "client/venue/quads/RenderQuads.h"
#include "client/venue/quads/RenderQuadsManager.h"
#include "client/venue/skinning/ECS_GPUAnimatorManager.h"
#include "client/venue/skinning/ECS_GPUAvatar.h"
#include "client/venue/skinning/ECS_LodGroupSystem.h"
#include "client/venue/skinning/GPUAnimationSampler.h"
#include "engine/assets/AssetKinds.h"
#include "engine/scene/FieldValues.h"

void RegisterVenueTypes() {
    using engine::ComponentType;
    ComponentType::Register<RenderParticles>();
    ComponentType::Register<RenderParticlesManager>();
    ComponentType::Register<RenderParticlesManagerHandler>();
    ComponentType::Register<HelloParticle>();
    ComponentType::Register<SeatsPool>();
    ComponentType::Register<AniMapPlayer>();
    ComponentType::Register<RenderQuads>();
    ComponentType::Register<RenderQuadsManager>();
    ComponentType::Register<BrightnessSaturationAndContrast>();
    ComponentType::Register<ECS_GPUAnimatorManager>();
    ComponentType::Register<ECS_GPUAnimator>();
    ComponentType::Register<ECS_GPUAvatar>();
    ComponentType::Register<ECS_GPUSkinMesh>();
    ComponentType::Register<ECS_LodGroupSystem>();
    ComponentType::Register<TelvoVR::Core::GPUAnimation::GPUAnimationSampler>();
    engine::AssetKinds::Register<ECS_GPUAnimation_Data>(
        "animationset",
        [](std::string bytes, const std::string&) { return ECS_GPUAnimation_Data::Load(std::move(bytes)); });
}
