#include "client/facade/scene/Behaviours.h"

#include "client/framework/ServiceManager.h"
#include "client/framework/modules/AssetsManager.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"
#include "engine/scene/Scenes.h"
#include "engine/script/ScriptType.h"

// --- Fading in

void ImageAlphaAni::OnEnabled() {
    m_fade.Stop();
    passTime = 0;
    m_fade = StartTask(Fade());
}

/// Makes the image opaque within `timeLength` seconds. OnEnabled() has set `passTime` to 0.
engine::Task<> ImageAlphaAni::Fade() {
    if (!image) co_return;
    engine::Colour colour = image->Colour();
    for (; passTime < timeLength; passTime += engine::FrameTime()) {
        colour.a = passTime / timeLength;
        image->SetColour(colour);
        co_await engine::NextFrame();
        if (!image) co_return;
    }
    colour.a = 1;
    image->SetColour(colour);
}

// --- Sound and levels of detail

void EnableMusic::OnEnabled() {
    if (!audioSource) return;
    // Despite its name, `DeleyTime` is the part of the sound that is skipped.
    audioSource->SetTime(DeleyTime);
    audioSource->Play();
    engine::LogInfo("{0}", Owner().Name());
}

/// Assigns the renderers below each child to the level of detail with the same index.
void LodGroupRefresh::ResetAllLod() {
    const auto group = GetComponent<engine::LevelGroup>();
    if (!group) return;
    if (Owner().ChildCount() < group->levels.size()) {
        engine::LogError("{0} has fewer children than levels of detail", Owner().Name());
        return;
    }

    for (size_t i = 0; i < group->levels.size(); ++i) {
        auto& renderers = group->levels[i].renderers;
        renderers.clear();
        for (engine::Renderer* renderer :
             Owner().Child(i).GetComponentsBelow<engine::Renderer>(/*withInactive=*/true))
            renderers.emplace_back(renderer);
    }
    group->RecalculateBounds();
}

// --- Distances, navigation and diagnostics

void DistanceChecker::OnStarted() {
    using Telvo::APPFramework::InputSDK::Player;
    if (!objectFirst && Player::IsInstanceValid()) objectFirst = &Player::Instance()->Owner();
    if (!objectSecond) objectSecond = &Owner();
}

void DistanceChecker::OnFrame() {
    if (!needCheckDistance || !objectFirst || !objectSecond || OnDistanceChange.Empty()) return;
    const float distance =
        engine::Distance(objectFirst->Transform().Position(), objectSecond->Transform().Position());
    OnDistanceChange.Raise(distance);
}

/// Adds the component with the same name from the navigation module, which does the actual work. Adds nothing
/// if that module isn't loaded.
void NavOffMeshLinkUpdater::OnCreated() {
    using namespace Telvo::APPFramework;
    const auto manager = ServiceManager::Get<Protocol::IInternalAssetsManager>();
    if (!manager) return;

    const engine::ScriptType* script =
        manager->GetAssemblyType("Telvo.Zuzi.QEL.NavMap.dll", "Telvo.Zuzi.QEL.NavMap.NavOffMeshLinkUpdater");
    const engine::ComponentType* component = script ? script->AsComponentType() : nullptr;
    if (component) Owner().AddComponent(*component);
}

void Test::OnStarted() {
    size_t count = 0;
    engine::Scenes::Get().Walk(/*withInactive=*/true, [&](engine::SceneObject&) { ++count; });
    engine::LogInfo("Total GameObjects in the scene: {0}", count);
}
