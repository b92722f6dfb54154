#pragma once

#include "engine/audio/AudioSource.h"
#include "engine/render/LineRenderer.h"

namespace Telvo::APPFramework::InputSDK {

/// What a scene tells MoveTeleport. Whatever is none is left out.
class TeleportSettings : public engine::Component {
public:
    template <typename T>
    using Asset = engine::Asset<T>;
    using Place = engine::Ref<engine::Transform>;

    /// Off: nobody can aim, turn or step back; what has begun still ends.
    bool active = true;
    /// A bit for each layer that stops the arc.
    uint32_t traceLayerMask = 0;
    /// The same for the floor that is looked for below the place where one lands on an area. 0 metres: isn't
    /// looked for.
    uint32_t floorFixupTraceLayerMask = 0;
    float floorFixupMaximumTraceDistance = 1;

    // --- How targets look

    Asset<engine::Material> areaVisibleMaterial, areaLockedMaterial, areaHighlightedMaterial;
    Asset<engine::Material> pointVisibleMaterial, pointLockedMaterial, pointHighlightedMaterial;
    Place destinationReticleTransform, invalidReticleTransform;
    engine::Ref<engine::SceneObject> playAreaPreviewCorner, playAreaPreviewSide;
    engine::Colour pointerValidColor, pointerInvalidColor, pointerLockedColor;
    bool showPlayAreaMarker = true;

    // --- How one moves; metres, degrees and seconds

    bool allowTeleportBack = true, allowTeleportRound = true;
    /// From letting go until one is moved.
    float teleportFadeTime = 0.1f;
    float meshFadeTime = 0.2f;
    float thumbstickAreaThreshold = 0.4f;
    /// Metres a second: how hard the arc is thrown.
    float arcDistance = 10;
    float touchpadTeleportBackDistance = 2;
    float touchpadRotateAngle = 20;
    /// Glides and turns take their time, or happen at once.
    bool teleportLerpOn = true;
    float teleportLerpTime = 0.25f;

    bool teleportCameraMaskOn = true;
    Asset<engine::Shader> teleportCameraMaskShader;
    Asset<engine::Texture> teleportCameraMask;

    // --- What is shown for a moment when somebody begins or ends to aim

    Place onActivateObjectTransform, onDeactivateObjectTransform;
    float activateObjectTime = 1, deactivateObjectTime = 1;

    // --- Sounds

    engine::Ref<engine::AudioSource> pointerAudioSource, loopingAudioSource, headAudioSource,
        reticleAudioSource;
    Asset<engine::AudioClip> teleportSound, pointerStartSound, pointerLoopSound, pointerStopSound,
        goodHighlightSound, badHighlightSound;

    // --- For whoever sets up a scene

    /// Shows where the floor was found below the place that is aimed at.
    bool debugFloor = false;
    /// Shows where the rig's origin will be, which isn't where the feet are.
    bool showOffsetReticle = false;
    Place offsetReticleTransform;
    engine::Ref<engine::Renderer> floorDebugSphere;
    engine::Ref<engine::LineRenderer> floorDebugLine;
    float moveSpeed = 1;

    BOOST_DESCRIBE_CLASS(TeleportSettings, (engine::Component),
                         (active, traceLayerMask, floorFixupTraceLayerMask, floorFixupMaximumTraceDistance,
                          areaVisibleMaterial, areaLockedMaterial, areaHighlightedMaterial,
                          pointVisibleMaterial, pointLockedMaterial, pointHighlightedMaterial,
                          destinationReticleTransform, invalidReticleTransform, playAreaPreviewCorner,
                          playAreaPreviewSide, pointerValidColor, pointerInvalidColor, pointerLockedColor,
                          showPlayAreaMarker, allowTeleportBack, allowTeleportRound, teleportFadeTime,
                          meshFadeTime, thumbstickAreaThreshold, arcDistance, touchpadTeleportBackDistance,
                          touchpadRotateAngle, teleportLerpOn, teleportLerpTime, teleportCameraMaskOn,
                          teleportCameraMaskShader, teleportCameraMask, onActivateObjectTransform,
                          onDeactivateObjectTransform, activateObjectTime, deactivateObjectTime,
                          pointerAudioSource, loopingAudioSource, headAudioSource, reticleAudioSource,
                          teleportSound, pointerStartSound, pointerLoopSound, pointerStopSound,
                          goodHighlightSound, badHighlightSound, debugFloor, showOffsetReticle,
                          offsetReticleTransform, floorDebugSphere, floorDebugLine, moveSpeed),
                         (), ())
};

}  // namespace Telvo::APPFramework::InputSDK
