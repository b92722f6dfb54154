#pragma once

#include "engine/audio/AudioSource.h"
#include "engine/render/LineRenderer.h"

namespace Telvo::APPFramework::InputSDK {

/// The settings of MoveTeleport, which a scene provides. Objects and assets may be null: MoveTeleport then
/// leaves out what they would show or play.
class TeleportSettings : public engine::Component {
public:
    template <typename T>
    using Asset = engine::Asset<T>;
    using Place = engine::Ref<engine::Transform>;

    /// If false, the user can't aim, turn or step back. Moves that have already begun are completed.
    bool active = true;
    /// Bit mask of the layers that stop the arc with which the user aims.
    uint32_t traceLayerMask = 0;
    /// When the user lands on a TeleportArea, MoveTeleport looks for a floor below it and puts the user
    /// there. `floorFixupTraceLayerMask`: layers of such floors. `floorFixupMaximumTraceDistance`: how far
    /// below the area a floor can be, in metres. If it is 0, the user stays on the area.
    uint32_t floorFixupTraceLayerMask = 0;
    float floorFixupMaximumTraceDistance = 1;

    // --- Appearance of the targets and of the pointer

    Asset<engine::Material> areaVisibleMaterial, areaLockedMaterial, areaHighlightedMaterial;
    Asset<engine::Material> pointVisibleMaterial, pointLockedMaterial, pointHighlightedMaterial;
    Place destinationReticleTransform, invalidReticleTransform;
    engine::Ref<engine::SceneObject> playAreaPreviewCorner, playAreaPreviewSide;
    engine::Colour pointerValidColor, pointerInvalidColor, pointerLockedColor;
    /// Has no effect. Kept for scenes that set it.
    bool showPlayAreaMarker = true;

    // --- Movement, in metres, degrees and seconds

    bool allowTeleportBack = true, allowTeleportRound = true;
    /// Seconds between the release of the touchpad and the teleport.
    float teleportFadeTime = 0.1f;
    float meshFadeTime = 0.2f;
    float thumbstickAreaThreshold = 0.4f;
    /// Initial speed of the thrown object whose path is the aiming arc, in metres per second. The higher the
    /// speed, the further the arc reaches.
    float arcDistance = 10;
    float touchpadTeleportBackDistance = 2;
    float touchpadRotateAngle = 20;
    /// Whether teleports and turns are smooth and take `teleportLerpTime` seconds. If false, they happen at
    /// once.
    bool teleportLerpOn = true;
    float teleportLerpTime = 0.25f;

    bool teleportCameraMaskOn = true;
    Asset<engine::Shader> teleportCameraMaskShader;
    Asset<engine::Texture> teleportCameraMask;

    // --- Objects that are shown for a moment when the user starts or stops aiming

    Place onActivateObjectTransform, onDeactivateObjectTransform;
    float activateObjectTime = 1, deactivateObjectTime = 1;

    // --- Sounds

    engine::Ref<engine::AudioSource> pointerAudioSource, loopingAudioSource, headAudioSource,
        reticleAudioSource;
    Asset<engine::AudioClip> teleportSound, pointerStartSound, pointerLoopSound, pointerStopSound,
        goodHighlightSound, badHighlightSound;

    // --- Help for setting up a scene

    /// Whether to draw the search for a floor below the TeleportArea at which the user aims: green if there
    /// is a floor, otherwise red.
    bool debugFloor = false;
    /// Whether to show a second ring, which is as far from the landing point as the user's feet are from the
    /// rig's origin.
    bool showOffsetReticle = false;
    Place offsetReticleTransform;
    engine::Ref<engine::Renderer> floorDebugSphere;
    engine::Ref<engine::LineRenderer> floorDebugLine;
    /// Speed at which PlayerMove4DirectionStickLogic() moves the user with the thumbstick, in metres per
    /// second.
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
