#include "client/venue/Assembly.h"

#include "client/venue/baker/Auto3to2.h"
#include "client/venue/baker/SpectatorStudio.h"
#include "client/venue/behaviours/Adam_Player_NPC.h"
#include "client/venue/behaviours/GrowVinesScript.h"
#include "client/venue/behaviours/Stands.h"
#include "client/venue/behaviours/Switches.h"
#include "client/venue/behaviours/Turning.h"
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
#include "client/venue/skinning/GPUAvatarBinder.h"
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
    ComponentType::Register<Auto3to2>();
    ComponentType::Register<SpectatorStudio>();
    ComponentType::Register<GrowVinesScript>();
    ComponentType::Register<RotateController>();
    ComponentType::Register<AutoLookAtZero>();
    ComponentType::Register<TakePhotoNameTxt>();
    ComponentType::Register<ListDataRenderPersistence>();
    ComponentType::Register<Ostrel_MinInteractionController>();
    ComponentType::Register<ChairLayer>();
    ComponentType::Register<SpectatorsStand>();
    ComponentType::Register<Adam_Player_NPC>();
    ComponentType::Register<ECS_GPUAnimatorManager>();
    ComponentType::Register<ECS_GPUAnimator>();
    ComponentType::Register<ECS_GPUAvatar>();
    ComponentType::Register<ECS_GPUSkinMesh>();
    ComponentType::Register<ECS_LodGroupSystem>();
    ComponentType::Register<GPUAvatarBinder>();
    ComponentType::Register<TestAvatar>();
    ComponentType::Register<TelvoVR::Core::GPUAnimation::GPUAnimationSampler>();

    const auto readAnimations = [](std::string bytes, const std::string& /*key*/) {
        return ECS_GPUAnimation_Data::Load(std::move(bytes));
    };
    engine::AssetKinds::Register<ECS_GPUAnimation_Data>("animationset", readAnimations);
}
