#pragma once

#include <functional>
#include <map>

#include "client/player/rig/MotionController.h"
#include "client/player/rig/Player.h"
#include "client/player/rig/TeleportEvents.h"
#include "client/player/teleport/TeleportArc.h"
#include "client/player/teleport/TeleportCameraMask.h"
#include "client/player/teleport/TeleportMarkerBase.h"
#include "client/player/teleport/TeleportSettings.h"
#include "client/player/teleport/TraceMarks.h"

namespace Telvo::APPFramework::InputSDK {

/// Moves the user of a headset about with the right hand's touchpad: aim and let go, step back, turn.
///
/// One stands in a scene, with a TeleportArc on its object. It collects the targets of the loaded scenes
/// once, when it starts, so it comes with them or after them. The rig outlives it.
///
/// MoveTeleport.cpp has its frames and the buttons, Aiming.cpp what is seen while somebody aims, and
/// Moves.cpp how the rig gets about.
class MoveTeleport : public TeleportSettings {
public:
    using TouchpadAreaEnums = VR::TouchpadAreaEnums;
    using AxisEnums = VR::AxisEnums;

    /// The one that is there; none without one.
    static engine::Maybe<MoveTeleport> instance();
    static engine::PropertyName TintColor();

    // --- Events. A marker is none where no target was aimed at.

    using MarkerEvent = TeleportEvents::Event<TeleportMarkerBase*>;
    using MarkerAction = TeleportEvents::Action<TeleportMarkerBase*>;
    /// With the seconds until then.
    inline static TeleportEvents::Event<float> ChangeScene;
    inline static MarkerEvent PlayerPre, Player, PlayerArrived;
    inline static TeleportEvents::Event<> PlayerRotationStart, PlayerRotationStop;

    static TeleportEvents::Action<float> ChangeSceneAction(TeleportEvents::Event<float>::Handler action) {
        return {ChangeScene, std::move(action)};
    }
    static MarkerAction PlayerAction(MarkerEvent::Handler action) { return {Player, std::move(action)}; }
    static MarkerAction PlayerPreAction(MarkerEvent::Handler action) {
        return {PlayerPre, std::move(action)};
    }
    static MarkerAction PlayerArriveAction(MarkerEvent::Handler action) {
        return {PlayerArrived, std::move(action)};
    }
    static TeleportEvents::ActionNoArgs PlayerRotationStartAction(TeleportEvents::Event<>::Handler action) {
        return {PlayerRotationStart, std::move(action)};
    }
    static TeleportEvents::ActionNoArgs PlayerRotationStopAction(TeleportEvents::Event<>::Handler action) {
        return {PlayerRotationStop, std::move(action)};
    }

    // --- What it does now

    bool Active() const { return active; }
    void SetActive(bool value) { active = value; }
    /// Somebody aims.
    bool Visible() const { return visible; }
    bool IsTeleporting() const { return glide.running; }
    bool IsRotation() const { return turn.running; }
    engine::Maybe<Hand> PointerHand() const { return pointerHand.Get(); }

    // --- For others

    /// Brings the feet there, without the events. `OnArrive` is called when they are.
    void TeleportPlayerToPosition(engine::Vector3 position, std::function<void()> OnArrive = nullptr);
    void HideTeleportPointer();
    /// Call it in every frame: moves the rig as the stick is held, also through walls.
    void PlayerMove4DirectionStickLogic(AxisEnums moveLogicHandAxis);

    // --- The buttons of a hand, which may be none

    bool IsEligibleForTeleport(Hand* hand) const;
    bool GetTouchpadPressing(Hand* hand) const;
    bool IsTeleportButtonDown(Hand* hand) const { return GetTouchpadPressing(hand); }
    bool WasTeleportButtonPressed(Hand* hand) const;
    bool WasTeleportButtonReleased(Hand* hand) const;
    TouchpadAreaEnums GetTouchpadArea(const Hand* hand) const;
    TouchpadAreaEnums GetThumbstickArea(const Hand* hand) const;

    void OnCreated() override;
    void OnStarted() override;
    void OnFrame() override;
    void OnFixedStep() override;
    void OnDisabled() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(MoveTeleport, (TeleportSettings), (), (), ())

private:
    using Rig = InputSDK::Player;
    using Marker = engine::Ref<TeleportMarkerBase>;

    /// Where the user wants to go.
    struct Landing {
        Marker marker;
        engine::Vector3 place;
    };

    // --- Frames

    /// The hand that begins to aim in this frame; none when nobody does.
    engine::Maybe<Hand> UpdateActions(Hand& hand);
    void StepOnArea(TouchpadAreaEnums area, bool pressed);
    void StepOnStick(engine::Vector2 stick);
    void UpdateVisibility(engine::Maybe<Hand> hand);
    bool RightButton(Hand* hand, bool (MotionController::*asks)(VR::KeyEnums) const) const;
    engine::Vector3 FeetOffset() const;

    // --- Aiming

    void ShowPointer(Hand& hand);
    void HidePointer();
    void UpdatePointer();
    void ShowTarget(bool valid, bool badAngle, const engine::RayHit& hit);
    void UpdateInvalidReticle(bool shown, const engine::RayHit& hit);
    void HighlightSelected(engine::Maybe<TeleportMarkerBase> hitMarker);
    void Pulse(const TeleportMarkerBase& marker);
    void SetPointerColor(engine::Colour color);
    void FadeMarkersIn();
    void HideAfterTheirTime();
    void ActivateMarkers(bool unlight);
    void TakeHover(Hand& hand);
    void GiveHoverBack();
    void CallBackSounds();

    // --- Moves

    void TryTeleportPlayer();
    engine::Task<> TeleportLater(double seconds);
    void TeleportPlayer();
    void TeleportBack();
    void TurnPlayer(float degrees);
    /// False while the user turns.
    bool MoveOriginTo(engine::Vector3 target);
    void Arrive();
    void StepGlide(float seconds);
    void StepTurn(float seconds);
    void PlayMask();
    /// Both may be called in any number: the rig counts one teleport until it has ended.
    void NoteTeleport();
    void NoteTeleportEnd();

    engine::Ref<Rig> player;
    engine::Ref<TeleportArc> teleportArc;
    engine::Ref<engine::LineRenderer> pointerLine;
    std::vector<Marker> teleportMarkers;

    engine::Ref<Hand> pointerHand;
    Place pointerStartTransform;
    bool visible = false, meshFading = false;
    double pointerShowStartTime = 0, pointerHideStartTime = 0;
    float fullTintAlpha = 0;
    Landing pointedAt;
    engine::Vector3 prevPointedAtPosition;
    float invalidReticleMinScale = 0.2f, invalidReticleMaxScale = 1;
    engine::Quaternion invalidReticleRotation;
    float loopingAudioMaxVolume = 0;

    /// What the pointing hand touched before.
    struct Hover {
        engine::Ref<Hand> hand;
        bool locked = false;
        engine::Ref<engine::SceneObject> object;
    };
    Hover originalHover;
    engine::Ref<AllowTeleportWhileAttachedToHand> allowTeleportWhileAttached;

    std::map<int32_t, TouchpadAreaEnums> lastTouchpadAreas;
    double lastTeleportBackTime = 0, lastTurnLeftTime = 0, lastTurnRightTime = 0;

    /// Chosen when the press ended; whoever aims again meanwhile doesn't change it.
    Landing released;
    engine::TaskHandle waiting;
    /// Where the present move leads; none when a caller gave only a place.
    Marker teleportingToMarker;
    std::function<void()> OnTeleportArrive;
    bool noted = false;
    struct {
        bool running = false;
        engine::Vector3 from, to;
        float time = 0;
        /// Where it has brought the origin, in its parent's space.
        engine::Vector3 last;
    } glide;
    struct {
        bool running = false;
        engine::Quaternion from, to;
        /// In the parent's space, which may move meanwhile, and in the world.
        engine::Ref<engine::Transform> parent;
        engine::Vector3 localFrom, localTo, worldFrom, worldTo;
        float time = 0;
    } turn;
    engine::Ref<TeleportCameraMask> cameraMask;
};

}  // namespace Telvo::APPFramework::InputSDK
